#pragma once

#include "modules/video_render/video_render_defines.h"
#include "video_engine/statistics/stream_selector.h"
#include "video_engine/statistics/video_statistics.h"
#include "video_engine/video_context.h"

namespace vocta::media {

// Leads what the render threads notice to the listener, the statistics, the participants and the choice of
// streams.
class RenderEvents final : public VoctaRTC::VideoRenderListener {
 public:
  RenderEvents(const VideoContext& context, VideoStatistics& statistics, StreamSelector& selector)
      : m_context(context), m_statistics(statistics), m_selector(selector) {}

  void onFirstVideoFrameDrawed(VoctaRTC::StreamId stream, int width, int height) override;
  void onViewSizeChanged(uint32_t uid, int width, int height) override;
  void onNewPicRendered(uint32_t uid, int width, int height) override;
  void onRemoteVideoRenderStat(uint32_t uid, int width, int height, int delayMs) override {
    m_statistics.onRemoteVideoRenderStat(uid, {width, height}, delayMs);
  }
  void onRemoteVideoRenderRecvStat(uint32_t uid) override { m_statistics.onRemoteVideoRenderRecvStat(uid); }

 private:
  const VideoContext& m_context;
  VideoStatistics& m_statistics;
  StreamSelector& m_selector;
};

}  // namespace vocta::media
