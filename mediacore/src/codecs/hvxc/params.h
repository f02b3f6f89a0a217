// The parameters of a frame and their bits.
#pragma once

#include <array>
#include <cstdint>

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

// Places in idLsp, idSE and idVX.
enum LspIndex { kLspFirst, kLspUnused, kLspLower, kLspUpper, kLspPredictive, kLspEnhancement, kLspIndices };
enum EnvelopeIndex { kEnvelopeShapes = 0, kEnvelopeGain = 2, kHarmonicShapes = 3, kEnvelopeIndices = 7 };
enum NoiseIndex {
  kBaseShapes = 0,
  kBaseGains = 2,
  kQuarterShapes = 4,
  kQuarterGains = 8,
  kNoiseIndices = 12
};

// Values of vuv. 1 to 3 are ever more voiced, but at a variable rate 1 is the noise of the background.
constexpr int kUnvoiced = 0;
constexpr int kBackground = 1;

using LspIndices = std::array<int, kLspIndices>;
using EnvelopeIndices = std::array<int, kEnvelopeIndices>;
using NoiseIndices = std::array<int, kNoiseIndices>;

struct HvxcParams {
  LspIndices idLsp{};
  int vuv = kUnvoiced;
  float pitch = kUnvoicedLag;  // in samples
  EnvelopeIndices idSE{};      // of a voiced frame
  NoiseIndices idVX{};         // of an unvoiced one

  bool operator==(const HvxcParams&) const = default;
};

enum class Layout {
  kBase,          // 2 kbit/s
  kEnhanced,      // 4 kbit/s: the base layer, then the enhancement
  kVariableRate,  // the encoder writes it, the decoder refuses it
};

constexpr int kBaseBits = 40;
constexpr int kShortEnhancedBits = 74;  // 3.7 kbit/s: the last six bits aren't sent and read as 0
constexpr int kEnhancedBits = 80;
using PackedFrame = std::array<uint8_t, kEnhancedBits / 8>;

// Returns how many bits it took; the others are 0.
int IPC_PackPrm2Bit(const HvxcParams& params, Layout layout, PackedFrame& frame);
HvxcParams IPC_UnPackBit2Prm(const PackedFrame& frame, Layout layout);

// The byte that configures both ends. It isn't transmitted.
struct StreamHeader {
  enum RateMode { k2000 = 0, k4000 = 1, k3700 = 2 };
  static constexpr int kVariableRateBits = 1;
  static constexpr int kRateModeBits = 2;
  static constexpr int kExtensionBits = 1;
};

}  // namespace hvxc
