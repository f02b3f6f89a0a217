#include "modules/audio_processing/gain_control/digital_agc.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace {

constexpr int kSubframes = std::tuple_size_v<AgcEnvelope>;
constexpr int kOneQ14 = 1 << 14;
constexpr int kStepDbQ14 = 49321;  // 3.01 dB, from one entry of the gain table to the next

// The highest gain in the first 5 s, Q20, second by second.
constexpr int32_t kAgcHoldonGainTable[] = {1 << 20, 1 << 20, 3 << 19, 2 << 20, 3 << 20};
constexpr int kHoldOnFrames = 100 * std::size(kAgcHoldonGainTable);

// The gains at the start of each millisecond of a frame, and at its end, in Q16.
using Gains = std::array<int64_t, kSubframes + 1>;

// A positive value by its leading zeros and the 12 bits after its leading one.
struct Magnitude {
  explicit Magnitude(uint32_t value)
      : zeros(std::min(std::countl_zero(value), 31)),
        fraction(static_cast<int>((value << zeros >> 19) & 0xFFF)) {}
  // Roughly -log2, in Q9.
  int Depth() const { return 512 * zeros - (fraction >> 3); }

  int zeros;
  int fraction;
};

// Returns the level of the band from about 400 Hz to 2 kHz.
int FrameLevelDb(AgcVadState& vad, std::span<const int16_t> frame) {
  int16_t at_8khz[80];
  const size_t step = frame.size() / std::size(at_8khz);
  for (size_t n = 0; n < std::size(at_8khz); ++n) {
    at_8khz[n] = static_cast<int16_t>((frame[step * n] + frame[step * n + step - 1]) >> 1);
  }
  int16_t at_4khz[40];
  VrtcSpl_DownsampleBy2(at_8khz, std::size(at_8khz), at_4khz, vad.downsampler.data());
  uint32_t energy = 0;
  for (const int16_t x : at_4khz) {
    const int64_t y = x + vad.high_pass;
    vad.high_pass = static_cast<int16_t>(((600 * y) >> 10) - x);
    energy += static_cast<uint32_t>((y * y) >> 6);
  }
  return (15 - Magnitude(energy).zeros) * (1 << 11);
}

int Deviation(int mean, int mean_square) {
  return spl::Sat16(VrtcSpl_Sqrt((mean_square << 12) - mean * mean));
}

// log2(1 + e^k) in Q8: a soft knee.
int GenFunc(int k) { return static_cast<int>(std::lround(256 * std::log2(1 + std::exp(k)))); }

// The same for a value in Q14, in Q14.
int64_t Knee(int x) {
  constexpr int64_t kLog2OfE = 23637;  // Q14
  const int whole = std::abs(x) >> 14;
  const int64_t fraction = std::abs(x) & (kOneQ14 - 1);
  const int64_t knee =
      (int64_t{GenFunc(whole)} * kOneQ14 + (GenFunc(whole + 1) - GenFunc(whole)) * fraction) >> 8;
  return x >= 0 ? knee : std::max<int64_t>(knee - ((-x * kLog2OfE) >> 14), 0);
}

// 10^y for y in Q14, in Q16. Between the powers of two it follows two straight lines.
int32_t PowerOfTen(int64_t y) {
  constexpr int64_t kLog2Of10 = 54426;  // Q14
  const int64_t exponent =
      (y > 39000 ? ((y >> 1) * kLog2Of10 + 4096) >> 13 : (y * kLog2Of10 + 8192) >> 14) + 16 * kOneQ14;
  if (exponent <= 0) return 0;
  const int64_t whole = exponent >> 14;
  if (whole > 30) return spl::kMax32;
  const int64_t fraction = exponent & (kOneQ14 - 1);
  const int64_t mantissa =
      fraction < kOneQ14 / 2 ? (fraction * 6433) >> 13 : kOneQ14 - (((kOneQ14 - fraction) * 9951) >> 13);
  return static_cast<int32_t>(((kOneQ14 + mantissa) << whole) >> 14);
}

// By how much the slow envelope falls in a millisecond, Q16: only while the near end speaks.
int Decay(DigitalAgcState& agc, std::span<const int16_t> frame, bool is_low_level) {
  int log_ratio = VrtcAgc_ProcessVad(agc.near_vad, frame);
  if (agc.far_vad.counter > 10) log_ratio = (3 * log_ratio - agc.far_vad.log_ratio) >> 2;
  const int decay = (-std::clamp(log_ratio, 0, 1024) * 65) >> 10;
  if (!agc.is_adaptive) return decay;
  // A level that hardly varies is noise.
  return is_low_level ? 0 : (std::clamp(agc.near_vad.long_term_std - 4000, 0, 4096) * decay) >> 12;
}

Gains FollowEnvelope(DigitalAgcState& agc, const AgcEnvelope& envelope, int decay) {
  const auto part = [](int64_t value, int share_q16) {
    return static_cast<int32_t>((value * share_q16) >> 16);
  };
  Gains gains = {agc.gain};
  for (int k = 0; k < kSubframes; ++k) {
    int32_t& slow = agc.slow_envelope;
    agc.fast_envelope = std::max(agc.fast_envelope + part(agc.fast_envelope, -1000), envelope[k]);
    slow += envelope[k] > slow ? part(envelope[k] - slow, 500) : part(slow, decay);
    const Magnitude level(std::max(agc.fast_envelope, slow));
    const int64_t quieter = agc.gain_table[level.zeros];
    gains[k + 1] = quieter + (((agc.gain_table[level.zeros - 1] - quieter) * level.fraction) >> 12);
  }
  return gains;
}

// Lowers the gain in pauses: where the fast envelope lies far below the slow one, and the level is steady.
void Gate(DigitalAgcState& agc, Gains& gains) {
  const Magnitude level(std::max(agc.fast_envelope, agc.slow_envelope));
  const int gate = 1000 + Magnitude(agc.fast_envelope).Depth() - level.Depth() - agc.near_vad.short_term_std;
  agc.previous_gate = gate < 0 ? 0 : (gate + 7 * agc.previous_gate) >> 3;
  if (agc.previous_gate == 0) return;
  const int share_q8 = 178 + (std::max(2500 - agc.previous_gate, 0) >> 5);
  for (int k = 1; k <= kSubframes; ++k)
    gains[k] = agc.gain_table[0] + (((gains[k] - agc.gain_table[0]) * share_q8) >> 8);
}

// Lowers the gain in steps of 0.1 dB until the peak no longer clips.
void LimitOverload(int32_t peak_square, int64_t& gain) {
  const int shift = gain >= 47453133 ? 16 - spl::NormShift32(static_cast<int32_t>(gain)) : 10;
  const int32_t limit = spl::ShiftRight(32767, 2 * shift - 22);
  const auto output_square = [&] {
    const int64_t coarse = (gain >> shift) + 1;
    return ((peak_square >> 12) + 1) * coarse * coarse / 8192;
  };
  while (output_square() > limit) gain = gain * 253 / 256;
}

void ApplyGains(const Gains& gains, int64_t highest_q20, std::span<int16_t> frame) {
  const size_t length = frame.size() / kSubframes;
  for (int k = 0; k < kSubframes; ++k) {
    int64_t gain = gains[k] * 16;
    const int64_t step = (gains[k + 1] - gains[k]) * 16 / static_cast<int64_t>(length);
    for (int16_t& sample : frame.subspan(k * length, length)) {
      gain = std::min(gain, highest_q20);
      // The frame begins with the last one's gain, which knew nothing of its peaks.
      const int64_t trial = k == 0 ? sample * ((gain + 127) >> 7) : 0;
      const bool clips = trial >= 1 << 28 || trial < -(1 << 28);
      sample = spl::Sat16(spl::Sat32(clips ? trial : (sample * (gain >> 4)) >> 16));
      gain += step;
    }
  }
}

}  // namespace

int VrtcAgc_ProcessVad(AgcVadState& vad, std::span<const int16_t> frame) {
  const int db = FrameLevelDb(vad, frame);
  const int square = (db * db) >> 12;
  vad.counter = std::min(vad.counter + 1, 250);

  vad.short_term_mean = (15 * vad.short_term_mean + db) >> 4;
  vad.short_term_variance = (15 * vad.short_term_variance + square) >> 4;
  vad.short_term_std = Deviation(vad.short_term_mean, vad.short_term_variance);
  vad.long_term_mean = (vad.long_term_mean * vad.counter + db) / (vad.counter + 1);
  vad.long_term_variance = (vad.long_term_variance * vad.counter + square) / (vad.counter + 1);
  vad.long_term_std = Deviation(vad.long_term_mean, vad.long_term_variance);

  const int64_t excess =
      VrtcSpl_DivW32W16((3 << 12) * (db - vad.long_term_mean), static_cast<int16_t>(vad.long_term_std));
  vad.log_ratio = static_cast<int>(std::clamp<int64_t>((excess + vad.log_ratio * 52) >> 6, -2048, 2048));
  return vad.log_ratio;
}

int VrtcAgc_CalculateGainTable(AgcGainTable& table, int compression_gain_db, int target_level_dbfs,
                               bool limiter_on, int analog_target) {
  const int max_gain =
      analog_target - target_level_dbfs + std::max((2 * (compression_gain_db - analog_target) + 1) / 3, 0);
  const int range = (2 * compression_gain_db + 1) / 3;  // from the quietest sound's gain to full scale's
  if (range < 0 || range > 127) return -1;
  const int limited_entries = limiter_on ? 2 + analog_target * (1 << 13) / 24660 : 0;
  const int64_t knee_at_full_scale = GenFunc(range);

  for (int i = 0; i < std::ssize(table); ++i) {
    const int level = range * kOneQ14 - (2 * (i - 1) * kStepDbQ14 + 1) / 3;
    const int64_t numerator = max_gain * knee_at_full_scale * 64 - Knee(level) * range;
    // These are in twentieths of a dB, Q14.
    const int64_t compressed =
        std::llround(256.0 * static_cast<double>(numerator) / (20.0 * knee_at_full_scale));
    const int64_t limited = ((i - 1) * kStepDbQ14 - target_level_dbfs * kOneQ14 + 10) / 20;
    table[i] = PowerOfTen(i < limited_entries ? limited : compressed);
  }
  return 0;
}

AgcEnvelope VrtcAgc_Envelope(std::span<const int16_t> frame) {
  const size_t length = frame.size() / kSubframes;
  AgcEnvelope envelope = {};
  for (int k = 0; k < kSubframes; ++k) {
    for (const int16_t x : frame.subspan(k * length, length)) envelope[k] = std::max(envelope[k], x * x);
  }
  return envelope;
}

void VrtcAgc_ProcessDigital(DigitalAgcState& agc, std::span<int16_t> frame, bool is_low_level) {
  const AgcEnvelope envelope = VrtcAgc_Envelope(frame);
  Gains gains = FollowEnvelope(agc, envelope, Decay(agc, frame, is_low_level));
  Gate(agc, gains);
  for (int k = 0; k < kSubframes; ++k) LimitOverload(envelope[k], gains[k + 1]);
  // A fall comes a millisecond early; only the frame's start is given.
  for (int k = 1; k < kSubframes; ++k) gains[k] = std::min(gains[k], gains[k + 1]);
  agc.gain = static_cast<int32_t>(gains.back());

  const bool is_held = agc.frame_count < kHoldOnFrames;
  ApplyGains(gains, is_held ? kAgcHoldonGainTable[agc.frame_count++ / 100] : INT64_MAX, frame);
}
