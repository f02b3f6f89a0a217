#include "modules/audio_coding/neteq/control/decision_logic.h"

#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"
#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/buffers/packet_buffer.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/control/buffer_level_filter.h"
#include "modules/audio_coding/neteq/control/delay_manager.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr int kMinTimeScaleInterval = 6;  // output blocks
constexpr int kReinitAfterExpands = 100;
constexpr int kMaxWaitForPacket = 10;  // expands
constexpr int kMaxWaitForOwnCodec = 42;
constexpr int kMaxExtraNoise = 40;  // output blocks: on most networks the delay swings by less

}  // namespace

std::unique_ptr<DecisionLogic> DecisionLogic::Create(int sample_rate_hz, int output_size_samples,
                                                     NetEqPlayoutMode mode, DecoderDatabase& decoders,
                                                     const PacketBuffer& packet_buffer,
                                                     DelayManager& delay_manager,
                                                     BufferLevelFilter& buffer_level_filter) {
  std::unique_ptr<DecisionLogic> logic;
  if (mode == kPlayoutOn || mode == kPlayoutStreaming) {
    logic = std::make_unique<DecisionLogicNormal>(mode, decoders, packet_buffer, delay_manager,
                                                  buffer_level_filter);
  } else if (mode == kPlayoutOff || mode == kPlayoutFax) {
    logic =
        std::make_unique<DecisionLogicFax>(mode, decoders, packet_buffer, delay_manager, buffer_level_filter);
  }
  if (logic) logic->SetSampleRate(sample_rate_hz, output_size_samples);
  return logic;
}

DecisionLogic::DecisionLogic(NetEqPlayoutMode mode, DecoderDatabase& decoders,
                             const PacketBuffer& packet_buffer, DelayManager& delay_manager,
                             BufferLevelFilter& buffer_level_filter)
    : decoders_(decoders),
      packet_buffer_(packet_buffer),
      delay_manager_(delay_manager),
      buffer_level_filter_(buffer_level_filter),
      playout_mode_(mode),
      time_scale_hold_off_(kMinTimeScaleInterval) {
  delay_manager_.set_streaming_mode(mode == kPlayoutStreaming);
}

void DecisionLogic::SoftReset() {
  sample_memory_ = 0;
  previous_time_scale_ = false;
  time_scale_hold_off_ = kMinTimeScaleInterval;
}

void DecisionLogic::SetSampleRate(int sample_rate_hz, int output_size_samples) {
  fs_mult_ = sample_rate_hz / 8000;
  output_size_samples_ = output_size_samples;
  packet_length_samples_ = 0;  // to be learned again: as many samples last longer or shorter now
}

void DecisionLogic::AddGeneratedNoise(int32_t samples) {
  generated_noise_samples_ = spl::WrapAdd(generated_noise_samples_, samples);
}

void DecisionLogic::StartTimeScale(int samples_available) {
  sample_memory_ = samples_available;
  previous_time_scale_ = true;
}

Operations DecisionLogic::GetDecision(const Situation& situation, bool* reset_decoder) {
  const Modes last_mode = situation.last_mode;
  if (last_mode == kModeExpand || IsComfortNoise(last_mode)) AddGeneratedNoise(output_size_samples_);
  if (last_mode == kModeComfortNoise) cng_state_ = kCngRfc3389On;
  if (last_mode == kModeCodecComfortNoise) cng_state_ = kCngInternalOn;

  const int buffered_samples = BufferedSamples(
      situation, packet_buffer_.NumSamplesInBuffer(decoders_, situation.decoder_frame_length));
  VRTC_LOG(kLogVerbose) << "Buffers: " << packet_buffer_.NumPacketsInBuffer() << " packets * "
                        << situation.decoder_frame_length << " samples/packet + " << situation.samples_left
                        << " samples in sync buffer = " << buffered_samples;

  previous_time_scale_ = previous_time_scale_ && IsTimeStretch(last_mode);
  FilterBufferLevel(buffered_samples, last_mode);

  const Operations operation = GetDecisionSpecialized(situation, reset_decoder);
  expand_decisions_ = operation == kOperationExpand ? expand_decisions_ + 1 : 0;
  return operation;
}

int DecisionLogic::BufferedSamples(const Situation& situation, int packet_samples) const {
  if (dtx2_buffer_mode_ != kDtx2Unset && reference_timestamp_ != 0) {
    const auto timestamps = packet_buffer_.HighestTimestamp();
    if (timestamps && IsOlderTimestamp(reference_timestamp_, timestamps->highest))
      return situation.decoder_frame_length + SamplesBetween(reference_timestamp_, timestamps->highest);
  }
  return situation.samples_left + packet_samples;
}

int32_t DecisionLogic::PlayedPast(const Situation& situation) const {
  const uint32_t played =
      situation.sync_buffer.end_timestamp() + static_cast<uint32_t>(generated_noise_samples_);
  return static_cast<int32_t>(played - situation.next_packet->timestamp);
}

void DecisionLogic::FilterBufferLevel(int buffer_size_samples, Modes last_mode) {
  delay_manager_.UpdateCounters(output_size_samples_ / (8 * fs_mult_));
  if (!IsComfortNoise(last_mode) || filter_during_cng_) {
    buffer_level_filter_.SetTargetBufferLevel(delay_manager_.base_target_level());
    const int packets = packet_length_samples_ > 0 ? buffer_size_samples / packet_length_samples_ : 0;
    buffer_level_filter_.Update(packets, previous_time_scale_ ? sample_memory_ : 0, packet_length_samples_);
    if (previous_time_scale_) time_scale_hold_off_ = kMinTimeScaleInterval;
    previous_time_scale_ = false;
  }
  time_scale_hold_off_ = std::max(time_scale_hold_off_ - 1, 0);
}

void DecisionLogic::ExpandDecision(Operations operation) {
  consecutive_expands_ = operation == kOperationExpand ? consecutive_expands_ + 1 : 0;
}

Operations DecisionLogicNormal::GetDecisionSpecialized(const Situation& situation, bool* reset_decoder) {
  const Packet* packet = situation.next_packet;
  if (situation.last_mode == kModeError) return packet != nullptr ? kOperationUndefined : kOperationExpand;
  if (packet == nullptr) return NoPacket(situation.play_dtmf);
  if (decoders_.IsComfortNoise(packet->payload_type)) return CngOperation(situation);
  if (consecutive_expands_ > kReinitAfterExpands) {
    *reset_decoder = true;
    return kOperationNormal;
  }
  const uint32_t expected = situation.sync_buffer.end_timestamp();
  if (packet->timestamp == expected) return ExpectedPacketAvailable(situation);
  if (IsOlderTimestamp(packet->timestamp, expected)) return kOperationUndefined;
  return FuturePacketAvailable(situation);
}

Operations DecisionLogicNormal::NoPacket(bool play_dtmf) const {
  if (cng_state_ == kCngRfc3389On) return kOperationComfortNoiseNoPacket;
  if (cng_state_ == kCngInternalOn) return kOperationCodecComfortNoise;
  return play_dtmf ? kOperationDtmf : kOperationExpand;
}

// Comfort noise that isn't due yet is waited for, not jumped to, unless too much of it waits.
Operations DecisionLogicNormal::CngOperation(const Situation& situation) {
  const bool goes_on = situation.last_mode == kModeComfortNoise;
  if (goes_on && ShortenNoise(situation)) return kOperationComfortNoiseNoPacket;
  if (PlayedPast(situation) >= 0) return kOperationComfortNoise;
  return goes_on ? kOperationComfortNoiseNoPacket : kOperationExpand;
}

// Each time the listener's computer stands still, more noise waits, and delays the next word. What is too
// much is left out. Returns whether there was any.
bool DecisionLogicNormal::ShortenNoise(Situation situation) {
  situation.next_packet = packet_buffer_.LastPacket();
  if (!decoders_.IsComfortNoise(situation.next_packet->payload_type)) return false;
  const int64_t excess =
      -int64_t{PlayedPast(situation)} - OptimalSamples() - kMaxExtraNoise * output_size_samples_;
  if (excess <= 0) return false;
  AddGeneratedNoise(static_cast<int32_t>(excess));
  return true;
}

Operations DecisionLogicNormal::ExpectedPacketAvailable(const Situation& situation) const {
  if (situation.last_mode == kModeExpand || situation.play_dtmf) return kOperationNormal;
  const DelayManager::Limits limits = delay_manager_.BufferLimits();
  const int level = buffer_level_filter_.filtered_current_level();
  const bool may_stretch = time_scale_hold_off_ == 0;
  if ((level >= limits.higher && may_stretch) || level >= 4 * limits.higher) return kOperationAccelerate;
  if (level < limits.lower && may_stretch) return kOperationPreemptiveExpand;
  return kOperationNormal;
}

Operations DecisionLogicNormal::FuturePacketAvailable(const Situation& situation) {
  const Operations conceal = situation.play_dtmf ? kOperationDtmf : kOperationExpand;
  const uint32_t leap = situation.next_packet->timestamp - situation.sync_buffer.end_timestamp();
  if (situation.last_mode == kModeExpand && KeepWaiting(leap)) return conceal;

  const int buffered_samples = BufferedSamples(
      situation, static_cast<int>(packet_buffer_.NumPacketsInBuffer()) * situation.decoder_frame_length);
  if (IsComfortNoise(situation.last_mode)) return DuringComfortNoise(situation, buffered_samples);
  if (situation.last_mode == kModeExpand) return kOperationMerge;

  // With short frames and enough of them there is no need to conceal first.
  const int samples_20ms = 160 * fs_mult_;
  const bool enough = buffered_samples > samples_20ms;
  return situation.decoder_frame_length < output_size_samples_ && enough ? kOperationMerge : conceal;
}

Operations DecisionLogicNormal::DuringComfortNoise(const Situation& situation, int buffered_samples) {
  const int64_t played_past = PlayedPast(situation);
  const int64_t optimal = OptimalSamples();
  if (played_past >= 0 || buffered_samples > 4 * optimal) return kOperationNormal;

  if (dtx2_buffer_mode_ != kDtx2Unset) {
    // The packet would wait too long: part of the noise is left out.
    const int64_t excess = -played_past - optimal;
    if (excess > optimal / 4) AddGeneratedNoise(static_cast<int32_t>(excess));
  }
  return situation.last_mode == kModeComfortNoise ? kOperationComfortNoiseNoPacket
                                                  : kOperationCodecComfortNoise;
}

int64_t DecisionLogicNormal::OptimalSamples() const {
  return (int64_t{delay_manager_.TargetLevel()} * packet_length_samples_) >> 8;
}

bool DecisionLogicNormal::KeepWaiting(uint32_t leap) const {
  return !ReinitAfterExpands(leap) && !MaxWaitForPacket() && PacketTooEarly(leap) && UnderTargetLevel();
}

bool DecisionLogicNormal::ReinitAfterExpands(uint32_t leap) const {
  return leap >= static_cast<uint32_t>(output_size_samples_ * kReinitAfterExpands);
}

bool DecisionLogicNormal::MaxWaitForPacket() const {
  return dtx2_buffer_mode_ == kDtx2OwnCodec ? expand_decisions_ >= kMaxWaitForOwnCodec
                                            : consecutive_expands_ >= kMaxWaitForPacket;
}

bool DecisionLogicNormal::PacketTooEarly(uint32_t leap) const {
  return dtx2_buffer_mode_ == kDtx2OwnCodec
             ? leap >= static_cast<uint32_t>(output_size_samples_ * expand_decisions_)
             : leap > static_cast<uint32_t>(output_size_samples_ * consecutive_expands_);
}

bool DecisionLogicNormal::UnderTargetLevel() const {
  const int factor = dtx2_buffer_mode_ == kDtx2OwnCodec ? 2 : 1;
  return buffer_level_filter_.filtered_current_level() <= delay_manager_.TargetLevel() * factor;
}

Operations DecisionLogicFax::GetDecisionSpecialized(const Situation& situation, bool* reset_decoder) {
  const Packet* packet = situation.next_packet;
  if (packet != nullptr) {
    const bool due = PlayedPast(situation) >= 0;
    if (decoders_.IsComfortNoise(packet->payload_type))
      return due ? kOperationComfortNoise : kOperationComfortNoiseNoPacket;
    if (due || packet->timestamp == situation.sync_buffer.end_timestamp()) return kOperationNormal;
  }
  if (cng_state_ == kCngRfc3389On) return kOperationComfortNoiseNoPacket;
  if (cng_state_ == kCngInternalOn) return kOperationCodecComfortNoise;
  const bool off = playout_mode_ == kPlayoutOff;
  if (packet == nullptr) return off ? kOperationAlternativeConcealment : kOperationRepetition;
  return off ? kOperationAlternativeConcealmentWithTimestamp : kOperationRepetitionWithTimestamp;
}

}  // namespace VoctaRTC
