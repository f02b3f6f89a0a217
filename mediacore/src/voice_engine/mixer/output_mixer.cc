#include "voice_engine/mixer/output_mixer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <utility>

#include "common_audio/resampler/simple_resampler.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/mixer/frame_mixing.h"

namespace VoctaRTC {
namespace {

constexpr int kMixingRates[] = {8000, 16000, 32000, 48000};
constexpr int kUnknownRate = 32000;
constexpr int kMaxGainPercent = 400;
constexpr int kRecapFrames = 512;

// The file that played when an engine ended, for the next one.
std::mutex file_state_lock;
[[clang::no_destroy]] AudioFileStateStruct AudioFileMixingState;

}  // namespace

OutputMixer::OutputMixer(int32_t instance_id, AudioProcessing& near_end, Statistics& engine)
    : instance_id_(instance_id),
      near_end_(near_end),
      engine_(engine),
      conference_(AudioConferenceMixer::Create(instance_id)) {
  Trace::Add(kTraceMemory, kTraceVoice, instance_id_, "OutputMixer::Create(instanceId=%d)", instance_id_);
  Trace::Add(kTraceMemory, kTraceVoice, instance_id_, "OutputMixer::OutputMixer() - ctor");
}

OutputMixer::~OutputMixer() {
  Trace::Add(kTraceMemory, kTraceVoice, instance_id_, "OutputMixer::~OutputMixer() - dtor");
}

void OutputMixer::Interval::Set(int interval_ms) {
  length_ = interval_ms > 0 ? std::max(1, interval_ms / 10) : 0;
  mixes_ = 0;
}

bool OutputMixer::Interval::Passes() {
  if (!is_on() || ++mixes_ < length_) return false;
  mixes_ = 0;
  return true;
}

// ---- Players

template <class Operation>
int OutputMixer::ForPlayer(uint32_t uid, Operation operation) {
  std::scoped_lock hold(lock_);
  const auto player = players_.find(uid);
  return player == players_.end() ? -1 : operation(player->second);
}

template <class Operation>
int OutputMixer::ForAllPlayers(Operation operation) {
  std::scoped_lock hold(lock_);
  for (auto& [uid, player] : players_) operation(player);
  return 0;
}

void OutputMixer::set_neteq_statistics(ChENetEQ* statistics) {
  std::scoped_lock hold(lock_);
  neteq_ = statistics;
  ForAllPlayers([&](AudioPlayer& player) { player.SetJitterStatistics(statistics); });
}

int OutputMixer::PushPayload(uint32_t uid, std::span<const uint8_t> payload, int payload_type,
                             uint32_t timestamp, uint16_t sequence_number, uint8_t background_noise) {
  std::scoped_lock hold(lock_);
  // To the old player all would be too late, until it has reached the old timestamps.
  RemovePlayers(
      [&](uint32_t id, const AudioPlayer& player) { return id == uid && player.IsFromNewCall(timestamp); });
  const auto known = players_.find(uid);
  AudioPlayer& player = known == players_.end() ? AddPlayer(uid) : known->second;
  player.SetBackgroundNoise(background_noise);
  return player.PushPayload(payload, payload_type, timestamp, sequence_number);
}

AudioPlayer& OutputMixer::AddPlayer(uint32_t uid) {
  AudioPlayer& player = players_.try_emplace(uid, uid, engine_).first->second;
  player.SetMaximumPlayoutDelay(settings_.maximum_delay_ms);
  player.SetMinimumPlayoutDelay(settings_.minimum_delay_ms);
  player.SetAudioRouting(settings_.routing);
  player.SetDtxMode(settings_.dtx_mode);
  player.SetRecapFunctionEnable(recap_interval_.is_on());
  player.SetJitterStatistics(neteq_);
  binaural_.AddUser(uid);
  return player;
}

template <class Condition>
void OutputMixer::RemovePlayers(Condition condition) {
  std::erase_if(players_, [&](const auto& entry) {
    const auto& [uid, player] = entry;
    if (!condition(uid, player)) return false;
    conference_->ReduceParticipantList(uid);
    binaural_.RemoveUser(uid);
    return true;
  });
}

int OutputMixer::SetMaximumPlayoutDelay(uint32_t uid, int delay_ms) {
  const auto set = [&](AudioPlayer& player) { return player.SetMaximumPlayoutDelay(delay_ms); };
  if (uid != 0) return ForPlayer(uid, set);
  std::scoped_lock hold(lock_);
  settings_.maximum_delay_ms = delay_ms;
  return ForAllPlayers(set);
}

int OutputMixer::SetMinimumPlayoutDelay(uint32_t uid, int delay_ms) {
  const auto set = [&](AudioPlayer& player) { return player.SetMinimumPlayoutDelay(delay_ms); };
  if (uid != 0) return ForPlayer(uid, set);
  std::scoped_lock hold(lock_);
  settings_.minimum_delay_ms = delay_ms;
  return ForAllPlayers(set);
}

int OutputMixer::SetAudioRouting(int routing) {
  std::scoped_lock hold(lock_);
  settings_.routing = routing;
  return ForAllPlayers([&](AudioPlayer& player) { player.SetAudioRouting(routing); });
}

int OutputMixer::SetDtxMode(DtxModes mode) {
  std::scoped_lock hold(lock_);
  settings_.dtx_mode = mode;
  return ForAllPlayers([&](AudioPlayer& player) { player.SetDtxMode(mode); });
}

int OutputMixer::SetBweEnable(bool enable) {
  return ForAllPlayers([&](AudioPlayer& player) { player.SetBweEnable(enable); });
}

int OutputMixer::SetExternalJitterInfo(uint32_t uid, int delay_ms, bool flagged) {
  return ForPlayer(uid, [&](AudioPlayer& player) { return player.SetExternalJitterInfo(delay_ms, flagged); });
}

int OutputMixer::SetInitialPlayoutDelay(uint32_t uid, int delay_ms) {
  return ForPlayer(uid, [&](AudioPlayer& player) { return player.SetInitialPlayoutDelay(delay_ms); });
}

int OutputMixer::SetOriginalPackSize(uint32_t uid, int samples, int frames, int interleave) {
  ForPlayer(uid,
            [&](AudioPlayer& player) { return player.SetOriginalPackSize(samples, frames, interleave); });
  return 0;
}

int OutputMixer::GetPlayoutTimestampNir(uint32_t uid, uint32_t& timestamp) {
  return ForPlayer(uid, [&](AudioPlayer& player) { return player.PlayoutTSNir(timestamp); });
}

int OutputMixer::GetJitterBufferDelayMs(uint32_t uid, int& delay_ms) {
  return ForPlayer(uid, [&](AudioPlayer& player) {
    delay_ms = player.GetJitterBufferDelayMs();
    return 0;
  });
}

int OutputMixer::GetCodecDelayMs(uint32_t uid, int& delay_ms) {
  return ForPlayer(uid, [&](AudioPlayer& player) {
    delay_ms = player.GetCodecDelayMs();
    return 0;
  });
}

int OutputMixer::GetLastReceivedTimeMs(uint32_t uid, int64_t& time_ms) {
  return ForPlayer(uid, [&](AudioPlayer& player) {
    time_ms = player.GetLastReceivedTimeMs();
    return 0;
  });
}

// Voice packets carry neither RTP nor NTP time.
int OutputMixer::GetLastReceivedTimestamp(uint32_t uid, uint32_t& timestamp) {
  return ForPlayer(uid, [&](AudioPlayer&) {
    timestamp = 0;
    return 0;
  });
}

int OutputMixer::GetNTP(uint32_t uid, uint32_t& seconds, uint32_t& fraction) {
  return ForPlayer(uid, [&](AudioPlayer&) {
    seconds = fraction = 0;
    return 0;
  });
}

// ---- Settings of the mix

void OutputMixer::EnableStereoPlayout(bool enable) {
  SetAudioMixingMode(enable ? kMixBinaural : kMixConference);
}

void OutputMixer::SetAudioMixingMode(AudioMixMode mode) { mode_ = mode; }

AudioMixMode OutputMixer::GetAudioMixingMode() const { return mode_; }

int OutputMixer::SetPlayoutSignalMultiplier(int percent) {
  gain_.set_gain(static_cast<float>(std::clamp(percent, 0, kMaxGainPercent)) / 100);
  return 0;
}

int OutputMixer::SetVolumeReportEnable(int interval_ms, int smoothing) {
  std::scoped_lock hold(lock_);
  speakers_interval_.Set(interval_ms);
  conference_->SetVolumeReportOnOff(speakers_interval_.is_on());
  conference_->SetVolumeSmoothFactor(smoothing);
  return 0;
}

int OutputMixer::SetRecapFunctionEnable(int interval_ms) {
  std::scoped_lock hold(lock_);
  recap_interval_.Set(interval_ms);
  if (!recap_interval_.is_on()) return 0;
  return ForAllPlayers([](AudioPlayer& player) { player.SetRecapFunctionEnable(true); });
}

int OutputMixer::StartRecapPlaying() {
  std::scoped_lock hold(lock_);
  if (!recap_interval_.is_on()) return 0;
  return ForAllPlayers([](AudioPlayer& player) { player.StartRecapPlaying(); });
}

int OutputMixer::StopRecapPlaying() {
  std::scoped_lock hold(lock_);
  if (!recap_interval_.is_on()) return 0;
  return ForAllPlayers([](AudioPlayer& player) { player.StopRecapPlaying(); });
}

int OutputMixer::SetFarendRawDataFormat(int sample_rate_hz, int channels, int mode) {
  std::scoped_lock hold(lock_);
  raw_audio_.SetFormat(sample_rate_hz, channels, static_cast<RawAudioUseMode>(mode));
  return 0;
}

int OutputMixer::SetFarendRawDataInterval(int samples) {
  std::scoped_lock hold(lock_);
  raw_audio_.SetRequiredSamples(samples);
  return 0;
}

// ---- The file that plays along

int OutputMixer::StartRenderFarendAudioFile(const char* path, int cycles, bool send, bool replace) {
  // Opening takes time that the audio thread doesn't have.
  auto reader = FarEndFile::Open(path);
  if (reader == nullptr) return -1;
  std::scoped_lock hold(lock_);
  file_.Start(std::move(reader), {.name = path,
                                  .send_to_far_end = send,
                                  .replace = replace,
                                  .cycles = cycles,
                                  .volume = file_.state().volume});
  return file_.length_ms();
}

int OutputMixer::StopRenderFarendAudioFile() {
  Trace::Add(kTraceInfo, kTraceVoice, instance_id_, "OutputMixer::StopRenderFarendAudioFile()");
  std::scoped_lock hold(lock_);
  file_.Stop();
  return 0;
}

int OutputMixer::PauseRenderFarendAudioFile(bool pause) {
  Trace::Add(kTraceInfo, kTraceVoice, instance_id_, "OutputMixer::PauseRenderFarendAudioFile()");
  std::scoped_lock hold(lock_);
  file_.Pause(pause);
  return 0;
}

int OutputMixer::SetRenderFarendAudioFileMode(bool replace) {
  Trace::Add(kTraceInfo, kTraceVoice, instance_id_,
             "OutputMixer::SetRenderFarendAudioFileMode() replace = %d", replace);
  std::scoped_lock hold(lock_);
  file_.set_replace(replace);
  return 0;
}

int OutputMixer::SetRenderFarendAudioFileVolume(int percent) {
  std::scoped_lock hold(lock_);
  file_.set_volume(static_cast<float>(percent) / 100);
  return 0;
}

int OutputMixer::GetRenderFarendAudioFileLengthMs() const {
  std::scoped_lock hold(lock_);
  return file_.length_ms();
}

int OutputMixer::GetRenderFarendAudioFilePlayedMs() const {
  std::scoped_lock hold(lock_);
  return file_.played_ms();
}

int OutputMixer::StoreFarendAudioFileState() {
  std::scoped_lock hold(lock_);
  std::scoped_lock hold_state(file_state_lock);
  AudioFileMixingState = file_.state();
  return 0;
}

int OutputMixer::RestoreFarendAudioFileState() {
  AudioFileStateStruct state;
  {
    std::scoped_lock hold(file_state_lock);
    state = std::exchange(AudioFileMixingState, {});
  }
  if (state.position == 0) return 0;
  auto reader = FarEndFile::Open(state.name.c_str());
  if (reader == nullptr) return -1;
  std::scoped_lock hold(lock_);
  file_.Start(std::move(reader), std::move(state));
  return 0;
}

bool OutputMixer::AudioFileMixingFinished() {
  std::scoped_lock hold(lock_);
  return file_.TakeFinished();
}

// ---- The mix

int OutputMixer::PullMixedData(uint32_t samples_per_channel, uint8_t bytes_per_frame, uint8_t channels,
                               uint32_t sample_rate_hz, int16_t* samples, uint32_t& samples_written) {
  std::scoped_lock hold(lock_);
  samples_written = samples_per_channel;
  RemovePlayers([](uint32_t, const AudioPlayer& player) { return player.Expire(); });
  players_.empty() ? MixWithoutPlayers() : MixPlayers();
  if (const auto observer = ExternalAudioFrameObserver.Hold()) ExchangeWithObserver(*observer);
  // The near end gets silence too: without it, the echo canceller goes on with what was played last.
  APMAnalyzeReverseStream();

  const int result = Simple_Resampler::ProcessResample(
      mixed_frame_.data_, mixed_frame_.samples_per_channel_, static_cast<int8_t>(mixed_frame_.num_channels_),
      mixed_frame_.sample_rate_hz_, samples, 0, static_cast<int8_t>(channels),
      static_cast<int>(sample_rate_hz), output_resampler_);
  if (result > 0) {
    samples_written = sample_rate_hz / 100;
    return 0;
  }
  std::memset(samples, 0, size_t{samples_per_channel} * bytes_per_frame);
  return result == 0 ? 0 : -1;
}

void OutputMixer::MixWithoutPlayers() {
  near_end_.set_apm_call_count(0);
  const bool is_stereo = AudioProfile::Current().GetBool("stereoAudioCodec", false);
  SetSilence(mixed_frame_, near_end_.sample_rate_hz(), is_stereo ? 2 : 1);
  MixFile(kFileReplaces);
}

void OutputMixer::MixFile(FileMixMode mode) {
  mix_without_sent_file_ = mixed_frame_;
  const bool has_file = file_.Mix(mode, mixed_frame_, near_end_);
  const bool is_changed_later = ExternalAudioFrameObserver.Hold() && raw_audio_.mode() != kRawAudioRead;
  has_sent_file_ = has_file && file_.is_sent() && !is_changed_later;
  if (has_sent_file_) {
    gain_.ProcessAudioFrame(mix_without_sent_file_);
    near_end_.ScaleReverseStream(&mix_without_sent_file_);
  }
}

void OutputMixer::MixPlayers() {
  const int sample_rate_hz = MixingRate();
  switch (mode_) {
    case kMixConference:
      MixConference(sample_rate_hz);
      break;
    case kMixSum:
      MixSum(sample_rate_hz);
      break;
    case kMixBinaural:
      MixBinaural(sample_rate_hz);
      break;
  }
  if (recap_interval_.Passes()) ReportRecap();
  MixFile(kFileMixes);
}

// Returns the highest rate that any user sends.
int OutputMixer::MixingRate() const {
  int highest = 0;
  CodecInst codec;
  for (const auto& [uid, player] : players_) {
    if (player.GetReceiveCodec(codec) == 0) highest = std::max(highest, codec.frequency);
  }
  if (highest == 0) return kUnknownRate;
  const auto* const rate = std::ranges::lower_bound(kMixingRates, highest);
  return rate == std::end(kMixingRates) ? kMixingRates[3] : *rate;
}

AudioFrame& OutputMixer::Pull(uint32_t uid, AudioPlayer& player, int sample_rate_hz) {
  pull_frame_.sample_rate_hz_ = sample_rate_hz;
  player.PullFrame(pull_frame_);
  if (const auto observer = ExternalAudioFrameObserver.Hold()) {
    AudioFrame copy = pull_frame_;
    Observer::AudioFrame shown{.samples = copy.samples_per_channel_,
                               .channels = copy.num_channels_,
                               .samplesPerSec = copy.sample_rate_hz_,
                               .buffer = copy.data_};
    observer->onRemoteUserAudioFrame(uid, shown);
  }
  return pull_frame_;
}

void OutputMixer::MixConference(int sample_rate_hz) {
  conference_->SetReceivePSTNFlag(sample_rate_hz == 8000);
  for (auto& [uid, player] : players_) {
    const AudioFrame& frame = Pull(uid, player, sample_rate_hz);
    conference_->UpdateParticipantList(uid, frame, player.GetBackgroundNoise());
  }
  conference_->Process();
  conference_->ReturnCurrentMixedFrame(mixed_frame_);
  DoOperationsOnCombinedSignal();
  if (speakers_interval_.is_on()) ReportSpeakers();
}

void OutputMixer::MixSum(int sample_rate_hz) {
  SetSilence(mixed_frame_, sample_rate_hz, 1);
  for (auto& [uid, player] : players_) MixFramesSum(mixed_frame_, Pull(uid, player, sample_rate_hz));
}

void OutputMixer::MixBinaural(int sample_rate_hz) {
  binaural_.Begin(sample_rate_hz);
  for (auto& [uid, player] : players_) binaural_.Mix(uid, Pull(uid, player, sample_rate_hz));
  binaural_.ReturnMixedFrame(mixed_frame_);
  binaural_.Rearrange();
}

// A frame can be repeated when it's there for every user.
void OutputMixer::ReportRecap() {
  std::array<uint8_t, kRecapFrames> combined;
  combined.fill(1);
  int length = 0;
  for (auto& [uid, player] : players_) {
    std::array<uint8_t, kRecapFrames> available = {};
    length = std::clamp(player.PullRecapState(available.data()), 0, kRecapFrames);
    for (int i = 0; i < length; ++i) combined[i] &= available[i] != 0 ? 1 : 0;
  }
  if (neteq_ != nullptr) neteq_->GetRecapStatistics(combined.data(), length);
}

void OutputMixer::ReportSpeakers() {
  constexpr int64_t kLongestPauseMs = 1000;  // between words: else the volume would blink
  const SpeakersReport& mix = conference_->ReportActiveUserVolume();
  const int64_t now_ms = TickTime::Milliseconds();
  const bool is_due = speakers_interval_.Passes();
  for (const auto& speaker : mix.speakers) {
    const bool is_heard = speaker.volume > 0;
    if (is_heard && (is_due || last_heard_ms_.contains(speaker.uid))) last_heard_ms_[speaker.uid] = now_ms;
  }
  if (!is_due) return;
  SpeakersReport report = mix;
  // Whoever makes a short pause is left out, even if the mixer still lists them.
  std::erase_if(report.speakers, [&](const auto& speaker) {
    return speaker.volume == 0 && last_heard_ms_.contains(speaker.uid);
  });
  // Whoever has fallen silent is told once more, or the application would show the last volume for good.
  std::erase_if(last_heard_ms_, [&](const auto& last) {
    const auto& [uid, heard_ms] = last;
    if (now_ms - heard_ms <= kLongestPauseMs) return false;
    report.speakers.push_back({.uid = uid, .volume = 0});
    return true;
  });
  if (report.speakers.empty() || neteq_ == nullptr) return;
  neteq_->GetSpeakersReport(report.speakers, report.total_volume);
  Trace::Add(kTraceDebugInfo, kTraceVoice, instance_id_, "Reporting far end speaker total volume : %d",
             report.total_volume);
}

void OutputMixer::ExchangeWithObserver(Observer& observer) {
  if (raw_audio_.CheckRawAudioDataFormat(mixed_frame_)) {
    raw_audio_.Exchange(observer, &Observer::onPlayedAudioFrame, mixed_frame_);
    return;
  }
  Trace::Add(kTraceError, kTraceVoice, -1, "The required raw format is not supported, required samples = %d",
             raw_audio_.required_samples());
}

void OutputMixer::APMAnalyzeReverseStream() {
  gain_.ProcessAudioFrame(mixed_frame_);
  ShowToNearEnd();
  near_end_.ScaleReverseStream(&mixed_frame_);
  near_end_.PerformFarendVolumeCalculation(mixed_frame_);
}

// Shows the mix to the near end, since it will come back as echo.
void OutputMixer::ShowToNearEnd() {
  const int near_end_hz = near_end_.sample_rate_hz();
  if (near_end_hz == 48000 && !AudioProfile::Current().IsLiveBroadcast()) return;  // it isn't processed
  if (near_end_hz == mixed_frame_.sample_rate_hz_) {
    near_end_.AnalyzeReverseStream(&mixed_frame_);
    return;
  }
  AudioFrame converted;
  converted.id_ = mixed_frame_.id_;
  converted.timestamp_ = mixed_frame_.timestamp_;
  converted.vad_activity_ = mixed_frame_.vad_activity_;
  converted.num_channels_ = mixed_frame_.num_channels_;
  converted.sample_rate_hz_ = near_end_hz;
  converted.samples_per_channel_ = Simple_Resampler::ProcessResample(
      mixed_frame_.data_, mixed_frame_.samples_per_channel_, static_cast<int8_t>(mixed_frame_.num_channels_),
      mixed_frame_.sample_rate_hz_, converted.data_, 0, static_cast<int8_t>(converted.num_channels_),
      near_end_hz, reverse_resampler_);
  if (converted.samples_per_channel_ > 0) near_end_.AnalyzeReverseStream(&converted);
}

}  // namespace VoctaRTC
