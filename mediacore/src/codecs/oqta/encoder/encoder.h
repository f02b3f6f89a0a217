#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/encoder/vad.h"
#include "codecs/oqta/format/parameters.h"
#include "codecs/oqta/format/range_coder.h"
#include "codecs/oqta/limits.h"
#include "codecs/oqta/signal/resampler.h"

namespace oqta {

inline constexpr int kLookAheadMs = 5;
inline constexpr int kMaxShapingOrder = 16;
inline constexpr int kMaxInputBuffer = 2 * kMaxFrameLength + kMaxSubframeLength;
inline constexpr int kDelayLineLength = 512;

enum EncoderError {
  kEncoderInputInvalid = -1,
  kEncoderInvalidRate = -2,
  kEncoderPacketSizeNotSupported = -3,
  kEncoderPayloadBufferTooShort = -4,
  kEncoderInvalidLossRate = -5,
  kEncoderInvalidComplexity = -6,
  kEncoderInvalidInbandFec = -7,
  kEncoderInvalidDtx = -8,
  kEncoderInternalError = -9,
};

// Raises or lowers what lies below the pitch, as one pole and one zero near 0 Hz.
struct LowFrequencyShaping {
  int ar_Q14 = 0;
  int ma_Q14 = 0;
};

// What the encoder found out about one frame and decided for it.
struct FrameControl {
  FrameParameters parameters;

  int current_snr_Q7 = 0;
  std::array<int, kVadBands> band_quality_Q15{};
  int input_quality_Q14 = 0;
  int input_tilt_Q15 = 0;
  int coding_quality_Q14 = 0;
  int sparseness_Q8 = 0;

  std::array<int, kSubframes> pitch_lags{};
  int32_t prediction_gain_Q16 = 0;  // of the filter that whitens the signal for the pitch search
  int ltp_coding_gain_Q7 = 0;
  int ltp_scale_Q14 = 0;
  std::array<std::array<int16_t, kLtpOrder>, kSubframes> ltp_Q14{};
  std::array<std::array<int16_t, kMaxLpcOrder>, 2> prediction_Q12{};  // of the frame's halves
  std::array<int64_t, kSubframes> residual_energy_Q8{};

  std::array<int32_t, kSubframes> gains_Q16{};
  std::array<int32_t, kSubframes> prefilter_gains_Q14{};
  std::array<std::array<int16_t, kMaxShapingOrder>, kSubframes> analysis_shaping_Q13{};
  std::array<std::array<int16_t, kMaxShapingOrder>, kSubframes> synthesis_shaping_Q13{};
  std::array<LowFrequencyShaping, kSubframes> low_frequency_shaping{};
  std::array<int, kSubframes> tilt_Q14{};
  std::array<int, kSubframes> harmonic_boost_Q14{};
  std::array<int, kSubframes> harmonic_shaping_gain_Q14{};
  int lambda_Q10 = 0;  // what a pulse costs, against the error it saves

  int lbrr_usage = 0;
};

struct NoiseShapeState {
  int last_gain_index = 0;
  int32_t harmonic_boost_Q16 = 0;
  int32_t harmonic_shaping_gain_Q16 = 0;
  int32_t tilt_Q16 = 0;
};

struct PrefilterState {
  std::array<int32_t, kMaxShapingOrder + 1> warped_Q14{};
  std::array<int16_t, kDelayLineLength> delay_line{};
  int delay_index = 0;
  int32_t low_frequency_ar_Q12 = 0;
  int32_t low_frequency_ma_Q12 = 0;
  int32_t previous_residual = 0;
  int previous_lag = 0;
};

// Memory of the noise-shaping loop. The delayed-decision quantiser shapes its output, OQTA_NSQ_Mode0 the
// error of it.
struct ShapingLoopState {
  std::array<int32_t, 2 * kMaxFrameLength> long_term_Q10{};
  std::array<int32_t, kMaxShapingOrder + 1> warped_Q14{};  // the newest signal value, then the sections
  int32_t tilted_Q12 = 0;
  int32_t low_frequency_Q12 = 0;
};

struct QuantiserState {
  std::array<int16_t, 2 * kMaxFrameLength> output{};  // the previous frame, then this one
  std::array<int32_t, 2 * kMaxFrameLength> ltp_state_Q16{};
  std::array<int32_t, kMaxLpcOrder> lpc_state_Q14{};  // newest last
  ShapingLoopState output_shaping;
  ShapingLoopState error_shaping;
  int previous_lag = 0;
  int32_t previous_inverse_gain_Q16 = 0;
};

struct RedundantPayload {
  std::array<uint8_t, kMaxRangeCodedBytes> payload{};
  int bytes = 0;
  int usage = 0;  // in how many packets it's sent again; 0: not at all
};

struct SuperWidebandDetector {
  std::array<std::array<int32_t, 2>, 3> filter_states{};
  int consecutive_samples = 0;
  int active_speech_ms = 0;
  bool super_wideband_detected = false;
  bool wideband_detected = false;
};

struct TransitionLowPass {
  std::array<int32_t, 2> state{};
  int frame = 0;  // 0: no transition
  int mode = 0;   // 0: towards a lower rate, 1: from it
};

struct ComplexitySettings {
  int complexity = 0;
  int pitch_complexity = 0;
  int pitch_threshold_Q16 = 0;
  int pitch_lpc_order = 0;
  int shaping_order = 0;
  int shaping_look_ahead_ms = 0;
  int quantiser_states = 0;
  bool interpolate_nlsf = false;
  bool quick_ltp_search = false;
  int nlsf_survivors = 0;
};

// Owned by the split-band layer, which codes its band relative to this encoder's excitation.
struct HighBandEncoderState {
  std::array<int16_t, kMaxInputBuffer> delay_line{};
  std::array<int32_t, kSubframes> excitation_rms_Q15{};
  std::array<int32_t, kMaxLpcOrder> nlsf_Q15{};
};

struct EncoderState {
  int api_rate = 0;
  int previous_api_rate = 0;  // of the last resampler setup
  int max_khz = 0;
  int min_khz = 0;  // kept whatever the bit rate; 0: the encoder is free to go lower
  int khz = 0;      // 0 before the first packet
  int frame_length = 0;
  int subframe_length = 0;
  int lpc_order = 0;
  int shaping_look_ahead = 0;
  int shaping_window = 0;

  int target_rate = 0;
  int packet_ms = 0;
  int loss_percentage = 0;
  int dtx = 0;
  int inband_fec = 0;
  int frame_counter = 0;
  ComplexitySettings settings;
  int warping_Q16 = 0;
  int snr_Q7 = 0;
  int ltp_rate_weight_Q8 = 0;
  bool lbrr_enabled = false;
  int lbrr_gain_increases = 0;
  int inband_fec_snr_compensation_Q8 = 0;
  int64_t bitrate_difference = 0;
  int switch_up_rate = 0;
  int switch_down_rate = 0;

  bool controlled_since_last_payload = false;
  int input_fill = 0;
  int frames_in_payload = 0;
  int bytes_in_payload = 0;
  int primary_bytes = 0;  // of the last packet, without redundancy
  bool first_frame_after_reset = false;
  int previous_signal_type = kUnvoiced;
  int previous_lag = 0;
  std::array<RedundantPayload, 2> lbrr;
  int oldest_lbrr = 0;
  int no_speech_frames = 0;
  bool in_dtx = false;
  bool voice_active = false;
  int speech_activity_Q8 = 0;
  int buffered_ms = 0;

  VoiceActivityDetector voice_activity;
  SuperWidebandDetector bandwidth_detector;
  std::array<int32_t, 2> high_pass_smoothers_Q15{};
  std::array<int32_t, 2> high_pass_state{};
  TransitionLowPass transition;

  // One frame of history, the frame to encode, 5 ms of look-ahead.
  std::array<int16_t, kMaxInputBuffer> input{};
  std::array<int16_t, kMaxFrameLength> incoming{};
  Resampler resampler;

  std::array<int32_t, kMaxLpcOrder> previous_nlsf_Q15{};
  int ltp_correlation_Q15 = 0;
  int previous_ltp_coding_gain_Q7 = 0;
  int high_passed_ltp_coding_gain_Q7 = 0;
  int32_t average_gain_Q16 = 0;
  NoiseShapeState noise_shape;
  PrefilterState prefilter;
  QuantiserState quantiser;
  QuantiserState lbrr_quantiser;
  std::array<int8_t, kMaxFrameLength> pulses{};
  std::array<int8_t, kMaxFrameLength> lbrr_pulses{};
  RangeCoder range_encoder;
  PacketContext packet;
  RangeCoder lbrr_range_encoder;
  PacketContext lbrr_packet;
  int lbrr_previous_gain_index = 0;

  HighBandEncoderState high_band;

  int16_t* frame() { return input.data() + frame_length; }
  bool delays_decisions() const { return settings.quantiser_states >= 2 && warping_Q16 > 0; }
};

// --- State and settings ---

void OQTA_init_encoder_FIX(EncoderState& encoder);
void OQTA_LBRR_reset(EncoderState& encoder);
// Applies the settings of a packet. Returns 0 or an error; what's valid of the settings is applied in any
// case.
int OQTA_control_encoder_FIX(EncoderState& encoder, int packet_ms, int target_rate, int loss_percentage,
                             int dtx, int complexity, int low_complexity_warping);
int OQTA_control_audio_bandwidth(EncoderState& encoder, int target_rate);
int OQTA_setup_resamplers_FIX(EncoderState& encoder, int khz);
void OQTA_detect_SWB_input(SuperWidebandDetector& detector, std::span<const int16_t> samples);

// --- Input filters ---

void OQTA_HP_variable_cutoff_FIX(EncoderState& encoder, const FrameControl& control,
                                 std::span<const int16_t> input, int16_t* output);
void OQTA_LP_variable_cutoff(TransitionLowPass& transition, std::span<const int16_t> input, int16_t* output);

// --- One frame ---

// History, frame and look-ahead, whitened.
using PitchResidual = std::array<int16_t, kMaxInputBuffer>;
// Takes in the frame in `encoder.incoming`: how active, how periodic, how coarsely it may be coded.
void OQTA_analyse_frame(EncoderState& encoder, FrameControl& control, PitchResidual& residual);

// Encodes the frame in `encoder.incoming`. Returns 0 or an error; `bytes` is the capacity of `payload` and
// becomes what was written: 0 while the packet isn't complete. `dtx_refresh` tells the frame that is sent
// after a stretch of silence.
int OQTA_encode_frame_FIX(EncoderState& encoder, uint8_t* payload, int* bytes, bool* dtx_refresh);

void OQTA_LTP_scale_ctrl_FIX(EncoderState& encoder, FrameControl& control);
void OQTA_process_gains_FIX(EncoderState& encoder, FrameControl& control);

}  // namespace oqta
