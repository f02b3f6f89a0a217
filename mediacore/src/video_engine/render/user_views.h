#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "video_engine/capture/capture_device.h"
#include "video_engine/participants/participant.h"
#include "video_engine/render/render_events.h"
#include "video_engine/render/vie_render_manager.h"
#include "video_engine/render/vie_renderer.h"

namespace vocta::media {

// Shows the users in the views that are bound for them: the local one from the capturer, the others from
// their decoders. Results are those of IVideoEngine.
//
// For one thread at a time, but for the decoded frames and the render delay.
class UserViews {
 public:
  UserViews(const VideoContext& context, CaptureDevice& device, VideoStatistics& statistics,
            StreamSelector& selector);

  // --- The preview
  // The first begins the preview anew when it would look otherwise.
  int startLocalRender();
  int doStartLocalRender();
  int stopLocalRender();
  int enableLocalVideoRender(bool enable);
  bool isLocalRendering() const { return m_views.contains(kLocalUid); }

  // --- Remote users
  // Where their frames go in, with the user as the target.
  VoctaRTC::ViEFrameProviderBase& decodedFrames() { return m_decodedFrames; }
  // Called also after the user's view has changed.
  int startRemoteRender(uint32_t uid);
  // The last picture, also of those that still come, is shown when the user's renderer starts again.
  int stopRemoteRenderWithUid(uint32_t uid);
  void EnableRemoteVideo(uint32_t uid, bool enable);
  bool hasRenderer(uint32_t uid) const { return m_views.contains(uid); }
  // True from the start of a renderer until, with no video left, no renderer is left either.
  bool isRemoteRendering() const { return m_isRemoteRendering; }
  void updateRemoteRendering();
  // How long the user's pictures are held back. Without a renderer the first returns 0, the second -1.
  int renderDelayMs(uint32_t uid);
  int setRenderDelayMs(uint32_t uid, int delayMs);

  // --- How they are shown. Mirroring counts from a renderer's next start.
  void setLocalMirror(bool mirrored) { m_mirrorsLocal = mirrored; }
  void setRemoteMirror(bool mirrored) { m_mirrorsRemote = mirrored; }
  int SwitchViewByUid(uint32_t first, uint32_t second);
  int setRenderMode(uint32_t uid, int mode);
  int setRenderRotation(int degrees);
  int setViewOrientation(uint32_t uid, int orientation);

 private:
  class DecodedFrames final : public VoctaRTC::ViEFrameProviderBase {
   public:
    DecodedFrames() : ViEFrameProviderBase(VoctaRTC::kVideoEngineId, VoctaRTC::kVideoEngineId) {}

   private:
    int FrameCallbackChanged() override { return -1; }
    void OnFrameWithoutCallback(VoctaRTC::StreamId uid, VoctaRTC::I420VideoFrame& frame) override;
  };

  // A participant as a renderer starts for it.
  struct Showing {
    ViewReference view;
    int renderMode = 0;
    int rotation = 0;
    bool enabled = false;
    bool mustBeEmptied = false;  // the view, which may show somebody else's last picture
  };
  // What the three steps of a renderer's start report when they fail.
  struct Failures {
    VideoStatus notAdded;
    VideoStatus notStarted;
    VideoStatus notRegistered;
    const char* notRegisteredText;
  };

  static std::optional<Showing> makeBoundViewCurrent(uint32_t uid);
  bool mirrorsPreview() const { return m_device.index() == 0 && m_mirrorsLocal; }  // the front camera alone
  int startPreview(const Showing& showing);
  int doStartRemoteRender(uint32_t uid);
  VoctaRTC::ViERenderer* startRenderer(uint32_t uid, const Showing& showing, bool mirrored,
                                       VoctaRTC::ViEFrameProviderBase& provider, const Failures& failures);
  void removeRenderer(uint32_t uid);
  void stopInvisibleRenderers();
  VoctaRTC::ViERenderer* renderer(uint32_t uid);

  const VideoContext& m_context;
  CaptureDevice& m_device;
  StreamSelector& m_selector;
  RenderEvents m_events;
  DecodedFrames m_decodedFrames;
  std::map<uint32_t, ViewReference> m_views;  // of the users that have a renderer
  VoctaRTC::ViERenderManager m_renderers;

  bool m_isPreviewEnabled = true;
  bool m_isRemoteRendering = false;
  bool m_hasStartedRemote = false;
  bool m_mirrorsLocal = true;
  bool m_isPreviewMirrored = false;
  bool m_mirrorsRemote = false;
  int m_renderRotation = 0;
};

}  // namespace vocta::media
