// Sizes, records and error codes that both codecs share.
#pragma once

#include <array>
#include <cstdint>
#include <type_traits>

namespace isac {

// Samples at 16 kHz. A packet has one frame or two.
inline constexpr int kBlockLength = 160;
inline constexpr int kFrameLength = 480;
inline constexpr int kLongFrameLength = 960;
inline constexpr int kSamplesPerMs = 16;

// Samples of a half-band, at 8 kHz.
inline constexpr int kBandLength = 240;
inline constexpr int kLookahead = 24;
inline constexpr int kSubframes = 6;
inline constexpr int kSubframeLength = 40;
inline constexpr int kPitchSubframes = 4;
inline constexpr int kPitchSubframeLength = 60;
inline constexpr int kWindowLength = 256;

// The perceptual filters of the lower band: for each subframe those of the low and of the high half-band.
inline constexpr int kLowOrder = 12;
inline constexpr int kHighOrder = 6;
inline constexpr int kShapeOrder = kLowOrder + kHighOrder;
inline constexpr int kShapeCount = kSubframes * kShapeOrder;
inline constexpr int kGainCount = kSubframes * 2;
inline constexpr int kUpperOrder = 4;

// Calls work(order), with the usual orders as constants: a loop over them is then unrolled.
void WithOrder(int order, const auto& work) {
  if (order == kLowOrder) return work(std::integral_constant<int, kLowOrder>());
  if (order == kHighOrder) return work(std::integral_constant<int, kHighOrder>());
  work(order);
}

inline constexpr int kArOrder = 6;
inline constexpr int kEnvelopeLength = 120;

inline constexpr int kMaxPayloadBytes = 600;
inline constexpr int kMaxStreamBytes = 400;  // an encoder gives up there
inline constexpr int kTerminationBytes = 3;  // kept free under a payload limit
inline constexpr int kMaxLayerBytes = 255;

// Rates of one band, in bit/s.
inline constexpr int kMinRate = 10000;
inline constexpr int kMaxRate = 32000;
inline constexpr int kBandwidthIndices = 24;

enum CodingMode : int16_t { kChannelAdaptive = 0, kInstantaneous = 1 };
enum InitFlag : int16_t { kDecoderInitialised = 1, kEncoderInitialised = 2 };

// An instance stores these as they are; the inner functions return them negated.
enum Error : int16_t {
  kModeMismatch = 6020,
  kDisallowedBottleneck = 6030,
  kDisallowedFrameSize = 6040,
  kUnsupportedSamplingRate = 6050,
  kBandwidthIndexOutOfRange = 6240,
  kEncoderNotInitialised = 6410,
  kDisallowedCodingMode = 6420,
  kDisallowedFrameLength = 6430,
  kStreamFull = 6440,
  kPayloadOverLimit = 6450,
  kDisallowedBandwidth = 6460,
  kDecoderNotInitialised = 6610,
  kEmptyPacket = 6620,
  kBadFrameLengthSymbol = 6630,
  kBadFrameLength = 6640,
  kBadBandwidthIndex = 6650,
  kBadPitchGain = 6660,
  kBadPitchLag = 6670,
  kBadLpc = 6680,
  kBadSpectrum = 6690,
  kLengthMismatch = 6730,
  kBadUpperBandBit = 6740,
  kBadBandwidthSymbol = 6750,
};

// What an instance of either codec knows about itself.
struct InstanceStatus {
  bool Has(InitFlag flag) const { return (initFlags & flag) != 0; }
  int16_t Fail(int code) {
    errorCode = static_cast<int16_t>(code);
    return -1;
  }
  // Notes the error if `status`, which an inner function has returned, is one.
  int16_t Report(int status) { return status < 0 ? Fail(-status) : 0; }

  int16_t codingMode = kChannelAdaptive;
  int16_t errorCode = 0;
  int16_t initFlags = 0;
};

using PitchGainsQ12 = std::array<int16_t, kPitchSubframes>;

// The transform of one frame of a band, in Q7.
struct Spectrum {
  std::array<int16_t, kBandLength> re = {};
  std::array<int16_t, kBandLength> im = {};

  void Map(const auto& function) {
    for (int16_t& value : re) value = static_cast<int16_t>(function(value));
    for (int16_t& value : im) value = static_cast<int16_t>(function(value));
  }
};

}  // namespace isac
