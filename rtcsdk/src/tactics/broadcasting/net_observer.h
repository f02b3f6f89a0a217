#pragma once

#include <vector>

#include "tactics/broadcasting/frame_rate_control.h"
#include "tactics/net_observer_base.h"

namespace vocta::rtc::netob::broadcasting {

// The tactics engine of a broadcaster. It leaves the audio alone, and sends as many video frames as the line
// carries.
class NetObserver : public NetObserverBase {
 public:
  explicit NetObserver(CallContext& context);
  ~NetObserver() override;

  int onOutgoingAudio(AudioLinkPacket& packet) override;
  int onOutgoingVideo(VideoLinkPacket& packet) override;

 private:
  // What was sent between two of the media engine's reports. A sequence number counts once.
  class SentPackets {
   public:
    void add(const LinkPacket& packet);
    // Returns the rate of the last two seconds, and starts anew.
    uint32_t takeKbps();

   private:
    std::vector<uint16_t> m_lengths = std::vector<uint16_t>(UINT16_MAX + 1);  // by sequence number
    uint32_t m_bytes = 0;
  };

  Losses ownLosses() const override;
  Grades ownGrades() const override;
  Grades peerGrades(const AudioPeerStats& peer) const override;
  int32_t wantedCopies(uint32_t uplinkLoss) const override {
    return static_cast<int32_t>(uplinkLoss % 30 + 1);
  }
  uint32_t codecId() const override;
  bool reportsSummaries() const override { return false; }
  std::string fecText() const override { return {}; }
  void onJoinChannel(const JoinChannelCommand& request) override;
  void onVideoProfileApplied(const VideoSettings& profile);
  void onLinkQos(uint32_t linkId, const LinkQuality& quality) override;
  void onVideoStat(const std::shared_ptr<VideoStatsReport>& report) override;

  void logVideoStat(const VideoStatsReport& report, uint32_t videoKbps);
  void handleVideoBandwidth(uint32_t estimateKbps);
  void setVideoSettings(const VideoSettings& settings) const;

  FrameRateControl m_frameRate{VideoSettings()};             // with the call's profile from the join on
  LinkStats m_videoLinkStats{LinkStats::Expiry::kByOldest};  // of all links together
  SentPackets m_audioOut;
  SentPackets m_videoOut;
};

}  // namespace vocta::rtc::netob::broadcasting
