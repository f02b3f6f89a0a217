#pragma once

#include <atomic>
#include <map>
#include <memory>

#include "modules/video_render/external/external_video_render_helper.h"
#include "modules/video_render/platform_video_renderer.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Draws through the renderers of the application's render factory, one for each stream.
class VideoRenderExternalImpl final : public PlatformVideoRenderer {
 public:
  VideoRenderExternalImpl(int32_t id, void* window, bool full_screen)
      : PlatformVideoRenderer(/*unsupported_result=*/-1),
        full_screen_(full_screen),
        id_(id),
        window_(window) {}

  int32_t Init() override;
  int32_t ChangeUniqueId(int32_t id) override;
  // With null, the streams go on but no new one is accepted.
  int32_t ChangeWindow(void* window) override;

  VideoRenderCallback* AddIncomingRenderStream(StreamId stream_id, uint32_t z_order, const RenderRect& rect,
                                               int render_mode) override;
  int32_t DeleteIncomingRenderStream(StreamId stream_id) override;
  int32_t GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order, RenderRect& rect) override;
  int32_t StartRender() override { return 0; }
  int32_t StopRender() override { return 0; }

  VideoRenderType RenderType() override { return kRenderExternal; }
  bool FullScreen() override { return full_screen_; }
  int32_t GetGraphicsMemory(uint64_t& total, uint64_t& available) override;
  int32_t GetScreenResolution(uint32_t& width, uint32_t& height) override { return -1; }
  int32_t SetRenderOverflowMode(StreamId stream_id, int mode) override { return 0; }
  // Turns the first stream; the engine gives a module only one.
  int32_t SetRotateInfo(int video_rotation, int render_rotation) override;

 private:
  void LogError(const char* text) const;

  const bool full_screen_;
  // The id isn't under the lock: the application may report its view's end while a renderer is being
  // released.
  std::atomic<int32_t> id_;
  std::atomic<void*> window_;

  CriticalSection lock_;
  std::map<StreamId, std::unique_ptr<ExternalVideoRenderHelper>> streams_;
};

}  // namespace VoctaRTC
