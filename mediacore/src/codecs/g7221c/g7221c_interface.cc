/*
 * Keeps the state of a stream between calls and joins the transform to the coding of spectra. The
 * encoder gathers samples until a frame is full, then transforms it together with the history and
 * codes it; the decoder goes the opposite way, one frame per call. Both must be initialised after
 * creation: until then frame_bytes is 0, and coding calls fail.
 */
#include "codecs/g7221c/g7221c_interface.h"

#include <algorithm>
#include <new>

#include "codecs/g7221c/decoder.h"
#include "codecs/g7221c/encoder.h"

using g7221c::kMaxFrameLength;
using g7221c::kMaxRegions;
using g7221c::kTransform14kHz;

struct G7221CEncInst {
  int frame_bytes = 0;
  int gathered = 0;
  std::array<int16_t, kMaxFrameLength> frame = {};
  std::array<int16_t, kMaxFrameLength> history = {};
};

struct G7221CDecInst {
  int frame_bytes = 0;
  g7221c::Decoder spectra = {};
  // The half frame that one inverse transform leaves for the next to complete.
  std::array<int32_t, kMaxFrameLength / 2> overlap = {};
};

namespace {

using FrameBytes = std::array<uint8_t, 120>;

template <typename Instance>
bool Restart(Instance* instance, int32_t bit_rate) {
  // A refusal leaves the instance and its stream as they were. Otherwise the assignment below
  // resets all members besides frame_bytes, which is 60 for 24000, 80 for 32000 and 120 for 48000.
  if (!instance || (bit_rate != 24000 && bit_rate != 32000 && bit_rate != 48000)) return false;
  *instance = {.frame_bytes = bit_rate / 50 / 8};
  return true;
}

// Converts between the order of the bits and that of the payload.
void SwapBytes(const uint8_t* from, int count, uint8_t* to) {
  // The index runs 1, 0, 3, 2, so the count must be even and the buffers distinct. Applied twice,
  // it restores the order.
  for (int i = 0; i < count; ++i) to[i] = from[i ^ 1];
}

}  // namespace

int VoctaRtcG7221C_CreateEncoder(G7221CEncInst** instance) {
  *instance = new (std::nothrow) G7221CEncInst;
  return *instance ? 0 : -1;
}

int VoctaRtcG7221C_EncoderInit(G7221CEncInst* instance, int32_t bit_rate) {
  return Restart(instance, bit_rate) ? 0 : -1;
}

int VoctaRtcG7221C_Encode(G7221CEncInst* instance, const int16_t* samples, int16_t count, uint8_t* payload) {
  // Checked before copying, so a refused call loses nothing: with 320 samples gathered, 400 more
  // fail, but another 320 still complete the frame.
  if (!instance || instance->frame_bytes == 0 || count < 0 || instance->gathered + count > kMaxFrameLength) {
    return -1;
  }
  std::copy_n(samples, count, instance->frame.begin() + instance->gathered);
  instance->gathered += count;
  if (instance->gathered < kMaxFrameLength) return 0;
  instance->gathered = 0;

  FrameBytes frame;
  // The history carries samples over to the next frame's transform, so frames must be coded in
  // order.
  g7221c::encoder(samples_to_rmlt_coefs(kTransform14kHz, instance->frame, instance->history), kMaxRegions,
                  std::span(frame).first(instance->frame_bytes));
  SwapBytes(frame.data(), instance->frame_bytes, payload);
  return instance->frame_bytes;
}

int VoctaRtcG7221C_FreeEncoder(G7221CEncInst* instance) {
  delete instance;
  return 0;
}

int VoctaRtcG7221C_CreateDecoder(G7221CDecInst** instance) {
  *instance = new (std::nothrow) G7221CDecInst;
  return *instance ? 0 : -1;
}

int VoctaRtcG7221C_DecoderInit(G7221CDecInst* instance, int32_t bit_rate) {
  return Restart(instance, bit_rate) ? instance->frame_bytes / 2 : -1;
}

int VoctaRtcG7221C_DecoderInit24(G7221CDecInst* instance) {
  return VoctaRtcG7221C_DecoderInit(instance, 24000);
}
int VoctaRtcG7221C_DecoderInit32(G7221CDecInst* instance) {
  return VoctaRtcG7221C_DecoderInit(instance, 32000);
}
int VoctaRtcG7221C_DecoderInit48(G7221CDecInst* instance) {
  return VoctaRtcG7221C_DecoderInit(instance, 48000);
}

int VoctaRtcG7221C_Decode(G7221CDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples) {
  if (!instance || instance->frame_bytes == 0) return -1;
  FrameBytes frame;
  SwapBytes(payload, instance->frame_bytes, frame.data());
  const std::span output(samples, kMaxFrameLength);
  rmlt_coefs_to_samples(kTransform14kHz,
                        instance->spectra.decoder(std::span(frame).first(instance->frame_bytes), kMaxRegions),
                        instance->overlap, output);
  // Clears the two lowest bits, which rounds down to a multiple of 4: 7 becomes 4, and -1 becomes
  // -4.
  for (int16_t& sample : output) sample &= ~3;
  return kMaxFrameLength;
}

int VoctaRtcG7221C_FreeDecoder(G7221CDecInst* instance) {
  delete instance;
  return 0;
}
