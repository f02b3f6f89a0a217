/*
 * Fills a gap in the played audio with sound made from the last samples in the sync buffer. The
 * first Process after a Reset analyzes them: it finds the pitch period, stores two periods for
 * each channel, fits a filter for noise and chooses how fast to fade. That call and the later ones
 * each give one period, mixed from repeated voice and filtered noise, faded and joined by
 * background noise. Mix and mute factors, filter state and the place in the cycle of lags carry
 * over between calls, and the two SetParameters methods freeze the fading for what follows.
 */
#include "modules/audio_coding/neteq/operations/expand.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/operations/background_noise.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"
#include "modules/audio_coding/neteq/operations/random_vector.h"

namespace VoctaRTC {
namespace {

using spl::NormShift32;

constexpr int kUnity = DspHelper::kUnity;
constexpr int kEqualLoudness = 8192;  // an amplitude ratio of 1, in Q13

int Peak(std::span<const int16_t> samples) {
  return VoctaRtcSpl_MaxAbsValueW16(samples.data(), static_cast<int>(samples.size()));
}

int32_t Energy(std::span<const int16_t> samples, int shift) {
  return VrtcSpl_DotProductWithScale(samples.data(), samples.data(), static_cast<int>(samples.size()), shift);
}

// The voice's share in the concealment, in Q14: a cubic of the likeness of two periods, from 0.48 on.
int VoiceMixFactor(int correlation) {
  if (correlation <= 7875) return 0;
  const int square = correlation * correlation >> 14;
  const int cube = correlation * square >> 14;
  // The coefficients are Q12. A correlation of 8192, or 0.5, gives 5612, about a third; 16384
  // gives 16424, which the clamp brings down to 1.
  return std::clamp((-5179 * kUnity + 19931 * correlation - 16422 * square + 5776 * cube) / 4096, 0, kUnity);
}

}  // namespace

Expand::Expand(BackgroundNoise& background_noise, SyncBuffer& sync_buffer, RandomVector& random_vector,
               int sample_rate_hz, size_t channels)
    : background_noise_(background_noise),
      sync_buffer_(sync_buffer),
      random_vector_(random_vector),
      sample_rate_hz_(sample_rate_hz),
      fs_mult_(sample_rate_hz / 8000),
      overlap_length_(DspHelper::OverlapLength(sample_rate_hz)),
      channels_(channels) {}

void Expand::Reset() {
  first_expand_ = true;
  consecutive_expands_ = 0;
  max_lag_ = 0;
  distance_to_next_packet_ = 0;
}

void Expand::SetParametersForNormalAfterExpand() {
  // Process moves the index before reading it, so the next period uses lags_[0] and the newest
  // period unmixed. This holds only without a Reset in between, as AnalyzeSignal sets all three
  // values anew.
  lag_index_ = 0;
  lag_index_direction_ = 0;
  stop_muting_ = true;
}

void Expand::SetParametersForMergeAfterExpand() {
  // One step up from -1 also lands on index 0.
  lag_index_ = -1;
  lag_index_direction_ = 1;
  stop_muting_ = true;
}

void Expand::Process(AudioMultiVector* output) {
  if (first_expand_) {
    AnalyzeSignal();
    first_expand_ = false;
  } else {
    // Each period gets new noise, as a repeated stretch would sound like a tone. max_lag_ is
    // enough for each of the three lags.
    MakeNoise(std::span(noise_).first(max_lag_));
  }
  MoveLagIndex();
  const size_t lag = lags_[lag_index_];
  output->AssertSize(lag);
  for (size_t c = 0; c < channels_.size(); ++c) ExpandChannel(c, (*output)[c].Samples().first(lag));
  // Counted after the channels are done, so they see 0 during the first period.
  consecutive_expands_ = std::min(consecutive_expands_ + 1, kMaxConsecutiveExpands);
}

// --- What came before ---

void Expand::AnalyzeSignal() {
  lag_index_ = -1;
  lag_index_direction_ = 1;
  stop_muting_ = false;
  consecutive_expands_ = 0;
  distance_to_next_packet_ = 0;
  random_vector_.set_seed_increment(1);

  const auto history = [this](size_t c) {
    const AudioVector& played = sync_buffer_[c];
    // AnalyzeVoiced looks back by max_lag_, the overlap and another lag, less than 245 * fs_mult_
    // in all. FindPitch takes 248 * fs_mult_ and needs a few more before them for its filter.
    return played.Samples().last(256 * fs_mult_);
  };
  // The first channel sets the period for all, so that they yield equally many samples.
  const PitchLags pitch = FindPitch(history(0));
  const auto [d, c] = pitch;
  max_lag_ = std::max(d, c);
  // Three slightly different periods sound less like a machine.
  const int toward_correlation = d > c ? -1 : d < c ? 1 : 0;
  // The third lag rounds a half towards the correlation's lag: 80 and 83 give 80, 81 and 82, while
  // 83 and 80 give 83, 81 and 81.
  lags_ = {static_cast<size_t>(d), static_cast<size_t>((d + c) / 2),
           static_cast<size_t>((d + c + toward_correlation) / 2)};

  for (size_t i = 0; i < channels_.size(); ++i) {
    Channel& channel = channels_[i];
    const Likeness likeness = AnalyzeVoiced(channel, history(i), pitch);
    AnalyzeUnvoiced(channel, history(i));
    // SetMuteSlope reads this factor, so it must be set first.
    channel.voice_mix_factor = VoiceMixFactor(likeness.correlation);
    channel.current_voice_mix_factor = kUnity;
    channel.mute_factor = kUnity;
    SetMuteSlope(channel, likeness.amplitude_ratio, d);
    // Background noise starts from silence and rises as the concealment goes on.
    background_noise_.SetMuteFactor(i, 0);
  }
  MakeFirstNoise(d);
}

Expand::PitchLags Expand::FindPitch(std::span<const int16_t> history) const {
  // These count samples at 4 kHz.
  constexpr int kLength = 124;
  // 60 samples at lags from 10 to 63 reach back 123 samples, within the 124 there are. The
  // searched lags stand for periods from 2.5 to about 15 ms.
  constexpr int kCorrelated = 60;
  constexpr int kMinLag = 10;
  constexpr int kNumLags = 54;
  constexpr int kSearchedLags = 51;

  const DspHelper::Decimator& decimator = *DspHelper::DecimatorTo4kHz(sample_rate_hz_);
  const std::span<const int16_t> newest = history.last(kLength * decimator.factor);
  int16_t decimated[kLength];
  VoctaRtcSpl_DownsampleFast(newest.data(), static_cast<int>(newest.size()), decimated, kLength,
                             decimator.filter.data(), static_cast<int>(decimator.filter.size()),
                             decimator.factor, 0);
  // This uses the full 16 bits: a peak of 1000 has norm 21, the shift is -5 and the peak becomes
  // 32000.
  VrtcSpl_VectorBitShiftW16(decimated, kLength, decimated,
                            static_cast<int16_t>(16 - NormShift32(Peak(decimated))));

  int32_t products[kNumLags];
  const int16_t* const end_part = decimated + kLength - kCorrelated;
  // 60 products of up to 2^30, each shifted by 6, add up to less than 2^30. The step of -1 makes
  // entry j the lag kMinLag + j.
  VoctaRtcSpl_CrossCorrelation(products, end_part, end_part - kMinLag, kCorrelated, kNumLags, 6, -1);
  int16_t correlation[kNumLags];
  const int norm = NormShift32(VoctaRtcSpl_MaxAbsValueW32(products, kNumLags));
  // The largest value ends up below 2^13, which leaves room for the factor of 1 << 16 in the ratio
  // below.
  VrtcSpl_VectorBitShiftW32ToW16(correlation, kNumLags, products, std::max(18 - norm, 0));

  DspHelper::Peak peaks[3];
  DspHelper::PeakDetection(correlation, kSearchedLags, fs_mult_, peaks);

  // For each peak, this finds the lag around it at which the last samples differ least.
  DspHelper::Distortion distortions[std::size(peaks)];
  int shift = std::numeric_limits<int>::min();
  for (size_t i = 0; i < std::size(peaks); ++i) {
    // Entry 0 stood for kMinLag, which is 20 * fs_mult_ samples at the full rate.
    peaks[i].index += 2 * kMinLag * fs_mult_;
    const int lag = peaks[i].index;
    // The search stays within 4 * fs_mult_ of the peak. This bounds how far apart the two lags can
    // be, and AnalyzeVoiced sizes its products by it.
    distortions[i] = DspHelper::MinDistortion(
        &history.last(20 * fs_mult_).front(), std::max(20 * fs_mult_, lag - 4 * fs_mult_),
        std::min(120 * fs_mult_ - 1, lag + 4 * fs_mult_), 20 * fs_mult_);
    // One shift for the three, taken from the largest, keeps their ratios comparable.
    shift = std::max(shift, 16 - NormShift32(distortions[i].value));
  }

  // The best one has much correlation for its distortion.
  size_t best = 0;
  int32_t best_ratio = std::numeric_limits<int32_t>::min();
  for (size_t i = 0; i < std::size(peaks); ++i) {
    const int32_t distortion = spl::ShiftRight(distortions[i].value, shift);
    // Without distortion there is nothing to divide by: a peak then counts as the best possible,
    // or as 0 if it has no height.
    int32_t ratio = peaks[i].value == 0 ? 0 : spl::kMax32;
    if (distortion > 0) ratio = peaks[i].value * (1 << 16) / distortion;
    if (ratio > best_ratio) {
      best_ratio = ratio;
      best = i;
    }
  }
  return {.distortion = distortions[best].lag, .correlation = peaks[best].index};
}

Expand::Likeness Expand::AnalyzeVoiced(Channel& channel, std::span<const int16_t> history,
                                       PitchLags lags) const {
  const auto [d, c] = lags;
  const auto before = [&](size_t length, size_t lag) { return history.last(length + lag).first(length); };

  // The exact period lies between the two lags.
  const int length = std::clamp(d + 10, 60 * fs_mult_, 120 * fs_mult_);
  const int peak = Peak(history.last(length + max_lag_));
  // This is the number of bits by which the sum of squares could pass 31. A peak of 10000 needs 27
  // bits squared and a length of 60 needs 6, so the shift is 2.
  const int shift = std::max(0, (31 - NormShift32(peak * peak)) + (31 - NormShift32(length)) - 31);
  const std::span<const int16_t> last = before(length, 0);
  const int first_lag = std::min(d, c);
  const int num_lags = std::abs(d - c) + 1;
  std::array<int32_t, 4 * kMaxFsMult + 1> products;
  VoctaRtcSpl_CrossCorrelation(products.data(), last.data(), before(length, first_lag).data(), length,
                               num_lags, shift, -1);
  const int best = VrtcSpl_MaxIndexW32(products.data(), num_lags);
  const int correlation = DspHelper::NormalizedCorrelation(products[best], Energy(last, shift),
                                                           Energy(before(length, first_lag + best), shift));

  const size_t vector_length = max_lag_ + overlap_length_;
  const std::span<const int16_t> period = before(vector_length, 0);
  const std::span<const int16_t> earlier = before(vector_length, d);
  channel.expand_vector0.Clear();
  channel.expand_vector0.PushBack(period);
  channel.expand_vector1.Clear();
  // Until the scaled earlier period replaces it, this is a copy of the newest one, so mixing the
  // two changes nothing if their levels differ too much.
  channel.expand_vector1.PushBack(period);

  const int32_t energy = Energy(period, shift);
  const int32_t earlier_energy = Energy(earlier, shift);
  if (energy / 4 < earlier_energy && earlier_energy / 4 < energy) {
    const auto ratio = static_cast<int32_t>((int64_t{energy} << 13) / earlier_energy);
    // The ratio of energies is Q13, and 13 more bits make its root Q13 again. An energy 2.25 times
    // the earlier one gives 18432 and then 12288, or 1.5.
    const int32_t amplitude_ratio = VrtcSpl_SqrtFloor(ratio << 13);
    VrtcSpl_AffineTransformVector(channel.expand_vector1.Samples().data(), earlier.data(),
                                  static_cast<int16_t>(amplitude_ratio), 4096, 13,
                                  static_cast<int>(vector_length));
    return {.correlation = correlation, .amplitude_ratio = amplitude_ratio};
  }
  // The two periods are too different in level to be mixed.
  const bool grew = energy / 4 >= earlier_energy && earlier_energy != 0;
  return {.correlation = correlation, .amplitude_ratio = grew ? 2 * kEqualLoudness : kEqualLoudness / 2};
}

void Expand::AnalyzeUnvoiced(Channel& channel, std::span<const int16_t> history) const {
  const int length = 160 * fs_mult_;
  // The zeros in front are what the correlation reads at lags above 0.
  std::array<int16_t, kLpcOrder + 160 * kMaxFsMult> samples{};
  std::ranges::copy(history.last(length), samples.begin() + kLpcOrder);
  const int shift = std::max(2 * std::min(16 - NormShift32(Peak(history.last(length))), 0) + 7, 0);
  int32_t correlation[kLpcOrder + 1];
  VoctaRtcSpl_CrossCorrelation(correlation, &samples[kLpcOrder], &samples[kLpcOrder], length, kLpcOrder + 1,
                               shift, -1);
  int16_t reflection[kLpcOrder];
  if (correlation[0] > 0 &&
      VrtcSpl_LevinsonDurbin(correlation, channel.ar_filter.data(), reflection, kLpcOrder) != 1) {
    // For an unstable filter, a lone 1.0 in Q12 lets the noise pass unchanged. With no energy at
    // all, the filter stays as it was.
    channel.ar_filter = {4096};
  }
  // The noise filter goes on from the last samples played.
  std::ranges::copy(history.last(kLpcOrder), channel.ar_filter_state.begin());

  constexpr int kResidualLength = 128;
  int16_t residual[kResidualLength];
  VrtcSpl_FilterMAFastQ12(history.last(kResidualLength).data(), residual, channel.ar_filter.data(),
                          kLpcOrder + 1, kResidualLength);
  // 128 squares of 4000 add up to 2048000000, which just fits in 31 bits; above that the sum needs
  // a shift.
  const int prescale = Peak(residual) > 4000 ? 4 : 0;
  const int32_t energy = Energy(residual, prescale);
  int norm = NormShift32(energy) - 3;
  // The energy covers 2^7 samples, so only an odd norm makes norm + 7 - prescale even and its half
  // exact.
  if (norm % 2 == 0) ++norm;
  // A residual of 100 throughout has the energy 1280000 and norm 7, which gives gain 12800 and
  // scale 20. A noise value of 8192 then comes out as 100.
  channel.ar_gain = static_cast<int16_t>(VrtcSpl_SqrtFloor(spl::ShiftRight(energy, -norm)));
  channel.ar_gain_scale = static_cast<int16_t>(13 + (norm + 7 - prescale) / 2);
}

void Expand::SetMuteSlope(Channel& channel, int amplitude_ratio, int lag) const {
  const int change = amplitude_ratio - kEqualLoudness;
  channel.onset = amplitude_ratio > 12288;  // 1.5
  if (channel.onset) {
    // In Q20, this slope would take the growth back within one period; the next line uses a half
    // or an eighth of it. A ratio of 16384 at lag 80 gives 6553 and then 3277.
    const int slope = change * (1 << 12) / (lag * amplitude_ratio >> 8);
    channel.mute_slope = amplitude_ratio > 14746 ? (slope + 1) / 2 : (slope + 4) / 8;
    return;
  }
  // Goes on falling as the signal did: a ratio of 4096 at lag 80 gives 6553, which halves the
  // level over 80 samples. Growth makes this negative, but both branches below lift it to at least
  // 0.
  channel.mute_slope = -change * (1 << 7) / lag;
  if (channel.voice_mix_factor <= 13107) {  // 0.8
    channel.mute_slope = std::max(channel.mute_slope, 5243 / fs_mult_);
  } else if (amplitude_ratio > 8028) {  // 0.98
    channel.mute_slope = 0;
  }
}

void Expand::MakeFirstNoise(int lag) {
  // The first period always has the length lags_[0], which is the lag passed in, so this covers
  // it.
  const std::span<int16_t> noise = std::span(noise_).first(lag < 40 ? 2 * lag + 30 : lag + 30);
  const size_t known = std::min<size_t>(noise.size(), RandomVector::kRandomTableSize);
  std::ranges::copy(RandomVector::Table().first(known), noise.begin());
  if (noise.size() > known) {
    random_vector_.IncreaseSeedIncrement(2);
    random_vector_.Generate(noise.subspan(known));
  }
}

void Expand::MakeNoise(std::span<int16_t> noise) {
  while (!noise.empty()) {
    const size_t chunk = std::min<size_t>(noise.size(), RandomVector::kRandomTableSize);
    random_vector_.IncreaseSeedIncrement(2);
    random_vector_.Generate(noise.first(chunk));
    noise = noise.subspan(chunk);
  }
}

// --- What follows from it ---

void Expand::MoveLagIndex() {
  // From -1 the index goes 0, 1, 2, 1, 0, 1 and so on.
  lag_index_ += lag_index_direction_;
  if (lag_index_ <= 0) lag_index_direction_ = 1;
  if (lag_index_ >= 2) lag_index_direction_ = -1;
}

void Expand::ExpandChannel(size_t index, std::span<int16_t> output) {
  Channel& channel = channels_[index];
  std::array<int16_t, kMaxOverlap + kMaxLag> voiced;
  // The extra samples in front belong to the time of the buffer's last ones and are blended into
  // them, so that the jump back by a period isn't heard. A concealment that is nearly mute or
  // mostly noise goes without this.
  MakeVoiced(channel, std::span(voiced).first(overlap_length_ + output.size()));
  if (channel.mute_factor > 819 && channel.current_voice_mix_factor > 8192) {
    std::array<int16_t, kMaxOverlap> start;
    for (size_t i = 0; i < overlap_length_; ++i) {
      start[i] = static_cast<int16_t>(channel.mute_factor * voiced[i] >> 14);
    }
    DspHelper::BlendOverlap(sync_buffer_[index].Samples().last(overlap_length_), start.data());
  }

  std::array<int16_t, kMaxLag> unvoiced;
  MakeUnvoiced(channel, std::span(unvoiced).first(output.size()));
  Mix(channel, &voiced[overlap_length_], unvoiced.data(), output);
  RaiseMuteSlope(channel);
  // After an onset, the first period keeps its full level.
  if (consecutive_expands_ > 0 || !channel.onset) Mute(channel, output);
  AddBackgroundNoise(index, output);
}

void Expand::MakeVoiced(const Channel& channel, std::span<int16_t> voiced) const {
  const int length = static_cast<int>(voiced.size());
  // Counted from the end, the part after the overlap starts exactly one lag before the last sample
  // played.
  const int16_t* const period = channel.expand_vector0.Samples().last(length).data();
  const int16_t* const earlier = channel.expand_vector1.Samples().last(length).data();
  switch (lag_index_) {
    case 0:
      std::copy_n(period, length, voiced.begin());
      break;
    case 1:
      VoctaRtcSpl_ScaleAndAddVectorsWithRound(period, 3, earlier, 1, 2, voiced.data(), length);
      break;
    default:
      VoctaRtcSpl_ScaleAndAddVectorsWithRound(period, 1, earlier, 1, 1, voiced.data(), length);
  }
}

void Expand::MakeUnvoiced(Channel& channel, std::span<int16_t> unvoiced) const {
  const int length = static_cast<int>(unvoiced.size());
  std::array<int16_t, kMaxLag> scaled;
  std::array<int16_t, kLpcOrder + kMaxLag> filtered;
  const int32_t round = channel.ar_gain_scale > 0 ? 1 << (channel.ar_gain_scale - 1) : 0;
  VrtcSpl_AffineTransformVector(scaled.data(), noise_.data(), channel.ar_gain, round, channel.ar_gain_scale,
                                length);
  std::ranges::copy(channel.ar_filter_state, filtered.begin());
  VrtcSpl_FilterARFastQ12(scaled.data(), &filtered[kLpcOrder], channel.ar_filter.data(), kLpcOrder + 1,
                          length);
  std::copy_n(&filtered[kLpcOrder], length, unvoiced.begin());
  // The last outputs become the filter's memory, so the next period continues without a break.
  std::copy_n(&filtered[length], kLpcOrder, channel.ar_filter_state.begin());
}

void Expand::Mix(Channel& channel, const int16_t* voiced, const int16_t* unvoiced,
                 std::span<int16_t> output) const {
  // The longer the period, the slower the change from sample to sample.
  const int shift = (31 - NormShift32(static_cast<int32_t>(max_lag_))) - 5;
  // A max_lag_ of 80 gives shift 2 and a decrement of 64. From 16384 to 8192 takes 128 samples, so
  // a period of 80 gets to 11264 and the next one does the other 48.
  const int decrement = stop_muting_ ? 0 : 256 >> shift;
  const size_t to_go = (channel.current_voice_mix_factor - channel.voice_mix_factor) >> (8 - shift);
  const size_t changing = std::min(to_go, output.size());
  channel.current_voice_mix_factor = DspHelper::CrossFade(
      voiced, unvoiced, changing, channel.current_voice_mix_factor, decrement, output.data());
  if (changing == output.size()) return;
  // The shift that counted the samples dropped a remainder, so the factor is set to its target
  // exactly.
  if (decrement != 0) channel.current_voice_mix_factor = channel.voice_mix_factor;
  DspHelper::CrossFade(voiced + changing, unvoiced + changing, output.size() - changing,
                       channel.current_voice_mix_factor, 0, &output[changing]);
}

void Expand::RaiseMuteSlope(Channel& channel) const {
  // The least slopes from a number of concealed periods on, at 8 kHz in Q20.
  struct Step {
    int consecutive_expands;
    int slope;
    int slope_without_packet;  // when none is near
  };
  constexpr Step kSteps[] = {{3, 1049, 1049}, {4, 0, 2097}, {7, 2097, 4195}, {10, 0, 8391}};
  const bool packet_is_near =
      distance_to_next_packet_ != kNoPacket && distance_to_next_packet_ <= 800 * fs_mult_;
  // A step applies in the one period whose count matches, but the slope it sets stays. The maximum
  // keeps it from falling, so a 0 changes nothing.
  for (const Step& step : kSteps) {
    if (step.consecutive_expands != consecutive_expands_) continue;
    const int slope = packet_is_near ? step.slope : step.slope_without_packet;
    // At a higher rate a period has more samples, so each one fades by less.
    channel.mute_slope = std::max(channel.mute_slope, slope / fs_mult_);
  }
}

void Expand::Mute(Channel& channel, std::span<int16_t> output) const {
  DspHelper::ScaleSignal(output, channel.mute_factor);
  if (stop_muting_) return;
  DspHelper::MuteSignal(output, channel.mute_slope);
  const int length = static_cast<int>(output.size());
  // 80 samples with slope 5243 give 16384 - 6681 = 9703, so the next period starts at 0.59 of this
  // one's level.
  const int gain = std::max(kUnity - ((length * channel.mute_slope + 8192) >> 6), 0);
  const int factor = (gain * channel.mute_factor + 8192) >> 14;
  // What doesn't fade any more ends here.
  const bool stuck = consecutive_expands_ > 3 && factor >= channel.mute_factor;
  // Rounding can hold a small factor in place: with 80 samples and slope 1049, a factor of 5 gives
  // 5 again. Setting it to 0 lets the fade end.
  channel.mute_factor = static_cast<int16_t>(stuck ? 0 : factor);
}

void Expand::AddBackgroundNoise(size_t index, std::span<int16_t> output) {
  std::array<int16_t, kMaxLag> buffer;
  const std::span<int16_t> noise = std::span(buffer).first(output.size());
  background_noise_.Generate(index, std::span(noise_).first(output.size()), noise);

  int factor = background_noise_.MuteFactor(index);
  const bool fading = background_noise_.mode() == BackgroundNoise::kFade && TooManyExpands();
  if (fading && factor > 0) {
    // From full level at 8 kHz, this takes 32768 samples, about 4 seconds; the other rates take
    // about as long.
    const int slope = fs_mult_ == 6 ? -5 : -32 / fs_mult_;
    factor = DspHelper::RampSignal(noise, factor, slope);
  } else if (factor < kUnity) {
    if (fading || background_noise_.mode() == BackgroundNoise::kOff || stop_muting_) {
      DspHelper::ScaleSignal(noise, factor);
    } else {
      // The noise rises by the slope at which the voice is muted, so it takes over as the
      // concealment fades.
      factor = DspHelper::RampSignal(noise, factor, channels_[index].mute_slope);
    }
  }
  background_noise_.SetMuteFactor(index, static_cast<int16_t>(factor));
  std::ranges::transform(output, noise, output.begin(), spl::AddSat16);
}

}  // namespace VoctaRTC
