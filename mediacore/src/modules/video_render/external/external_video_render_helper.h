#pragma once

#include <atomic>
#include <mutex>

#include "mediacore/i_video_render.h"
#include "modules/video_render/platform_video_renderer.h"

namespace VoctaRTC {

// Stands between one stream and the application's renderer for it.
class ExternalVideoRenderHelper final : public VideoRenderCallback,
                                        public vocta::media::ExternalRenderViewListener {
 public:
  ExternalVideoRenderHelper(PlatformVideoRenderer& owner, bool mirrored)
      : owner_(owner), mirrored_(mirrored) {}
  ~ExternalVideoRenderHelper() override;

  // Called before the first frame. The renderer is released with this object.
  void Adopt(vocta::media::ExternalVideoRenderer* renderer) { renderer_ = renderer; }
  void SetRenderRotation(int degrees) { render_rotation_ = degrees; }

  int32_t RenderFrame(StreamId stream_id, I420VideoFrame& frame) override;
  bool CheckViewSizeChanged(int& width, int& height) override;

  void onViewSizeChanged(int width, int height) override;
  void onViewDestroyed() override { owner_.ChangeWindow(nullptr); }

 private:
  PlatformVideoRenderer& owner_;
  const bool mirrored_;
  vocta::media::ExternalVideoRenderer* renderer_ = nullptr;
  std::atomic<int> render_rotation_ = 0;

  std::mutex view_lock_;
  int view_width_ = 640;
  int view_height_ = 480;
  bool view_size_changed_ = true;
};

}  // namespace VoctaRTC
