// How payloads enter the jitter buffer.

#include <array>
#include <ostream>

#include "modules/audio_coding/neteq/buffers/payload_splitter.h"
#include "modules/audio_coding/neteq/neteq_impl.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr std::array<uint8_t, 4> kSyncPayload = {'s', 'y', 'n', 'c'};

uint8_t SelectCngPlType(int sample_rate_hz) {
  return sample_rate_hz == 8000 ? 13 : sample_rate_hz == 16000 ? 98 : 99;
}

std::ostream& operator<<(std::ostream& stream, const RTPHeader& header) {
  return stream << "ts=" << header.timestamp << ", sn=" << header.sequence_number
                << ", pt=" << (header.payload_type & 0x7F) << ", ssrc=" << header.ssrc;
}

}  // namespace

int NetEqImpl::InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                            uint32_t receive_timestamp) {
  const std::scoped_lock lock(lock_);
  VRTC_LOG(kLogVerbose) << "InsertPacket: " << header << ", len=" << payload.size();
  const Error error = InsertPacketInternal({header, payload, receive_timestamp, false});
  if (error != kNoError) {
    VRTC_LOG(kLogWarning) << "InsertPacketInternal failed: error=" << error;
    return Fail(error);
  }
  const uint32_t played = timestamp_scaler_.ToExternal(playout_timestamp_);
  return IsExpired(header.timestamp) || IsOlderTimestamp(header.timestamp, played) ? kLatePacket : int{kOk};
}

int NetEqImpl::InsertSyncPacket(const RTPHeader& header, uint32_t receive_timestamp) {
  const std::scoped_lock lock(lock_);
  VRTC_LOG(kLogVerbose) << "InsertPacket-Sync: " << header;
  const Error error = InsertPacketInternal({header, kSyncPayload, receive_timestamp, true});
  if (error == kNoError) return kOk;
  VRTC_LOG(kLogWarning) << "InsertPacketInternal failed: error=" << error;
  return Fail(error);
}

bool NetEqImpl::IsExpired(uint32_t rtp_timestamp) const {
  return IsOlderTimestamp(rtp_timestamp, timestamp_scaler_.ToExternal(path_->sync_buffer.end_timestamp()));
}

NetEq::Error NetEqImpl::InsertPacketInternal(const Arrival& arrival) {
  const RTPHeader& header = arrival.header;
  if (arrival.payload.data() == nullptr && !arrival.payload.empty()) {
    VRTC_LOG(kLogError) << "InsertPacketInternal: payload == NULL";
    return kInvalidPointer;
  }
  if (arrival.sync) {
    if (const Error error = CheckSyncPacket(header); error != kNoError) return error;
  }
  if (arrival.low_bit_rate() ? first_packet_ : !CountArrival(arrival)) return kNoError;
  if (repeat_counter_.Silent()) dtx_mode_ = kDtxMode2;

  PacketList packets;
  packets.push_back(MakePacket(arrival));
  if (arrival.low_bit_rate()) {
    lbr_stream_.InsertPacketList(packets);
    return kNoError;
  }
  // The replay gets what was received.
  const Packet received = recap_ ? packets.front() : Packet();

  const bool new_stream = first_packet_ || header.ssrc != ssrc_;
  if (new_stream) StartStream(packets.front());
  if (!arrival.sync) {
    rtcp_.Update(static_cast<uint16_t>(FrameIndex(header.timestamp)), header.timestamp,
                 arrival.receive_timestamp);
  }
  if (const Error error = Unpack(packets); error != kNoError) return error;
  const uint8_t payload_type = packets.front().payload_type;
  const uint32_t timestamp = packets.front().timestamp;
  if (const Error error = TakeDtmfEvents(packets); error != kNoError) return error;
  if (const Error error = Split(packets); error != kNoError) return error;
  if (AudioDecoder* decoder = decoders_.GetDecoder(payload_type);
      decoder != nullptr && !packets.empty() && !packets.front().sync) {
    const Packet& first = packets.front();
    decoder->IncomingPacket(first.payload, static_cast<uint16_t>(FrameIndex(first.timestamp)),
                            first.timestamp, arrival.receive_timestamp);
  }

  const auto packets_before = static_cast<int>(packet_buffer_.NumPacketsInBuffer());
  const bool flushed = Store(packets);
  const int packets_added = static_cast<int>(packet_buffer_.NumPacketsInBuffer()) - packets_before;
  if (new_stream || flushed) FollowNextPacketsRate();
  delay_manager_.AdjustMinDelayForMultiFrame(sender_packet_size_ * 1000 / sample_rate_hz_);
  if (recap_) {
    RTPHeader internal = header;
    internal.timestamp = timestamp;
    recap_->InsertPacket(internal, received.payload, arrival.receive_timestamp);
  }
  UpdateDelay(payload_type, timestamp, packets_added);
  return kNoError;
}

NetEq::Error NetEqImpl::CheckSyncPacket(const RTPHeader& header) const {
  const uint8_t type = header.payload_type;
  if (decoders_.IsDtmf(type) || decoders_.IsRed(type) || decoders_.IsComfortNoise(type)) {
    VRTC_LOG(kLogError) << "InsertPacketInternal: Sync-packet with an unacceptable payload type "
                        << static_cast<char>(type);
    return kSyncPacketRefused;
  }
  if (first_packet_ || type != current_payload_type_ || header.ssrc != ssrc_) {
    VRTC_LOG(kLogError) << "InsertPacketInternal: Changing codec, SSRC or first packet with sync-packet.";
    return kSyncPacketRefused;
  }
  return kNoError;
}

bool NetEqImpl::CountArrival(const Arrival& arrival) {
  const RTPHeader& header = arrival.header;
  repeat_counter_.Count(header.sequence_number);
  const bool after_silence = repeat_counter_.AfterSilence();
  const bool comfort_noise = decoders_.IsComfortNoise(arrival.payload_type());
  const bool expired = IsExpired(header.timestamp);
  statistics_.RecordSeqNumber(header.sequence_number, after_silence, comfort_noise);
  statistics_.PacketExpired(expired);

  // Another sender may start at the same timestamp.
  if (first_packet_ || header.ssrc != ssrc_) recent_frames_.Clear();
  if (!recent_frames_.Enter(FrameIndex(header.timestamp), header.timestamp)) {
    statistics_.IncDupPacketNumber(after_silence || comfort_noise);
    return false;
  }
  statistics_.IncFrameNumber(expired);
  return true;
}

Packet NetEqImpl::MakePacket(const Arrival& arrival) const {
  Packet packet{.payload_type = arrival.payload_type(),
                .sequence_number = arrival.header.sequence_number,
                .timestamp = arrival.header.timestamp,
                .ssrc = arrival.header.ssrc,
                .payload = {arrival.payload.begin(), arrival.payload.end()},
                .sync = arrival.sync};
  if (packet.payload.empty()) {  // the sender had nothing to say
    if (AacOutput::IsAac(packet.payload_type)) {
      packet.payload = {0};
    } else if (!decoders_.IsComfortNoise(packet.payload_type)) {
      // Before the first speech, `sample_rate_hz_` isn't the codec's yet. Noise of another rate would pass
      // for another codec, and flush the speech that waits.
      const DecoderDatabase::DecoderInfo* codec = decoders_.GetDecoderInfo(packet.payload_type);
      const bool has_rate = codec != nullptr && codec->sample_rate_hz > 0;
      packet.payload_type = SelectCngPlType(has_rate ? codec->sample_rate_hz : sample_rate_hz_);
    }
  }
  return packet;
}

void NetEqImpl::StartStream(const Packet& packet) {
  rtcp_.Init(static_cast<uint16_t>(FrameIndex(packet.timestamp)));
  packet_buffer_.Flush();
  dtmf_buffer_.Flush();
  lbr_stream_.Flush();
  timestamp_scaler_.Reset();
  aac_output_.reset();  // it holds the end of the stream before
  path_->sync_buffer.IncreaseEndTimestamp(packet.timestamp - timestamp_);
  timestamp_ = playout_timestamp_ = position_timestamp_ = packet.timestamp;
  ssrc_ = packet.ssrc;
  // Noise doesn't tell which codec follows, so the first word after it is no change of codec.
  current_payload_type_ =
      decoders_.IsComfortNoise(packet.payload_type) ? DecoderDatabase::kNoPayloadType : packet.payload_type;
  first_packet_ = false;
  new_codec_ = true;
}

// Takes redundancy apart and converts the timestamps.
NetEq::Error NetEqImpl::Unpack(PacketList& packets) {
  if (decoders_.IsRed(packets.front().payload_type)) {
    if (PayloadSplitter::SplitRed(packets) != PayloadSplitter::kOk) {
      VRTC_LOG(kLogWarning) << "SplitRed failed: packet_list.size()=" << packets.size();
      return kRedundancySplitError;
    }
    PayloadSplitter::CheckRedPayloads(packets, decoders_);
  }
  if (decoders_.CheckPayloadTypes(packets) != DecoderDatabase::kOk) {
    Trace::Add(kTraceError, kTraceAudioCoding, -1, "CheckPayloadTypes error, DecoderNotFound");
    return kPayloadTypeUnknown;
  }
  timestamp_scaler_.ToInternal(packets);
  return kNoError;
}

NetEq::Error NetEqImpl::TakeDtmfEvents(PacketList& packets) {
  for (auto packet = packets.begin(); packet != packets.end();) {
    if (!decoders_.IsDtmf(packet->payload_type)) {
      ++packet;
      continue;
    }
    DtmfEvent event;
    if (const auto result = DtmfBuffer::ParseEvent(packet->timestamp, packet->payload, &event);
        result != DtmfBuffer::kOk) {
      VRTC_LOG(kLogWarning) << "ParseEvent failed: ret=" << result
                            << ", current_packet->payload_length=" << packet->payload.size();
      return kDtmfParsingError;
    }
    if (dtmf_buffer_.InsertEvent(event) != DtmfBuffer::kOk) {
      VRTC_LOG(kLogWarning) << "InsertEvent failed";
      return kDtmfInsertError;
    }
    packet = packets.erase(packet);
  }
  return kNoError;
}

// Makes packets that can be decoded one by one.
NetEq::Error NetEqImpl::Split(PacketList& packets) {
  if (const auto result = PayloadSplitter::SplitFec(packets, decoders_); result != PayloadSplitter::kOk) {
    VRTC_LOG(kLogWarning) << "SplitFec failed: packet_list.size()=" << packets.size();
    return result == PayloadSplitter::kUnknownPayloadType ? kPayloadTypeUnknown : kOtherError;
  }
  if (PayloadSplitter::SplitAudio(packets, decoders_) != PayloadSplitter::kOk) {
    VRTC_LOG(kLogWarning) << "SplitAudio failed: packet_list.size()=" << packets.size();
    return kPayloadTypeUnknown;
  }
  return kNoError;
}

bool NetEqImpl::Store(PacketList& packets) {
  const bool flushed =
      packet_buffer_.InsertPacketList(packets, decoders_, &current_payload_type_, &current_cng_payload_type_);
  if (flushed) {
    VRTC_LOG(kLogWarning) << "InsertPacketInternal: Packet buffer flushed";
    lbr_stream_.Flush();
    new_codec_ = true;
  }
  return flushed;
}

// Comfort noise that flushed the buffer doesn't tell which codec follows, but the first packet does.
void NetEqImpl::FollowNextPacketsRate() {
  const Packet* packet = next_packet();
  if (packet == nullptr) return;
  AudioDecoder* decoder = decoders_.GetDecoder(packet->payload_type);
  if (decoder == nullptr) return;
  const int rate = decoders_.GetDecoderInfo(packet->payload_type)->sample_rate_hz;
  if (rate != sample_rate_hz_ || decoder->channels() != path_->channels())
    SetSampleRateAndChannels(rate, decoder->channels());
}

void NetEqImpl::UpdateDelay(uint8_t payload_type, uint32_t timestamp, int packets_added) {
  delay_manager_.LastDecoderType(decoders_.GetDecoderInfo(payload_type)->codec_type);
  // In a pause, a sender in DTX mode 2 sends comfort noise or repeats the last sequence number.
  const bool repeats = dtx_mode_ == kDtxMode2 && current_cng_payload_type_ == DecoderDatabase::kNoPayloadType;
  const bool silence = repeats && (repeat_counter_.AfterSilence() || repeat_counter_.Silent());

  const auto learn_packet_length = [&] {
    const int packet_length = packets_added * decoder_frame_length_;
    if (packet_length <= 0 || packet_length == decision_logic_->packet_length_samples()) return;
    decision_logic_->set_packet_length_samples(packet_length);
    delay_manager_.SetPacketAudioLength(packet_length * 1000 / sample_rate_hz_);
  };

  if (delay_manager_.last_pack_cng_or_dtmf() == DelayManager::kSpeech && !silence) {
    learn_packet_length();
    if (!new_codec_) {
      delay_manager_.Update(static_cast<uint16_t>(FrameIndex(timestamp)), timestamp, sample_rate_hz_,
                            IsOlderTimestamp(timestamp, timestamp_));
    }
  } else if (delay_manager_.last_pack_cng_or_dtmf() == DelayManager::kFirstSpeechPacket) {
    // Without a length the first word of a call wouldn't be held back for its target delay.
    if (decision_logic_->packet_length_samples() == 0) learn_packet_length();
    // The arrival clock starts again.
    delay_manager_.set_last_pack_cng_or_dtmf(DelayManager::kSpeech);
    delay_manager_.ResetPacketIatCount();
  } else if (repeats && repeat_counter_.AfterSilence()) {
    delay_manager_.ResetPacketIatCount();
  }
}

}  // namespace VoctaRTC
