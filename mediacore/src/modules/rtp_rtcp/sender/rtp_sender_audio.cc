#include "modules/rtp_rtcp/sender/rtp_sender_audio.h"

#include <algorithm>
#include <utility>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "modules/rtp_rtcp/ulpfec/red_format.h"
#include "system_wrappers/clock.h"

namespace VoctaRTC {
namespace {

using namespace RtpUtility;
using Fragment = RTPFragmentationHeader::Fragment;

constexpr uint32_t kComfortNoiseFrequencies[] = {8000, 16000, 32000, 48000};
constexpr int64_t kPauseBetweenEventsMs = 100;
constexpr uint32_t kMaxEventSegment = 0xFFFF;
constexpr int kEventEndPackets = 3;
constexpr uint8_t kEventEndBit = 0x80;
constexpr uint8_t kSpeechBit = 0x80;
constexpr SendOptions kAudioOptions{.storage = kAllowRetransmission, .priority = PacedSender::kHighPriority};

// Writes behind the header of a packet.
class PayloadWriter {
 public:
  PayloadWriter(PacketBuffer& packet, size_t header_length) : packet_(packet), length_(header_length) {}

  bool Add(std::span<const uint8_t> bytes) {
    if (bytes.size() > kIpPacketSize - length_) return false;
    std::ranges::copy(bytes, &packet_[length_]);
    length_ += bytes.size();
    return true;
  }
  bool Add(const Fragment& fragment, std::span<const uint8_t> frame) {
    return uint64_t{fragment.offset} + fragment.length <= frame.size() &&
           Add(frame.subspan(fragment.offset, fragment.length));
  }
  std::span<uint8_t> packet() const { return std::span(packet_).first(length_); }

 private:
  PacketBuffer& packet_;
  size_t length_;
};

// `red_offset` is how far the redundant fragment lies back, if it is to be sent.
bool WritePayload(PayloadWriter& writer, const OutgoingFrame& frame, std::optional<uint32_t> red_offset) {
  if (!frame.fragmentation || frame.fragmentation->fragments.empty()) return writer.Add(frame.payload);
  const std::vector<Fragment>& fragments = frame.fragmentation->fragments;
  const Fragment& primary = fragments[0];
  if (!red_offset || *red_offset > Red::kMaxTimestampOffset) {
    return writer.Add({&primary.payload_type, 1}) && writer.Add(primary, frame.payload);
  }
  const Fragment& redundant = fragments[1];
  if (fragments.size() != 2 || redundant.length > Red::kMaxBlockLength) return false;
  std::array<uint8_t, Red::kTwoBlocksHeaderSize> header;
  header.front() = Red::kMoreBlocksBit | redundant.payload_type;
  AssignUWord24ToBuffer(&header[1], *red_offset << Red::kLengthBits | redundant.length);
  header.back() = primary.payload_type;
  return writer.Add(header) && writer.Add(redundant, frame.payload) && writer.Add(primary, frame.payload);
}

}  // namespace

int32_t RTPSenderAudio::RegisterAudioCallback(RtpAudioFeedback* feedback) {
  std::scoped_lock hold(feedback_lock_);
  feedback_ = feedback;
  return 0;
}

int32_t RTPSenderAudio::RegisterAudioPayload(std::string_view name, int8_t payload_type, uint32_t frequency,
                                             uint8_t channels, uint32_t rate,
                                             std::optional<Payload>& payload) {
  if (HasPrefix(name, "telephone-event")) {
    event_payload_type_ = payload_type;
    return 0;
  }
  if (HasPrefix(name, "cn")) {
    const auto known = std::ranges::find(kComfortNoiseFrequencies, frequency);
    if (known == std::end(kComfortNoiseFrequencies)) return -1;
    std::scoped_lock hold(send_lock_);
    comfort_noise_types_[known - kComfortNoiseFrequencies] = payload_type;
  }
  payload = Payload::Audio(name, frequency, channels, rate);
  return 0;
}

int32_t RTPSenderAudio::SetAudioPacketSize(uint16_t samples) {
  packet_size_ = samples;
  return 0;
}

int32_t RTPSenderAudio::SetRED(int8_t payload_type) {
  if (payload_type < -1) return -1;
  red_payload_type_ = payload_type;
  return 0;
}

int32_t RTPSenderAudio::RED(int8_t& payload_type) const {
  const int8_t red = red_payload_type_;
  if (red == -1) return -1;
  payload_type = red;
  return 0;
}

int32_t RTPSenderAudio::SetAudioLevelIndicationStatus(bool enable, uint8_t id) {
  if (enable && (id < kMinExtensionId || id > kMaxExtensionId)) return -1;
  std::scoped_lock hold(send_lock_);
  audio_level_on_ = enable;
  audio_level_id_ = id;
  return 0;
}

int32_t RTPSenderAudio::AudioLevelIndicationStatus(bool& enabled, uint8_t& id) const {
  std::scoped_lock hold(send_lock_);
  enabled = audio_level_on_;
  id = audio_level_id_;
  return 0;
}

int32_t RTPSenderAudio::SetAudioLevel(uint8_t level_dbov) {
  if (level_dbov > 127) return -1;
  audio_level_ = level_dbov;
  return 0;
}

int32_t RTPSenderAudio::SendTelephoneEvent(uint8_t key, uint16_t time_ms, uint8_t level) {
  return event_payload_type_ < 0 ? -1 : AddDTMF({key, time_ms, level});
}

bool RTPSenderAudio::SendTelephoneEventActive(int8_t& key) const {
  std::scoped_lock hold(send_lock_);
  const bool active =
      event_.on || clock_.TimeInMilliseconds() - time_last_event_ended_ms_ < kPauseBetweenEventsMs;
  key = active ? static_cast<int8_t>(event_.request.key) : -1;
  return active;
}

int32_t RTPSenderAudio::SendAudio(const OutgoingFrame& frame) {
  StartNextEvent(frame.timestamp);
  if (const std::optional<int32_t> result = ContinueEvent(frame)) return *result;
  if (frame.payload.empty()) return frame.type == kFrameEmpty ? 0 : -1;

  const bool marker = MarkerBit(frame.type, frame.payload_type);
  const int8_t red_type = red_payload_type_;
  // At the start of a talk spurt there is nothing to repeat.
  const bool red =
      red_type >= 0 && !marker && frame.fragmentation && frame.fragmentation->fragments.size() > 1;
  const uint32_t previous_timestamp = rtp_sender_.Timestamp();
  PacketBuffer buffer;
  size_t header_length =
      rtp_sender_.BuildRTPheader(buffer.data(), {.payload_type = red ? red_type : frame.payload_type,
                                                 .marker = marker,
                                                 .capture_timestamp = frame.timestamp,
                                                 .capture_time_ms = clock_.TimeInMilliseconds()});
  header_length = AppendAudioLevel(buffer, header_length, frame.type);
  if (header_length + frame.payload.size() > rtp_sender_.MaxPayloadLength()) return -1;

  std::optional<uint32_t> red_offset;
  if (red) red_offset = rtp_sender_.Timestamp() - previous_timestamp;
  PayloadWriter writer(buffer, header_length);
  if (!WritePayload(writer, frame, red_offset)) return -1;
  last_payload_type_ = frame.payload_type;
  return rtp_sender_.SendToNetwork(writer.packet(), header_length, kAudioOptions);
}

// The marker is set where speech begins or the codec changes.
bool RTPSenderAudio::MarkerBit(FrameType frame_type, int8_t payload_type) {
  const bool changed = payload_type != last_payload_type_;
  if (std::scoped_lock hold(send_lock_);
      changed && std::ranges::count(comfort_noise_types_, payload_type) > 0) {
    return false;
  }
  const bool noise = frame_type == kAudioFrameCN;
  if (last_payload_type_ == -1) {
    inband_vad_active_ |= noise;
    return !noise;
  }
  const bool was_noise = std::exchange(inband_vad_active_, noise);
  return changed || (was_noise && !noise);
}

// Returns the header's new length. A header has only one block of extensions.
size_t RTPSenderAudio::AppendAudioLevel(PacketBuffer& packet, size_t header_length,
                                        FrameType frame_type) const {
  std::scoped_lock hold(send_lock_);
  if (!audio_level_on_) return header_length;
  const size_t block = kRtpHeaderSize + 4 * (packet[0] & 15);
  const size_t element = std::max(header_length, block + kExtensionBlockHeaderSize);
  packet[0] |= kRtpExtensionBit;
  AssignUWord16ToBuffer(&packet[block], kOneByteExtensionProfile);
  AssignUWord16ToBuffer(&packet[block + 2], static_cast<uint16_t>((element - block) / kExtensionElementSize));
  packet[element] = audio_level_id_ << 4;
  packet[element + 1] = audio_level_ | (frame_type == kAudioFrameSpeech ? kSpeechBit : 0);
  AssignUWord16ToBuffer(&packet[element + 2], 0);
  return element + kExtensionElementSize;
}

void RTPSenderAudio::StartNextEvent(uint32_t timestamp) {
  std::optional<Event> next;
  {
    std::scoped_lock hold(send_lock_);
    if (event_.on || clock_.TimeInMilliseconds() - time_last_event_ended_ms_ <= kPauseBetweenEventsMs) return;
    next = NextDTMF();
    if (!next) return;
    event_ = {
        .on = true, .request = *next, .timestamp = timestamp, .length = frequency_ / 1000 * next->length_ms};
  }
  std::scoped_lock hold(feedback_lock_);
  if (feedback_) feedback_->OnPlayTelephoneEvent(id_, next->key, next->length_ms, next->level);
}

// Returns nothing when no event is on.
std::optional<int32_t> RTPSenderAudio::ContinueEvent(const OutgoingFrame& frame) {
  std::unique_lock hold(send_lock_);
  if (!event_.on) return std::nullopt;
  // Empty frames come every 10 ms, more often than packets should.
  if (frame.type == kFrameEmpty && frame.timestamp - timestamp_last_event_sent_ < packet_size_) return 0;
  timestamp_last_event_sent_ = frame.timestamp;
  const uint32_t start = event_.timestamp;
  const uint32_t duration = frame.timestamp - start;
  const bool ended = duration >= event_.length;
  if (ended) {
    event_.on = false;
    time_last_event_ended_ms_ = clock_.TimeInMilliseconds();
  }
  const bool new_segment = duration > kMaxEventSegment;
  if (new_segment) {
    event_.timestamp = frame.timestamp;
    event_.length -= kMaxEventSegment;
  }
  hold.unlock();

  if (duration == 0 && !ended) return 0;
  if (!new_segment) return SendTelephoneEventPacket({start, static_cast<uint16_t>(duration), ended});
  SendTelephoneEventPacket({start, kMaxEventSegment, false});
  return SendTelephoneEventPacket(
      {frame.timestamp, static_cast<uint16_t>(duration - kMaxEventSegment), ended});
}

int32_t RTPSenderAudio::SendTelephoneEventPacket(const EventPacket& event) {
  std::array<uint8_t, kRtpHeaderSize + 4> packet;
  // Only this thread changes the event.
  packet[kRtpHeaderSize] = event_.request.key;
  packet[kRtpHeaderSize + 1] = event_.request.level | (event.ended ? kEventEndBit : 0);
  AssignUWord16ToBuffer(&packet[kRtpHeaderSize + 2], event.duration);
  for (int copies = event.ended ? kEventEndPackets : 1; copies > 0; --copies) {
    rtp_sender_.BuildRTPheader(packet.data(), {.payload_type = event_payload_type_,
                                               .capture_timestamp = event.timestamp,
                                               .capture_time_ms = clock_.TimeInMilliseconds(),
                                               .plain = true});
    if (rtp_sender_.SendToNetwork(packet, kRtpHeaderSize, kAudioOptions) != 0) return -1;
  }
  return 0;
}

}  // namespace VoctaRTC
