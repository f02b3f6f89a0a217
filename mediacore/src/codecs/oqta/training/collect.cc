// Runs the encoder over speech. The first setting is a Task, the second the sampling rate in kHz.
#include <array>
#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/encoder/lpc_analysis.h"
#include "codecs/oqta/encoder/ltp_analysis.h"
#include "codecs/oqta/sdk.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/qmf.h"
#include "codecs/oqta/tables.h"
#include "codecs/training/collector.h"

namespace oqta {
namespace {

using training::Frames;
using training::Rows;
using Speech = std::span<const int16_t>;

enum Task {
  kFrames,    // the symbols and the codebooks' targets, at the bit rate of the third setting
  kRates,     // the bytes and frames at each step of OQTA_SNR_table_Q1
  kHighBand,  // its line spectral frequencies, from speech at 32 kHz
};

// An encoder whose input and internal rates are the same, with packets of 20 ms: 320 samples at 16
// kHz.
struct CoreEncoder {
  CoreEncoder(int khz, int bit_rate) : control{khz * 1000, khz * 1000, khz * 20, bit_rate, 0, 2, 1, 0, 0} {
    OQTA_SDK_EncControlStruct defaults;
    OQTA_SDK_InitEncoder(state.get(), &defaults);
    OQTA_SDK_FixInternalRate(state.get(), khz);
  }
  // The result is a view of `packet`, which the next call overwrites. A failure ends the program
  // before any rows are printed, so a recipe never gets part of a run.
  std::span<const uint8_t> Encode(std::span<const int16_t> frame) {
    int16_t bytes = static_cast<int16_t>(packet.size());
    int16_t refresh = 0;
    if (OQTA_SDK_Encode(state.get(), &control, frame.data(), static_cast<int>(frame.size()), packet.data(),
                        &bytes, &refresh) != 0) {
      std::exit(1);
    }
    return {packet.data(), static_cast<size_t>(bytes)};
  }

  OQTA_SDK_EncControlStruct control;
  std::unique_ptr<EncoderState> state = std::make_unique<EncoderState>();
  std::array<uint8_t, 1250> packet{};
};

// What the encoder wanted to code before it looked into the codebooks.
void WriteTargets(EncoderState encoder, Rows& rows) {
  FrameControl control;
  PitchResidual residual;
  // Fills `control` and `residual`, which the search for targets needs. The state came in by
  // value, so whatever the analysis changes is dropped with the copy.
  OQTA_analyse_frame(encoder, control, residual);
  // In Q8, 50 is about a fifth of full activity; quieter frames give no targets.
  if (encoder.speech_activity_Q8 < 50) return;
  PredictionTargets targets = OQTA_find_prediction_targets(encoder, control, residual);
  if (control.parameters.signal_type == kVoiced) {
    // A row for each subframe, its taps followed by their weights. Unvoiced frames add none.
    for (int k = 0; k < kSubframes; ++k) rows.Add("ltp", targets.ltp.taps_Q14[k], targets.ltp.weights_Q18[k]);
  }
  // The array has room for the highest order, but a row takes just the values in use: with order
  // 10 it has 1 + 10 + 10 = 21. The order must stay the same during a run, as rows of one name are
  // equally long.
  const std::span<int32_t> frequencies = std::span(targets.nlsf_Q15).first(encoder.lpc_order);
  std::array<int32_t, kMaxLpcOrder> weights;
  OQTA_NLSF_VQ_weights_laroia(std::span(weights).first(frequencies.size()), frequencies);
  rows.Add("nlsf", control.parameters.signal_type, frequencies, std::span(weights).first(frequencies.size()));
}

void CollectFrames(Speech speech, int khz, int bit_rate, Rows& rows) {
  CoreEncoder encoder(khz, bit_rate);
  for (const Speech frame : Frames(speech, 20 * khz)) {
    // Frames are views into `speech`, so equal pointers mark the first one. Nothing has been
    // encoded before it, and it gives no targets.
    if (frame.data() != speech.data()) {
      // Targets are taken from a copy, before Encode moves the real state past this frame. The
      // copy gets the new samples by hand, because Encode hasn't seen them yet.
      auto copy = std::make_unique<EncoderState>(*encoder.state);
      std::copy(frame.begin(), frame.end(), copy->incoming.begin());
      WriteTargets(*copy, rows);
    }
    // A fresh coder and context for each packet, so that it is decoded without anything from the
    // one before.
    RangeCoder coder;
    PacketContext context;
    FrameParameters p;
    std::array<int16_t, kMaxFrameLength> pulses{};
    // The symbols are read back from the packet, so the rows hold what a decoder would get. The
    // view stays valid here, as the next Encode comes with the next frame.
    OQTA_range_dec_init(coder, encoder.Encode(frame));
    OQTA_decode_parameters(coder, context, p, pulses);
    if (coder.error) std::exit(1);
    rows.Add("symbols", encoder.state->speech_activity_Q8, p.type_offset(), p.gains, p.nlsf,
             p.nlsf_interpolation_Q2, p.pitch_lag, p.pitch_contour, p.periodicity, p.ltp, p.ltp_scale,
             p.voice_active, std::span(pulses).first(frame.size()));
  }
}

// Measures frames with speech, and without the feedback that holds the rate: the quality alone decides.
void MeasureRates(Speech speech, int khz, Rows& rows) {
  for (const int snr_Q1 : OQTA_SNR_table_Q1) {
    // A new encoder for each step, so that no state carries over from the quality before.
    CoreEncoder encoder(khz, 20000);
    size_t bytes = 0;
    size_t frames = 0;
    for (const Speech frame : Frames(speech, 20 * khz)) {
      const size_t packet = encoder.Encode(frame).size();
      // From Q1 to Q7: 20 dB is 40 in the table and 40 * 64 = 2560 here. Being set after the call,
      // it applies from the next frame on, and emptying the buffer count each time keeps past
      // packets from adding up.
      encoder.state->snr_Q7 = snr_Q1 * 64;
      encoder.state->buffered_ms = 0;
      // Skipped frames have been encoded all the same, so the encoder's state follows the speech
      // without gaps.
      if (encoder.state->speech_activity_Q8 < 128) continue;
      bytes += packet;
      ++frames;
    }
    // Totals, from which the rate follows: 5000 bytes in 100 frames are 50 bytes per 20 ms, or 20
    // kbit/s.
    rows.Add("rates", bytes, frames);
  }
}

void CollectHighBand(Speech speech, Rows& rows) {
  constexpr size_t kFrame = 640;
  constexpr size_t kOrder = 8;
  constexpr size_t kSubframe = 80;
  QmfAnalysisMemory memory;
  // Starts with kOrder zeros, so that the first subframe too has samples before it.
  std::vector<int16_t> high(kOrder);
  std::array<int16_t, kFrame / 2> low_band;
  std::array<int16_t, kFrame / 2> high_band;
  for (const Speech frame : Frames(speech, kFrame)) {
    // The filter memory runs on from frame to frame, which keeps the band continuous. The low band
    // is computed along with it and not used.
    qmf_decomp(frame, h0, low_band.data(), high_band.data(), memory);
    high.insert(high.end(), high_band.begin(), high_band.end());
  }
  for (size_t start = kOrder; start + kFrame / 2 <= high.size(); start += kFrame / 2) {
    std::array<int16_t, kSubframes*(kOrder + kSubframe)> blocks;
    int64_t energy = 0;
    for (size_t k = 0; k < kSubframes; ++k) {
      // Each block is a subframe of 80 samples after the 8 that precede it, its history for the
      // prediction. Neighbouring blocks therefore share samples, and the four take 4 * 88 = 352.
      const auto block = std::span(high).subspan(start + k * kSubframe - kOrder, kOrder + kSubframe);
      std::copy(block.begin(), block.end(), blocks.begin() + k * block.size());
      for (const int32_t sample : block) energy += sample * sample;
    }
    // Drops near silence: 8000 over 352 samples is a mean square of about 23. The history samples
    // count twice, once in each block that holds them.
    if (energy < 320 * 25) continue;
    std::array<int32_t, kOrder> nlsf;
    OQTA_find_LPC_FIX(nlsf, {}, blocks);
    rows.Add("highband", nlsf);
  }
}

void Collect(Speech speech, std::span<const int> settings, Rows& rows) {
  // The settings must reach as far as the task reads: three for kFrames, two for kRates, one for
  // kHighBand.
  switch (settings[0]) {
    case kFrames:
      return CollectFrames(speech, settings[1], settings[2], rows);
    case kRates:
      return MeasureRates(speech, settings[1], rows);
    case kHighBand:
      return CollectHighBand(speech, rows);
  }
}

}  // namespace
}  // namespace oqta

int main(int argc, char** argv) { return training::RunCollector(argc, argv, oqta::Collect); }
