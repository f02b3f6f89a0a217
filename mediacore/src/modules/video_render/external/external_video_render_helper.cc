#include "modules/video_render/external/external_video_render_helper.h"

#include <utility>

#include "modules/video_render/external/video_frame_helper.h"

namespace VoctaRTC {

ExternalVideoRenderHelper::~ExternalVideoRenderHelper() {
  if (renderer_) renderer_->release();
}

int32_t ExternalVideoRenderHelper::RenderFrame(StreamId stream_id, I420VideoFrame& frame) {
  if (!renderer_) return -1;
  VideoFrameHelper lent(frame);
  return renderer_->renderFrame(&lent, frame.get_rotation() - render_rotation_, mirrored_);
}

bool ExternalVideoRenderHelper::CheckViewSizeChanged(int& width, int& height) {
  std::scoped_lock hold(view_lock_);
  if (!std::exchange(view_size_changed_, false)) return false;
  width = view_width_;
  height = view_height_;
  return true;
}

void ExternalVideoRenderHelper::onViewSizeChanged(int width, int height) {
  std::scoped_lock hold(view_lock_);
  if (width == view_width_ && height == view_height_) return;
  view_width_ = width;
  view_height_ = height;
  view_size_changed_ = true;
}

}  // namespace VoctaRTC
