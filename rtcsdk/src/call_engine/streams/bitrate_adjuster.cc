#include "call_engine/streams/bitrate_adjuster.h"

#include <algorithm>

#include "context/call_context.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {

BitrateAdjuster::BitrateAdjuster(CallContext& context) : m_context(context) {
  VideoSettings profile;
  if (context.getVideoProfile(profile)) m_maxKbps = m_currentKbps = profile.bitrateKbps;
  context.signals().videoProfileApplied.connect(
      this, [this](const VideoSettings& applied) { m_maxKbps = m_currentKbps = applied.bitrateKbps; });
  context.signals().vosQualityGrade.connect(this, &BitrateAdjuster::onStreamStats);
}

void BitrateAdjuster::onStreamStats(int, const VosStreamStatList& stats) {
  constexpr int kGoodLoss = 4;
  constexpr int kBadLoss = 15;
  constexpr int kLeastKbps = 10;  // from less no tenth leads up again
  if (stats.streams.empty()) return;
  const StreamStat& last = stats.streams.back();
  if (last.loss <= kGoodLoss) {
    if (m_currentKbps >= static_cast<int>(m_maxKbps * 0.95)) return;
    // A tenth of a low rate is never as much as 20, and an encoder that shows few pictures seldom uses all of
    // it.
    const bool isLow = m_currentKbps < 210;
    const int usedKbps = isLow ? m_currentKbps : std::min<int>(last.receivedKbps, m_currentKbps);
    const int raised = static_cast<int>(usedKbps * 1.1);
    if (raised > m_currentKbps + (isLow ? 0 : 20)) apply(raised);
  } else if (last.loss >= kBadLoss && last.sustainableKbps >= kLeastKbps) {
    apply(static_cast<int>(std::min<int>(last.sustainableKbps, m_currentKbps) * 1.05));
  }
}

void BitrateAdjuster::apply(int bitrateKbps) {
  if (MediaEngineControl* media = m_context.mediaEngine()) {
    VideoSettings settings;
    settings.bitrateKbps = bitrateKbps;
    media->setVideoSettings(settings);
  }
  m_currentKbps = bitrateKbps;
}

}  // namespace vocta::rtc
