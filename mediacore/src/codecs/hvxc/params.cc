/*
 * Converts the parameters of a frame to bits and back. One description of the field order serves
 * both directions: the functions below walk through the fields, and the callback either writes a
 * value or replaces it by what it read. So the two directions can't disagree about the layout, but
 * a field that decides what follows, such as vuv, must come before the fields that depend on it.
 */
#include "codecs/hvxc/params.h"

#include <algorithm>

#include "system_wrappers/containers/bit_buffer.h"
#include "system_wrappers/containers/bit_writer.h"

namespace hvxc {
namespace {

constexpr int kMaxPitchCode = 127;

// Each of these calls field(value, bits) in the order of the frame, for writing and for reading.

void LspFields(HvxcParams& p, const auto& field) {
  field(p.idLsp[kLspFirst], 5);
  field(p.idLsp[kLspLower], 7);
  field(p.idLsp[kLspUpper], 5);
  field(p.idLsp[kLspPredictive], 1);
}

void VoicedFields(HvxcParams& p, const auto& field) {
  // A pitch of 50.5 gives code 30 and returns as 50; one above 147 is sent as 147. When reading,
  // the code computed here is merely overwritten.
  int code = std::clamp(static_cast<int>(p.pitch - kMinLag), 0, kMaxPitchCode);
  field(code, 7);
  p.pitch = kMinLag + static_cast<float>(code);
  field(p.idSE[kEnvelopeShapes], 4);
  field(p.idSE[kEnvelopeShapes + 1], 4);
  field(p.idSE[kEnvelopeGain], 5);
}

void BaseFields(HvxcParams& p, const auto& field) {
  LspFields(p, field);
  field(p.vuv, 2);
  if (p.vuv != kUnvoiced) return VoicedFields(p, field);
  for (int half = 0; half < 2; ++half) {
    field(p.idVX[kBaseShapes + half], 6);
    field(p.idVX[kBaseGains + half], 4);
  }
}

void EnhancementFields(HvxcParams& p, const auto& field) {
  // These add up to 32 bits, as do four quarters of 5 + 3, so with the 8 above the enhancement has
  // 40 bits either way.
  constexpr int kHarmonicBits[] = {7, 10, 9, 6};
  field(p.idLsp[kLspEnhancement], 8);
  for (int i = 0; i < 4; ++i) {
    if (p.vuv != kUnvoiced) {
      field(p.idSE[kHarmonicShapes + i], kHarmonicBits[i]);
    } else {
      field(p.idVX[kQuarterShapes + i], 5);
      field(p.idVX[kQuarterGains + i], 3);
    }
  }
}

void VariableRateFields(HvxcParams& p, const auto& field) {
  field(p.vuv, 2);
  // A background frame ends after its 2 bits.
  if (p.vuv == kBackground) return;
  LspFields(p, field);
  if (p.vuv != kUnvoiced) return VoicedFields(p, field);
  // Only the gains are sent, without shapes: 2 + 18 + 8 = 28 bits.
  for (int half = 0; half < 2; ++half) field(p.idVX[kBaseGains + half], 4);
}

void Fields(HvxcParams& p, Layout layout, const auto& field) {
  if (layout == Layout::kVariableRate) return VariableRateFields(p, field);
  BaseFields(p, field);
  if (layout == Layout::kEnhanced) EnhancementFields(p, field);
}

}  // namespace

int IPC_PackPrm2Bit(const HvxcParams& params, Layout layout, PackedFrame& frame) {
  frame = {};
  VoctaRTC::BitWriter writer(frame);
  // The fields are passed by reference and the pitch is rounded on the way, so the caller's
  // parameters need a copy.
  HvxcParams copy = params;
  Fields(copy, layout, [&](int value, int bits) { writer.WriteBits(value, bits); });
  return static_cast<int>(writer.WrittenBits());
}

HvxcParams IPC_UnPackBit2Prm(const PackedFrame& frame, Layout layout) {
  VoctaRTC::BitBuffer reader(frame);
  HvxcParams params;
  Fields(params, layout, [&](int& value, int bits) {
    uint32_t read = 0;
    reader.ReadBits(&read, bits);
    value = static_cast<int>(read);
  });
  return params;
}

}  // namespace hvxc
