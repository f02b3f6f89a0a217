#pragma once

#include "tactics/net_observer_base.h"

namespace vocta::rtc::netob {

// The tactics engine of a call among equals. From what the peers say of how they hear us, it chooses the
// codec and how often each frame is repeated; in a call without video it opens a second link while the first
// is bad.
//
// A member whose uplink is clean says nothing, so a clean call stays as it began, and a rule that was chosen
// in a bad time is taken back step by step.
class NetObserver : public NetObserverBase {
 public:
  explicit NetObserver(CallContext& context);
  ~NetObserver() override;

  void onPeerState(uint32_t uid, const PeerStateMessage& state) override;

 private:
  Losses ownLosses() const override;
  Grades ownGrades() const override;
  Grades peerGrades(const AudioPeerStats& peer) const override;
  int32_t wantedCopies(uint32_t uplinkLoss) const override;
  uint32_t codecId() const override { return tacticsCodecId(m_currentRule.codec); }
  bool reportsSummaries() const override { return true; }
  std::string fecText() const override { return " fec:" + std::to_string(m_sentVideo.fec()); }
  void onJoinChannel(const JoinChannelCommand& request) override;
  void onLinkQos(uint32_t linkId, const LinkQuality& quality) override;

  // Returns -1 when the user has told no loss.
  int32_t peerDownQos(uint32_t uid) const;
  bool hasVideo() const { return m_sendingVideo || m_videoStatReceived; }

  // --- The choice of a rule
  void onPeerAudioStat(const TacticsAudioStat& stat) override;
  void onConstraintAdded() override { choose(0, {}); }
  bool isHeld(const TacticsAudioStat& stat) const;
  void reconsider();
  TacticsRule describeCall() const;
  int32_t slowestPeerNetwork() const;
  void choose(uint32_t loss, TacticsRule query);
  std::optional<TacticsRule> matchRule(uint32_t loss, const TacticsRule& query) const;
  void apply(const TacticsRule& rule, uint32_t loss) const;

  // --- The second link
  void updateDualLink(uint32_t linkId);
  bool canOpenDualLink() const;
  bool canCloseDualLink(uint32_t linkId) const;
  void openDualLink();
  void closeOtherLinks(uint32_t keptId);

  std::optional<uint64_t> m_holdUntilMs;  // not set before the first rule is chosen
  int32_t m_networkAtChoice = 0;          // this client's
  bool m_dualLinkOn = false;
};

// Returns a grade from 1 (excellent) to 5 (very bad), or 0 for a number that can't be a loss.
int lossToQuality(uint32_t loss);

}  // namespace vocta::rtc::netob
