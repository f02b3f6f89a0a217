#pragma once

#include <AudioToolbox/AudioToolbox.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace VoctaRTC {

// The engine's side of a conversion: 16 bits at 32 kHz.
constexpr uint32_t kEngineSampleRateHz = 32000;
constexpr uint32_t kEngineBlockFrames = kEngineSampleRateHz / 100;

// Converts between a device's format and the engine's, in one direction.
struct ConversionMac {
  ConversionMac(const AudioStreamBasicDescription& device_format, uint32_t engine_channels)
      : device(device_format), channels(engine_channels) {}
  ~ConversionMac() {
    if (converter != nullptr) AudioConverterDispose(converter);
  }
  ConversionMac(const ConversionMac&) = delete;
  ConversionMac& operator=(const ConversionMac&) = delete;

  const AudioStreamBasicDescription device;
  const uint32_t channels;  // of the engine
  AudioConverterRef converter = nullptr;
};

// A stream's conversion. When the device changes its format, a new one takes over; the earlier ones stay
// until the stream ends, since a thread may be in the middle of one.
class CurrentConversionMac {
 public:
  const ConversionMac& operator*() const { return *current_.load(); }
  const ConversionMac* operator->() const { return current_; }

  void Replace(std::unique_ptr<ConversionMac> conversion) {
    current_ = conversion.get();
    all_.push_back(std::move(conversion));
  }
  void Clear() { all_.clear(); }

 private:
  std::atomic<ConversionMac*> current_ = nullptr;
  std::vector<std::unique_ptr<ConversionMac>> all_;
};

}  // namespace VoctaRTC
