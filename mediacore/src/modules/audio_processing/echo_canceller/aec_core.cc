#include "modules/audio_processing/echo_canceller/aec_core.h"

#include <new>
#include <optional>

#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/echo_canceller/adaptive_filter.h"
#include "modules/audio_processing/echo_canceller/echo_suppressor.h"
#include "modules/audio_processing/echo_canceller/far_end_buffer.h"
#include "modules/audio_processing/echo_canceller/framer.h"

namespace VoctaRTC::aec {
namespace {

constexpr int kNormalPartitions = 12;

struct Device {
  // Makes up for a loudspeaker that is known to be louder than what it is given.
  float FarGain() const {
    if (id == 6 || id == 7 || id == 19) return 2;
    return id == 8 && routing == kRoutingSpeakerphone ? 4 : 1;
  }

  // What the high band gets beyond the suppressor's gain. 0 silences it.
  float HighBandFactor() const {
    constexpr float kFactorOfMode[] = {0, 1, 0.5f, 0.1f, 0.001f};
    constexpr int kEarpieceModeOfId[] = {1, 1, 2, 0, 1, 1, 1, 1, 1, 3, 1, 3, 1, 1, 0, 4, 1, 4, 1, 1, 1, 3};
    switch (routing) {
      case kRoutingHeadset:
        return kFactorOfMode[id == 12 ? 3 : 1];
      case kRoutingEarpiece:
      case kRoutingLoudEarpiece:
        return kFactorOfMode[id >= 0 && id < std::ssize(kEarpieceModeOfId) ? kEarpieceModeOfId[id] : 1];
      case kRoutingSpeakerphone:
        return kFactorOfMode[id == 17 ? 4 : 3];
      default:
        return kFactorOfMode[0];
    }
  }

  int id = 0;
  int routing = kRoutingEarpiece;
  bool processes_sound = false;
};

// All that begins anew with an initialisation, and the way of a block through it.
struct BlockProcessor {
  BlockProcessor(int rate_factor, const Device& device, DelayStatistics& delays)
      : rate_factor(rate_factor), device(device), delays(delays) {
    ApplyFilterMode();
  }

  void ApplyFilterMode();
  void Process(const FarEndBuffer::Spectra& far, float voice_probability, Block& block);
  void ProcessHighBand(Block& block);

  void MeasureInputs(const Bins& far_now, const Bins& near_now);
  void GuardFilter();
  void Cancel();
  void CountBlock();
  PackedSpectrum Suppress(const PackedSpectrum& windowed_far);
  void WatchDivergence();
  void Synthesize(const PackedSpectrum& spectrum, Block& block);

  const int rate_factor;
  const Device& device;
  DelayStatistics& delays;

  bool extended_filter = true;
  bool refined_filter = true;
  int nlp_level = 1;
  bool metrics_on = false;
  bool delay_logging = true;

  BlockPair near = {};
  BlockPair error = {};
  Block previous_high_band = {};
  std::array<float, kBlockLength> overlap = {};
  Bins far_power = {};
  Bins near_power = {};

  AdaptiveFilter filter;
  int peak_partition = 0;
  int blocks_since_peak_search = 0;
  bool makes_worse = false;  // the error is louder than the microphone
  bool has_diverged = false;
  int filter_resets = 0;

  std::array<PackedSpectrum, kMaxPartitions> windowed_far_history = {};
  int newest_windowed_far = 0;
  Coherence coherence;
  Activity activity;
  NoiseFloor noise;
  EchoSuppressor suppressor;
  EchoMetrics metrics;

  int blocks = 0;
  bool is_starting = false;
  int previous_routing = kRoutingEarpiece;
};

void BlockProcessor::ApplyFilterMode() {
  const bool is_narrowband = rate_factor == 1;
  filter.mu = extended_filter || refined_filter ? 0.4f : (is_narrowband ? 0.6f : 0.5f);
  filter.error_threshold = extended_filter ? 1e-6f : (is_narrowband ? 2e-6f : 1.5e-6f);
  filter.partitions = extended_filter ? kMaxPartitions : kNormalPartitions;
  delays.set_partitions(filter.partitions);
}

void BlockProcessor::Process(const FarEndBuffer::Spectra& far, float voice_probability, Block& block) {
  activity.UpdateSpeechHold(voice_probability);
  near.Push(block);
  const Bins far_now = far.plain.Power();
  MeasureInputs(far_now, TimeToFrequency(near).Power());
  filter.Insert(far.plain, far_now);
  GuardFilter();
  Cancel();
  CountBlock();

  const PackedSpectrum output = Suppress(far.windowed);
  Synthesize(output, block);
  if (metrics_on) {
    metrics.nlp_output.UpdateLevel(output.Power());
    metrics.Update(suppressor.has_echo(), activity.far_active() && !activity.speech_hold(),
                   device.routing != previous_routing);
  }
  previous_routing = device.routing;
}

void BlockProcessor::MeasureInputs(const Bins& far_now, const Bins& near_now) {
  if (metrics_on) {
    metrics.far.UpdateLevel(far_now);
    metrics.near.UpdateLevel(near_now);
  }
  if (refined_filter) {
    far_power = filter.StoredPower();
  } else {
    Smooth(far_power, far_now, 0.9f, 0.1f * static_cast<float>(filter.partitions));
  }
  Smooth(near_power, near_now, 0.9f, 0.1f);
  noise.Update(near_power, rate_factor);
  if (delay_logging) delays.Update(far_now, near_now, peak_partition);
}

void BlockProcessor::GuardFilter() {
  const bool is_bad = filter.HasBadValues();
  filter_resets += is_bad;
  if (is_bad || has_diverged) filter.Clear();
  has_diverged = false;
}

void BlockProcessor::Cancel() {
  const BlockPair echo = FrequencyToTime(VoctaRtcAec_FilterFar(filter));
  BlockPair padded_error = {};
  for (int i = kBlockLength; i < 2 * kBlockLength; ++i) padded_error[i] = near[i] - echo[i];
  error.Push(std::span(padded_error).last(kBlockLength));

  PackedSpectrum step = TimeToFrequency(padded_error);
  if (metrics_on) metrics.linear_output.UpdateLevel(step.Power());
  VoctaRtcAec_ScaleErrorSignal(filter, far_power, step);
  VoctaRtcAec_FilterAdaptation(filter, step);
}

void BlockProcessor::CountBlock() {
  constexpr int kMaxBlocks = 1'200'000;
  constexpr int kStartBlocks = 1250;
  blocks = std::min(blocks + 1, kMaxBlocks);
  is_starting = blocks < kStartBlocks && !device.processes_sound;
  if (device.routing == kRoutingSpeakerphone && previous_routing != kRoutingSpeakerphone) blocks = 10;

  if (++blocks_since_peak_search < 10 * rate_factor) return;
  blocks_since_peak_search = 0;
  peak_partition = filter.PeakPartition();
}

PackedSpectrum BlockProcessor::Suppress(const PackedSpectrum& windowed_far) {
  newest_windowed_far = (newest_windowed_far + kMaxPartitions - 1) % kMaxPartitions;
  windowed_far_history[newest_windowed_far] = windowed_far;
  const PackedSpectrum& echoing_far =
      windowed_far_history[(newest_windowed_far + peak_partition) % kMaxPartitions];
  const PackedSpectrum near_spectrum = WindowedTimeToFrequency(near);
  PackedSpectrum spectrum = WindowedTimeToFrequency(error);
  const Smoothing smoothing = (extended_filter ? VrtcAec_kExtendedSmoothingCoefficients
                                               : VrtcAec_kNormalSmoothingCoefficients)[rate_factor - 1];
  coherence.Update(echoing_far, near_spectrum, spectrum, smoothing);

  BandLevels levels = coherence.levels();
  activity.Update(levels, blocks);
  WatchDivergence();
  if (makes_worse) {
    spectrum = near_spectrum;
    levels.error = levels.near;
  }
  suppressor.Process({.coherence = coherence,
                      .activity = activity,
                      .noise = noise,
                      .levels = levels,
                      .smoothing = smoothing,
                      .rate_factor = rate_factor,
                      .nlp_level = nlp_level,
                      .extended_filter = extended_filter,
                      .on_headset = device.routing == kRoutingHeadset,
                      .starting_on_speakerphone = is_starting && device.routing == kRoutingSpeakerphone,
                      .erl_db = metrics.erl.average},
                     spectrum);
  return spectrum;
}

void BlockProcessor::WatchDivergence() {
  constexpr float kDiverged = 19.95f;  // 13 dB
  const float near_sum = coherence.near_power();
  const float error_sum = coherence.error_power();
  makes_worse = makes_worse ? near_sum <= 1.05f * error_sum : near_sum < error_sum;
  has_diverged = error_sum > kDiverged * near_sum || filter.HasWeightThatIsNoNumber();
  if (!has_diverged) return;
  ++filter_resets;
  filter.ClearWeights();
}

void BlockProcessor::Synthesize(const PackedSpectrum& spectrum, Block& block) {
  const BlockPair samples = FrequencyToTime(spectrum);
  for (int i = 0; i < kBlockLength; ++i) {
    block[i] = TruncateToS16(samples[i] * kSqrtHanning[i] + overlap[i]);
    overlap[i] = samples[kBlockLength + i] * kSqrtHanning[kBlockLength + i];
  }
}

// The output is a block late, as the low band's is.
void BlockProcessor::ProcessHighBand(Block& block) {
  std::swap(block, previous_high_band);
  const float factor = device.HighBandFactor();
  if (factor == 0) return block.fill(1);
  const float gain = suppressor.high_band_gain() * factor;
  for (int16_t& sample : block) sample = TruncateToS16(sample * gain);
}

}  // namespace
}  // namespace VoctaRTC::aec

using namespace VoctaRTC::aec;

struct AecCoreState {
  void ProcessBlock(float voice_probability) {
    FarEndBuffer::Spectra spectra;
    had_far_block = far.Read(spectra);
    if (!had_far_block) far.ReadAgain(spectra);

    Block block;
    low_band.in.Read(block);
    processor->Process(spectra, voice_probability, block);
    low_band.out.Write(block);
    if (!has_high_band) return;
    high_band.in.Read(block);
    processor->ProcessHighBand(block);
    high_band.out.Write(block);
  }

  Device device;
  bool has_high_band = false;
  Framer low_band;
  Framer high_band;
  FarEndBuffer far;
  bool had_far_block = true;
  DelayStatistics delays;
  std::optional<BlockProcessor> processor{std::in_place, 1, device, delays};
};

int VrtcAec_CreateAec(AecCoreState** core) {
  *core = new (std::nothrow) AecCoreState;
  return *core == nullptr ? -1 : 0;
}

int VrtcAec_FreeAec(AecCoreState* core) {
  if (core == nullptr) return -1;
  delete core;
  return 0;
}

int VrtcAec_InitAec(AecCoreState* core, int sample_rate_hz) {
  const int rate_factor = VoctaRTC::RateFactor(sample_rate_hz);
  aec_rdft_init();
  core->has_high_band = sample_rate_hz == 32000;
  core->had_far_block = true;
  core->processor.emplace(rate_factor, core->device, core->delays);
  const bool is_ready = core->low_band.Clear() && core->high_band.Clear() && core->far.Clear() &&
                        core->delays.Reset(rate_factor);
  return is_ready ? 0 : -1;
}

void VrtcAec_SetConfigCore(AecCoreState* core, int nlp_level, int metrics, int delay_logging) {
  BlockProcessor& processor = *core->processor;
  processor.nlp_level = std::clamp(nlp_level, 0, 2);
  processor.metrics_on = metrics != 0;
  processor.delay_logging = delay_logging != 0;
  if (processor.metrics_on) processor.metrics.InitMetrics();
  if (processor.delay_logging) core->delays.ClearHistogram();
}

int VrtcAec_SetSpecialConfig(AecCoreState* core, int device_id, int routing, int hardware_flag) {
  core->device = {.id = device_id, .routing = routing, .processes_sound = hardware_flag != 0};
  return 0;
}

void VrtcAec_enable_extended_filter(AecCoreState* core, int enable) {
  core->processor->extended_filter = enable != 0;
  core->processor->ApplyFilterMode();
}

int VrtcAec_extended_filter_enabled(const AecCoreState* core) { return core->processor->extended_filter; }

void VrtcAec_enable_refined_adaptive_filter(AecCoreState* core, int enable) {
  core->processor->refined_filter = enable != 0;
  core->processor->ApplyFilterMode();
}

int VrtcAec_refined_adaptive_filter_enabled(const AecCoreState* core) {
  return core->processor->refined_filter;
}

void VrtcAec_BufferFarendPartition(AecCoreState* core, const float* partition) {
  core->far.Add(partition, core->device.FarGain());
}

void VrtcAec_ProcessFrame(AecCoreState* core, const int16_t* near, const int16_t* near_high, int known_delay,
                          int16_t* out, int16_t* out_high, float voice_probability) {
  const VoctaRTC::FlushTinyFloats flush;
  core->low_band.in.Write({near, kFrameLength});
  if (core->has_high_band) core->high_band.in.Write({near_high, kFrameLength});
  core->far.Align(known_delay, core->processor->rate_factor);
  while (core->low_band.in.size() >= kBlockLength) core->ProcessBlock(voice_probability);
  core->far.system_delay -= kFrameLength;
  core->low_band.ReadFrame(out);
  if (core->has_high_band) core->high_band.ReadFrame(out_high);
}

int VrtcAec_MoveFarReadPtr(AecCoreState* core, int blocks) { return core->far.Move(blocks); }

int VrtcAec_system_delay(const AecCoreState* core) { return core->far.system_delay; }

void VrtcAec_SetSystemDelay(AecCoreState* core, int delay) { core->far.system_delay = delay; }

int VrtcAec_echo_state(const AecCoreState* core) { return core->processor->suppressor.has_echo(); }

int VrtcAec_far_signal_state(const AecCoreState* core) { return core->processor->activity.far_active(); }

int VrtcAec_near_signal_state(const AecCoreState* core) { return core->processor->activity.near_active(); }

int VrtcAec_GetFarReadStatus(const AecCoreState* core) { return core->had_far_block; }

void VrtcAec_GetEchoStats(const AecCoreState* core, EchoStatistic* erl, EchoStatistic* erle,
                          EchoStatistic* a_nlp) {
  const EchoMetrics& metrics = core->processor->metrics;
  *erl = metrics.erl;
  *erle = metrics.erle;
  *a_nlp = metrics.a_nlp;
}

int VrtcAec_GetDbSuppressed(const AecCoreState* core, float* gain, int* filter_resets) {
  if (core == nullptr) return -1;
  *gain = core->processor->suppressor.average_gain();
  *filter_resets = core->processor->filter_resets;
  return 0;
}

int VrtcAec_GetDelayMetricsCore(AecCoreState* core, int* median_ms, int* deviation_ms, float* poor_fraction) {
  if (!core->processor->delay_logging) return -1;
  const DelayStatistics::Summary summary = core->delays.GetSummary();
  *median_ms = summary.median_ms;
  *deviation_ms = summary.deviation_ms;
  *poor_fraction = summary.poor_fraction;
  return 0;
}

int VrtcAec_GetDelayAndQuality(const AecCoreState* core, int* delay_ms, int* quality, int* in_range) {
  *delay_ms = core->delays.last_delay_ms();
  *quality = core->delays.last_quality();
  *in_range = core->delays.in_range();
  return 0;
}

float VrtcAec_GetDelayAndMatch(const AecCoreState* core, int* delay_ms) {
  *delay_ms = core->delays.last_delay_ms();
  return core->delays.last_match();
}

void VrtcAec_ShiftDelayEstimate(AecCoreState* core, int added_ms) { core->delays.Shift(added_ms); }

int VrtcAec_GetValidDelayNum(const AecCoreState* core) { return core->delays.count(); }

int VrtcAec_GetInternalValue(const AecCoreState* core, float* values) {
  values[0] = VoctaRTC::AmplitudeDb(VoctaRTC::Sum(core->processor->far_power) / kBlockLength);
  values[1] = VoctaRTC::AmplitudeDb(VoctaRTC::Sum(core->processor->near_power) / kBlockLength);
  return 2;
}

int VrtcAec_peak_partition(const AecCoreState* core) { return core->processor->peak_partition; }

float VrtcAec_filter_attenuation_db(const AecCoreState* core) {
  const Coherence& coherence = core->processor->coherence;
  return 2 * (VoctaRTC::AmplitudeDb(coherence.near_power()) - VoctaRTC::AmplitudeDb(coherence.error_power()));
}
