#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace VoctaRTC {

// The platform's own codec for low-complexity AAC: mono, 1024 samples in a frame, payloads without a header.
// Results are 0 or a count, and -1 for a failure.
class ACMHwAACEncoder {
 public:
  static std::unique_ptr<ACMHwAACEncoder> Create();

  virtual ~ACMHwAACEncoder() = default;
  virtual int32_t HwAACCreateEncoder(int32_t sample_rate, int32_t bit_rate) = 0;
  virtual int32_t HwAACInitEncoder() = 0;
  // Takes one frame. Returns the payload's bytes, 0 while the encoder holds its output back.
  virtual int32_t HwAACEncode(std::span<const int16_t> samples, std::span<uint8_t> payload) = 0;
  virtual void HwAACDestructEncoder() = 0;
  virtual int32_t HwGetOSVersion() const { return -1; }
};

class ACMHwAACDecoder {
 public:
  static std::unique_ptr<ACMHwAACDecoder> Create();

  virtual ~ACMHwAACDecoder() = default;
  virtual int32_t HwAACCreateDecoder(int32_t sample_rate) = 0;
  virtual int32_t HwAACDecoderInit() = 0;
  virtual void HwAACFreeDecoder() = 0;
  // Returns the samples written.
  virtual int32_t HwAACDecode(std::span<const uint8_t> payload, std::span<int16_t> samples) = 0;
  virtual bool HwAACDecoderSupported() const { return true; }
  virtual int32_t HwGetOSVersion() const { return -1; }
};

}  // namespace VoctaRTC
