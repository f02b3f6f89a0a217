#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "modules/video_render/video_render.h"
#include "video_engine/render/vie_renderer.h"
#include "video_engine/video_trace.h"
#include "video_engine/vie_manager_base.h"

namespace VoctaRTC {

// The engine's render streams, each with a render module of its own. Callable from any thread. Results are 0,
// or -1.
class ViERenderManager : public ViEManagerBase {
 public:
  explicit ViERenderManager(int32_t engine_id);
  ~ViERenderManager();

  // Returns null when the id is taken or the window can't be drawn into. The stream is stopped at first. The
  // other streams are served meanwhile.
  ViERenderer* AddRenderStream(VideoRenderListener* listener, StreamId render_id, VideoRenderType type,
                               void* window, uint32_t z_order, const RenderRect& rect, int render_mode);
  // Waits for every ViERenderManagerScoped, and then, holding no lock, for the stream's thread. Always
  // returns 0.
  int32_t RemoveRenderStream(StreamId render_id);

  // The module isn't owned. From the first one on, a removed stream's module stays until the manager ends.
  int32_t RegisterVideoRenderModule(VideoRender* module);
  int32_t DeRegisterVideoRenderModule(VideoRender* module);

  int32_t SetRenderOverflowMode(StreamId render_id, int mode);
  // Turns all streams, and returns the sum of their results.
  int32_t SetViewOrientation(int32_t ignored, int orientation);

 private:
  friend class ViERenderManagerScoped;

  struct ModuleEntry {
    VideoRender* module;
    std::unique_ptr<VideoRender> owned;  // unless it was registered
  };

  ViERenderer* ViERenderPtr(StreamId render_id) const;
  std::unique_ptr<ViERenderer> TakeRenderer(StreamId render_id);
  std::unique_ptr<VideoRender> TakeModuleIfUnused(VideoRender& module);

  const int32_t engine_id_;
  const ViETrace trace_;
  std::mutex add_lock_;  // one stream is added at a time
  mutable std::mutex list_lock_;
  std::vector<ModuleEntry> modules_;
  std::map<StreamId, std::unique_ptr<ViERenderer>> renderers_;
  bool use_external_module_ = false;
};

// The renderers that it hands out stay while it lives.
class ViERenderManagerScoped : public ViEManagerScopedBase {
 public:
  explicit ViERenderManagerScoped(const ViERenderManager& manager)
      : ViEManagerScopedBase(manager), manager_(manager) {}

  // Returns null where there is none.
  ViERenderer* Renderer(StreamId render_id) const { return manager_.ViERenderPtr(render_id); }

 private:
  const ViERenderManager& manager_;
};

}  // namespace VoctaRTC
