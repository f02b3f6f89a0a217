#include "modules/rtp_rtcp/receiver/receive_statistics.h"
#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {
namespace {

class NullRtpData final : public RtpData {
  int32_t OnReceivedPayloadData(std::span<const uint8_t>, const VrtcRTPHeader&) override { return 0; }
  bool OnRecoveredPacket(std::span<const uint8_t>) override { return true; }
};

class NullRtpFeedback final : public RtpFeedback {
  int32_t OnInitializeDecoder(int32_t, int8_t, const char*, int32_t, uint8_t, uint32_t) override { return 0; }
  void OnIncomingSSRCChanged(int32_t, uint32_t) override {}
  void OnIncomingCSRCChanged(int32_t, uint32_t, bool) override {}
  void ResetStatistics(uint32_t) override {}
};

class NullRtpAudioFeedback final : public RtpAudioFeedback {
  void OnPlayTelephoneEvent(int32_t, uint8_t, uint16_t, uint8_t) override {}
};

class NullReceiveStatistics final : public ReceiveStatistics {
  int32_t TimeUntilNextProcess() override { return 0; }
  int32_t Process() override { return 0; }
  void IncomingPacket(const RTPHeader&, size_t, bool) override {}
  void ChangeSsrc(uint32_t, uint32_t) override {}
  StatisticianMap GetActiveStatisticians() const override { return {}; }
  StreamStatistician* GetStatistician(uint32_t) const override { return nullptr; }
  void SetMaxReorderingThreshold(int32_t) override {}
};

// Never destroyed, since modules may outlive static objects.
template <class T>
T* Shared() {
  static T* const object = new T;
  return object;
}

}  // namespace

RtpData* NullObjectRtpData() { return Shared<NullRtpData>(); }
RtpFeedback* NullObjectRtpFeedback() { return Shared<NullRtpFeedback>(); }
RtpAudioFeedback* NullObjectRtpAudioFeedback() { return Shared<NullRtpAudioFeedback>(); }
ReceiveStatistics* NullObjectReceiveStatistics() { return Shared<NullReceiveStatistics>(); }

}  // namespace VoctaRTC
