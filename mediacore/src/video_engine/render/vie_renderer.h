#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "modules/video_render/video_render.h"
#include "video_engine/vie_frame_provider_base.h"

namespace VoctaRTC {

class ViERenderManager;

// Leads a provider's frames into one stream of a render module, and steers that stream. Results are the
// module's.
class ViERenderer final : public ViEFrameCallback {
 public:
  // Adds the stream; returns null when the module refuses it. Module and manager must outlive the renderer.
  static std::unique_ptr<ViERenderer> CreateViERenderer(StreamId render_id, int32_t engine_id,
                                                        VideoRender& module, ViERenderManager& manager,
                                                        uint32_t z_order, const RenderRect& rect,
                                                        int render_mode);
  ~ViERenderer() override { module_.DeleteIncomingRenderStream(render_id_); }

  VideoRender& RenderModule() { return module_; }

  int32_t StartRender() { return module_.StartRender(render_id_); }
  int32_t StopRender() { return module_.StopRender(render_id_); }
  int32_t SetExpectedRenderDelay(int delay_ms) {
    return module_.SetExpectedRenderDelay(render_id_, delay_ms);
  }
  int32_t GetExpectedRenderDelay() { return module_.GetExpectedRenderDelay(render_id_); }
  int32_t GetLastRenderedFrame(StreamId id, I420VideoFrame& frame) {
    return module_.GetLastRenderedFrame(id, frame);
  }
  int32_t SetRenderStartImage(const I420VideoFrame& image) {
    return module_.SetStartImage(render_id_, image);
  }
  int32_t SetRenderOverflowMode(StreamId id, int mode) { return module_.SetRenderOverflowMode(id, mode); }
  int32_t SetViewOrientation(StreamId id, int orientation) {
    return module_.SetViewOrientation(id, orientation);
  }
  int32_t SetCameraOrientation(int rotation, int device) {
    return module_.SetCameraOrientation(rotation, device);
  }
  // Only a change reaches the module.
  int32_t SetRotateInfo(int video_rotation, int render_rotation);

  void DeliverFrame(StreamId id, I420VideoFrame& frame, std::span<const uint32_t> csrcs) override;
  bool ProcessVideoFrame(I420VideoFrame&) override { return true; }
  void DelayChanged(int, int) override {}
  // A view never changes what the camera is asked for.
  int GetPreferedFrameSettings(FrameFormat&) override { return -1; }
  // Ends this renderer.
  void ProviderDestroyed(int provider_id) override;

 private:
  ViERenderer(StreamId render_id, VideoRender& module, ViERenderManager& manager, VideoRenderCallback& stream)
      : render_id_(render_id), module_(module), manager_(manager), stream_(stream) {}

  const StreamId render_id_;
  VideoRender& module_;
  ViERenderManager& manager_;
  VideoRenderCallback& stream_;
  std::pair<int, int> rotations_ = {-1, -1};
};

}  // namespace VoctaRTC
