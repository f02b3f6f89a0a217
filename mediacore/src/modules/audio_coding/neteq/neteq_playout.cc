// How the jitter buffer makes 10 ms of sound.

#include <algorithm>
#include <utility>

#include "modules/audio_coding/neteq/neteq_impl.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int kBlockMs = 10;
constexpr int kOnePacket = 1 << 8;  // the unit of buffer levels

constexpr bool IsTimeStretch(Operations operation) {
  return operation == kOperationAccelerate || operation == kOperationPreemptiveExpand;
}
// The operations for modems play no packets.
constexpr bool TakesPackets(Operations operation) { return operation < kOperationAlternativeConcealment; }

void Warn(const char* format, int value) { Trace::Add(kTraceWarning, kTraceAudioCoding, -1, format, value); }

}  // namespace

uint32_t NetEqImpl::played_timestamp() const {
  return path_->sync_buffer.end_timestamp() +
         static_cast<uint32_t>(decision_logic_->generated_noise_samples());
}

int NetEqImpl::samples_left() const {
  return static_cast<int>(path_->sync_buffer.FutureLength()) -
         static_cast<int>(path_->expand.overlap_length());
}

int NetEqImpl::GetAudio(std::span<int16_t> output, int* samples_per_channel, int* num_channels,
                        NetEqOutputType* type) {
  const std::scoped_lock lock(lock_);
  VRTC_LOG(kLogVerbose) << "GetAudio";
  const int error = GetAudioInternal(output, samples_per_channel, num_channels);
  if (error != kNoError) {
    Warn("GetAudioInternal, error %d", error);
    return Fail(error);
  }
  VRTC_LOG(kLogVerbose) << "Produced " << *samples_per_channel << " samples/channel for " << *num_channels
                        << " channel(s)";
  if (type != nullptr) *type = LastOutputType();
  return kOk;
}

NetEqOutputType NetEqImpl::LastOutputType() const {
  if (PlaysComfortNoise()) return kOutputComfortNoise;
  if (last_mode_ == kModeExpand)
    return path_->expand.MuteFactor(0) != 0 ? kOutputConcealment : kOutputConcealmentToNoise;
  const bool passive = sample_rate_hz_ <= 16000 && vad_.running() && !vad_.active_speech();
  return passive ? kOutputPassive : kOutputNormal;
}

int NetEqImpl::GetAudioInternal(std::span<int16_t> output, int* samples_per_channel, int* num_channels) {
  Decision decision;
  if (const int error = GetDecision(&decision); error != kNoError) {
    Warn("GetDecision return value %d", error);
    last_mode_ = kModeError;
    return error;
  }
  VRTC_LOG(kLogVerbose) << "GetDecision returned operation=" << decision.operation << " and "
                        << packets_.size() << " packet(s)";

  const int decode_error = Decode(&decision.operation);
  statistics_.CorrectCurrOperation(decision.operation);
  ListenToDecoded(decision.operation);

  path_->output.Clear();
  int error = MakeBlock(&decision);
  if (error < 0 || error == kInvalidOperation) return error;
  if (last_mode_ != kModeComfortNoise) path_->comfort_noise.Reset();
  if (last_mode_ != kModeComfortNoise && last_mode_ != kModeExpand) local_cng_.Reset();
  path_->sync_buffer.PushBack(path_->output);

  *num_channels = static_cast<int>(path_->channels());
  *samples_per_channel = output_size();
  if (!ReadBlock(output)) return kSampleUnderrun;
  EnsureOverlap();

  if (decision.tone) {
    if (const int tone_error = DtmfOverdub(*decision.tone, output); tone_error != kNoError)
      error = tone_error;
  }
  LearnBackgroundNoise();
  if (decision.operation == kOperationDtmf) path_->sync_buffer.set_dtmf_index(path_->sync_buffer.Size());
  UpdateTimestamps();
  if (recap_) {
    recap_->SetNetEqPlayTimeStamp(playout_timestamp_);
    recap_->GetAudio(output, samples_per_channel, num_channels);
    recap_->SetDecoderFrameLength(decoder_frame_length_);
  }
  if (!PlaysComfortNoise()) cng_level_adjusted_ = false;
  return decode_error != kNoError ? decode_error : error;
}

bool NetEqImpl::ReadBlock(std::span<int16_t> output) {
  const size_t channels = path_->channels();
  const auto wanted = static_cast<size_t>(output_size());
  if (wanted * channels > output.size()) {
    VRTC_LOG(kLogWarning) << "Output array is too short. " << output.size() << " < " << wanted << " * "
                          << channels;
  }
  const size_t room = std::min(wanted, output.size() / channels);
  const size_t read = path_->sync_buffer.GetNextAudioInterleaved(room, output.data());
  VRTC_LOG(kLogVerbose) << "Sync buffer (" << channels << " channel(s)): insert " << path_->output.Size()
                        << " samples, extract " << read << " samples";
  if (read == wanted) return true;
  Trace::Add(kTraceError, kTraceAudioCoding, -1, "samples_from_sync (%d) != output_size_samples_ (%d)",
             static_cast<int>(read), output_size());
  std::ranges::fill(output.first(room * channels), int16_t{0});
  return false;
}

// Later operations blend into what lies ahead.
void NetEqImpl::EnsureOverlap() {
  SyncBuffer& sync_buffer = path_->sync_buffer;
  const size_t overlap = path_->expand.overlap_length();
  if (sync_buffer.FutureLength() >= overlap) return;
  Trace::Add(kTraceError, kTraceVoice, 0, "GetAudioInternal sync buffer %d future %d overlap %d last mode %d",
             static_cast<int>(sync_buffer.Size()), static_cast<int>(sync_buffer.FutureLength()),
             static_cast<int>(overlap), last_mode_);
  sync_buffer.SetFutureLength(overlap);
}

void NetEqImpl::ListenToDecoded(Operations operation) {
  const bool described_noise = operation == kOperationComfortNoise && !packets_.empty();
  vad_.Update(decoded(), speech_type_, described_noise, sample_rate_hz_);
  if (described_noise || decoded_length_ == 0 || path_->channels() > 1) return;
  local_cng_.SetSilenceMode(vad_.silence_mode());
  local_cng_.Update(decoded(), sample_rate_hz_);
}

void NetEqImpl::LearnBackgroundNoise() {
  const bool untouched = last_mode_ == kModeNormal || last_mode_ == kModeAccelerateFailed ||
                         last_mode_ == kModePreemptiveExpandFailed;
  if (untouched || (PlaysComfortNoise() && dtx_mode_ != kDtxMode2))
    path_->background_noise.Update(path_->sync_buffer, vad_);
}

void NetEqImpl::UpdateTimestamps() {
  const bool generated = last_mode_ == kModeExpand || (PlaysComfortNoise() && dtx_mode_ == kDtxMode2);
  const auto ahead = static_cast<uint32_t>(path_->sync_buffer.FutureLength());
  position_timestamp_ =
      generated ? played_timestamp() + output_size() - ahead : path_->sync_buffer.end_timestamp() - ahead;
  if (last_mode_ == kModeExpand)
    playout_timestamp_ += output_size();
  else if (IsOlderTimestamp(playout_timestamp_, position_timestamp_))
    playout_timestamp_ = position_timestamp_;
}

// --- The decision ---

int NetEqImpl::GetDecision(Decision* decision) {
  packets_.clear();
  packet_buffer_.IncrementWaitingTimes();
  lbr_stream_.IncrementWaitingTimes();
  statistics_.IncreaseCounter(output_size(), sample_rate_hz_);
  DiscardOldPackets();
  SubstituteMissingPacket();
  DescribeNextPacket();
  DiscardStaleComfortNoise();

  const int left = samples_left();
  if (IsTimeStretch(last_mode_)) decision_logic_->AddSampleMemory(-(left + output_size()));
  decision->tone = dtmf_buffer_.GetEvent(played_timestamp());
  decision_logic_->set_reference_timestamp(position_timestamp_);
  if (PlaysComfortNoise()) AdjustLevelDuringComfortNoise();

  Operations& operation = decision->operation;
  operation = decision_logic_->GetDecision({.sync_buffer = path_->sync_buffer,
                                            .samples_left = left,
                                            .decoder_frame_length = decoder_frame_length_,
                                            .next_packet = next_packet(),
                                            .last_mode = last_mode_,
                                            .play_dtmf = decision->tone.has_value()},
                                           &reset_decoder_);
  statistics_.SetCurrOperation(operation);
  last_operation_ = operation;
  if (left >= output_size() && operation != kOperationMerge && !IsTimeStretch(operation)) {
    operation = kOperationNormal;  // this block is decoded already
    return kNoError;
  }
  decision_logic_->ExpandDecision(operation);
  if (new_codec_ || operation == kOperationUndefined) {
    if (!Restart(decision)) return kFail;
  }
  const std::optional<int> required = RequiredSamples(left, &operation);
  if (required) TakePackets(left, *required, &operation);
  return kNoError;
}

void NetEqImpl::DiscardOldPackets() {
  if (new_codec_) return;
  const uint32_t end = path_->sync_buffer.end_timestamp();
  packet_buffer_.DiscardOldPackets(end);
  lbr_stream_.DiscardOldPackets(end);
}

// Puts the packet's copy at a low bit rate in its place.
void NetEqImpl::SubstituteMissingPacket() {
  const Packet* copy = lbr_stream_.NextPacket();
  const uint32_t due = played_timestamp();
  if (copy == nullptr || copy->timestamp != due) return;
  if (next_packet() == nullptr || IsOlderTimestamp(due, next_packet()->timestamp))
    packet_buffer_.InsertPacket(*lbr_stream_.GetNextPacket());
}

void NetEqImpl::DescribeNextPacket() {
  const Packet* newest = packet_buffer_.LastPacket();
  decision_logic_->set_filter_during_cng(newest != nullptr &&
                                         !decoders_.IsComfortNoise(newest->payload_type));

  const Packet* next = next_packet();
  path_->expand.set_distance_to_next_packet(
      next == nullptr ? Expand::kNoPacket : static_cast<int>(next->timestamp - played_timestamp()));
  if (next != nullptr && dtx_mode_ == kDtxMode2) {
    const bool own_codec =
        decoders_.IsOQTA(next->payload_type) && current_cng_payload_type_ == DecoderDatabase::kNoPayloadType;
    decision_logic_->set_dtx2_buffer_mode(own_codec ? DecisionLogic::kDtx2OwnCodec
                                                    : DecisionLogic::kDtx2OtherCodec);
  }
}

void NetEqImpl::DiscardStaleComfortNoise() {
  if (new_codec_) return;
  if (decision_logic_->cng_state() != DecisionLogic::kCngRfc3389On && last_mode_ != kModeComfortNoise) return;
  const uint32_t end = path_->sync_buffer.end_timestamp();
  const uint32_t played = played_timestamp();
  const auto is_stale = [&](const Packet& packet) {
    return decoders_.IsComfortNoise(packet.payload_type) &&
           (!IsOlderTimestamp(end, packet.timestamp) || IsOlderTimestamp(packet.timestamp, played));
  };
  while (next_packet() != nullptr && is_stale(*next_packet())) {
    packet_buffer_.DiscardNextPacket();
    packet_buffer_.DiscardOldPackets(end);
  }
}

// Noise can be played longer or shorter without harm, in whole packets: once longer when too little waits
// after it, and shorter as long as far too much does.
void NetEqImpl::AdjustLevelDuringComfortNoise() {
  const int level = buffer_level_filter_.filtered_current_level();
  const auto skip = [&](int packets) {
    decision_logic_->AddGeneratedNoise(packets * decoder_frame_length_);
    buffer_level_filter_.inc_filtered_current_level(-packets * kOnePacket);
  };
  if (!cng_level_adjusted_ && level < delay_manager_.BufferLimits().lower) {
    skip(-BufferDeficit());
    cng_level_adjusted_ = true;
  } else if (level - delay_manager_.TargetLevel() > 3 * kOnePacket) {
    const uint32_t reached = played_timestamp() + output_size() + decoder_frame_length_;
    if (next_packet() == nullptr || IsOlderTimestamp(reached, next_packet()->timestamp)) skip(1);
  }
}

int NetEqImpl::BufferDeficit() const {
  const int level = buffer_level_filter_.filtered_current_level();
  const int below_limit = delay_manager_.BufferLimits().lower - level + kOnePacket;
  return std::max(0, std::min(below_limit, delay_manager_.TargetLevel() - level)) / kOnePacket;
}

// Playing goes on at the next packet, wherever that is.
bool NetEqImpl::Restart(Decision* decision) {
  Operations& operation = decision->operation;
  if (const Packet* next = next_packet()) {
    timestamp_ = next->timestamp;
    const bool noise = operation == kOperationComfortNoise || operation == kOperationComfortNoiseNoPacket ||
                       decoders_.IsComfortNoise(next->payload_type);
    operation = noise ? kOperationComfortNoise : kOperationNormal;
  } else if (decision->tone) {
    timestamp_ = decision->tone->timestamp;
  } else {
    VRTC_LOG(kLogError) << "GetDecision: Packet missing where it shouldn't.";
    return false;
  }
  path_->sync_buffer.set_end_timestamp(timestamp_);
  new_codec_ = false;
  decision_logic_->SoftReset();
  buffer_level_filter_.Reset();
  delay_manager_.Reset();
  statistics_.ResetMcu();
  return true;
}

std::optional<int> NetEqImpl::RequiredSamples(int left, Operations* operation) {
  SyncBuffer& sync_buffer = path_->sync_buffer;
  switch (*operation) {
    case kOperationExpand:
    case kOperationComfortNoiseNoPacket:
    case kOperationCodecComfortNoise:
      timestamp_ = sync_buffer.end_timestamp();
      return std::nullopt;
    case kOperationDtmf:
      if (last_mode_ != kModeDtmf)
        sync_buffer.IncreaseEndTimestamp(std::max(0, decision_logic_->generated_noise_samples()));
      timestamp_ = sync_buffer.end_timestamp();
      decision_logic_->ClearGeneratedNoise();
      return std::nullopt;
    case kOperationAccelerate:
    case kOperationPreemptiveExpand:
      return RequiredToStretch(left, operation);
    case kOperationMerge:
      return std::max(static_cast<int>(path_->merge.RequiredFutureSamples()), output_size());
    default:
      return output_size();
  }
}

std::optional<int> NetEqImpl::RequiredToStretch(int left, Operations* operation) {
  const bool accelerate = *operation == kOperationAccelerate;
  const bool long_frames = decoder_frame_length_ >= Milliseconds(30);
  const bool enough = left >= Milliseconds(30);
  if (enough || (left >= Milliseconds(10) && long_frames)) {
    if (enough || !accelerate)
      decision_logic_->StartTimeScale(left);
    else
      *operation = kOperationNormal;
    return std::nullopt;
  }
  if (left >= Milliseconds(20) || long_frames) return output_size();
  if (accelerate) *operation = kOperationNormal;  // once more has been decoded
  return 2 * output_size();
}

void NetEqImpl::TakePackets(int left, int required, Operations* operation) {
  SyncBuffer& sync_buffer = path_->sync_buffer;
  int extracted = 0;
  if (next_packet() != nullptr && TakesPackets(*operation)) {
    const uint32_t start = next_packet()->timestamp;
    if (decision_logic_->cng_state() == DecisionLogic::kCngOff)
      statistics_.LostSamples(static_cast<int>(start - sync_buffer.end_timestamp()));
    sync_buffer.set_end_timestamp(start);
    if (*operation != kOperationComfortNoise) decision_logic_->set_cng_off();
    decision_logic_->ClearGeneratedNoise();
    extracted = ExtractPackets(required);
  }
  if (IsTimeStretch(*operation)) {
    decision_logic_->StartTimeScale(left + extracted);
    if (*operation == kOperationAccelerate && left + extracted < Milliseconds(30))
      *operation = kOperationNormal;
  }
  timestamp_ = sync_buffer.end_timestamp();
}

int NetEqImpl::ExtractPackets(int required) {
  const uint32_t start = next_packet()->timestamp;
  last_decoded_ = {next_packet()->sequence_number, start};
  int extracted = 0;
  do {
    int discarded = 0;
    packets_.push_back(*packet_buffer_.GetNextPacket(&discarded));
    statistics_.PacketsDiscarded(discarded);
    const Packet& packet = packets_.back();
    statistics_.StoreWaitingTime(packet.waiting_time * kBlockMs);
    if (dtx_mode_ == kDtxMode2) statistics_.InsertStatHeader(packet.sequence_number, packet.timestamp);
    if (!lowest_extracted_) lowest_extracted_ = packet.sequence_number;
    highest_extracted_ = packet.sequence_number;
    extracted = SamplesBetween(start, packet.timestamp) + DurationOf(packet);
  } while (extracted < required && NextPacketFollows(packets_.back()));
  return extracted;
}

bool NetEqImpl::NextPacketFollows(const Packet& packet) const {
  const Packet* next = next_packet();
  if (next == nullptr || next->payload_type != packet.payload_type) return false;
  const auto distance = static_cast<uint16_t>(next->sequence_number - packet.sequence_number);
  const bool next_frame = next->timestamp == packet.timestamp + decoder_frame_length_;
  return distance == 1 || (distance == 0 && next_frame);
}

int NetEqImpl::DurationOf(const Packet& packet) {
  AudioDecoder* decoder = decoders_.GetDecoder(packet.payload_type);
  if (decoder == nullptr)
    Warn("Could not find a decoder for a packet about to be extracted, pl %d", packet.payload_type);
  if (decoder == nullptr || packet.sync) return decoder_frame_length_;
  const int duration = packet.primary ? decoder->PacketDuration(packet.payload)
                                      : decoder->PacketDurationRedundant(packet.payload);
  return duration > 0 ? duration : decoder_frame_length_;
}

// --- Decoding ---

int NetEqImpl::Decode(Operations* operation) {
  speech_type_ = AudioDecoder::kSpeechTypeSpeech;
  decoded_length_ = 0;
  AudioDecoder* decoder = nullptr;
  if (!packets_.empty() && !decoders_.IsComfortNoise(packets_.front().payload_type)) {
    decoder = ActivateDecoder(packets_.front().payload_type);
    if (decoder == nullptr) {
      packets_.clear();
      *operation = kOperationExpand;
      return kDecoderNotFound;
    }
  }
  if (std::exchange(reset_decoder_, false)) {
    if (decoder != nullptr) decoder->Init();
    if (AudioDecoder* comfort_noise = decoders_.GetActiveCngDecoder()) comfort_noise->Init();
  }
  if (decoder == nullptr || *operation == kOperationComfortNoise) return kNoError;

  if (*operation == kOperationMerge && decoder->HasDecodePlc()) decoder->DecodePlc(1, decoded_buffer_);
  int error = DecodeLoop(*decoder);
  if (error == kOtherDecoderError) {
    decoded_length_ = 0;
    path_->sync_buffer.IncreaseEndTimestamp(decoder_frame_length_);
    if (const int decoder_error = decoder->ErrorCode(); decoder_error != 0) {
      decoder_error_code_ = decoder_error;
      error = kDecoderError;
    }
    VRTC_LOG(kLogWarning) << "DecodeLoop failed: error_code=" << decoder->ErrorCode();
    *operation = kOperationExpand;
  }
  if (speech_type_ != AudioDecoder::kSpeechTypeComfortNoise)
    path_->sync_buffer.IncreaseEndTimestamp(decoded_per_channel());
  return error;
}

AudioDecoder* NetEqImpl::ActivateDecoder(uint8_t payload_type) {
  AudioDecoder* decoder = decoders_.GetDecoder(payload_type);
  if (decoder == nullptr) {
    Warn("GetDecoder error, payloadtype %d", payload_type);
    return nullptr;
  }
  bool changed = false;
  decoders_.SetActiveDecoder(payload_type, &changed);
  if (changed) {
    aac_output_.reset();  // it holds the end of an earlier stream
    const int sample_rate_hz = decoders_.GetDecoderInfo(payload_type)->sample_rate_hz;
    if (sample_rate_hz != sample_rate_hz_ || decoder->channels() != path_->channels())
      SetSampleRateAndChannels(sample_rate_hz, decoder->channels());
    path_->sync_buffer.set_end_timestamp(timestamp_);
    playout_timestamp_ = position_timestamp_ = timestamp_;
  }
  return decoder;
}

int NetEqImpl::DecodeLoop(AudioDecoder& decoder) {
  const auto channels = static_cast<int>(path_->channels());
  for (const Packet& packet : packets_) {
    const std::span<int16_t> free = std::span(decoded_buffer_).subspan(decoded_length_);
    const int expected =
        std::max(AacOutput::PacketSamples(packet.payload_type), DurationOf(packet) * channels);
    if (expected > static_cast<int>(free.size())) {
      Trace::Add(kTraceWarning, kTraceAudioCoding, -1, "Decoded too much");
      return kDecodedTooMuch;
    }
    const int length = DecodePacket(packet, decoder, free);
    statistics_.IncDecodedFrameNumber(length > 0);
    if (length < 0) {
      VRTC_LOG(kLogWarning) << "Decode failed: decode_length=" << length
                            << ", payload_length=" << packet.payload.size();
      return kOtherDecoderError;
    }
    if (length == 0) continue;
    decoded_length_ += length;
    decoder_frame_length_ = std::max(1, length / channels);
    VRTC_LOG(kLogVerbose) << "Decoded " << length << " samples (" << channels << " channel(s) -> "
                          << decoder_frame_length_ << " samples per channel)";
    statistics_.SetPackSize(decoder_frame_length_);
  }
  return kNoError;
}

int NetEqImpl::DecodePacket(const Packet& packet, AudioDecoder& decoder, std::span<int16_t> free) {
  const auto be_silent = [&] {
    const size_t length = std::min(decoder_frame_length_ * path_->channels(), free.size());
    std::ranges::fill(free.first(length), int16_t{0});
    return static_cast<int>(length);
  };
  if (packet.sync) return be_silent();
  if (const int samples = AacOutput::PacketSamples(packet.payload_type); samples > 0) {
    if (!aac_output_) aac_output_.emplace(samples);
    aac_output_->Decode(decoder, packet, free.first(samples), &speech_type_);
    return samples;
  }
  const int length = packet.primary ? decoder.Decode(packet.payload, free, &speech_type_)
                                    : decoder.DecodeRedundant(packet.payload, free, &speech_type_);
  return length == 0 && packet.payload.empty() ? be_silent() : length;
}

// --- The block ---

int NetEqImpl::MakeBlock(Decision* decision) {
  if (!decision->tone) dtmf_tone_generator_.Reset();
  switch (decision->operation) {
    case kOperationNormal:
      return DoNormal();
    case kOperationMerge:
      return DoMerge();
    case kOperationExpand:
      return DoExpand();
    case kOperationAccelerate:
      return DoAccelerate();
    case kOperationPreemptiveExpand:
      return DoPreemptiveExpand(BufferDeficit());
    case kOperationComfortNoise:
    case kOperationComfortNoiseNoPacket:
      return DoRfc3389Cng();
    case kOperationCodecComfortNoise:
      return DoCodecInternalCng();
    case kOperationDtmf:
      return DoDtmf(&decision->tone);
    case kOperationAlternativeConcealment:
      return DoAlternativePlc(false);
    case kOperationAlternativeConcealmentWithTimestamp:
      return DoAlternativePlc(true);
    case kOperationRepetition:
      return DoRepetition(false);
    case kOperationRepetitionWithTimestamp:
      return DoRepetition(true);
    case kOperationUndefined:
      break;
  }
  Trace::Add(kTraceError, kTraceAudioCoding, -1, "Invalid operation kUndefined.");
  last_mode_ = kModeError;
  return kInvalidOperation;
}

}  // namespace VoctaRTC
