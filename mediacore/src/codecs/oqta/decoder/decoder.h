#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/format/parameters.h"
#include "codecs/oqta/format/range_coder.h"
#include "codecs/oqta/limits.h"
#include "codecs/oqta/signal/resampler.h"

namespace oqta {

inline constexpr int kHighBandMaxOrder = 16;

enum DecoderError {
  kDecoderInvalidRate = -10,
  kDecoderPayloadTooLarge = -11,
  kDecoderPayloadError = -12,
};

// What the synthesis filters of one frame need.
struct DecoderControl {
  std::array<int, kSubframes> pitch_lags{};
  std::array<int32_t, kSubframes> gains_Q16{};
  std::array<std::array<int16_t, kMaxLpcOrder>, 2> prediction_Q12{};  // of the frame's halves
  std::array<std::array<int16_t, kLtpOrder>, kSubframes> ltp_Q14{};
  int ltp_scale_Q14 = 0;
};

struct PacketLossConcealment {
  int32_t pitch_lag_Q8 = 0;
  std::array<int16_t, kLtpOrder> ltp_Q14{};
  std::array<int16_t, kMaxLpcOrder> prediction_Q12{};
  bool last_frame_lost = false;
  int32_t random_seed = 0;
  int32_t random_scale_Q14 = 0;
  int32_t concealed_energy = 0;
  int concealed_energy_shift = 0;
  int32_t ltp_scale_Q14 = 0;
  std::array<int32_t, kSubframes> gains_Q16{};
  int khz = 0;
};

struct ComfortNoise {
  std::array<int32_t, kMaxFrameLength> excitation_Q10{};
  std::array<int32_t, kMaxLpcOrder> smoothed_nlsf_Q15{};
  std::array<int32_t, kMaxLpcOrder> synthesis_state_Q14{};
  int32_t smoothed_gain_Q16 = 0;
  int32_t random_seed = 0;
  int khz = 0;
};

// Owned by the split-band layer, which rebuilds its band from this decoder's excitation.
struct HighBandDecoderState {
  std::array<int32_t, kHighBandMaxOrder> previous_nlsf_Q15{};
  int32_t last_gain_Q25 = 0;
  std::array<int16_t, kHighBandMaxOrder + kMaxSubframeLength> synthesis_history{};
};

struct DecoderState {
  RangeCoder range_decoder;
  PacketContext packet;
  FrameParameters parameters;

  int khz = 0;
  int frame_length = 0;
  int subframe_length = 0;
  int lpc_order = 0;
  int32_t previous_inverse_gain_Q16 = 0;
  // The last frame, then the current one: excitation as the long-term predictor sees it, and output.
  std::array<int32_t, 2 * kMaxFrameLength> ltp_state_Q16{};
  std::array<int16_t, 2 * kMaxFrameLength> output{};
  std::array<int32_t, kMaxLpcOrder> lpc_state_Q14{};  // newest last
  std::array<int32_t, kMaxFrameLength> excitation_Q10{};
  std::array<int32_t, 2> high_pass_state{};
  int last_gain_index = 0;
  std::array<int32_t, kMaxLpcOrder> previous_nlsf_Q15{};
  bool first_frame_after_reset = false;

  int bytes_left = 0;
  int frames_decoded = 0;
  int frames_in_packet = 0;
  bool more_internal_frames = false;
  int frame_termination = kLastFrame;
  int frames_without_fec = 0;
  int inband_fec_offset = 0;

  int loss_count = 0;
  int previous_signal_type = kVoiced;
  PacketLossConcealment concealment;
  ComfortNoise comfort_noise;

  Resampler resampler;
  int resampled_rate = 0;  // the two rates that the resampler was set up for
  int previous_api_rate = 0;
  HighBandDecoderState high_band;
};

int OQTA_init_decoder(DecoderState& decoder);
void OQTA_decoder_set_fs(DecoderState& decoder, int khz);

// Decodes one frame of a packet, or conceals it when it's lost or unreadable. Writes decoder.frame_length
// samples; `used_bytes` is what the frame took of the payload.
int OQTA_decode_frame(DecoderState& decoder, int16_t* output, std::span<const uint8_t> payload, bool lost,
                      int* used_bytes);

// Turns indices into filters, and excitation into sound. The encoder's quantisers compute the same sums in
// the same order: the two must stay together to the bit.
void OQTA_decode_core(DecoderState& decoder, const DecoderControl& control, int16_t* output,
                      std::span<const int16_t> pulses);
void OQTA_decode_pitch(int lag_index, int contour_index, std::span<int, kSubframes> lags, int khz);

}  // namespace oqta
