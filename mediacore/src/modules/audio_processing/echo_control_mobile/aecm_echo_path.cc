/*
 * Models the echo with one gain per bin, in an adapting channel and a stored one.
 * VrtcAecm_UpdateChannel moves the adaptive gains in Q28, by the step from VrtcAecm_CalcStepSize,
 * and leaves a Q12 copy for the sums. VoctaRtcAecm_CalcLinearEnergies turns both channels into log
 * energies, which ScaleAtFirst and Validate compare with block.near, so all these have to be
 * filled in first. Validate then copies one channel over the other when its errors are clearly
 * smaller.
 */
#include "modules/audio_processing/echo_control_mobile/aecm_echo_path.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "common_audio/signal_processing/fixed_point.h"

namespace VoctaRTC::aecm {
namespace {

// A bin is half as wide at 8 kHz, so bin 2k here equals bin k of the 16 kHz table: 2040 stands at
// bin 20 here and at bin 10 there.
constexpr Channel kChannelStored8kHz = {
    2040, 1815, 1590, 1498, 1405, 1395, 1385, 1418, 1451, 1506, 1562, 1644, 1726, 1804, 1882, 1918, 1953,
    1982, 2010, 2025, 2040, 2034, 2027, 2021, 2014, 1997, 1980, 1925, 1869, 1800, 1732, 1683, 1635, 1604,
    1572, 1545, 1517, 1481, 1444, 1405, 1367, 1331, 1294, 1270, 1245, 1239, 1233, 1247, 1260, 1282, 1303,
    1338, 1373, 1407, 1441, 1470, 1499, 1524, 1549, 1565, 1582, 1601, 1621, 1649, 1676};
constexpr Channel kChannelStored16kHz = {
    2040, 1590, 1405, 1385, 1451, 1562, 1726, 1882, 1953, 2010, 2040, 2027, 2014, 1980, 1869, 1732, 1635,
    1572, 1517, 1444, 1367, 1294, 1245, 1233, 1260, 1303, 1373, 1441, 1499, 1549, 1582, 1621, 1676, 1741,
    1802, 1861, 1921, 1983, 2040, 2102, 2170, 2265, 2375, 2515, 2651, 2781, 2922, 3075, 3253, 3471, 3738,
    3976, 4151, 4258, 4308, 4288, 4270, 4253, 4237, 4179, 4086, 3947, 3757, 3484, 3153};

constexpr int kChannelQ = 12;
constexpr int kFineChannelQ = 28;

int Zeros(uint32_t value) { return value == 0 ? 0 : std::countl_zero(value); }

// Shifts left for a positive shift, else right, by any distance.
int64_t Shifted(int64_t value, int shift) {
  return shift >= 0 ? value * (int64_t{1} << std::min(shift, 31)) : value >> std::min(-shift, 63);
}

// One bin's step of normalised least mean squares, with each product shifted to fit 32 bits.
int32_t ChannelStep(uint32_t channel, int bin, const Spectrum& far, const Spectrum& near, int mu) {
  const uint32_t x = far.magnitudes[bin];
  const uint32_t d = near.magnitudes[bin];
  const int x_zeros = Zeros(x);
  // Where the widths of channel and x add up to more than 32 bits, the channel loses the excess:
  // 2040 << 16 has 27 bits and x = 1000 has 10, so 5 go.
  const int echo_shift = std::max(32 - Zeros(channel) - x_zeros, 0);
  const uint32_t echo = (channel >> echo_shift) * x;

  // Both go to one format, in which the larger has two bits to spare.
  const int q_difference = kFineChannelQ + far.q - echo_shift - near.q;
  const int near_room = std::countl_zero(d) - 2 - q_difference;
  // This is the smaller of the two rooms, so both terms stay below 2^30 and their difference fits
  // 32 bits.
  const int echo_up = Zeros(echo) > near_room + 1 ? near_room : Zeros(echo) - 2;
  const auto error = static_cast<int32_t>(Shifted(d, echo_up + q_difference) - Shifted(echo, echo_up));
  if (error == 0) return 0;

  const int error_shift = std::max(32 - spl::NormShift32(error) - x_zeros, 0);
  // Dividing, unlike shifting, rounds both signs towards zero. The divisor slows the higher bins,
  // down to 1/65 at bin 64.
  const auto pull = static_cast<int32_t>(error / (int64_t{1} << error_shift) * x) / (bin + 1);
  // The last term replaces a division by x squared: x = 1000 has 22 leading zeros, so 2 * (30 -
  // 22) = 16 bits go.
  const int shift = error_shift + echo_shift - echo_up - mu - 2 * (30 - x_zeros);
  return pull != 0 && spl::NormShift32(pull) < shift ? spl::kMax32
                                                     : static_cast<int32_t>(Shifted(pull, shift));
}

void CalcLinearEnergiesC(const Channels& channels, const Spectrum& far, BlockEnergies& block) {
  Vectorized([&] {
    int sum = 0, high_sum = 0;
    int64_t adaptive = 0, stored = 0;
    for (int k = 0; k < kBins; ++k) {
      sum += far.magnitudes[k];
      high_sum += k >= 8 ? far.magnitudes[k] : 0;
      // One product still fits an int, as 65535 * 32767 = 2147385345, but a sum of them may not.
      adaptive += far.magnitudes[k] * channels.adaptive[k];
      stored += far.magnitudes[k] * channels.stored[k];
    }
    block.far = LogEnergy(sum, far.q);
    block.far_high = LogEnergy(high_sum, far.q);
    block.adaptive_echo = LogEnergy(adaptive, far.q + kChannelQ);
    block.stored_echo = LogEnergy(stored, far.q + kChannelQ);
  });
}

void StoreAdaptiveChannelC(Channels& channels) { channels.stored = channels.adaptive; }

// The Q28 gains have to follow, as the next update starts from them and would bring the old
// channel back.
void ResetAdaptiveChannelC(Channels& channels) {
  channels.adaptive = channels.stored;
  for (int k = 0; k < kBins; ++k)
    channels.adaptive_q28[k] = channels.stored[k] * (1 << (kFineChannelQ - kChannelQ));
}

}  // namespace

void (*VoctaRtcAecm_CalcLinearEnergies)(const Channels&, const Spectrum&,
                                        BlockEnergies&) = CalcLinearEnergiesC;
void (*VoctaRtcAecm_StoreAdaptiveChannel)(Channels&) = StoreAdaptiveChannelC;
void (*VoctaRtcAecm_ResetAdaptiveChannel)(Channels&) = ResetAdaptiveChannelC;

const Channel& InitialChannel(int rate_factor) {
  return rate_factor == 1 ? kChannelStored8kHz : kChannelStored16kHz;
}

int VrtcAecm_CalcStepSize(const Energies& energies, bool far_active, bool is_starting) {
  const Range& range = energies.far.range;
  if (!far_active) return 0;
  if (is_starting) return 1;
  // Holds until the range is first updated, and keeps a span of zero out of the division below.
  if (range.min() >= range.max()) return 10;
  // In a range of 1000 to 3000, a level of 2500 gives 9 - 1500 * 9 / 2000 = 3.
  return std::max(9 - (energies.now.far - range.min()) * 9 / range.span(), 1);
}

void VrtcAecm_UpdateChannel(Channels& channels, const Spectrum& far, const Spectrum& near, int mu) {
  if (mu == 0) return;
  for (int k = 0; k < kBins; ++k) {
    // Skipping faint bins also keeps x above zero in ChannelStep.
    if (far.magnitudes[k] <= 16 << far.q) continue;
    const int64_t moved =
        int64_t{channels.adaptive_q28[k]} + ChannelStep(channels.adaptive_q28[k], k, far, near, mu);
    channels.adaptive_q28[k] = std::max(spl::Sat32(moved), 0);
    channels.adaptive[k] = static_cast<int16_t>(channels.adaptive_q28[k] >> (kFineChannelQ - kChannelQ));
  }
}

EchoPath::EchoPath(const Channel& channel) : channels_{.stored = channel} {
  VoctaRtcAecm_ResetAdaptiveChannel(channels_);
}

// An eighth of the gain is 3 octaves, so the energy drops by 768 without a new sum. Once the near
// end has reached the echo, nothing is scaled again.
void EchoPath::ScaleAtFirst(BlockEnergies& block) {
  constexpr int kShift = 3;
  is_scaled_ = is_scaled_ || block.near >= block.adaptive_echo;
  if (is_scaled_) return;
  for (int16_t& gain : channels_.adaptive) gain >>= kShift;
  block.adaptive_echo -= 256 * kShift;
}

void EchoPath::Validate(const BlockEnergies& block, bool stores_now) {
  constexpr int kBlocksPerComparison = 30;
  block_errors_[oldest_] = {std::abs(block.stored_echo - block.near),
                            std::abs(block.adaptive_echo - block.near)};
  oldest_ = (oldest_ + 1) % block_errors_.size();
  if (stores_now) return VoctaRtcAecm_StoreAdaptiveChannel(channels_);

  // A far level below zero restarts the count. Thirty blocks overwrite all 20 entries, so a
  // comparison sees no errors from before the last one.
  blocks_ = block.far < 0 ? 0 : blocks_ + 1;
  if (blocks_ < kBlocksPerComparison) return;
  blocks_ = 0;
  Errors sum;
  for (const Errors& errors : block_errors_) {
    sum.stored += errors.stored;
    sum.adaptive += errors.adaptive;
  }
  Compare(sum);
  previous_errors_ = sum;
}

void EchoPath::Compare(Errors errors) {
  // To win, an error must be below 29/32 of the other, so near ties change nothing. Restoring the
  // stored channel takes two wins in a row; adopting the adaptive one takes a single win, with its
  // last two errors below the limit.
  const auto beats = [](int error, int other) { return 32 * error < 29 * other; };
  if (beats(errors.stored, errors.adaptive) && beats(previous_errors_.stored, previous_errors_.adaptive)) {
    return VoctaRtcAecm_ResetAdaptiveChannel(channels_);
  }
  if (!beats(errors.adaptive, errors.stored) ||
      std::max(errors.adaptive, previous_errors_.adaptive) >= error_limit_) {
    return;
  }
  VoctaRtcAecm_StoreAdaptiveChannel(channels_);
  if (error_limit_ == INT32_MAX) {
    error_limit_ = errors.adaptive + previous_errors_.adaptive;
  } else {
    // Draws the limit towards 1.6 times the error: a limit of 1600 and an error of 800 give 1600 -
    // 161 = 1439.
    error_limit_ +=
        (static_cast<int16_t>(errors.adaptive - ((static_cast<int16_t>(error_limit_) * 5) >> 3)) * 205) >> 8;
  }
}

}  // namespace VoctaRTC::aecm
