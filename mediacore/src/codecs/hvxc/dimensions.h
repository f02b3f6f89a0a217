#pragma once

#include <array>

namespace hvxc {

constexpr int kSampleRate = 8000;
constexpr int kFrameLength = 160;
constexpr int kWindowLength = 256;
constexpr int kFrameOffset = (kWindowLength - kFrameLength) / 2;  // of the frame within its window
constexpr int kBins = kWindowLength / 2;                          // of 31.25 Hz each
constexpr int kOrder = 10;
constexpr int kMaxHarmonics = 128;

// The spectral envelope has so many points up to 3800 Hz, whatever the pitch.
constexpr int kEnvelopePoints = 44;
constexpr double kEnvelopeBins = 121.6;
constexpr int kEnhancedHarmonics = 14;

constexpr float kMinLag = 20;
constexpr float kUnvoicedLag = 148;

using Frame = std::array<float, kFrameLength>;
using Window = std::array<float, kWindowLength>;
using Magnitudes = std::array<float, kBins + 1>;      // of a window's spectrum
using Harmonics = std::array<float, kMaxHarmonics>;   // magnitudes; the first is that of 0 Hz
using Envelope = std::array<float, kEnvelopePoints>;  // without 0 Hz
using Polynomial = std::array<float, kOrder + 1>;     // A(z) = 1 + a1 z^-1 + ...
using Lsp = std::array<float, kOrder>;                // line spectral pairs; 1.0 is 4000 Hz

}  // namespace hvxc
