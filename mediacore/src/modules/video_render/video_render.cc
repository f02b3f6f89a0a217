#include "modules/video_render/video_render.h"

#include "modules/video_render/external/video_render_external_impl.h"
#include "modules/video_render/mac/video_render_mac_cocoa_impl.h"
#include "modules/video_render/video_render_impl.h"

namespace vocta::media {
namespace {

[[clang::no_destroy]] VoctaRTC::ApplicationHook<ExternalRenderFactory> s_externalVideoRenderFactory;

}  // namespace

void setExternalVideoRenderFactory(ExternalRenderFactory* factory) {
  s_externalVideoRenderFactory.Set(factory);
}
VoctaRTC::ApplicationHook<ExternalRenderFactory>::Held getExternalVideoRenderFactory() {
  return s_externalVideoRenderFactory.Hold();
}

}  // namespace vocta::media

namespace VoctaRTC {

std::unique_ptr<VideoRender> VideoRender::CreateVideoRender(int32_t id, void* window, bool full_screen,
                                                            VideoRenderType type) {
  std::unique_ptr<PlatformVideoRenderer> renderer;
  if (type == kRenderExternal || vocta::media::getExternalVideoRenderFactory()) {
    renderer = std::make_unique<VideoRenderExternalImpl>(id, window, full_screen);
  } else if (type == kRenderCocoa || type == kRenderDefault) {
    renderer = std::make_unique<VideoRenderMacCocoaImpl>(id, window, full_screen);
  }
  return std::make_unique<ModuleVideoRenderImpl>(id, window, std::move(renderer));
}

void VideoRender::EmptyWindow(void* window) {
  if (!vocta::media::getExternalVideoRenderFactory()) VideoRenderMacCocoaImpl::EmptyContainer(window);
}

}  // namespace VoctaRTC
