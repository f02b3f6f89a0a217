#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/format/range_coder.h"
#include "codecs/oqta/tables.h"

namespace oqta {

inline constexpr std::array<int, 4> kInternalRatesKhz = {8, 12, 16, 24};

// What is coded of a 20 ms frame beside its pulses. The indices select entries of the tables.
struct FrameParameters {
  int signal_type = kUnvoiced;
  int offset_type = 0;
  std::array<int, kSubframes> gains{};
  std::array<int, kMaxNlsfStages> nlsf{};
  int nlsf_interpolation_Q2 = 4;  // of the first half, between the previous frame (0) and this one (4)
  int pitch_lag = 0;  // above kMinPitchLagMs; this and what follows is coded for voiced frames alone
  int pitch_contour = 0;
  int periodicity = 0;
  std::array<int, kSubframes> ltp{};
  int ltp_scale = 0;
  int seed = 0;
  int voice_active = 0;

  int type_offset() const { return 2 * signal_type + offset_type; }
};

// What the coding of a frame depends on: the packet's rate and the frame before it in the packet.
struct PacketContext {
  int khz = 0;
  bool first_frame = true;
  int previous_type_offset = 0;
};

const NlsfCodebook& NlsfCodebookOf(int signal_type, int khz);

// Writes and reads one frame. Reading takes the rate from the first frame of a packet and fills as many
// pulses as a frame of that rate has; errors are left in the coder.
void OQTA_encode_parameters(RangeCoder& coder, PacketContext& context, const FrameParameters& parameters,
                            std::span<const int8_t> pulses);
void OQTA_decode_parameters(RangeCoder& coder, PacketContext& context, FrameParameters& parameters,
                            std::span<int16_t, kMaxFrameLength> pulses);

}  // namespace oqta
