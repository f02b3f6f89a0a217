/*
 * Holds what a receiver remembers from one packet to the next, and splits the handling of a packet
 * into private steps that IncomingRtpPacket runs in a fixed order. The steps take the lock
 * themselves, so none of them is called with it held. What differs by medium is left to the
 * strategy that the receiver owns.
 */
#pragma once

#include "modules/rtp_rtcp/receiver/rtp_receiver_strategy.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

class RtpReceiverImpl final : public RtpReceiver {
 public:
  RtpReceiverImpl(int32_t id, Clock& clock, RtpFeedback& feedback, RTPPayloadRegistry& registry,
                  std::unique_ptr<RTPReceiverStrategy> strategy);
  ~RtpReceiverImpl() override;

  int32_t RegisterReceivePayload(std::string_view name, int8_t payload_type, uint32_t frequency,
                                 uint8_t channels, uint32_t rate) override;
  int32_t DeRegisterReceivePayload(int8_t payload_type) override;
  bool IncomingRtpPacket(const RTPHeader& header, std::span<const uint8_t> payload, PayloadUnion specifics,
                         bool in_order, int64_t arrival_time_ms, uint8_t source_version) override;
  NACKMethod NACK() const override;
  void SetNACKStatus(NACKMethod method) override;
  uint32_t Timestamp() const override;
  int64_t LastReceivedTimeMs() const override;
  uint32_t SSRC() const override;
  std::vector<uint32_t> CSRCs() const override;
  int32_t Energy(std::span<uint8_t> energies) const override { return strategy_->Energy(energies); }
  TelephoneEventHandler* GetTelephoneEventHandler() override { return strategy_->GetTelephoneEventHandler(); }

 private:
  // Carries the caller's specifics into CheckPayloadChanged and its findings back out.
  struct PayloadCheck {
    PayloadUnion specifics = {};
    bool is_red = false;
    bool reset_statistics = false;
  };
  // The sequence number moves with each packet in order, the other two only when a new timestamp
  // begins.
  struct LastInOrder {
    uint32_t timestamp = 0;
    uint16_t sequence_number = 0;
    int64_t frame_time_ms = 0;
  };

  void CheckSSRCChanged(const RTPHeader& header);
  // False refuses the packet.
  bool CheckPayloadChanged(const RTPHeader& header, uint8_t first_payload_byte, PayloadCheck& check);
  void CheckCSRC(const RTPHeader& header);
  // Reports the nonzero entries of `csrcs` that `others` lacks, and returns whether there were
  // any.
  bool ReportMissingFrom(std::span<const uint32_t> others, std::span<const uint32_t> csrcs, bool added);
  bool IsFirstPacketOfFrame(const RTPHeader& header) const;
  void NoteAccepted(const RTPHeader& header, bool in_order, int64_t now_ms);

  const int32_t id_;
  Clock& clock_;
  RtpFeedback& feedback_;
  RTPPayloadRegistry& registry_;
  const std::unique_ptr<RTPReceiverStrategy> strategy_;

  // Of the callbacks, only ResetStatistics for a change of SSRC runs under it.
  mutable CriticalSection lock_;
  // Tells a receiver without packets from one whose last timestamp and sequence number are really
  // 0. A change of SSRC doesn't clear it.
  bool has_received_ = false;
  uint32_t ssrc_ = 0;
  // How many entries of csrcs_ count; IncomingRtpPacket keeps it within the array.
  uint8_t csrc_count_ = 0;
  std::array<uint32_t, kRtpCsrcSize> csrcs_ = {};
  LastInOrder last_;
  // Belongs to the registry's last received type. A new registration clears that type, so the next
  // packet fetches the specifics again.
  PayloadUnion last_specifics_;
  NACKMethod nack_method_ = kNackOff;
};

}  // namespace VoctaRTC
