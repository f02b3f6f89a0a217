/*
 * Codes a frame as two half bands: a filter bank splits it, the core codec codes the lower band,
 * and the upper one shrinks to a spectrum index and a gain per subframe, packed behind the core's
 * bytes. Decoding runs the other way, with the core's excitation, scaled and filtered, standing in
 * for the upper band before the filter bank joins the two. In both directions the core has to run
 * first, because the high band reads what it leaves in the shared state. Filter memories, the
 * encoder's delay line and the decoder's last spectrum and gain carry over, so each stream needs
 * its own state and parameters, with frames in order.
 */
#include "codecs/oqta/split_band.h"

#include <algorithm>
#include <new>

#include "codecs/oqta/encoder/lpc_analysis.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/numeric.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int kMaxBandLength = kQmfMaxLength / 2;
// Together with four gains this makes 12 + 4 * 5 = 32 bits. The sum has to match kSideBytes, by
// which the decoder finds the end of the core's bytes.
constexpr int kSpectrumBits = 12;
constexpr int kGainBits = 5;
constexpr int kFirstStageBits = 8;
// 1.0 in Q6: the first stage favours no frequency.
constexpr int32_t kFirstStageWeight_Q6 = 64;

using Nlsf = std::array<int32_t, kHighBandMaxOrder>;

// Returns the entry with the least weighted distance. `target` becomes what that leaves.
template <size_t entries>
int lsp_weight_quant_fix(std::span<int32_t> target, std::span<const int32_t> weights,
                         const int32_t (&codebook)[entries][kHighBandOrder]) {
  // `target` may be no longer than a codebook row, kHighBandOrder values.
  int best = 0;
  int64_t lowest = 0;
  for (size_t i = 0; i < entries; ++i) {
    int64_t distance = 0;
    for (size_t j = 0; j < target.size(); ++j) {
      const int32_t difference = target[j] - codebook[i][j];
      distance += int64_t{mulww(difference, difference)} * weights[j];
    }
    // The first entry sets the mark, so no starting maximum is needed; on a tie the lower index
    // stays.
    if (i == 0 || distance < lowest) {
      lowest = distance;
      best = static_cast<int>(i);
    }
  }
  for (size_t j = 0; j < target.size(); ++j) target[j] -= codebook[best][j];
  return best;
}

// Adds one row of each codebook. The low 8 bits choose from the first and the bits above from the
// second: index 677 takes row 677 & 255 = 165 of the first and row 677 >> 8 = 2 of the second.
void lsp_unquant_highband_fix(std::span<int32_t> nlsf_Q15, int index) {
  for (size_t j = 0; j < nlsf_Q15.size(); ++j) {
    nlsf_Q15[j] = highband_lsp_cdbk2_fix[index >> kFirstStageBits][j] +
                  highband_lsp_cdbk1_fix[index & ((1 << kFirstStageBits) - 1)][j];
  }
}

int lsp_quant_highband_fix(std::span<int32_t> nlsf_Q15) {
  Nlsf weights_Q6;
  // The weights have to be taken before the first search, which turns the frequencies into a
  // remainder.
  OQTA_NLSF_VQ_weights_laroia(std::span(weights_Q6).first(nlsf_Q15.size()), nlsf_Q15);
  Nlsf flat;
  flat.fill(kFirstStageWeight_Q6);
  const int first = lsp_weight_quant_fix(nlsf_Q15, flat, highband_lsp_cdbk1_fix);
  const int second = lsp_weight_quant_fix(nlsf_Q15, weights_Q6, highband_lsp_cdbk2_fix);
  const int index = first | second << kFirstStageBits;
  // `nlsf_Q15` holds only the remainder of both searches by now. It is overwritten with what the
  // decoder will compute from the index, so that the encoder goes on with the same spectrum.
  lsp_unquant_highband_fix(nlsf_Q15, index);
  return index;
}

// Tries the whole codebook, so its entries need no order; of two equally near ones the first wins.
// The differences are squared in 64 bits, as Q25 values would overflow 32.
int gain_quant_highband_fix(int32_t gain_Q25) {
  const auto distance = [gain_Q25](int32_t entry) {
    const int64_t difference = int64_t{gain_Q25} - entry;
    return difference * difference;
  };
  const auto& codebook = highband_gain_cdbk_fix;
  const auto nearest = std::min_element(std::begin(codebook), std::end(codebook),
                                        [&](int32_t a, int32_t b) { return distance(a) < distance(b); });
  return static_cast<int>(nearest - std::begin(codebook));
}

int32_t gain_unquant_highband_fix(int index) { return highband_gain_cdbk_fix[index]; }

// What prediction leaves, started from nothing: the first `order` outputs are 0.
void HB_LPC_analysis_filter_FIX(std::span<int16_t> output, std::span<const int16_t> a_Q12,
                                const int16_t* input) {
  const size_t order = a_Q12.size();
  std::fill_n(output.begin(), order, int16_t{0});
  // Starting at `order` keeps the filter from reading in front of `input`.
  for (size_t n = order; n < output.size(); ++n) {
    int64_t left_Q12 = int64_t{input[n]} * 4096;
    for (size_t k = 0; k < order; ++k) left_Q12 -= a_Q12[k] * input[n - 1 - k];
    output[n] = saturate16(left_Q12 >> 12);
  }
}

// `history` has kHighBandMaxOrder past outputs in front of where this subframe's go.
void OQTA_LPC_synthesizer_FIX(int16_t* output, std::span<const int16_t> excitation, int16_t* history,
                              std::span<const int16_t> a_Q12) {
  for (size_t n = 0; n < excitation.size(); ++n) {
    // `history` therefore needs room for kHighBandMaxOrder samples plus the subframe.
    int16_t* next = history + kHighBandMaxOrder + n;
    int64_t sum_Q12 = int64_t{excitation[n]} * 4096;
    // Adds the prediction that the analysis filter subtracts, which makes this its inverse. `k` is
    // made signed so that the index can go below zero.
    for (size_t k = 0; k < a_Q12.size(); ++k) sum_Q12 += a_Q12[k] * next[-1 - static_cast<int>(k)];
    // The clipped value goes into the history too, so later samples are predicted from what was
    // really put out.
    output[n] = *next = saturate16(sum_Q12 >> 12);
  }
}

// The spectrum of the high band that belongs to the frame the core has just coded, quantised.
int OQTA_find_HB_LPC_FIX(EncoderState& state, SplitBandEncoderParameters& parameters) {
  const int order = parameters.lpc_order;
  const int length = parameters.subframe_length;
  std::array<int16_t, kSubframes*(kHighBandMaxOrder + kMaxSubframeLength)> storage;
  const std::span<int16_t> blocks(storage.data(), kSubframes * (order + length));
  // Each block is a subframe with the `order` samples before it. With a band of 160, subframes of
  // 40 and order 8 the blocks start at 152, 192, 232 and 272 and are 48 long. They overlap in the
  // delay line, so they are copied out to lie end to end.
  const int16_t* start = &state.high_band.delay_line[parameters.band_length - order];
  for (int k = 0; k < kSubframes; ++k)
    std::copy_n(start + k * length, order + length, &blocks[k * (order + length)]);

  const std::span<int32_t> nlsf_Q15 = std::span(state.high_band.nlsf_Q15).first(order);
  OQTA_find_LPC_FIX(nlsf_Q15, {}, blocks);
  const int index = lsp_quant_highband_fix(nlsf_Q15);
  // Made from the quantised spectrum, so HighBandGain measures the residual of the filter that the
  // decoder will use.
  OQTA_NLSF2A_stable(std::span(parameters.lpc_Q12).first(order), nlsf_Q15);
  return index;
}

// Level of the high band's residual relative to the core's excitation, Q25 with the decoder's scale in it.
int32_t HighBandGain(const EncoderState& state, const SplitBandEncoderParameters& parameters, int k) {
  const int length = parameters.subframe_length;
  std::array<int16_t, kMaxSubframeLength> storage;
  const std::span<int16_t> residual(storage.data(), length);
  HB_LPC_analysis_filter_FIX(residual, std::span(parameters.lpc_Q12).first(parameters.lpc_order),
                             &state.high_band.delay_line[parameters.band_length + k * length]);
  const int64_t energy = OQTA_inner_prod16_aligned_64(residual.data(), residual.data(), length);
  // Mean power in Q12: for 40 samples the inverse is about 4096 / 40 = 102. The 41, about 0.01,
  // keeps silence from giving zero.
  const int64_t power_Q12 = energy * SKP_INVERSE32_varQ(length, 12) + 41;
  const int64_t level = IntegerSquareRoot(power_Q12) + 1;
  // `level` is in Q6 and the inverse adds 24 - 15 = 9 bits, so the product is the ratio times
  // 2^15. Read as Q25 that is the ratio / 1024, which undoes the Q10 of the excitation in the
  // decoder. The 327, about 0.01 in Q15, keeps the divisor above zero when the core is silent.
  return saturate32(level * SKP_INVERSE32_varQ(state.high_band.excitation_rms_Q15[k] + 327, 24));
}

// Copies straight into the writer's buffer, which isn't enlarged here and so must already hold
// `count` bytes, then sets the counters by hand. A count of 0 leaves the writer empty.
void LoadCoreBytes(SpeexBits& bits, const uint8_t* core, int count) {
  speex_bits_reset(&bits);
  std::copy_n(core, count, reinterpret_cast<uint8_t*>(bits.chars));
  bits.nbBits = 8 * count;
  bits.charPtr = count;
  bits.bitPtr = 0;
}

// Received and concealed frames both end up in this form, so the synthesis needn't tell them
// apart.
struct HighBand {
  Nlsf nlsf_Q15{};
  std::array<int32_t, kSubframes> gains_Q25{};
};

// Reads in the order in which the encoder packs; the reader has to stand right behind the core's
// bytes.
HighBand ReadHighBand(SpeexBits& bits, int order) {
  HighBand band;
  const int index = static_cast<int>(speex_bits_unpack_unsigned(&bits, kSpectrumBits));
  lsp_unquant_highband_fix(std::span(band.nlsf_Q15).first(order), index);
  for (int32_t& gain : band.gains_Q25) {
    gain = gain_unquant_highband_fix(static_cast<int>(speex_bits_unpack_unsigned(&bits, kGainBits)));
  }
  return band;
}

void SynthesiseHighBand(DecoderState& state, const HighBand& band,
                        const SplitBandDecoderParameters& parameters, int16_t* output) {
  const int length = parameters.subframe_length;
  const int order = parameters.lpc_order;
  std::array<int16_t, kHighBandMaxOrder> a_Q12;
  const std::span<int16_t> filter = std::span(a_Q12).first(order);
  OQTA_NLSF2A_stable(filter, std::span(band.nlsf_Q15).first(order));

  auto& history = state.high_band.synthesis_history;
  std::array<int16_t, kMaxSubframeLength> excitation{};
  for (int k = 0; k < kSubframes; ++k) {
    for (int n = 0; n < length; ++n) {
      // A core at a lower rate than the band's wrote fewer samples.
      const int place = k * length + n;
      const auto source = static_cast<int16_t>(place < state.frame_length ? state.excitation_Q10[place] : 0);
      // The gain already contains the 1/1024 for the Q10 excitation, so shifting out its 25 bits
      // leaves plain sample values.
      const int64_t scaled = (int64_t{source} * band.gains_Q25[k]) >> 25;
      // Scales by -45 / 64, about -0.7: 640 becomes -450.
      excitation[n] = saturate16((scaled * -45) >> 6);
    }
    OQTA_LPC_synthesizer_FIX(output + k * length, std::span(excitation).first(length), history.data(),
                             filter);
    // The newest outputs move to the front as the past of the next subframe, or of the next frame
    // after the last one.
    std::copy_n(history.begin() + length, kHighBandMaxOrder, history.begin());
  }
}

}  // namespace

std::unique_ptr<EncoderState> spsk_encoder_init(OQTA_SDK_EncControlStruct* control) {
  // Gives null instead of throwing when memory runs out, so the caller has to check.
  std::unique_ptr<EncoderState> state(new (std::nothrow) EncoderState);
  if (state) OQTA_SDK_InitEncoder(state.get(), control);
  return state;
}

int spsk_encode_process(EncoderState& state, const int16_t* samples, SpeexBits& bits,
                        const OQTA_SDK_EncControlStruct& control, SplitBandEncoderParameters& parameters,
                        int16_t* dtx_refresh) {
  const int band_length = parameters.band_length;
  std::array<int16_t, kMaxBandLength> low;
  std::array<int16_t, kMaxBandLength> high;
  qmf_decomp({samples, static_cast<size_t>(parameters.frame_length)}, h0, low.data(), high.data(),
             parameters.analysis);

  std::array<uint8_t, kMaxCoreBytes> core;
  // Goes in as the room in `core` and comes back as the number of bytes written.
  int16_t core_bytes = kMaxCoreBytes;
  if (OQTA_SDK_Encode(&state, &control, low.data(), band_length, core.data(), &core_bytes, dtx_refresh) !=
      0) {
    // A failed core counts as having nothing to send, and the writer stays empty.
    core_bytes = 0;
  }
  LoadCoreBytes(bits, core.data(), core_bytes);

  // The core codes what came 5 ms ago, so the high band waits as long.
  const int look_ahead = parameters.subframe_length;
  int16_t* delay_line = state.high_band.delay_line.data();
  // With a band of 160 and a look-ahead of 40 the new samples go to 200 to 359, while the frame
  // being coded is 160 to 319.
  std::copy_n(high.begin(), band_length, delay_line + band_length + look_ahead);
  // Has to come before HighBandGain, which filters with the coefficients this leaves in
  // `parameters`.
  const int spectrum = OQTA_find_HB_LPC_FIX(state, parameters);
  if (core_bytes > 0) {
    speex_bits_pack(&bits, spectrum, kSpectrumBits);
    for (int k = 0; k < kSubframes; ++k) {
      speex_bits_pack(&bits, gain_quant_highband_fix(HighBandGain(state, parameters, k)), kGainBits);
    }
  }
  // Moves everything from the current frame on to the front, so the 40 look-ahead samples of the
  // example land at 160 and begin the next frame. The ranges overlap, which a forward copy to a
  // lower place allows.
  std::copy_n(delay_line + band_length, band_length + look_ahead, delay_line);
  return 1;
}

std::unique_ptr<DecoderState> spsk_decoder_init() {
  std::unique_ptr<DecoderState> state(new (std::nothrow) DecoderState);
  if (state) OQTA_SDK_InitDecoder(state.get());
  return state;
}

int spsk_decode_process(DecoderState& state, SpeexBits* bits, int16_t* output,
                        OQTA_SDK_DecControlStruct& control, SplitBandDecoderParameters& parameters,
                        bool lost) {
  std::array<uint8_t, kMaxCoreBytes> core;
  int core_bytes = 0;
  const int bytes = bits ? bits->nbBits / 8 : 0;
  // A frame needs at least one core byte besides the side bytes: 54 bytes split into 50 and 4,
  // while 4 or fewer are concealed.
  if (bytes > kSideBytes) {
    core_bytes = std::min(bytes - kSideBytes, kMaxCoreBytes);
    std::copy_n(reinterpret_cast<const uint8_t*>(bits->chars), core_bytes, core.begin());
    bits->charPtr = core_bytes;
    bits->bitPtr = 0;
  } else {
    lost = true;
  }

  // 48 kHz is the most that the core gives.
  std::array<int16_t, 960> low{};
  // Fills in the excitation and frame length that SynthesiseHighBand reads, so it also runs for
  // lost frames.
  OQTA_SDK_Decode(&state, &control, lost, core.data(), core_bytes, low.data(), &parameters.band_length);

  HighBandDecoderState& memory = state.high_band;
  HighBand band;
  // Repeats the last received spectrum and, in all subframes, the last gain, the one nearest in
  // time. The memory isn't changed, so a run of lost frames repeats the same values.
  if (lost) {
    band.nlsf_Q15 = memory.previous_nlsf_Q15;
    band.gains_Q25.fill(memory.last_gain_Q25);
  } else {
    band = ReadHighBand(*bits, parameters.lpc_order);
    memory.previous_nlsf_Q15 = band.nlsf_Q15;
    memory.last_gain_Q25 = band.gains_Q25[kSubframes - 1];
  }
  std::array<int16_t, kMaxBandLength> high;
  SynthesiseHighBand(state, band, parameters, high.data());

  // Taken from the interface's frame length, because the core has overwritten
  // parameters.band_length with its own count.
  const size_t band_length = parameters.frame_length / 2;
  qmf_synth({low.data(), band_length}, {high.data(), band_length}, h0, output, parameters.low_synthesis,
            parameters.high_synthesis);
  return 0;
}

}  // namespace oqta
