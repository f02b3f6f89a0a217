#include "voice_engine/mixer/audio_conference_mixer_impl.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

#include "common_audio/audio_util.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/trace.h"
#include "voice_engine/mixer/frame_mixing.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kFrequencies[] = {8000, 16000, 32000, 48000};

constexpr int kLimiterTargetDbfs = 7;
constexpr int kPstnGainDb = 6;

constexpr int kVolumeOfLevel = 28;
constexpr int kMaxSmoothFactor = 10;

constexpr float kLeastNoiseScale = 8;
constexpr float kLeastWeight = 0.01f;

constexpr int kRampLength = 80;
constexpr auto kRamp = [] {
  std::array<float, kRampLength> ramp = {};
  for (int i = 0; i < kRampLength; ++i) ramp[i] = static_cast<float>(i) / (kRampLength - 1);
  return ramp;
}();

// Codecs that run between two mixing rates are mixed at the higher one.
int32_t RoundUp(int32_t frequency) {
  if (frequency == 12000) return 16000;
  if (frequency == 24000) return 32000;
  return frequency;
}

int16_t Scaled(int16_t sample, float gain) { return static_cast<int16_t>(static_cast<float>(sample) * gain); }

void RampIn(AudioFrame& frame) {
  if (frame.samples_per_channel_ < kRampLength) return;
  for (int i = 0; i < kRampLength; ++i) frame.data_[i] = Scaled(frame.data_[i], kRamp[i]);
}

void RampOut(AudioFrame& frame) {
  const std::span<int16_t> samples = Samples(frame);
  if (samples.size() < kRampLength) return;
  for (int i = 0; i < kRampLength; ++i) samples[i] = Scaled(samples[i], kRamp[kRampLength - 1 - i]);
  std::ranges::fill(samples.subspan(kRampLength), 0);
}

uint64_t CalculateEnergy(const AudioFrame& frame) {
  uint64_t energy = 0;
  for (const int sample : std::span(frame.data_, frame.samples_per_channel_)) {
    energy += static_cast<uint64_t>((sample / 10) * (sample / 10));
  }
  return energy;
}

void Halve(AudioFrame& frame) {
  for (int16_t& sample : Samples(frame)) sample = static_cast<int16_t>(sample >> 1);
}

void Double(AudioFrame& frame) {
  for (int16_t& sample : Samples(frame)) {
    sample = static_cast<int16_t>(std::clamp(2 * sample, INT16_MIN, INT16_MAX));
  }
  frame.energy_ = AudioFrame::kUnknownEnergy;
}

// Adds half of what the frame holds, which leaves room for the limiter.
void MixFrames(AudioFrame& mix, AudioFrame& frame, float weight) {
  Halve(frame);
  if (weight != 1) ScaleFrame(frame, weight);
  MixFramesSum(mix, frame);
}

}  // namespace

std::unique_ptr<AudioConferenceMixer> AudioConferenceMixer::Create(int32_t id) {
  return std::make_unique<AudioConferenceMixerImpl>(id);
}

AudioConferenceMixerImpl::AudioConferenceMixerImpl(int32_t id) : id_(id) { SetLimiterGain(0); }

int32_t AudioConferenceMixerImpl::ChangeUniqueId(int32_t id) {
  id_ = id;
  return 0;
}

int32_t AudioConferenceMixerImpl::TimeUntilNextProcess() {
  return static_cast<int32_t>(scheduler_.TimeToNextUpdate());
}

void AudioConferenceMixerImpl::SetLimiterGain(int gain_db) {
  const int range_db = gain_db + kLimiterTargetDbfs;  // as in the gain control's fixed mode
  for (DigitalAgcState& limiter : limiters_) {
    VrtcAgc_CalculateGainTable(limiter.gain_table, range_db, kLimiterTargetDbfs, true, range_db);
  }
}

void AudioConferenceMixerImpl::SetReceivePSTNFlag(bool on) {
  if (on == is_pstn_) return;
  is_pstn_ = on;
  SetLimiterGain(on ? kPstnGainDb : 0);
}

// ---- Participants

const MixerParticipant* AudioConferenceMixerImpl::Find(uint32_t uid) const {
  const auto found = participant_of_.find(uid);
  return found == participant_of_.end() ? nullptr : &*found->second;
}

MixerParticipant& AudioConferenceMixerImpl::Add(uint32_t uid) {
  const auto [entry, is_new] = participant_of_.try_emplace(uid);
  if (is_new) {
    participants_.emplace_back(uid);
    entry->second = std::prev(participants_.end());
  }
  return *entry->second;
}

void AudioConferenceMixerImpl::UpdateParticipantList(uint32_t uid, const AudioFrame& frame,
                                                     float background_noise) {
  MixerParticipant& participant = Add(uid);
  participant.frame = frame;
  participant.background_noise = background_noise;
  participant.has_new_frame = true;
}

void AudioConferenceMixerImpl::ReduceParticipantList(uint32_t uid) {
  const auto found = participant_of_.find(uid);
  if (found == participant_of_.end()) return;
  num_anonymous_ -= found->second->is_anonymous ? 1 : 0;
  participants_.erase(found->second);
  participant_of_.erase(found);
}

int32_t AudioConferenceMixerImpl::SetMixabilityStatus(uint32_t uid, bool mixable) {
  if (mixable == MixabilityStatus(uid)) {
    Trace::Add(kTraceWarning, kTraceAudioMixerServer, id_, "Mixable is aready %s", mixable ? "ON" : "off");
    return -1;
  }
  if (mixable) {
    Add(uid);
  } else {
    ReduceParticipantList(uid);
  }
  return 0;
}

bool AudioConferenceMixerImpl::MixabilityStatus(uint32_t uid) const { return Find(uid) != nullptr; }

int32_t AudioConferenceMixerImpl::SetAnonymousMixabilityStatus(uint32_t uid, bool anonymous) {
  const auto found = participant_of_.find(uid);
  if (found == participant_of_.end()) {
    Trace::Add(kTraceWarning, kTraceAudioMixerServer, id_,
               "participant must be registered before turning it into anonymous");
    return -1;
  }
  MixerParticipant& participant = *found->second;
  if (std::exchange(participant.is_anonymous, anonymous) != anonymous) num_anonymous_ += anonymous ? 1 : -1;
  return 0;
}

bool AudioConferenceMixerImpl::AnonymousMixabilityStatus(uint32_t uid) const {
  const MixerParticipant* const participant = Find(uid);
  return participant != nullptr && participant->is_anonymous;
}

int AudioConferenceMixerImpl::NumMixedParticipants() const {
  return std::min(static_cast<int>(participants_.size()) - num_anonymous_, kMaxMixed) + num_anonymous_;
}

// ---- Mixing

int32_t AudioConferenceMixerImpl::SetMinimumMixingFrequency(int32_t frequency) {
  frequency = RoundUp(frequency);
  if (frequency != -1 && frequency != 8000 && frequency != 16000 && frequency != 32000) {
    Trace::Add(kTraceError, kTraceAudioMixerServer, id_, "SetMinimumMixingFrequency incorrect frequency: %i",
               frequency);
    return -1;
  }
  minimum_frequency_ = frequency;
  return 0;
}

int32_t AudioConferenceMixerImpl::MixingFrequency() const {
  int32_t frequency = std::max(kFrequencies[0], minimum_frequency_);
  for (const MixerParticipant& it : participants_) frequency = std::max(frequency, it.frame.sample_rate_hz_);
  return RoundUp(frequency);
}

int32_t AudioConferenceMixerImpl::Process() {
  scheduler_.UpdateScheduler();
  const int32_t frequency = MixingFrequency();
  if (std::ranges::find(kFrequencies, frequency) == std::end(kFrequencies)) return -1;

  if (reports_volumes_) MeasureVolumes();
  UpdateToMix();
  AudioFrame mix = Mix(frequency);
  if (mix.samples_per_channel_ == 0) {
    SetSilence(mix, frequency, mix.num_channels_);
  } else {
    LimitMixedAudio(mix);
  }
  mixed_frame_ = mix;
  if (reports_volumes_) ReportActiveUser();
  return 0;
}

void AudioConferenceMixerImpl::UpdateToMix() {
  selected_.clear();
  passive_.clear();
  extra_.clear();
  for (MixerParticipant& participant : participants_) {
    if (!std::exchange(participant.has_new_frame, false)) continue;
    if (participant.is_anonymous) {
      extra_.push_back(&participant);
    } else if (participant.frame.vad_activity_ == AudioFrame::kVadActive) {
      SelectActive(participant);
    } else {
      if (participant.frame.vad_activity_ == AudioFrame::kVadUnknown) {
        Trace::Add(kTraceWarning, kTraceAudioMixerServer, id_, "invalid VAD state from participant");
      }
      passive_.push_back(&participant);
    }
  }
  SelectPassive();

  for (MixerParticipant& participant : participants_) participant.was_mixed = false;
  for (MixerParticipant* const participant : selected_) participant->was_mixed = true;
}

// Keeps the loudest.
void AudioConferenceMixerImpl::SelectActive(MixerParticipant& participant) {
  if (!participant.was_mixed) RampIn(participant.frame);
  participant.energy = CalculateEnergy(participant.frame);
  if (selected_.size() < kMaxMixed) {
    selected_.push_back(&participant);
    return;
  }
  MixerParticipant* loser = &participant;
  MixerParticipant*& weakest = *std::ranges::min_element(selected_, {}, &MixerParticipant::energy);
  if (weakest->energy < participant.energy) std::swap(weakest, loser);
  if (!loser->was_mixed) return;
  RampOut(loser->frame);
  extra_.push_back(loser);
}

// Those who are silent take the places that are left, first those who had one.
void AudioConferenceMixerImpl::SelectPassive() {
  for (const bool was_mixed : {true, false}) {
    for (MixerParticipant* const participant : passive_) {
      if (selected_.size() == kMaxMixed) return;
      if (participant->was_mixed != was_mixed) continue;
      if (!was_mixed) RampIn(participant->frame);
      selected_.push_back(participant);
    }
  }
}

AudioFrame AudioConferenceMixerImpl::Mix(int32_t frequency) {
  AudioFrame mix;
  mix.timestamp_ = timestamp_;
  mix.sample_rate_hz_ = frequency;
  mix.speech_type_ = AudioFrame::kNormalSpeech;
  mix.vad_activity_ = AudioFrame::kVadPassive;
  timestamp_ += static_cast<uint32_t>(frequency / 100);

  const bool is_single = NumMixedParticipants() == 1;
  if (is_single && !selected_.empty()) return selected_.front()->frame;
  if (is_single && !extra_.empty()) return extra_.front()->frame;
  MixFromList(mix);
  for (MixerParticipant* const participant : extra_) MixFrames(mix, participant->frame, 1);
  return mix;
}

// Weights the selected by their noise: the quietest background gets 1.
void AudioConferenceMixerImpl::MixFromList(AudioFrame& mix) {
  if (selected_.size() == 1) return MixFrames(mix, selected_.front()->frame, 1);
  float sum = 0;
  float loudest = 0;
  float quietest = selected_.empty() ? 0 : selected_.front()->background_noise;
  for (const MixerParticipant* const participant : selected_) {
    sum += participant->background_noise;
    loudest = std::max(loudest, participant->background_noise);
    quietest = std::min(quietest, participant->background_noise);
  }
  const float scale = std::min(sum, std::max(1.1f * loudest, kLeastNoiseScale));
  const float cleanest = 1 - quietest / scale;
  for (MixerParticipant* const participant : selected_) {
    const float weight = (1 - participant->background_noise / scale) / (cleanest + 0.0001f);
    MixFrames(mix, participant->frame, std::max(kLeastWeight, weight));
  }
}

void AudioConferenceMixerImpl::LimitMixedAudio(AudioFrame& mix) {
  const bool is_single = NumMixedParticipants() <= 1;
  if (AudioProfile::Current().GetInt("cpuPower", 0) != 0) {
    if (!is_single) Double(mix);
    return;
  }
  if (is_single && !is_pstn_) return;
  if (is_single) Halve(mix);

  int16_t samples[2][AudioFrame::kMaxSamples / 2];
  int16_t* const channels[] = {samples[0], samples[1]};
  const int length = mix.samples_per_channel_;
  Deinterleave(mix.data_, length, mix.num_channels_, channels);
  for (int i = 0; i < mix.num_channels_; ++i) {
    VrtcAgc_ProcessDigital(limiters_[i], std::span(channels[i], length), false);
  }
  if (mix.num_channels_ == 1) limiters_[1] = limiters_[0];  // else the sides of a stereo mix would differ
  Interleave(channels, length, mix.num_channels_, mix.data_);
  Double(mix);
}

// ---- Volumes

// Called before mixing, which changes the frames.
void AudioConferenceMixerImpl::MeasureVolumes() {
  for (MixerParticipant& it : participants_) {
    it.level.ComputeLevel(it.frame);
    it.volume = ((kMaxSmoothFactor - smooth_factor_) * it.volume +
                 smooth_factor_ * it.level.Level() * kVolumeOfLevel) /
                kMaxSmoothFactor;
  }
}

void AudioConferenceMixerImpl::ReportActiveUser() {
  report_.speakers.clear();
  for (const MixerParticipant& it : participants_) {
    if (!it.was_mixed || it.frame.vad_activity_ != AudioFrame::kVadActive) continue;
    report_.speakers.push_back({static_cast<int32_t>(it.uid), it.volume});
  }
  mixed_level_.ComputeLevel(mixed_frame_);
  report_.total_volume = mixed_level_.Level() * kVolumeOfLevel;
}

}  // namespace VoctaRTC
