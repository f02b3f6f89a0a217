/*
 * Turns frames of far and near samples into output block by block, through rings that hold what is
 * left over between the two sizes. A low-band block is transformed, matched with an earlier far
 * spectrum, measured, used to judge who talks and to adapt the echo path, then scaled, given
 * comfort noise and turned back into samples. The high band follows with a single gain drawn from
 * the low band's findings. MobileEchoCore owns the rings and the delay estimator. BlockProcessor
 * holds the settings and the learnt path, and InitCore replaces it, so settings must be given
 * after that call.
 */
#include "modules/audio_processing/echo_control_mobile/aecm_core.h"

#include <new>
#include <numeric>
#include <optional>
#include <utility>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/echo_canceller/delay_estimator.h"
#include "modules/audio_processing/echo_canceller/framer.h"
#include "modules/audio_processing/echo_control_mobile/aecm_gains.h"

namespace VoctaRTC::aecm {
namespace {

// Counts the current block too, so delays run from 0 to 249. The 250 blocks of 64 samples are 2 s
// at 8 kHz, 1 s at 16 kHz.
constexpr int kMaxDelay = 250;  // blocks
constexpr int kFigureBins = 40;

// Devices that behave alike share their tuning.
int TunedAs(int device) {
  // Looked up once, not followed further, so the second number of a pair must not be an alias
  // itself. A device that isn't listed keeps its number.
  constexpr std::pair<int, int> kAliases[] = {{6, 9}, {7, 9}, {11, 9}, {12, 9}, {15, 14}, {17, 14}, {5, 2}};
  const auto alias = std::ranges::find(kAliases, device, &std::pair<int, int>::first);
  return alias == std::end(kAliases) ? device : alias->second;
}

// All that begins anew with an initialisation, and the way of a block through it.
struct BlockProcessor {
  BlockProcessor(int rate_factor, DelayEstimatorFarend* far_history, DelayEstimator* delay_estimator)
      : rate_factor(rate_factor),
        far_history(far_history),
        delay_estimator(delay_estimator),
        path(InitialChannel(rate_factor)) {}

  // Works in place. Returns false if the delay estimator fails.
  bool ProcessLowBand(const Block& far_block, Block& near_block, const Block* clean_block);
  void ProcessHighBand(Block& block);

  const Spectrum* Align(const Block& far_block, const Spectrum& noisy);
  void Measure(const Spectrum& far, const Spectrum& noisy);
  void Learn(const Spectrum& far, const Spectrum& noisy);
  void UpdateFigure(const Bins& gains, const Spectrum& noisy);
  GainsQ14 FinalGains(const Bins& gains) const;
  // ProcessLowBand counts a block before asking, so this holds for the first 99 blocks: about 0.8
  // s at 8 kHz, 0.4 s at 16 kHz.
  bool is_starting() const { return blocks < 100; }

  const int rate_factor;
  // Both are borrowed from MobileEchoCore and have to outlive the processor.
  DelayEstimatorFarend* const far_history;
  DelayEstimator* const delay_estimator;

  int routing = kRoutingSpeakerphone;
  int previous_routing = kRoutingSpeakerphone;
  int device = 0;
  // Negative: use the estimate.
  int fixed_delay = -1;
  int blocks = 0;

  Analyzer far_analyzer;
  Analyzer noisy_analyzer;
  Analyzer clean_analyzer;
  Analyzer high_analyzer;
  Synthesizer synthesizer;
  Synthesizer high_synthesizer;
  // A ring; newest_far is the slot of the current block, and older blocks lie before it.
  std::array<Spectrum, kMaxDelay> far_spectra;
  int newest_far = 0;

  Energies energies;
  EchoPath path;
  TalkDetector talk;
  std::optional<EchoPresenceDetector> presence;
  GainDecision decision;
  ComfortNoise comfort_noise;
  float near_sum = 0;
  float output_sum = 0;
};

bool BlockProcessor::ProcessLowBand(const Block& far_block, Block& near_block, const Block* clean_block) {
  constexpr int kMaxBlocks = 1'200'000;
  // The count stops at the limit, so it can't overflow, and is_starting() can't become true again.
  blocks = std::min(blocks + 1, kMaxBlocks);
  const Spectrum noisy = noisy_analyzer.TimeToFrequencyDomain(near_block);
  // Without a clean signal this is a copy, because `noisy` is still needed unscaled after the
  // output has been scaled.
  Spectrum output = clean_block != nullptr ? clean_analyzer.TimeToFrequencyDomain(*clean_block) : noisy;
  const Spectrum* const far = Align(far_block, noisy);
  if (far == nullptr) return false;

  // The order counts from here on: the observation refers to `energies` instead of copying them,
  // so they must be this block's, and Learn wants to know from `talk` whether the far end is
  // active now.
  Measure(*far, noisy);
  const Observation observation = {.energies = energies,
                                   .coherence = decision.UpdateCoherence(*far, output, noisy.unit()),
                                   .routing = routing,
                                   .device = device,
                                   .is_starting = is_starting()};
  talk.Update(observation);
  Learn(*far, noisy);

  const Bins gains = decision.Decide(observation, talk, noisy, blocks, rate_factor);
  if (!talk.far_active() && !talk.near_active() && routing >= kRoutingSpeakerphone &&
      decision.echo_state() != kNearEndOnly) {
    talk.WaitForRingingToEnd(observation);
  }
  // Gets the gains as decided, before FinalGains squares them or sets them to one, so the figure
  // can differ from what is done to the output.
  UpdateFigure(gains, noisy);
  const GainsQ14 final_gains = FinalGains(gains);
  output.Scale(final_gains);
  // Comes after the scaling, which would otherwise lower the noise as well.
  comfort_noise.Add(final_gains, output);
  near_block = synthesizer.Synthesize(output);
  return true;
}

// The far spectrum whose echo is in the near one.
const Spectrum* BlockProcessor::Align(const Block& far_block, const Spectrum& noisy) {
  newest_far = (newest_far + 1) % kMaxDelay;
  const Spectrum& far = far_spectra[newest_far] = far_analyzer.TimeToFrequencyDomain(far_block);
  // The far spectrum goes into the estimator's history first, so that the near one can be compared
  // with it too. The estimator also runs when the delay is fixed, since Learn reads its quality;
  // its failure then still fails the block.
  if (Vrtc_AddFarSpectrumFix(far_history, far.magnitudes.data(), kBins, far.q) == -1) return nullptr;
  const int estimate =
      Vrtc_DelayEstimatorProcessFix(delay_estimator, noisy.magnitudes.data(), kBins, noisy.q);
  if (estimate == -1) return nullptr;
  // Only -1 is a failure; any other negative estimate becomes 0. A fixed delay of 300 becomes 249.
  const int delay = std::clamp(fixed_delay >= 0 ? fixed_delay : estimate, 0, kMaxDelay - 1);
  // Adding kMaxDelay keeps the dividend from being negative: with newest_far 3 and a delay of 5,
  // it is 248 and the slot 248.
  return &far_spectra[(newest_far + kMaxDelay - delay) % kMaxDelay];
}

void BlockProcessor::Measure(const Spectrum& far, const Spectrum& noisy) {
  // Only a direct change from speakerphone to earpiece counts. If a block is processed with
  // another routing in between, the ranges are kept.
  if (previous_routing == kRoutingSpeakerphone && routing == kRoutingEarpiece) energies.ForgetRanges();
  previous_routing = routing;
  const auto& magnitudes = noisy.magnitudes;
  BlockEnergies block = {.near = LogEnergy(std::accumulate(magnitudes.begin(), magnitudes.end(), 0), noisy.q),
                         .low = LogEnergy(magnitudes[0] + magnitudes[1], noisy.q)};
  // Works on the channels as the previous block left them, as Learn adapts them only later.
  // CalcEnergies comes last because it takes the finished block energies into the history.
  VoctaRtcAecm_CalcLinearEnergies(path.channels(), far, block);
  VrtcAecm_CalcEnergies(energies, block, is_starting());
}

void BlockProcessor::Learn(const Spectrum& far, const Spectrum& noisy) {
  if (talk.far_active()) path.ScaleAtFirst(energies.now);
  // The quality is the one from Align's call for this same block.
  if (presence) presence->DetectEchoPresence(talk.far_active(), Vrtc_last_delay_quality(delay_estimator));
  VrtcAecm_UpdateChannel(path.channels(), far, noisy,
                         VrtcAecm_CalcStepSize(energies, talk.far_active(), is_starting()));
  path.Validate(energies.now, is_starting() && talk.far_active());
}

void BlockProcessor::UpdateFigure(const Bins& gains, const Spectrum& noisy) {
  std::array<float, kFigureBins> before, after;
  for (int k = 0; k < kFigureBins; ++k) {
    // The unit brings blocks with different Q values to one scale, without which they couldn't be
    // averaged.
    before[k] = noisy.magnitudes[k] * noisy.unit();
    after[k] = before[k] * gains[k];
  }
  // Both sums are smoothed alike, so that they stay comparable. A constant 100 gives 10, 19, 27.1
  // and so on; after ten blocks, about 65.
  near_sum = 0.9f * near_sum + 0.1f * Sum(before);
  output_sum = 0.9f * output_sum + 0.1f * Sum(after);
}

GainsQ14 BlockProcessor::FinalGains(const Bins& gains) const {
  constexpr int kFirstSpeechBin = 4;
  constexpr int kLastSpeechBin = 24;
  GainsQ14 result;
  result.fill(kOneQ14);
  // Without echo, the gains of one leave the near end as it is.
  if (presence && presence->is_absent()) return result;
  for (int k = 0; k < kBins; ++k) result[k] = static_cast<int16_t>(gains[k] * kOneQ14);
  if (rate_factor == 1) return result;

  // In wideband the gains are deeper, and no bin above the speech's gets more than those do on average.
  for (int16_t& gain : result) gain = static_cast<int16_t>((gain * gain) >> 14);
  // The end pointer is one past bin 24, so the mean is that of 21 bins, already squared: a gain of
  // 8192, or 0.5, has become 4096, or 0.25.
  const auto mean =
      static_cast<int16_t>(std::accumulate(&result[kFirstSpeechBin], &result[kLastSpeechBin + 1], 0) /
                           (kLastSpeechBin + 1 - kFirstSpeechBin));
  // Bin 24 is in the mean and is capped by it too. With a mean of 4096, a gain of 9000 falls to
  // 4096, and one of 2000 stays.
  for (int k = kLastSpeechBin; k < kBins; ++k) result[k] = std::min(result[k], mean);
  return result;
}

void BlockProcessor::ProcessHighBand(Block& block) {
  GainsQ14 gains;
  // Uses the talk state and the block count that ProcessLowBand has just updated, so it must run
  // after that for the same block.
  gains.fill(static_cast<int16_t>(GainDecision::HighBandGain(talk, device, blocks) * kOneQ14));
  Spectrum spectrum = high_analyzer.TimeToFrequencyDomain(block);
  spectrum.Scale(gains);
  block = high_synthesizer.Synthesize(spectrum);
}

}  // namespace
}  // namespace VoctaRTC::aecm

using namespace VoctaRTC;
using namespace VoctaRTC::aecm;
using aec::kFrameLength;

void VrtcAecm_BufferFarFrame(MobileFarHistory& history, std::span<const int16_t> frame) {
  for (size_t i = 0; i < frame.size(); ++i) {
    // Wraps at 256: from position 240, a frame of 80 ends at 64. Nothing checks the read position,
    // so a reader more than 256 samples behind gets newer samples.
    history.samples[(history.write_position + i) % MobileFarHistory::kLength] = frame[i];
  }
  history.write_position = (history.write_position + frame.size()) % MobileFarHistory::kLength;
}

void VrtcAecm_FetchFarFrame(MobileFarHistory& history, std::span<int16_t> frame, int known_delay) {
  // The position is unsigned, so that a step back wraps too.
  const size_t start = size_t{0} + history.read_position - known_delay +
                       std::exchange(history.previous_known_delay, known_delay);
  // Only a change of the known delay moves the start. From position 10, a delay raised from 0 to
  // 30 gives -20, which wraps to slot 236. That works because kLength is a power of two and so
  // divides the range of size_t.
  for (size_t i = 0; i < frame.size(); ++i)
    frame[i] = history.samples[(start + i) % MobileFarHistory::kLength];
  history.read_position = (start + frame.size()) % MobileFarHistory::kLength;
}

struct MobileEchoCore {
  MobileFarHistory played;
  Ring<int16_t> far{aec::kFrameBufferLength};
  Ring<int16_t> clean{aec::kFrameBufferLength};
  aec::Framer low_band;
  aec::Framer high_band;
  // The order of these three members matters: the estimator is made from the history, and the
  // processor from both. They are destroyed in reverse, so no pointer outlives its target.
  const DelayEstimatorFarendPtr far_history{Vrtc_CreateDelayEstimatorFarend(kBins, kMaxDelay)};
  const DelayEstimatorPtr delay_estimator{Vrtc_CreateDelayEstimator(far_history.get(), 0)};
  std::optional<BlockProcessor> processor{std::in_place, 1, far_history.get(), delay_estimator.get()};
};

// Takes a block from the input buffers to the output buffers.
static int VrtcAecm_ProcessBlock(MobileEchoCore& core, bool has_clean, bool has_high_band) {
  Block far, block, clean;
  core.far.Read(far);
  core.low_band.in.Read(block);
  // Zeroed first, as a signal that is first given in mid-stream can have less than a block queued:
  // a frame that completes two blocks needs 128 samples, and only 80 have come.
  if (has_clean) core.clean.Read(clean = {});
  if (!core.processor->ProcessLowBand(far, block, has_clean ? &clean : nullptr)) return -1;
  core.low_band.out.Write(block);
  if (!has_high_band) return 0;
  // The low band's output is already written, so `block` can be used again. Clearing it keeps that
  // output out of the high band should the ring run short.
  core.high_band.in.Read(block = {});
  core.processor->ProcessHighBand(block);
  core.high_band.out.Write(block);
  return 0;
}

int VrtcAecm_CreateCore(MobileEchoCore** core) {
  VrtcSpl_Init();
  *core = new (std::nothrow) MobileEchoCore;
  return *core == nullptr ? -1 : 0;
}

int VrtcAecm_FreeCore(MobileEchoCore* core) {
  if (core == nullptr) return -1;
  delete core;
  return 0;
}

int VrtcAecm_InitCore(MobileEchoCore* core, int sample_rate_hz) {
  // A refused rate leaves the core untouched. Zero is tested by itself, since it would pass the
  // comparison if CoreSampleRate answered 0.
  if (CoreSampleRate(sample_rate_hz) != sample_rate_hz || sample_rate_hz == 0) return -1;
  core->processor.emplace(RateFactor(sample_rate_hz), core->far_history.get(), core->delay_estimator.get());
  core->played = {};
  // Stops at the first failure and leaves the rest as it was, so the core needs a successful
  // initialisation before it is used.
  const bool is_ready = core->far.Clear() && core->clean.Clear() && core->low_band.Clear() &&
                        core->high_band.Clear() &&
                        Vrtc_InitDelayEstimatorFarend(core->far_history.get()) == 0 &&
                        Vrtc_InitDelayEstimator(core->delay_estimator.get()) == 0;
  return is_ready ? 0 : -1;
}

void VrtcAecm_InitEchoPathCore(MobileEchoCore* core, const Channel& echo_path) {
  core->processor->path = EchoPath(echo_path);
}

// Refers into the processor; copy the channel to keep it beyond the next InitCore.
const Channel& VrtcAecm_stored_channel(const MobileEchoCore* core) { return core->processor->path.stored(); }

void VrtcAecm_SetEchoDetection(MobileEchoCore* core, bool enable) {
  core->processor->presence = enable ? std::optional(EchoPresenceDetector()) : std::nullopt;
}

void VrtcAecm_SetDevice(MobileEchoCore* core, int routing, int magic_id) {
  core->processor->routing = routing;
  // Later code sees only the number after the alias: 17 is treated as 14.
  core->processor->device = TunedAs(magic_id);
}

int VrtcAecm_Control(MobileEchoCore* core, int delay, int suppression_flag) {
  core->processor->fixed_delay = delay;
  return 0;
}

int VrtcAecm_ProcessFrame(MobileEchoCore* core, const int16_t* far, const int16_t* near_noisy,
                          const int16_t* near_clean, int16_t* out, const int16_t* near_high,
                          int16_t* out_high) {
  const FlushTinyFloats flush;
  const bool has_high_band = near_high != nullptr && out_high != nullptr;
  const bool has_clean = near_clean != nullptr && !has_high_band;
  // The known delay is always 0: the delay estimator finds all of it.
  std::array<int16_t, kFrameLength> far_frame;
  VrtcAecm_BufferFarFrame(core->played, {far, kFrameLength});
  VrtcAecm_FetchFarFrame(core->played, far_frame, 0);
  core->far.Write(far_frame);
  core->low_band.in.Write({near_noisy, kFrameLength});
  if (has_high_band) core->high_band.in.Write({near_high, kFrameLength});
  if (has_clean) core->clean.Write({near_clean, kFrameLength});
  // Far and near rings are filled and read in equal steps, so the far one's size speaks for both.
  // Four frames give 1, 1, 1 and 2 blocks: 320 samples either way.
  while (core->far.size() >= kBlockLength) {
    // Leaves before any output is written, so a caller working in place keeps its input.
    if (VrtcAecm_ProcessBlock(*core, has_clean, has_high_band) != 0) return -1;
  }
  core->low_band.ReadFrame(out);
  if (has_high_band) core->high_band.ReadFrame(out_high);
  return 0;
}

int VrtcAecm_echo_state(const MobileEchoCore* core) { return core->processor->decision.echo_state(); }

int VrtcAecm_GetDbSuppressed(const MobileEchoCore* core) {
  const auto db = [](float sum) { return static_cast<int>(AmplitudeDb(sum / kFigureBins)); };
  // Each level is cut to a whole number before the subtraction, so the result can be off by almost
  // one: 30.9 less 28.1 gives 2.
  return db(core->processor->near_sum) - db(core->processor->output_sum);
}
