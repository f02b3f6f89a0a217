#pragma once

#include <memory>
#include <mutex>

#include "modules/video_render/platform_video_renderer.h"

namespace VoctaRTC {

class VideoRenderNSOpenGL;

// Draws with OpenGL into a child that fills the application's NSView. The child is put in by the main
// thread's run loop, and stays there with its last picture for the next renderer. Init comes before all other
// operations.
class VideoRenderMacCocoaImpl final : public PlatformVideoRenderer {
 public:
  // Keeps a reference to `container`, which may be null.
  VideoRenderMacCocoaImpl(int32_t id, void* container, bool full_screen);
  ~VideoRenderMacCocoaImpl() override;
  // Leaves nothing of the renderers before.
  static void EmptyContainer(void* container);

  int32_t Init() override;
  int32_t ChangeUniqueId(int32_t id) override;
  int32_t ChangeWindow(void* container) override;

  VideoRenderCallback* AddIncomingRenderStream(StreamId stream_id, uint32_t z_order, const RenderRect& rect,
                                               int render_mode) override;
  int32_t DeleteIncomingRenderStream(StreamId stream_id) override;
  int32_t GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order, RenderRect& rect) override;
  int32_t StartRender() override;
  int32_t StopRender() override;

  VideoRenderType RenderType() override { return kRenderCocoa; }
  bool FullScreen() override { return false; }
  int32_t GetGraphicsMemory(uint64_t& total, uint64_t& available) override;
  int32_t GetScreenResolution(uint32_t& width, uint32_t& height) override;
  int32_t SetRenderOverflowMode(StreamId stream_id, int mode) override;
  int32_t SetRotateInfo(int video_rotation, int render_rotation) override;

  int32_t FullScreenRender(void* window, bool enable) { return -1; }
  int32_t SetIgnoreUIOrientation(bool ignore) { return 0; }

 private:
  const bool full_screen_;
  std::mutex lock_;
  int32_t id_;
  void* container_ = nullptr;  // retained
  std::unique_ptr<VideoRenderNSOpenGL> renderer_;
};

}  // namespace VoctaRTC
