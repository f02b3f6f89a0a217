/*
 * Joins one platform renderer with a set of streams, keyed by stream id, behind the `VideoRender`
 * interface. The renderer is handed over at construction and can't be replaced afterwards, though
 * its window can. A caller sets the listener, adds a stream, starts it, feeds frames to the
 * callback it was given, and finally stops or deletes the stream.
 */
#pragma once

#include <map>
#include <memory>

#include "modules/video_render/incoming_video_stream.h"
#include "modules/video_render/platform_video_renderer.h"
#include "modules/video_render/video_render.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Owns the renderer and the streams. The window and the listener are plain pointers that it never
// deletes.
class ModuleVideoRenderImpl final : public VideoRender {
 public:
  // `renderer` may be null.
  ModuleVideoRenderImpl(int32_t id, void* window, std::unique_ptr<PlatformVideoRenderer> renderer);

  int32_t ChangeUniqueId(int32_t id) override;
  // `Process` has no work to do, so nothing depends on this interval; drawing runs on the streams'
  // own threads.
  int32_t TimeUntilNextProcess() override { return 50; }
  int32_t Process() override { return 0; }

  void SetListener(VideoRenderListener* listener) override;
  int32_t SetRenderOverflowMode(StreamId stream_id, int mode) override;
  int32_t SetViewOrientation(StreamId stream_id, int orientation) override;
  int32_t SetRotateInfo(int video_rotation, int render_rotation) override;
  int32_t SetCameraOrientation(int camera, int orientation) override;
  void* Window() override;
  int32_t ChangeWindow(void* window) override;

  // The returned callback belongs to the module. It ends with `DeleteIncomingRenderStream` or with
  // the module, and callers must not use it after that.
  VideoRenderCallback* AddIncomingRenderStream(StreamId stream_id, uint32_t z_order, const RenderRect& rect,
                                               int render_mode) override;
  int32_t DeleteIncomingRenderStream(StreamId stream_id) override;
  int32_t AddExternalRenderCallback(StreamId stream_id, VideoRenderCallback* callback) override;
  int32_t GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order, RenderRect& rect) override;
  uint32_t GetIncomingFrameRate(StreamId stream_id) override;
  uint32_t GetNumIncomingRenderStreams() override;
  bool HasIncomingRenderStream(StreamId stream_id) override;
  // Not supported: the callback isn't kept, and the answer is -1 for any stream.
  int32_t RegisterRawFrameCallback(StreamId stream_id, VideoRenderCallback* callback) override { return -1; }
  int32_t GetLastRenderedFrame(StreamId stream_id, I420VideoFrame& frame) override;
  int32_t StartRender(StreamId stream_id) override;
  int32_t StopRender(StreamId stream_id) override;
  int32_t ResetRender() override;

  RawVideoType PreferredVideoType() override;
  bool IsFullScreen() override;
  int32_t GetScreenResolution(uint32_t& width, uint32_t& height) override;
  int32_t RenderFrameRate(StreamId stream_id) override;
  int32_t SetStreamCropping(StreamId stream_id, const RenderRect& rect) override;
  int32_t SetExpectedRenderDelay(StreamId stream_id, int32_t delay_ms) override;
  int32_t GetExpectedRenderDelay(StreamId stream_id) override;
  int32_t ConfigureRenderer(StreamId stream_id, uint32_t z_order, const RenderRect& rect) override;
  int32_t SetTransparentBackground(bool enable) override;
  // Refused in the same way. `IsFullScreen` reports what the renderer says.
  int32_t FullScreenRender(void* window, bool enable) override { return -1; }
  int32_t SetBitmap(const void* bitmap, uint8_t picture_id, const void* color_key,
                    const RenderRect& rect) override;
  int32_t SetText(uint8_t text_id, const uint8_t* text, int32_t length, uint32_t text_color,
                  uint32_t background_color, const RenderRect& rect) override;

  int32_t SetStartImage(StreamId stream_id, const I420VideoFrame& image) override;
  int32_t SetTimeoutImage(StreamId stream_id, const I420VideoFrame& image, uint32_t timeout_ms) override;
  int32_t MirrorRenderStream(StreamId stream_id, bool enable, bool up_down, bool left_right) override;

 private:
  // These log what is missing, in the name of `operation`.
  bool HasRenderer(const char* operation) const;
  IncomingVideoStream* FindStream(StreamId stream_id, const char* operation) const;
  // Returns 0, -2 without a renderer or -3 without the stream.
  int32_t CheckRendererAndStream(StreamId stream_id, const char* operation) const;

  // Guards the members below against calls from several threads. The private helpers read them
  // without taking it, so their callers must hold it.
  CriticalSection lock_;
  int32_t id_;
  void* window_;
  // Null until `SetListener`, and given as it is to a stream when that is added.
  VideoRenderListener* listener_ = nullptr;
  // Declared before the streams, whose threads draw through it until they end.
  const std::unique_ptr<PlatformVideoRenderer> renderer_;
  // An entry is never null: `AddIncomingRenderStream` stores a finished object, and lookups with
  // `[]` test `contains` first.
  std::map<StreamId, std::unique_ptr<IncomingVideoStream>> streams_;
};

}  // namespace VoctaRTC
