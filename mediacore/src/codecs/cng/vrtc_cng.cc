#include "codecs/cng/vrtc_cng.h"

#include <algorithm>
#include <array>
#include <new>

#include "common_audio/signal_processing/signal_processing_library.h"

namespace {

constexpr int kOrder = VrtcCng_kMaxOrder;
using Reflection = std::array<int16_t, kOrder>;  // Q15

constexpr int kFaintestIndex = 93;
constexpr int kSilenceIndex = 94;

// The energy that each level of a SID stands for, 1 dB apart.
constexpr std::array<int32_t, kFaintestIndex + 1> kLevels = [] {
  std::array<int32_t, kFaintestIndex + 1> levels = {};
  double energy = 1081109975;
  for (int32_t& level : levels) {
    level = static_cast<int32_t>(energy + 0.5);
    energy *= 0.7943282347242815;
  }
  // Peers have these two rounded down.
  --levels[3];
  --levels[10];
  return levels;
}();
static_assert(kLevels[3] == 541838517 && kLevels[10] == 108110997 && kLevels[kFaintestIndex] == 1);

}  // namespace

struct CngEncoderInst {
  int16_t order = 0;
  uint16_t sample_rate = 0;
  int16_t sid_interval = 0;  // ms
  int32_t ms_since_sid = 0;
  int32_t energy = 0;
  Reflection reflection = {};
  int16_t error_code = 0;
  bool ready = false;
};

struct CngDecoderInst {
  uint32_t seed = 7777;
  int32_t target_energy = 0;
  int32_t used_energy = 0;
  Reflection target_reflection = {};
  Reflection used_reflection = {};
  std::array<int16_t, kOrder> filter_state = {};
  std::array<int16_t, kOrder> filter_state_low = {};
  int16_t error_code = 0;
  bool ready = false;
};

namespace {

template <typename Instance>
int Create(Instance** instance) {
  if (instance == nullptr) return -1;
  *instance = new (std::nothrow) Instance;
  if (*instance == nullptr) return -1;
  VrtcSpl_Init();
  return 0;
}

template <typename Instance>
int Fail(Instance* instance, VrtcCng_Error error) {
  instance->error_code = error;
  return -1;
}

// The mean energy of a sample.
int32_t MeanEnergy(const int16_t* samples, int count) {
  int shift;
  int64_t energy = VrtcSpl_Energy(samples, count, &shift);
  int divisor = count;
  for (; shift > 5; --shift) energy *= 2;
  for (; shift > 0; --shift) divisor /= 2;
  if (divisor == 0) return INT32_MAX;
  return static_cast<int32_t>(std::min<int64_t>(energy / divisor, INT32_MAX));
}

// Widens the spectrum's peaks a little, which keeps the analysis stable.
void ApplyLagWindow(int32_t* correlation, int order) {
  constexpr int16_t kWindow[kOrder] = {32702, 32636, 32570, 32505, 32439, 32374,
                                       32309, 32244, 32179, 32114, 32049, 31985};
  for (int lag = 1; lag <= order; ++lag) {
    correlation[lag] = static_cast<int32_t>(int64_t{correlation[lag]} * kWindow[lag - 1] / 32768);
  }
}

// Returns false when the analysis is unstable.
bool AnalyseSpectrum(const int16_t* samples, int count, int order, Reflection& reflection) {
  int16_t window[VrtcCng_kMaxSamples] = {};
  VrtcSpl_GetHanningWindow(window, static_cast<int16_t>(count / 2));
  std::reverse_copy(window, window + count / 2, window + count - count / 2);
  int16_t windowed[VrtcCng_kMaxSamples];
  VrtcSpl_ElementwiseVectorMult(windowed, samples, window, static_cast<int16_t>(count), 14);

  int32_t correlation[kOrder + 1];
  int shift;
  VrtcSpl_AutoCorrelation(windowed, count, order, correlation, &shift);
  if (correlation[0] == 0) correlation[0] = 32767;
  ApplyLagWindow(correlation, order);
  int16_t polynomial[kOrder + 1];
  return VrtcSpl_LevinsonDurbin(correlation, polynomial, reflection.data(), static_cast<int16_t>(order)) == 1;
}

void Learn(CngEncoderInst& encoder, int32_t energy, const Reflection& reflection, bool at_once) {
  if (at_once) {
    encoder.reflection = reflection;
    encoder.energy = energy;
  } else {
    std::ranges::transform(encoder.reflection, reflection, encoder.reflection.begin(), [](int old, int now) {
      return static_cast<int16_t>(((old * 19661) >> 15) + ((now * 26214) >> 16));  // 0.6 and 0.4
    });
    encoder.energy = (energy >> 2) + (encoder.energy >> 1) + (encoder.energy >> 2);
  }
  encoder.energy = std::max(encoder.energy, 1);
}

int WriteSid(const CngEncoderInst& encoder, uint8_t* sid) {
  const auto* const level =
      std::find_if(kLevels.begin() + 1, kLevels.end() - 1, [&](int32_t it) { return encoder.energy > it; });
  sid[0] = static_cast<uint8_t>(level == kLevels.end() - 1 ? kSilenceIndex : level - kLevels.begin());
  const int offset = encoder.order == kOrder ? 0 : 127;
  for (int i = 0; i < encoder.order; ++i) {
    sid[i + 1] = static_cast<uint8_t>(((encoder.reflection[i] + 128) >> 8) + offset);
  }
  return encoder.order + 1;
}

// Moves the noise towards what the last SID told.
void Approach(CngDecoderInst& decoder, bool fast) {
  const int keep = fast ? 19661 : 26214;  // 0.6 or 0.8
  const int take = fast ? 13107 : 6553;
  decoder.used_energy = (decoder.used_energy >> 1) + (decoder.target_energy >> 1);
  std::ranges::transform(decoder.used_reflection, decoder.target_reflection, decoder.used_reflection.begin(),
                         [=](int used, int target) {
                           return static_cast<int16_t>(((used * keep) >> 15) + ((target * take) >> 15));
                         });
}

// What white noise must be multiplied by to have the used energy after the filter, in Q13.
int16_t Gain(const CngDecoderInst& decoder) {
  int32_t filter_energy = 8192;
  for (const int k : decoder.used_reflection) {
    filter_energy = (filter_energy * (32767 - ((k * k) >> 15))) >> 15;
  }
  const int64_t filter_gain = (VrtcSpl_Sqrt(filter_energy) * 64 * 3) >> 1;
  return static_cast<int16_t>(
      std::min<int64_t>((filter_gain * VrtcSpl_Sqrt(decoder.used_energy)) >> 12, INT16_MAX));
}

}  // namespace

int VrtcCng_CreateEnc(CngEncoderInst** instance) { return Create(instance); }
int VrtcCng_CreateDec(CngDecoderInst** instance) { return Create(instance); }

int VrtcCng_InitEnc(CngEncoderInst* instance, uint16_t sample_rate, int16_t sid_interval, int16_t order) {
  *instance = {};
  if (order < 1 || order > kOrder) return Fail(instance, kCngOrderNotAllowed);
  instance->order = order;
  instance->sample_rate = sample_rate;
  instance->sid_interval = sid_interval;
  instance->ready = true;
  return 0;
}

int VrtcCng_InitDec(CngDecoderInst* instance) {
  *instance = {};
  instance->ready = true;
  return 0;
}

int VrtcCng_FreeEnc(CngEncoderInst* instance) {
  delete instance;
  return 0;
}

int VrtcCng_FreeDec(CngDecoderInst* instance) {
  delete instance;
  return 0;
}

int VrtcCng_Encode(CngEncoderInst* instance, const int16_t* samples, int16_t count, uint8_t* sid,
                   int16_t* sid_length, int16_t force_sid) {
  if (!instance->ready) return Fail(instance, kCngEncoderNotReady);
  if (count > VrtcCng_kMaxSamples) return Fail(instance, kCngTooManySamples);
  *sid_length = 0;

  const int32_t energy = MeanEnergy(samples, count);
  Reflection reflection = {};
  if (energy > 1 && !AnalyseSpectrum(samples, count, instance->order, reflection)) return 0;
  Learn(*instance, energy, reflection, force_sid != 0);

  const int ms = count * 1000 / instance->sample_rate;
  if (force_sid == 0 && instance->ms_since_sid < instance->sid_interval) {
    instance->ms_since_sid += ms;
    return 0;
  }
  instance->ms_since_sid = ms;
  *sid_length = static_cast<int16_t>(WriteSid(*instance, sid));
  return *sid_length;
}

int VrtcCng_UpdateSid(CngDecoderInst* instance, uint8_t* sid, int16_t length) {
  if (!instance->ready) return Fail(instance, kCngDecoderNotReady);
  if (length <= 0) return 0;
  const int order = std::min<int>(length, kOrder + 1) - 1;

  sid[0] = std::min<uint8_t>(sid[0], kFaintestIndex);
  const int32_t level = kLevels[sid[0]];
  instance->target_energy = (level >> 1) + (level >> 3);

  instance->target_reflection = {};
  for (int i = 0; i < order; ++i) {
    const int value = order == kOrder ? static_cast<int8_t>(sid[i + 1]) : sid[i + 1] - 127;
    instance->target_reflection[i] = static_cast<int16_t>(value * 256);
  }
  return 0;
}

int VrtcCng_Generate(CngDecoderInst* instance, int16_t* samples, int16_t count, int16_t new_period) {
  if (count > VrtcCng_kMaxSamples) return Fail(instance, kCngTooManySamples);
  Approach(*instance, new_period != 0);

  int16_t noise[VrtcCng_kMaxSamples];
  std::generate_n(noise, count, [&] { return static_cast<int16_t>(VrtcSpl_RandN(&instance->seed) >> 1); });
  VrtcSpl_ScaleVectorWithSat(noise, noise, Gain(*instance), count, 13);

  int16_t polynomial[kOrder + 1];
  VrtcCng_K2a16(instance->used_reflection.data(), kOrder, polynomial);
  int16_t samples_low[VrtcCng_kMaxSamples];
  VrtcSpl_FilterAR(polynomial, kOrder + 1, noise, count, instance->filter_state.data(), kOrder,
                   instance->filter_state_low.data(), kOrder, samples, samples_low, count);
  return 0;
}

int16_t VrtcCng_GetErrorCodeEnc(const CngEncoderInst* instance) { return instance->error_code; }
int16_t VrtcCng_GetErrorCodeDec(const CngDecoderInst* instance) { return instance->error_code; }

void VrtcCng_K2a16(const int16_t* reflection, int order, int16_t* polynomial) {
  polynomial[0] = 4096;
  for (int m = 0; m < order; ++m) {
    int16_t previous[kOrder + 1];
    std::copy_n(polynomial, m + 1, previous);
    for (int j = 1; j <= m; ++j) {
      polynomial[j] =
          static_cast<int16_t>(previous[j] + ((reflection[m] * previous[m + 1 - j] + 16384) >> 15));
    }
    polynomial[m + 1] = static_cast<int16_t>((reflection[m] + 4) >> 3);
  }
}
