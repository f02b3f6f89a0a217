#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <string_view>

#include "modules/rtp_rtcp/formats/rtp_payload.h"
#include "modules/rtp_rtcp/sender/dtmf_queue.h"
#include "modules/rtp_rtcp/sender/rtp_sender_interface.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

class Clock;

// Turns audio frames into RTP packets, with redundancy (RFC 2198), the audio level (RFC 6464) and telephone
// events (RFC 4733). Calls don't use it: the voice engine has a packet format of its own. Results are 0 or
// -1, and a payload type of -1 is none. Frames come from one thread; everything else may be called from any.
class RTPSenderAudio final : public DTMFqueue {
 public:
  RTPSenderAudio(int32_t id, Clock* clock, RTPSenderInterface* rtp_sender)
      : id_(id), clock_(*clock), rtp_sender_(*rtp_sender) {}

  int32_t RegisterAudioCallback(RtpAudioFeedback* feedback);
  // "telephone-event" gets no record.
  int32_t RegisterAudioPayload(std::string_view name, int8_t payload_type, uint32_t frequency,
                               uint8_t channels, uint32_t rate, std::optional<RtpUtility::Payload>& payload);
  void SetAudioFrequency(uint32_t hz) { frequency_ = hz; }
  uint32_t AudioFrequency() const { return frequency_; }
  int32_t SetAudioPacketSize(uint16_t samples);

  int32_t SetRED(int8_t payload_type);
  // Fails while RED is off.
  int32_t RED(int8_t& payload_type) const;
  int32_t SetAudioLevelIndicationStatus(bool enable, uint8_t id);
  int32_t AudioLevelIndicationStatus(bool& enabled, uint8_t& id) const;
  // The level is 0 to 127 dB below the overload point.
  int32_t SetAudioLevel(uint8_t level_dbov);

  int32_t SendTelephoneEvent(uint8_t key, uint16_t time_ms, uint8_t level);
  bool SendTelephoneEventActive(int8_t& key) const;

  // While an event lasts, frames only give it the time. With fragments, the first is the frame and the second
  // the redundant copy of the one before.
  int32_t SendAudio(const OutgoingFrame& frame);

 private:
  // The event that is being sent, or was last.
  struct RunningEvent {
    bool on = false;
    Event request = {};
    uint32_t timestamp = 0;  // where its present segment began
    uint32_t length = 0;     // in samples, from there
  };
  struct EventPacket {
    uint32_t timestamp;
    uint16_t duration;
    bool ended;
  };

  void StartNextEvent(uint32_t timestamp);
  std::optional<int32_t> ContinueEvent(const OutgoingFrame& frame);
  int32_t SendTelephoneEventPacket(const EventPacket& event);

  bool MarkerBit(FrameType frame_type, int8_t payload_type);
  size_t AppendAudioLevel(PacketBuffer& packet, size_t header_length, FrameType frame_type) const;

  const int32_t id_;
  Clock& clock_;
  RTPSenderInterface& rtp_sender_;
  std::atomic<uint32_t> frequency_ = 8000;
  std::atomic<uint16_t> packet_size_ = 160;
  std::atomic<int8_t> event_payload_type_ = -1;
  std::atomic<int8_t> red_payload_type_ = -1;
  std::atomic<uint8_t> audio_level_ = 0;

  CriticalSection feedback_lock_;
  RtpAudioFeedback* feedback_ = nullptr;

  // The RTP sender calls in under its own lock, so it isn't called under this one.
  mutable std::mutex send_lock_;
  RunningEvent event_;
  int64_t time_last_event_ended_ms_ = 0;
  uint32_t timestamp_last_event_sent_ = 0;
  std::array<int8_t, 4> comfort_noise_types_ = {-1, -1, -1, -1};  // by frequency
  bool audio_level_on_ = false;
  uint8_t audio_level_id_ = 0;

  // For the frames' thread alone.
  bool inband_vad_active_ = false;
  int8_t last_payload_type_ = -1;
};

}  // namespace VoctaRTC
