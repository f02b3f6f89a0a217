#pragma once

#include <cstdint>
#include <memory>

#include "common_video/frame_utils.h"
#include "mediacore/i_video_render.h"
#include "modules/video_render/video_render_defines.h"
#include "system_wrappers/threads/application_hook.h"
#include "system_wrappers/threads/module.h"

namespace vocta::media {

// The process has one factory, which isn't owned; null takes it away. Render modules made while there is one
// draw through it.
void setExternalVideoRenderFactory(ExternalRenderFactory* factory);
VoctaRTC::ApplicationHook<ExternalRenderFactory>::Held getExternalVideoRenderFactory();

}  // namespace vocta::media

namespace VoctaRTC {

// Shows streams of frames in one view. Each stream has a queue, and a thread that draws the frame that is
// due.
//
// Callable from any thread, but not from a listener or a renderer. Results are 0, or -1 for an unknown stream
// or a module without a renderer, unless said otherwise.
class VideoRender : public Module {
 public:
  // `window` is an NSView, of which the renderer keeps a reference, or under a render factory the
  // application's own handle. A type without a renderer gives a module that accepts no streams.
  static std::unique_ptr<VideoRender> CreateVideoRender(int32_t id, void* window, bool full_screen,
                                                        VideoRenderType type = kRenderDefault);
  static void DestroyVideoRender(std::unique_ptr<VideoRender> module) {}
  // Removes the last picture of a module that has ended. Under a render factory the application does that.
  static void EmptyWindow(void* window);

  // The listener is for the streams that are added from now on.
  virtual void SetListener(VideoRenderListener* listener) = 0;
  // Both return -2 without a renderer and -3 for an unknown stream. `mode` is a RenderMode.
  virtual int32_t SetRenderOverflowMode(StreamId stream_id, int mode) = 0;
  virtual int32_t SetViewOrientation(StreamId stream_id, int orientation) = 0;
  // Rotations are in degrees. An external renderer is told each frame's rotation less `render_rotation`.
  virtual int32_t SetRotateInfo(int video_rotation, int render_rotation) = 0;
  virtual int32_t SetCameraOrientation(int camera, int orientation) = 0;

  virtual void* Window() = 0;
  // The streams go on in the new window.
  virtual int32_t ChangeWindow(void* window) = 0;

  // Streams

  // Returns where the stream's frames go in, valid until the stream is deleted; null on failure. The stream
  // is stopped at first. A lower z-order lies on top.
  virtual VideoRenderCallback* AddIncomingRenderStream(StreamId stream_id, uint32_t z_order,
                                                       const RenderRect& rect, int render_mode) = 0;
  virtual int32_t DeleteIncomingRenderStream(StreamId stream_id) = 0;
  // The callback gets the due frames in the renderer's place; null ends that.
  virtual int32_t AddExternalRenderCallback(StreamId stream_id, VideoRenderCallback* callback) = 0;
  virtual int32_t GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order,
                                                    RenderRect& rect) = 0;
  // Returns the frames offered in a second, or 0 for an unknown stream.
  virtual uint32_t GetIncomingFrameRate(StreamId stream_id) = 0;
  virtual uint32_t GetNumIncomingRenderStreams() = 0;
  virtual bool HasIncomingRenderStream(StreamId stream_id) = 0;
  // Not supported: returns -1.
  virtual int32_t RegisterRawFrameCallback(StreamId stream_id, VideoRenderCallback* callback) = 0;
  // After StopRender it is the newest frame that came, also if it wasn't due yet. Leaves `frame` as it is
  // when there is none (-1) or the stream is unknown (0).
  virtual int32_t GetLastRenderedFrame(StreamId stream_id, I420VideoFrame& frame) = 0;

  virtual int32_t StartRender(StreamId stream_id) = 0;
  // Waits for the stream's thread.
  virtual int32_t StopRender(StreamId stream_id) = 0;
  // Empties the queues of all streams.
  virtual int32_t ResetRender() = 0;

  // These reach the renderer itself. Without one, those up to SetTransparentBackground answer 0.

  virtual RawVideoType PreferredVideoType() = 0;
  virtual bool IsFullScreen() = 0;
  virtual int32_t GetScreenResolution(uint32_t& width, uint32_t& height) = 0;
  virtual int32_t RenderFrameRate(StreamId stream_id) = 0;
  virtual int32_t SetStreamCropping(StreamId stream_id, const RenderRect& rect) = 0;
  // How long the queue holds a remote user's frames back, so that they meet the voice.
  virtual int32_t SetExpectedRenderDelay(StreamId stream_id, int32_t delay_ms) = 0;
  virtual int32_t GetExpectedRenderDelay(StreamId stream_id) = 0;
  virtual int32_t ConfigureRenderer(StreamId stream_id, uint32_t z_order, const RenderRect& rect) = 0;
  virtual int32_t SetTransparentBackground(bool enable) = 0;
  // Not supported: returns -1.
  virtual int32_t FullScreenRender(void* window, bool enable) = 0;
  virtual int32_t SetBitmap(const void* bitmap, uint8_t picture_id, const void* color_key,
                            const RenderRect& rect) = 0;
  virtual int32_t SetText(uint8_t text_id, const uint8_t* text, int32_t length, uint32_t text_color,
                          uint32_t background_color, const RenderRect& rect) = 0;

  // Pictures

  // The image is drawn until the first frame comes.
  virtual int32_t SetStartImage(StreamId stream_id, const I420VideoFrame& image) = 0;
  // The image is drawn while the last frame is older than the timeout.
  virtual int32_t SetTimeoutImage(StreamId stream_id, const I420VideoFrame& image, uint32_t timeout_ms) = 0;
  // Mirrors the pixels as they come in. Returns 0 for an unknown stream.
  virtual int32_t MirrorRenderStream(StreamId stream_id, bool enable, bool up_down, bool left_right) = 0;
};

}  // namespace VoctaRTC
