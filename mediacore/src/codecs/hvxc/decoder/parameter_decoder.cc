/*
 * Builds the parameters of a block from a frame's codebook indices. Decode first gets the LSPs
 * and, in a voiced frame, the harmonics, then the noise of an unvoiced one, and last settles the
 * lag and harmonics that an unvoiced frame reports. The LSPs and the envelope's level depend on
 * the frame before, so each frame must be decoded once and in order.
 */
#include "codecs/hvxc/decoder/parameter_decoder.h"

#include <algorithm>
#include <utility>

#include "codecs/hvxc/filters.h"
#include "codecs/hvxc/spectrum.h"
#include "codecs/hvxc/tables.h"

namespace hvxc {
namespace {

// An envelope is muted below the first, or if its mean with the one before is below the second.
constexpr float kMuteRms = 1;
constexpr float kMuteMeanRms = 1.4f;

template <typename Book>
void AddNoise(const Book& book, const int* shapes, const int* gains, Frame& excitation) {
  // Adds to what is there, so that td_decoder can lay a second book over the first; the excitation
  // has to start at zero.
  for (int part = 0; part < Book::kSubframes; ++part) {
    for (int i = 0; i < Book::kLength; ++i) {
      excitation[part * Book::kLength + i] += book.shapes[shapes[part]][i] * book.gains[gains[part]];
    }
  }
}

Frame td_decoder(const NoiseIndices& indices, bool enhanced) {
  Frame excitation{};
  AddNoise(cb, &indices[kBaseShapes], &indices[kBaseGains], excitation);
  if (enhanced) AddNoise(cbL1, &indices[kQuarterShapes], &indices[kQuarterGains], excitation);
  return excitation;
}

void IPC_DecParams2nd(const HvxcParams& params, bool enhanced, DecodedFrame& frame) {
  if (!frame.voiced()) frame.noise = td_decoder(params.idVX, enhanced);
}

// The parameters at the end of a block. The speed is always 1, so a block ends on the newest frame and the
// one before has no share.
DecodedFrame IPC_InterpolateParams(DecodedFrame newest) {
  if (!newest.voiced()) {
    newest.lag = kUnvoicedLag;
    newest.harmonics = {};
  }
  return newest;
}

// The envelope at the harmonics 1 to `count`.
Harmonics SampleEnvelope(std::span<const float> envelope, float lag, int count) {
  constexpr double kFineStep = kEnvelopeBins / kEnvelopePoints / kOversampling;  // in bins
  Harmonics harmonics{};
  for (int j = 1; j <= count; ++j) {
    // Harmonic j lies between two fine points, and the result is their weighted mean: a place of
    // 12.25 takes a quarter of point 13 and three quarters of point 12. Entry 0 stays zero.
    const double place = j * kWindowLength / (lag * kFineStep);
    const int below = static_cast<int>(place);
    const float share = static_cast<float>(place - below);
    harmonics[j] = share * Oversampled(envelope, below + 1) + (1 - share) * Oversampled(envelope, below);
  }
  return harmonics;
}

}  // namespace

DecodedFrame ParameterDecoder::Decode(const HvxcParams& params, bool enhanced) {
  DecodedFrame frame = IPC_DecParams1st(params, enhanced);
  IPC_DecParams2nd(params, enhanced, frame);
  return IPC_InterpolateParams(frame);
}

DecodedFrame ParameterDecoder::IPC_DecParams1st(const HvxcParams& params, bool enhanced) {
  // Keeps the LSPs without the enhancement, so the next frame starts from the same base whether or
  // not that layer is used.
  base_lsp_ = pan_lspdec(params.idLsp, base_lsp_);
  DecodedFrame frame{.lsp = enhanced ? IPC_DecLspEnh(base_lsp_, params.idLsp[kLspEnhancement]) : base_lsp_,
                     .vuv = params.vuv,
                     .lag = params.pitch};
  if (frame.voiced()) {
    frame.harmonics = harm_sew_dec(params, enhanced);
  } else {
    // After an unvoiced frame the mean is half the new level, so a voiced one needs an RMS of 2.8
    // to be heard.
    envelope_rms_ = 0;
  }
  return frame;
}

Harmonics ParameterDecoder::harm_sew_dec(const HvxcParams& params, bool enhanced) {
  const EnvelopeIndices& indices = params.idSE;
  auto envelope =
      QuantisedEnvelope(indices[kEnvelopeShapes], indices[kEnvelopeShapes + 1], indices[kEnvelopeGain]);
  for (float& value : envelope) value = std::max(value, 0.0f);

  const float rms = Rms(std::span(envelope).subspan(1));
  // Stored before the muting test, so a muted frame still counts towards the next one's mean.
  const float previous_rms = std::exchange(envelope_rms_, rms);
  if (rms < kMuteRms || (rms + previous_rms) / 2 < kMuteMeanRms) return {};

  // Half the lag is the number of harmonics up to half the sampling rate, and 0.95 stays short of
  // that: a lag of 100 gives 47.
  const int count = static_cast<int>(params.pitch * 0.95 * 0.5);
  Harmonics harmonics = SampleEnvelope(envelope, params.pitch, count);
  if (enhanced) {
    ForEachHarmonicBook([&](int stage, int harmonic, const auto& book) {
      for (const float correction : book[indices[kHarmonicShapes + stage]]) {
        // A book may reach past the last harmonic of this pitch; the surplus is dropped.
        if (harmonic <= count) harmonics[harmonic++] += correction;
      }
    });
  }
  return harmonics;
}

}  // namespace hvxc
