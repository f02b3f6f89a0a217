/*
 * Gives each stream a helper with a renderer from the globally registered factory and keeps the
 * helpers in streams_. Init only checks that a factory is registered; AddIncomingRenderStream
 * fetches it again, creates and initializes the renderer, and returns a pointer that stays valid
 * until DeleteIncomingRenderStream or destruction. The map is used under lock_, while id_ and
 * window_ change without it.
 */
#include "modules/video_render/external/video_render_external_impl.h"

#include <utility>

#include "modules/video_render/video_render.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

void VideoRenderExternalImpl::LogError(const char* text) const {
  Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s", text);
}

int32_t VideoRenderExternalImpl::Init() {
  if (vocta::media::getExternalVideoRenderFactory()) return 0;
  LogError("External video renderer creator is not specified");
  return -1;
}

int32_t VideoRenderExternalImpl::ChangeUniqueId(int32_t id) {
  id_ = id;
  return 0;
}

int32_t VideoRenderExternalImpl::ChangeWindow(void* window) {
  window_ = window;
  return 0;
}

VideoRenderCallback* VideoRenderExternalImpl::AddIncomingRenderStream(StreamId stream_id, uint32_t z_order,
                                                                      const RenderRect& rect,
                                                                      int render_mode) {
  const auto factory = vocta::media::getExternalVideoRenderFactory();
  // Read once, so that the check and the context below see the same window even if ChangeWindow
  // runs meanwhile.
  void* const window = window_;
  if (!factory || !window) {
    LogError(factory ? "window of External video renderer is not specified"
                     : "External video renderer factory is not specified");
    return nullptr;
  }
  std::scoped_lock hold(lock_);
  const uint32_t uid = UserOfStream(stream_id);
  // A repeated add returns the existing helper and ignores the new z_order, rect and render_mode.
  if (streams_.contains(stream_id)) {
    Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, id_, "Render Channel already exists for streamId: %d",
               uid);
    return streams_[stream_id].get();
  }

  auto helper = std::make_unique<ExternalVideoRenderHelper>(*this, /*mirrored=*/rect.left > rect.right);
  vocta::media::ExternalRenderContext context = {helper.get(), window,   render_mode, z_order,
                                                 rect.left,    rect.top, rect.right,  rect.bottom};
  vocta::media::ExternalVideoRenderer* const renderer = factory->createRenderer(&context);
  if (!renderer) {
    Trace::Add(kTraceError, kTraceVideoRenderer, id_, "Render channel creation failed for stream id: %d",
               uid);
    return nullptr;
  }
  // Comes before initialize, so that the helper already has its renderer if that fails and the
  // helper is destroyed on return.
  helper->Adopt(renderer);
  if (renderer->initialize() != 0) {
    Trace::Add(kTraceError, kTraceVideoRenderer, id_,
               "Render channel initialization failed for stream id: %d", uid);
    return nullptr;
  }
  // Stored only on success, so an id that failed can be added again.
  return (streams_[stream_id] = std::move(helper)).get();
}

// Destroys the helper, so the pointer that AddIncomingRenderStream returned must no longer be in
// use.
int32_t VideoRenderExternalImpl::DeleteIncomingRenderStream(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  return streams_.erase(stream_id) != 0 ? 0 : -1;
}

int32_t VideoRenderExternalImpl::GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order,
                                                                   RenderRect& rect) {
  Trace::Add(kTraceError, kTraceVideoRenderer, id_,
             "No VideoRenderCallbackHelper object exists for stream id: %d", UserOfStream(stream_id));
  return -1;
}

int32_t VideoRenderExternalImpl::GetGraphicsMemory(uint64_t& total, uint64_t& available) {
  total = available = 0;
  return -1;
}

int32_t VideoRenderExternalImpl::SetRotateInfo(int video_rotation, int render_rotation) {
  std::scoped_lock hold(lock_);
  if (streams_.empty()) return -1;
  // The map is ordered by id, so this is the lowest id, not the stream added first.
  streams_.begin()->second->SetRenderRotation(render_rotation);
  return 0;
}

}  // namespace VoctaRTC
