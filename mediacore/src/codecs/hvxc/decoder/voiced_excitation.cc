#include "codecs/hvxc/decoder/voiced_excitation.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "codecs/hvxc/spectrum.h"

namespace hvxc {
namespace {

using std::numbers::pi;
using Period = HarmonicExcitation::Period;
constexpr int kPeriodLength = HarmonicExcitation::kPeriodLength;

// The factors of a harmonic and of the noise around it, from a share of the band upwards. Below the first
// zone they are 1 and 0.
struct Zone {
  double from;
  float harmonic;
  float noise;
};
using Zones = std::array<Zone, 2>;
// The zones of the voicing classes 1 to 3, without and with the enhancement.
constexpr Zones kZones[3][2] = {
    {{{{0.5, 0.8f, 0.4f}, {0.5, 0.8f, 0.4f}}}, {{{0.5, 0.9f, 0.3f}, {0.5, 0.9f, 0.3f}}}},
    {{{{0.5, 0.9f, 0.3f}, {0.85, 0.5f, 0.5f}}}, {{{0.5, 0.9f, 0.3f}, {0.85, 0.5f, 0.5f}}}},
    {{{{0.7, 1, 0.2f}, {0.7, 1, 0.2f}}}, {{{0.8, 1, 0.2f}, {0.8, 1, 0.2f}}}},
};
constexpr float kNoisePerMagnitude = 10;

int TopHarmonic(const DecodedFrame& frame) { return static_cast<int>(frame.lag / 2); }

// The current frame's magnitudes times one of the two factors.
Harmonics Shaped(const Transition& block, float Zone::*factor) {
  const DecodedFrame& frame = block.current;
  Harmonics shaped{};
  if (!frame.voiced()) return shaped;
  const int top = TopHarmonic(frame);
  for (int k = 0; k <= top; ++k) {
    Zone zone = {.from = 0, .harmonic = 1, .noise = 0};
    for (const Zone& next : kZones[frame.vuv - 1][block.enhanced]) {
      if (k >= next.from * top) zone = next;
    }
    shaped[k] = frame.harmonics[k] * zone.*factor;
  }
  return shaped;
}

float modu2pai(double angle) { return static_cast<float>(angle - 2 * pi * IPC_inint(angle / (2 * pi))); }

// A period repeated for ever, with its first sample at `start`.
struct Repeated {
  float operator()(int position) const {
    return period[static_cast<unsigned>(position - start) % kPeriodLength];
  }
  const Period& period;
  int start;
};

float Between(const auto& samples, double position) {
  const int before = static_cast<int>(position);
  const float share = static_cast<float>(position - before);
  return (1 - share) * samples(before) + share * samples(before + 1);
}

float c_dis(int n) { return std::clamp(static_cast<float>(110 - n) / 60, 0.0f, 1.0f); }
double c_con(int n) { return static_cast<double>(kFrameLength - n) / kFrameLength; }

// A waveform, and how far in it one sample of the output goes.
struct Voice {
  const Period& period;
  double step;
};

// Each waveform at its own pitch, one fading into the other.
Frame Overlapped(const Voice& from, const Voice& to) {
  const Repeated old_wave{from.period, 0};
  const Repeated new_wave{to.period, IPC_inint(kFrameLength * to.step)};
  Frame block;
  for (int n = 0; n < kFrameLength; ++n) {
    block[n] = c_dis(n) * Between(old_wave, n * from.step) + (1 - c_dis(n)) * Between(new_wave, n * to.step);
  }
  return block;
}

// One waveform that turns into the other while the pitch glides.
Frame Glided(const Voice& from, const Voice& to) {
  const double distance = kFrameLength * (from.step + to.step) / 2;
  const Repeated old_wave{from.period, 0};
  const Repeated new_wave{to.period, IPC_inint(distance)};
  const float fade_per_position = 1 / static_cast<float>(std::ceil(distance));
  const auto wave = [&](int position) {
    const float share = std::min(static_cast<float>(position) * fade_per_position, 1.0f);
    return share * new_wave(position) + (1 - share) * old_wave(position);
  };
  Frame block;
  double position = 0;
  for (int n = 0; n < kFrameLength; ++n) {
    block[n] = Between(wave, position);
    position += (1 - c_con(n + 1)) * to.step + c_con(n + 1) * from.step;
  }
  return block;
}

void ScaleBin(Window& spectrum, int bin, float factor) {
  if (bin == 0 || bin == kBins) {
    spectrum[bin / kBins] *= factor;
  } else {
    spectrum[2 * bin] *= factor;
    spectrum[2 * bin + 1] *= factor;
  }
}

// Gives the bins around each harmonic that harmonic's level.
void ShapeNoise(const Transition& block, Window& spectrum) {
  const Harmonics levels = Shaped(block, &Zone::noise);
  const int top = TopHarmonic(block.current);
  for (int j = 0, first = 0; j <= top && first <= kBins; ++j) {
    const int edge = IPC_inint((j + 0.5) * kWindowLength / block.current.lag);
    const int last = j == top ? kBins : std::min(edge, kBins);
    float power = 0;
    for (int k = first; k <= last; ++k) power += BinPower(spectrum, k);
    const float rms = std::sqrt(power / static_cast<float>(last + 1 - first));
    const float factor = rms > 0 ? kNoisePerMagnitude * levels[j] / rms : 0;
    for (int k = first; k <= last; ++k) ScaleBin(spectrum, k, factor);
    first = last + 1;
  }
}

}  // namespace

Frame HarmonicExcitation::IPC_vExt_fft(const Transition& block, Random& random) {
  AdvancePhases(block, random);
  const Period old_period = std::exchange(period_, ifft_am(Shaped(block, &Zone::harmonic)));
  const double old_lag = block.previous.lag;
  const double new_lag = block.current.lag;
  const Voice from{old_period, kPeriodLength / old_lag};
  const Voice to{period_, kPeriodLength / new_lag};
  return std::abs(old_lag - new_lag) * 10 >= old_lag ? Overlapped(from, to) : Glided(from, to);
}

void HarmonicExcitation::AdvancePhases(const Transition& block, Random& random) {
  const bool voiced_two_back = std::exchange(voiced_two_back_, block.previous.voiced());
  if (!voiced_two_back && !block.previous.voiced()) {
    for (float& phase : phases_) phase = static_cast<float>(random.random1() * (pi / 2) / 0x1p31);
    return;
  }
  const double turn = (2 * pi / block.previous.lag + 2 * pi / block.current.lag) * (kFrameLength / 2);
  for (int k = 0; k < kMaxHarmonics; ++k) phases_[k] = modu2pai(phases_[k] + k * turn);
}

Period HarmonicExcitation::ifft_am(const Harmonics& magnitudes) const {
  Period period{};
  for (int k = 1; k < kPeriodLength / 2; ++k) {
    if (magnitudes[k] == 0) continue;
    period[2 * k] = kPeriodLength * magnitudes[k] * std::cos(phases_[k]);
    period[2 * k + 1] = kPeriodLength * magnitudes[k] * std::sin(phases_[k]);
  }
  IPC_ifft(period);
  return period;
}

void NoiseInVoiced::IPC_UvAdd(const Transition& block, Random& random, Frame& excitation) {
  const Window& window = ipc_coef();
  Window current;
  for (int i = 0; i < kWindowLength; ++i) current[i] = window[i] * random.get_gaussian();
  IPC_fft(current);
  ShapeNoise(block, current);
  IPC_ifft(current);

  // The two noises are joined by least squares over both windows. The noise of an unvoiced frame is zero, but
  // its window still counts.
  constexpr int kCurrentStart = kFrameLength - kWindowLength / 2;
  constexpr int kPreviousStart = -kWindowLength / 2;
  for (int n = 0; n < kFrameLength; ++n) {
    float sum = 0;
    float weight = 0;
    const auto add = [&](const Window& noise, int i) {
      if (i < 0 || i >= kWindowLength) return;
      sum += window[i] * noise[i];
      weight += window[i] * window[i];
    };
    add(current, n - kCurrentStart);
    add(previous_, n - kPreviousStart);
    excitation[n] += sum / weight;
  }
  previous_ = current;
}

}  // namespace hvxc
