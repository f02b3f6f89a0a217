#include "video_engine/render/vie_renderer.h"

#include "video_engine/render/vie_render_manager.h"

namespace VoctaRTC {

std::unique_ptr<ViERenderer> ViERenderer::CreateViERenderer(StreamId render_id, int32_t engine_id,
                                                            VideoRender& module, ViERenderManager& manager,
                                                            uint32_t z_order, const RenderRect& rect,
                                                            int render_mode) {
  VideoRenderCallback* const stream = module.AddIncomingRenderStream(render_id, z_order, rect, render_mode);
  if (!stream) return nullptr;
  return std::unique_ptr<ViERenderer>(new ViERenderer(render_id, module, manager, *stream));
}

int32_t ViERenderer::SetRotateInfo(int video_rotation, int render_rotation) {
  const std::pair rotations(video_rotation, render_rotation);
  if (std::exchange(rotations_, rotations) == rotations) return 0;
  return module_.SetRotateInfo(video_rotation, render_rotation);
}

void ViERenderer::DeliverFrame(StreamId id, I420VideoFrame& frame, std::span<const uint32_t>) {
  if (id == render_id_) stream_.RenderFrame(id, frame);
}

void ViERenderer::ProviderDestroyed(int) { manager_.RemoveRenderStream(render_id_); }

}  // namespace VoctaRTC
