// How the jitter buffer makes 10 ms of sound.

#include <algorithm>
#include <array>
#include <utility>

#include "modules/audio_coding/neteq/neteq_impl.h"
#include "system_wrappers/log_message.h"
#include "system_wrappers/trace.h"

namespace VoctaRTC {
namespace {

constexpr int kBlockMs = 10;
constexpr int kOnePacket = 1 << 8;  // the unit of buffer levels

constexpr bool IsTimeStretch(Operations operation) {
  return operation == kOperationAccelerate || operation == kOperationPreemptiveExpand;
}
constexpr bool IsTimeStretch(Modes mode) {
  return mode == kModeAccelerated || mode == kModeAcceleratedLowEnergy || mode == kModePreemptiveExpanded ||
         mode == kModePreemptiveExpandedLowEnergy;
}
// The operations for modems play no packets.
constexpr bool TakesPackets(Operations operation) { return operation < kOperationAlternativeConcealment; }

template <typename... Arguments>
void Warn(const char* format, Arguments... arguments) {
  Trace::Add(kTraceWarning, kTraceAudioCoding, -1, format, arguments...);
}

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
  const Error error = GetAudioInternal(output, samples_per_channel, num_channels);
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

NetEq::Error NetEqImpl::GetAudioInternal(std::span<int16_t> output, int* samples_per_channel,
                                         int* num_channels) {
  packets_.clear();
  Decision decision;
  if (const Error error = GetDecision(&decision); error != kNoError) {
    Warn("GetDecision return value %d", error);
    last_mode_ = kModeError;
    return error;
  }
  VRTC_LOG(kLogVerbose) << "GetDecision returned operation=" << decision.operation << " and "
                        << packets_.size() << " packet(s)";

  const Error decode_error = Decode(&decision.operation);
  statistics_.CorrectCurrOperation(decision.operation);
  ListenToDecoded(decision.operation);

  path_->output.Clear();
  Error error = kNoError;
  if (!MakeBlock(&decision, &error)) return error;
  if (last_mode_ != kModeComfortNoise) {
    path_->comfort_noise.Reset();
    if (last_mode_ != kModeExpand) local_cng_.Reset();
  }
  path_->sync_buffer.PushBack(path_->output);

  *num_channels = static_cast<int>(path_->channels());
  *samples_per_channel = output_size();
  if (!ReadBlock(output)) return kSampleUnderrun;
  EnsureOverlap();

  if (decision.tone) {
    if (const Error overdub_error = DtmfOverdub(*decision.tone, output); overdub_error != kNoError)
      error = overdub_error;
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
