// What a block of sound is made by. Each operation writes the sound into path_->output, which follows the
// sync buffer, or into the sync buffer itself, and sets last_mode_. Results below 0 end the block.

#include <algorithm>
#include <utility>

#include "modules/audio_coding/neteq/neteq_impl.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int kAccelerateThreshold = 14746;  // 0.9 in Q14
constexpr int kMaxInsertedPackets = 2;

NetEqDecoder ComfortNoiseKind(int sample_rate_hz) {
  switch (sample_rate_hz) {
    case 8000:
      return kNetEqCngNb;
    case 16000:
      return kNetEqCngWb;
    case 32000:
      return kNetEqCngSwb32;
    default:
      return kNetEqCngSwb48;
  }
}

Modes ModeOf(TimeStretch::ReturnCodes code, Modes success, Modes low_energy, Modes failed) {
  if (code == TimeStretch::kSuccess) return success;
  return code == TimeStretch::kSuccessLowEnergy ? low_energy : failed;
}

}  // namespace

// --- Decoded sound ---

int NetEqImpl::DoNormal() {
  const bool noise_goes_on = decoded_length_ == 0 && last_mode_ == kModeCodecComfortNoise;
  path_->normal.Process(decoded(), last_mode_, path_->mute_factors, &path_->output);
  if (decoded_length_ > 0) last_mode_ = kModeNormal;
  if (noise_goes_on || speech_type_ == AudioDecoder::kSpeechTypeComfortNoise)
    last_mode_ = kModeCodecComfortNoise;
  return kNoError;
}

int NetEqImpl::DoMerge() {
  path_->merge.Process(decoded(), path_->mute_factors, &path_->output);
  CountExpanded(static_cast<int>(path_->output.Size()) - decoded_per_channel());
  last_mode_ = kModeMerge;
  return EndOperation();
}

// After decoded sound, the next concealment starts from it.
int NetEqImpl::EndOperation() {
  if (speech_type_ == AudioDecoder::kSpeechTypeComfortNoise) last_mode_ = kModeCodecComfortNoise;
  path_->expand.Reset();
  return kNoError;
}

// --- Time stretches ---

// Time stretches need 30 ms. What is missing comes from the sync buffer's end and goes back there.
int NetEqImpl::Borrow() {
  const int borrowed = std::max(0, Milliseconds(30) - decoded_per_channel());
  const auto samples = static_cast<int>(borrowed * path_->channels());
  std::copy_backward(decoded().begin(), decoded().end(), decoded().end() + samples);
  path_->sync_buffer.ReadInterleavedFromEnd(borrowed, decoded_buffer_.data());
  decoded_length_ += samples;
  return borrowed;
}

void NetEqImpl::ReturnBorrowed(int borrowed) {
  SyncBuffer& sync_buffer = path_->sync_buffer;
  AudioMultiVector& output = path_->output;
  const size_t returned = std::min<size_t>(borrowed, output.Size());
  sync_buffer.ReplaceAtIndex(output, returned, sync_buffer.Size() - borrowed);
  // An accelerated block may be shorter than what was borrowed: the sync buffer then ends sooner.
  sync_buffer.PushFrontZeros(borrowed - returned);
  output.PopFront(returned);
}

int NetEqImpl::DoAccelerate() {
  if (vad_.silence_mode() == PostDecodeVad::kNoSpeech && decoded_per_channel() >= decoder_frame_length_) {
    DropSilence();
    return EndOperation();
  }
  const int borrowed = Borrow();
  path_->accelerate.SetCorrelationThreshold(kAccelerateThreshold);
  const TimeStretch::Result result = path_->accelerate.Process(decoded(), &path_->output);
  statistics_.AcceleratedSamples(static_cast<int>(result.length_change));
  last_mode_ = ModeOf(result.code, kModeAccelerated, kModeAcceleratedLowEnergy, kModeAccelerateFailed);
  ReturnBorrowed(borrowed);
  if (result.code == TimeStretch::kError) return kAccelerateError;
  return EndOperation();
}

// The block fades from its start into its end.
void NetEqImpl::DropSilence() {
  const int length = decoded_per_channel();
  const int needed = output_size() - samples_left();
  const int kept = std::min(std::max(FadeLength(), needed), length);
  const auto channels = static_cast<int>(path_->channels());
  AudioMultiVector end(channels);
  end.PushBackInterleaved(decoded().last(kept * channels));
  path_->output.PushBackInterleaved(decoded().first(kept * channels));
  path_->output.CrossFade(end, kept);
  statistics_.AcceleratedSamples(length - kept);
  last_mode_ = kModeAcceleratedLowEnergy;
}

int NetEqImpl::DoPreemptiveExpand(int deficit_packets) {
  if (InsertComfortNoise(deficit_packets)) return EndOperation();
  const int borrowed = Borrow();
  const int played = std::max(0, borrowed - static_cast<int>(path_->sync_buffer.FutureLength()));
  const TimeStretch::Result result = path_->preemptive_expand.Process(decoded(), played, &path_->output);
  statistics_.PreemptiveExpandedSamples(static_cast<int>(result.length_change));
  last_mode_ = ModeOf(result.code, kModePreemptiveExpanded, kModePreemptiveExpandedLowEnergy,
                      kModePreemptiveExpandFailed);
  ReturnBorrowed(borrowed);
  if (result.code == TimeStretch::kError) return kPreemptiveExpandError;
  return EndOperation();
}

// In a pause, noise makes the delay grow faster than a pitch period at a time.
bool NetEqImpl::InsertComfortNoise(int deficit_packets) {
  if (AacOutput::IsAac(current_payload_type_) || vad_.silence_mode() == PostDecodeVad::kSound ||
      deficit_packets < kMaxInsertedPackets || decoded_per_channel() <= 80 || path_->channels() != 1)
    return false;
  SyncBuffer& sync_buffer = path_->sync_buffer;
  const int faded = std::min(decoded_length_, FadeLength());
  const int blocks = (kMaxInsertedPackets * decoder_frame_length_ + faded) / output_size();
  local_cng_.Reset();
  for (int i = 0; i < blocks; ++i) {
    const size_t overlap = std::min<size_t>(sync_buffer.FutureLength(), FadeLength());
    local_cng_.GenerateCN(output_size(), overlap, &path_->output, &sync_buffer);
    sync_buffer.PushBack(path_->output);
    path_->output.Clear();
  }
  AudioMultiVector start(1);
  start.PushBackInterleaved(decoded().first(faded));
  sync_buffer.CrossFade(start, faded);
  sync_buffer.PushBackInterleaved(decoded().subspan(faded));
  statistics_.PreemptiveExpandedSamples(blocks * output_size() - faded);
  last_mode_ = kModePreemptiveExpandedLowEnergy;
  return true;
}

// --- Missing sound ---

void NetEqImpl::CountExpanded(int samples) {
  const bool is_muted = path_->expand.MuteFactor(0) == 0;
  is_muted ? statistics_.ExpandedNoiseSamples(samples) : statistics_.ExpandedVoiceSamples(samples);
}

int NetEqImpl::DoExpand() {
  AudioMultiVector& output = path_->output;
  while (samples_left() < output_size()) {
    output.Clear();
    path_->expand.Process(&output);
    local_cng_.AddCN(output.Size(), path_->expand.overlap_length(), &output, &path_->sync_buffer);
    CountExpanded(static_cast<int>(output.Size()));
    last_mode_ = kModeExpand;
    path_->sync_buffer.PushBack(output);
  }
  output.Clear();
  return kNoError;
}

int NetEqImpl::DoAlternativePlc(bool increase_timestamp) {
  AudioDecoder* decoder = decoders_.GetActiveDecoder();
  int length = output_size();
  if (decoder != nullptr && decoder->HasDecodePlc()) {
    decoded_length_ = std::max(0, decoder->DecodePlc(1, decoded_buffer_));
    path_->output.PushBackInterleaved(decoded());
    length = decoded_per_channel();
  } else {
    path_->output.Zeros(length);
    statistics_.AddZeros(length);
  }
  if (increase_timestamp) path_->sync_buffer.IncreaseEndTimestamp(length);
  path_->expand.Reset();
  return kNoError;
}

int NetEqImpl::DoRepetition(bool increase_timestamp) {
  SyncBuffer& sync_buffer = path_->sync_buffer;
  if (increase_timestamp) sync_buffer.IncreaseEndTimestamp(output_size());
  path_->output.PushBackFromIndex(sync_buffer, sync_buffer.Size() - output_size());
  path_->expand.Reset();
  return kNoError;
}

// --- Comfort noise ---

int NetEqImpl::DoRfc3389Cng() {
  if (!packets_.empty()) {
    if (const int error = UpdateCngParameters(); error != kNoError) return error;
  }
  const size_t overlap = path_->expand.overlap_length();
  if (path_->sync_buffer.FutureLength() < overlap) {
    path_->sync_buffer.SetFutureLength(overlap);
    local_cng_.Reset();
  }
  // The sender's description is kept, but noise learnt from the sound itself fits better.
  local_cng_.GenerateCN(output_size(), overlap, &path_->output, &path_->sync_buffer);
  path_->expand.Reset();
  last_mode_ = kModeComfortNoise;
  return kNoError;
}

int NetEqImpl::UpdateCngParameters() {
  Packet& packet = packets_.front();
  if (!decoders_.IsComfortNoise(packet.payload_type)) {
    Trace::Add(kTraceWarning, kTraceVoice, 0, "%s payloadtype(%d) not supported", "DoRfc3389Cng",
               packet.payload_type);
    packet.payload_type = decoders_.GetRtpPayloadType(ComfortNoiseKind(sample_rate_hz_));
    Trace::Add(kTraceWarning, kTraceVoice, 0, "%s payloadtype(%d) corrected, fs %u", "DoRfc3389Cng",
               packet.payload_type, sample_rate_hz_);
  }
  if (path_->comfort_noise.UpdateParameters(std::move(packet)) != ComfortNoise::kInternalError)
    return kNoError;
  VRTC_LOG(kLogWarning) << "UpdateParameters failed";
  path_->output.Zeros(output_size());
  return -path_->comfort_noise.internal_error_code();
}

int NetEqImpl::DoCodecInternalCng() {
  AudioDecoder* decoder = decoders_.GetActiveDecoder();
  decoded_length_ = decoder == nullptr ? 0 : std::max(0, decoder->Decode({}, decoded_buffer_, &speech_type_));
  path_->normal.Process(decoded(), last_mode_, path_->mute_factors, &path_->output);
  last_mode_ = kModeCodecComfortNoise;
  path_->expand.Reset();
  return kNoError;
}

// --- Telephone events ---

int NetEqImpl::DoDtmf(std::optional<DtmfEvent>* tone) {
  const int result = GenerateTone(**tone, output_size(), &path_->output);
  if (result < 0) {
    path_->output.Zeros(output_size());
    return result;
  }
  path_->sync_buffer.IncreaseEndTimestamp(output_size());
  path_->expand.Reset();
  last_mode_ = kModeDtmf;
  tone->reset();  // it's in the block already
  return kNoError;
}

// Makes the same tone in each channel. `output` is empty.
int NetEqImpl::GenerateTone(const DtmfEvent& tone, int samples, AudioMultiVector* output) {
  if (!dtmf_tone_generator_.initialized()) {
    const int error = dtmf_tone_generator_.Init(sample_rate_hz_, tone.event_no, tone.volume);
    if (error < 0) return error;
  }
  AudioMultiVector sound(1);
  if (const int result = dtmf_tone_generator_.Generate(samples, &sound); result < 0) return result;
  for (size_t c = 0; c < output->Channels(); ++c) (*output)[c].PushBack(sound[0].Samples());
  return kNoError;
}

// Puts the tone in place of the part of the block that has none yet.
int NetEqImpl::DtmfOverdub(const DtmfEvent& tone, std::span<int16_t> output) {
  const SyncBuffer& sync_buffer = path_->sync_buffer;
  const size_t channels = path_->channels();
  size_t offset = 0;
  if (sync_buffer.dtmf_index() > sync_buffer.next_index())
    offset = std::min<size_t>(sync_buffer.dtmf_index() - sync_buffer.next_index(), output_size());
  const int length = output_size() - static_cast<int>(offset);
  AudioMultiVector sound(channels);
  const int error = GenerateTone(tone, length, &sound);
  sound.ReadInterleaved(length, output.subspan(offset * channels).data());
  return error;
}

}  // namespace VoctaRTC
