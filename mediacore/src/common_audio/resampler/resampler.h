#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace VoctaRTC {

class ResamplerStage;
struct ResamplerMode;

// The upper four bits tell mono from interleaved stereo, the lower four synchronous from asynchronous. Only
// synchronous types can run.
enum ResamplerType : uint8_t {
  kResamplerSynchronous = 0x10,
  kResamplerAsynchronous = 0x11,
  kResamplerSynchronousStereo = 0x20,
  kResamplerAsynchronousStereo = 0x21,
  kResamplerInvalid = 0xFF,
};

// Fixed-point resampler for the ratios between the usual rates of speech (see kModes in the source). Its
// filter states carry over from block to block. Rates count in whole kHz: 44100 Hz is 44 kHz.
class Resampler {
 public:
  Resampler();  // refuses to `Push` until a `Reset`
  Resampler(int in_hz, int out_hz, ResamplerType type);
  ~Resampler();

  // Returns 0, or -1 for a ratio that isn't supported.
  int Reset(int in_hz, int out_hz, ResamplerType type);
  // Keeps all state when nothing changed.
  int ResetIfNeeded(int in_hz, int out_hz, ResamplerType type);

  // Converts one block. Returns 0, or -1 when the block isn't a multiple of what the ratio needs, or `out` is
  // too small.
  int Push(const int16_t* in, int in_length, int16_t* out, int out_capacity, int& out_length);

 private:
  int PushMono(const int16_t* in, int in_length, int16_t* out, int out_capacity, int& out_length);
  int PushStereo(const int16_t* in, int in_length, int16_t* out, int out_capacity, int& out_length);

  const ResamplerMode* mode_ = nullptr;
  int in_khz_ = 0;
  int out_khz_ = 0;
  ResamplerType type_ = kResamplerInvalid;
  std::vector<std::unique_ptr<ResamplerStage>> stages_;
  std::array<std::vector<int16_t>, 2> buffers_;  // between stages; of stereo, the separate channels
  std::unique_ptr<Resampler> left_;
  std::unique_ptr<Resampler> right_;
};

}  // namespace VoctaRTC
