#include "video_engine/render/vie_render_manager.h"

#include <algorithm>
#include <utility>

namespace VoctaRTC {

ViERenderManager::ViERenderManager(int32_t engine_id) : engine_id_(engine_id), trace_{ViEId(engine_id)} {
  trace_(kTraceMemory, "ViERenderManager::ViERenderManager(engine_id: %d) - Constructor", engine_id);
}

ViERenderManager::~ViERenderManager() {
  trace_(kTraceInfo, "[DEBUGG] ViERenderManager Destructor, engine_id: %d", engine_id_);
  while (!renderers_.empty()) RemoveRenderStream(renderers_.begin()->first);
}

ViERenderer* ViERenderManager::AddRenderStream(VideoRenderListener* listener, StreamId render_id,
                                               VideoRenderType type, void* window, uint32_t z_order,
                                               const RenderRect& rect, int render_mode) {
  std::scoped_lock hold_add(add_lock_);
  if (ViERenderPtr(render_id)) {
    trace_(kTraceError, "Render stream already exists");
    return nullptr;
  }
  auto module = VideoRender::CreateVideoRender(trace_.id, window, /*full_screen=*/false, type);
  module->SetListener(listener);
  auto renderer =
      ViERenderer::CreateViERenderer(render_id, engine_id_, *module, *this, z_order, rect, render_mode);
  if (!renderer) {
    const ViETrace stream_trace{ViEId(engine_id_, static_cast<uint16_t>(render_id))};
    stream_trace(kTraceError, "Could not create new render stream");
    return nullptr;
  }
  std::scoped_lock hold(list_lock_);
  modules_.push_back({module.get(), std::move(module)});
  return (renderers_[render_id] = std::move(renderer)).get();
}

int32_t ViERenderManager::RemoveRenderStream(StreamId render_id) {
  // The stream's thread may be in the listener, which may be asking this manager: it's ended without a lock.
  std::unique_ptr<ViERenderer> renderer = TakeRenderer(render_id);
  if (!renderer) {
    trace_(kTraceWarning, "No renderer for this stream found, channel_id");
    return 0;
  }
  VideoRender& module = renderer->RenderModule();
  renderer.reset();
  VideoRender::DestroyVideoRender(TakeModuleIfUnused(module));
  return 0;
}

std::unique_ptr<ViERenderer> ViERenderManager::TakeRenderer(StreamId render_id) {
  const ViEManagerWriteScoped no_users(*this);
  std::scoped_lock hold(list_lock_);
  auto entry = renderers_.extract(render_id);
  return entry ? std::move(entry.mapped()) : nullptr;
}

std::unique_ptr<VideoRender> ViERenderManager::TakeModuleIfUnused(VideoRender& module) {
  std::scoped_lock hold(list_lock_);
  if (use_external_module_ || module.GetNumIncomingRenderStreams() != 0) return nullptr;
  const auto entry = std::ranges::find(modules_, &module, &ModuleEntry::module);
  std::unique_ptr<VideoRender> taken = std::move(entry->owned);
  modules_.erase(entry);
  return taken;
}

int32_t ViERenderManager::RegisterVideoRenderModule(VideoRender* module) {
  std::scoped_lock hold(list_lock_);
  for (const ModuleEntry& entry : modules_) {
    if (entry.module->Window() != module->Window()) continue;
    return trace_.Fail(
        "A module is already registered for this window (window=%p, current module=%p, registrant module=%p.",
        module->Window(), static_cast<void*>(entry.module), static_cast<void*>(module));
  }
  modules_.push_back({module, nullptr});
  use_external_module_ = true;
  return 0;
}

int32_t ViERenderManager::DeRegisterVideoRenderModule(VideoRender* module) {
  std::scoped_lock hold(list_lock_);
  if (const uint32_t streams = module->GetNumIncomingRenderStreams(); streams != 0) {
    return trace_.Fail("There are still %d streams in this module, cannot de-register", streams);
  }
  const auto is_it = [&](const ModuleEntry& entry) { return entry.module == module && !entry.owned; };
  return std::erase_if(modules_, is_it) != 0 ? 0 : trace_.Fail("Module not registered");
}

int32_t ViERenderManager::SetRenderOverflowMode(StreamId render_id, int mode) {
  std::scoped_lock hold(list_lock_);
  if (!renderers_.contains(render_id)) return trace_.Fail("Render stream does NOT exist");
  renderers_[render_id]->SetRenderOverflowMode(render_id, mode);
  return 0;
}

int32_t ViERenderManager::SetViewOrientation(int32_t ignored, int orientation) {
  std::scoped_lock hold(list_lock_);
  int32_t sum = 0;
  for (const auto& [render_id, renderer] : renderers_)
    sum += renderer->SetViewOrientation(render_id, orientation);
  return sum;
}

ViERenderer* ViERenderManager::ViERenderPtr(StreamId render_id) const {
  std::scoped_lock hold(list_lock_);
  const auto found = renderers_.find(render_id);
  return found == renderers_.end() ? nullptr : found->second.get();
}

}  // namespace VoctaRTC
