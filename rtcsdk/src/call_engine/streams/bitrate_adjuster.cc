#include "call_engine/streams/bitrate_adjuster.h"

#include <algorithm>

#include "context/call_context.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {

BitrateAdjuster::BitrateAdjuster(CallContext& context) : m_context(context) {
  VideoSettings profile;
  if (context.getVideoProfile(profile)) m_maxKbps = m_currentKbps = profile.bitrateKbps;
  context.signals().videoProfileApplied.connect(this, [this](const VideoSettings& applied) {
    m_maxKbps = applied.bitrateKbps;
    restore();
  });
  context.signals().vosQualityGrade.connect(this, &BitrateAdjuster::onStreamStats);
}

// With a preview the camera goes on into the next call, and nobody else would give it its bitrate back.
BitrateAdjuster::~BitrateAdjuster() { restore(); }

void BitrateAdjuster::onStreamStats(int, const VosStreamStatList& stats) {
  constexpr int kGoodLoss = 4;
  constexpr int kBadLoss = 15;
  constexpr int kLeastKbps = 10;  // from less no tenth leads up again
  constexpr double kExcess = 1.05;
  if (stats.streams.empty()) return;
  const StreamStat& last = stats.streams.back();
  if (last.loss <= kGoodLoss) {
    raise(last.receivedKbps);
  } else if (last.loss >= kBadLoss && last.sustainableKbps >= kLeastKbps) {
    apply(static_cast<int>(std::min<int>(last.sustainableKbps, m_currentKbps) * kExcess));
  }
}

void BitrateAdjuster::raise(int receivedKbps) {
  constexpr double kNearMaximum = 0.95;
  constexpr double kStep = 1.1;
  constexpr int kLeastGainKbps = 20;
  // A tenth of less is never more than that, and an encoder that shows few pictures seldom uses all of it.
  constexpr int kLowKbps = 210;
  if (m_currentKbps >= static_cast<int>(m_maxKbps * kNearMaximum)) return;
  if (m_currentKbps < kLowKbps) return apply(static_cast<int>(m_currentKbps * kStep));
  const int raised = static_cast<int>(std::min(receivedKbps, m_currentKbps) * kStep);
  if (raised > m_currentKbps + kLeastGainKbps) apply(raised);
}

void BitrateAdjuster::restore() {
  if (m_currentKbps != m_maxKbps) apply(m_maxKbps);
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
