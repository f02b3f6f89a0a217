#include "common_audio/resampler/resampler.h"

#include <algorithm>
#include <numeric>

#include "common_audio/audio_util.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC {

// One converter of a chain, with its filter state.
class ResamplerStage {
 public:
  virtual ~ResamplerStage() = default;
  virtual int OutputLength(int length) const = 0;
  virtual void Run(const int16_t* in, int length, int16_t* out) = 0;
};

namespace {

// Doubles or halves the rate of a block of any length.
template <auto kConvert, int kIn, int kOut>
class ByTwo : public ResamplerStage {
 public:
  int OutputLength(int length) const override { return length * kOut / kIn; }

  void Run(const int16_t* in, int length, int16_t* out) override {
    constexpr int kMaxPart = 16384;  // the converter's lengths have 16 bits
    for (int part; length > 0; length -= part, in += part, out += OutputLength(part)) {
      part = std::min(length, kMaxPart);
      kConvert(in, static_cast<int16_t>(part), out, state_);
    }
  }

 private:
  int32_t state_[8] = {};
};

// Converts between two fixed rates, kIn samples at a time.
template <typename State, auto kConvert, int kIn, int kOut>
class FixedRates : public ResamplerStage {
 public:
  int OutputLength(int length) const override { return length / kIn * kOut; }

  void Run(const int16_t* in, int length, int16_t* out) override {
    for (; length >= kIn; length -= kIn, in += kIn, out += kOut) kConvert(in, out, &state_, scratch_);
  }

 private:
  State state_ = {};
  int32_t scratch_[State::kScratchLength];
};

template <typename Stage>
std::unique_ptr<ResamplerStage> Make() {
  return std::make_unique<Stage>();
}

constexpr auto kUp2 = Make<ByTwo<VrtcSpl_UpsampleBy2, 1, 2>>;
constexpr auto kDown2 = Make<ByTwo<VrtcSpl_DownsampleBy2, 2, 1>>;
constexpr auto k16To48 =
    Make<FixedRates<VrtcSpl_Resample16khzTo48khzState, VrtcSpl_Resample16khzTo48khz, 160, 480>>;
constexpr auto k48To16 =
    Make<FixedRates<VrtcSpl_Resample48khzTo16khzState, VrtcSpl_Resample48khzTo16khz, 480, 160>>;
constexpr auto k8To22 =
    Make<FixedRates<VrtcSpl_Resample8khzTo22khzState, VrtcSpl_Resample8khzTo22khz, 80, 220>>;
constexpr auto k16To22 =
    Make<FixedRates<VrtcSpl_Resample16khzTo22khzState, VrtcSpl_Resample16khzTo22khz, 160, 220>>;
constexpr auto k22To8 =
    Make<FixedRates<VrtcSpl_Resample22khzTo8khzState, VrtcSpl_Resample22khzTo8khz, 220, 80>>;
constexpr auto k22To16 =
    Make<FixedRates<VrtcSpl_Resample22khzTo16khzState, VrtcSpl_Resample22khzTo16khz, 220, 160>>;

}  // namespace

struct ResamplerMode {
  int in;  // the ratio, in lowest terms
  int out;
  int block;  // input lengths must be a multiple of this
  std::array<std::unique_ptr<ResamplerStage> (*)(), 3> chain;
};

namespace {

constexpr ResamplerMode kModes[] = {
    {1, 1, 1, {}},
    {1, 2, 1, {kUp2}},
    {1, 3, 160, {k16To48}},
    {1, 4, 1, {kUp2, kUp2}},
    {1, 6, 80, {kUp2, k16To48}},
    {1, 12, 40, {kUp2, kUp2, k16To48}},
    {2, 3, 160, {k16To48, kDown2}},
    {2, 11, 80, {kUp2, k8To22}},
    {4, 11, 80, {k8To22}},
    {8, 11, 160, {k16To22}},
    {11, 16, 110, {kUp2, k22To16}},
    {11, 32, 110, {kUp2, k22To16, kUp2}},
    {2, 1, 1, {kDown2}},
    {3, 1, 480, {k48To16}},
    {4, 1, 1, {kDown2, kDown2}},
    {6, 1, 480, {k48To16, kDown2}},
    {12, 1, 480, {k48To16, kDown2, kDown2}},
    {3, 2, 240, {kUp2, k48To16}},
    {11, 2, 220, {k22To8, kDown2}},
    {11, 4, 220, {k22To8}},
    {11, 8, 220, {k22To16}},
};

const ResamplerMode* FindMode(int in_hz, int out_hz) {
  if (in_hz <= 0 || out_hz <= 0) return nullptr;
  const int divisor = std::gcd(in_hz, out_hz);
  const auto* mode = std::ranges::find_if(kModes, [&](const ResamplerMode& candidate) {
    return candidate.in == in_hz / divisor && candidate.out == out_hz / divisor;
  });
  return mode == std::end(kModes) ? nullptr : mode;
}

bool IsStereo(ResamplerType type) { return (type & 0xF0) == 0x20; }
bool IsSynchronous(ResamplerType type) { return (type & 0x0F) == 0; }

}  // namespace

Resampler::Resampler() = default;
Resampler::Resampler(int in_hz, int out_hz, ResamplerType type) { Reset(in_hz, out_hz, type); }
Resampler::~Resampler() = default;

int Resampler::Reset(int in_hz, int out_hz, ResamplerType type) {
  stages_.clear();
  left_.reset();
  right_.reset();
  type_ = type;
  in_khz_ = in_hz / 1000;
  out_khz_ = out_hz / 1000;
  mode_ = FindMode(in_hz, out_hz);
  if (mode_ == nullptr) {
    type_ = kResamplerInvalid;
    return -1;
  }

  if (IsStereo(type)) {
    const auto mono_type = static_cast<ResamplerType>((type & 0x0F) | 0x10);
    left_ = std::make_unique<Resampler>(in_hz, out_hz, mono_type);
    right_ = std::make_unique<Resampler>(in_hz, out_hz, mono_type);
  } else {
    for (const auto make : mode_->chain) {
      if (make != nullptr) stages_.push_back(make());
    }
  }
  return 0;
}

int Resampler::ResetIfNeeded(int in_hz, int out_hz, ResamplerType type) {
  if (in_hz / 1000 == in_khz_ && out_hz / 1000 == out_khz_ && type == type_) return 0;
  return Reset(in_hz, out_hz, type);
}

int Resampler::Push(const int16_t* in, int in_length, int16_t* out, int out_capacity, int& out_length) {
  if (!IsSynchronous(type_)) return -1;
  return IsStereo(type_) ? PushStereo(in, in_length, out, out_capacity, out_length)
                         : PushMono(in, in_length, out, out_capacity, out_length);
}

int Resampler::PushStereo(const int16_t* in, int in_length, int16_t* out, int out_capacity, int& out_length) {
  const int in_frames = in_length / 2;
  const int capacity = out_capacity / 2;
  buffers_[0].resize(2 * in_frames);
  buffers_[1].resize(2 * capacity);
  int16_t* const in_channels[] = {buffers_[0].data(), buffers_[0].data() + in_frames};
  int16_t* const out_channels[] = {buffers_[1].data(), buffers_[1].data() + capacity};
  Deinterleave(in, in_frames, 2, in_channels);

  int left_length = 0;
  int right_length = 0;
  if (left_->Push(in_channels[0], in_frames, out_channels[0], capacity, left_length) != 0 ||
      right_->Push(in_channels[1], in_frames, out_channels[1], capacity, right_length) != 0 ||
      left_length != right_length) {
    return -1;
  }
  Interleave(out_channels, left_length, 2, out);
  out_length = 2 * left_length;
  return 0;
}

int Resampler::PushMono(const int16_t* in, int in_length, int16_t* out, int out_capacity, int& out_length) {
  if (in_length % mode_->block != 0 || out_capacity < in_length * mode_->out / mode_->in) return -1;

  const int16_t* block = in;
  int length = in_length;
  for (size_t i = 0; i < stages_.size(); ++i) {
    std::vector<int16_t>& next = buffers_[i % 2];
    next.resize(stages_[i]->OutputLength(length));
    stages_[i]->Run(block, length, next.data());
    block = next.data();
    length = static_cast<int>(next.size());
  }
  std::copy_n(block, length, out);
  out_length = length;
  return 0;
}

}  // namespace VoctaRTC
