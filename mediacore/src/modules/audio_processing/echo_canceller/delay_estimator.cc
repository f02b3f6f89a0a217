#include "modules/audio_processing/echo_canceller/delay_estimator.h"

#include <algorithm>
#include <array>
#include <new>
#include <optional>

#include "modules/audio_processing/echo_canceller/binary_delay_estimator.h"

namespace {

constexpr int kFirstBand = 12;
constexpr int kBands = 32;
constexpr int kMinSpectrumSize = 43;  // the last band then counts as 0
constexpr int kMaxQ = 15;

void Follow(float value, float& threshold) { threshold += (value - threshold) / 64; }
void Follow(int32_t value, int32_t& threshold) { Vrtc_MeanEstimatorFix(value, 6, &threshold); }

// Turns the spectra of one stream into bits.
class Binarizer {
 public:
  explicit Binarizer(int spectrum_size) : spectrum_size_(spectrum_size) {}

  void Reset() { *this = Binarizer(spectrum_size_); }
  int spectrum_size() const { return spectrum_size_; }

  // Returns nothing for a bad argument.
  std::optional<uint32_t> Bits(const float* spectrum, int size) {
    if (spectrum == nullptr || size != spectrum_size_) return std::nullopt;
    return Compare(Bands<float>(spectrum), float_thresholds_);
  }
  std::optional<uint32_t> Bits(const uint16_t* spectrum, int size, int q) {
    if (spectrum == nullptr || size != spectrum_size_ || q < 0 || q > kMaxQ) return std::nullopt;
    auto bands = Bands<int32_t>(spectrum);
    for (int32_t& value : bands) value <<= kMaxQ - q;
    return Compare(bands, fixed_thresholds_);
  }

 private:
  template <typename T>
  std::array<T, kBands> Bands(const auto* spectrum) const {
    std::array<T, kBands> bands = {};
    std::copy_n(spectrum + kFirstBand, std::min(kBands, spectrum_size_ - kFirstBand), bands.begin());
    return bands;
  }

  template <typename T>
  uint32_t Compare(const std::array<T, kBands>& values, std::array<T, kBands>& thresholds) {
    if (!has_thresholds_) {
      for (int i = 0; i < kBands; ++i) {
        if (values[i] <= 0) continue;
        thresholds[i] = values[i] / 2;
        has_thresholds_ = true;
      }
    }
    uint32_t bits = 0;
    for (int i = 0; i < kBands; ++i) {
      Follow(values[i], thresholds[i]);
      bits |= uint32_t{values[i] > thresholds[i]} << i;
    }
    return bits;
  }

  int spectrum_size_;
  bool has_thresholds_ = false;
  std::array<float, kBands> float_thresholds_ = {};
  std::array<int32_t, kBands> fixed_thresholds_ = {};  // Q15
};

}  // namespace

struct DelayEstimatorFarend {
  int Add(std::optional<uint32_t> bits) {
    if (bits) Vrtc_AddBinaryFarSpectrum(binary.get(), *bits);
    return bits ? 0 : -1;
  }

  std::unique_ptr<BinaryDelayEstimatorFarend> binary;
  Binarizer binarizer;
};

struct DelayEstimator {
  int Process(std::optional<uint32_t> bits) {
    return bits ? Vrtc_ProcessBinarySpectrum(binary.get(), *bits) : -1;
  }

  std::unique_ptr<BinaryDelayEstimator> binary;
  Binarizer binarizer;
};

DelayEstimatorFarend* Vrtc_CreateDelayEstimatorFarend(int spectrum_size, int history_size) {
  std::unique_ptr<BinaryDelayEstimatorFarend> binary(Vrtc_CreateBinaryDelayEstimatorFarend(history_size));
  if (binary == nullptr || spectrum_size < kMinSpectrumSize) return nullptr;
  return new (std::nothrow) DelayEstimatorFarend{std::move(binary), Binarizer(spectrum_size)};
}

void Vrtc_FreeDelayEstimatorFarend(DelayEstimatorFarend* farend) { delete farend; }

int Vrtc_InitDelayEstimatorFarend(DelayEstimatorFarend* farend) {
  if (farend == nullptr) return -1;
  Vrtc_InitBinaryDelayEstimatorFarend(farend->binary.get());
  farend->binarizer.Reset();
  return 0;
}

int Vrtc_SoftResetDelayEstimatorFarend(DelayEstimatorFarend* farend, int shift) {
  return farend == nullptr ? -1 : Vrtc_SoftResetBinaryDelayEstimatorFarend(farend->binary.get(), shift);
}

int Vrtc_AddFarSpectrumFix(DelayEstimatorFarend* farend, const uint16_t* spectrum, int spectrum_size,
                           int far_q) {
  return farend == nullptr ? -1 : farend->Add(farend->binarizer.Bits(spectrum, spectrum_size, far_q));
}

int Vrtc_AddFarSpectrumFloat(DelayEstimatorFarend* farend, const float* spectrum, int spectrum_size) {
  return farend == nullptr ? -1 : farend->Add(farend->binarizer.Bits(spectrum, spectrum_size));
}

DelayEstimator* Vrtc_CreateDelayEstimator(DelayEstimatorFarend* farend, int max_lookahead) {
  if (farend == nullptr) return nullptr;
  std::unique_ptr<BinaryDelayEstimator> binary(
      Vrtc_CreateBinaryDelayEstimator(farend->binary.get(), max_lookahead));
  if (binary == nullptr) return nullptr;
  return new (std::nothrow) DelayEstimator{std::move(binary), Binarizer(farend->binarizer.spectrum_size())};
}

void Vrtc_FreeDelayEstimator(DelayEstimator* estimator) { delete estimator; }

int Vrtc_InitDelayEstimator(DelayEstimator* estimator) {
  if (estimator == nullptr) return -1;
  Vrtc_InitBinaryDelayEstimator(estimator->binary.get());
  estimator->binarizer.Reset();
  return 0;
}

int Vrtc_SoftResetDelayEstimator(DelayEstimator* estimator, int shift) {
  return estimator == nullptr ? -1 : Vrtc_SoftResetBinaryDelayEstimator(estimator->binary.get(), shift);
}

int Vrtc_DelayEstimatorProcessFix(DelayEstimator* estimator, const uint16_t* spectrum, int spectrum_size,
                                  int near_q) {
  return estimator == nullptr
             ? -1
             : estimator->Process(estimator->binarizer.Bits(spectrum, spectrum_size, near_q));
}

int Vrtc_DelayEstimatorProcessFloat(DelayEstimator* estimator, const float* spectrum, int spectrum_size) {
  return estimator == nullptr ? -1 : estimator->Process(estimator->binarizer.Bits(spectrum, spectrum_size));
}

int Vrtc_last_delay(const DelayEstimator* estimator) {
  return estimator == nullptr ? -1 : Vrtc_binary_last_delay(estimator->binary.get());
}

int Vrtc_last_delay_quality(const DelayEstimator* estimator) {
  if (estimator == nullptr) return -1;
  return static_cast<int>(16384 * Vrtc_binary_last_delay_quality(estimator->binary.get()));
}

float Vrtc_last_delay_match(const DelayEstimator* estimator) {
  return Vrtc_binary_last_delay_match(estimator->binary.get());
}

int Vrtc_enable_robust_validation(DelayEstimator* estimator, int enable) {
  if (estimator == nullptr || (enable != 0 && enable != 1)) return -1;
  estimator->binary->robust_validation = enable == 1;
  return 0;
}

int Vrtc_is_robust_validation_enabled(const DelayEstimator* estimator) {
  return estimator == nullptr ? -1 : estimator->binary->robust_validation;
}

int Vrtc_set_allowed_offset(DelayEstimator* estimator, int offset) {
  if (estimator == nullptr || offset < 0) return -1;
  estimator->binary->allowed_offset = offset;
  return 0;
}

int Vrtc_get_allowed_offset(const DelayEstimator* estimator) {
  return estimator == nullptr ? -1 : estimator->binary->allowed_offset;
}

int Vrtc_set_history_size(DelayEstimator* estimator, int size) {
  return estimator == nullptr || size <= 1 ? -1
                                           : Vrtc_AllocateHistoryBufferMemory(estimator->binary.get(), size);
}

int Vrtc_history_size(const DelayEstimator* estimator) {
  if (estimator == nullptr) return -1;
  const int size = estimator->binary->history_size();
  return size == std::ssize(estimator->binary->farend->spectra) ? size : -1;
}

int Vrtc_set_lookahead(DelayEstimator* estimator, int lookahead) {
  if (estimator == nullptr || lookahead < 0 || lookahead >= std::ssize(estimator->binary->near_history))
    return -1;
  return estimator->binary->lookahead = lookahead;
}

int Vrtc_lookahead(const DelayEstimator* estimator) {
  return estimator == nullptr ? -1 : estimator->binary->lookahead;
}
