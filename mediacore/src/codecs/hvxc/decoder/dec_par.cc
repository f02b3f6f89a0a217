/*
 * Turns payloads into blocks of samples for one stream at a time. DecHvxcOpen makes the decoder
 * and its input buffer, DecHvxcInit reads the header and starts a fresh Stream, and each
 * DecHvxcFrame call copies its payload into the buffer, cuts out one frame and hands it to that
 * Stream. The Stream carries state from frame to frame, so frames must come in order and after a
 * successful DecHvxcInit.
 */
#include "codecs/hvxc/decoder/dec_par.h"

#include <algorithm>
#include <memory>
#include <new>

#include "codecs/hvxc/bitstream.h"
#include "codecs/hvxc/decoder/parameter_decoder.h"
#include "codecs/hvxc/decoder/synthesis.h"
#include "codecs/hvxc/messages.h"
#include "codecs/hvxc/spectrum.h"

namespace hvxc {
namespace {

constexpr size_t kInputBits = 480;
constexpr float kMinSpeed = 0.2f;
// Indexed by the header's rate mode; DecHvxcInit refuses modes above k3700 before the lookup.
constexpr int kFrameBitsByRateMode[] = {kBaseBits, kEnhancedBits, kShortEnhancedBits};

// All that the decoder remembers of a stream.
class Stream {
 public:
  Stream(int frame_bits, bool enhanced) : frame_bits_(frame_bits), enhanced_(enhanced) {
    // The fixed seed makes each new stream draw the same numbers, and a period of 0 means the
    // sequence isn't restarted.
    random_.random1init(0, 0);
  }

  int frame_bits() const { return frame_bits_; }

  void hvxc_decode(const PackedFrame& frame, std::span<int16_t, kFrameLength> samples) {
    const HvxcParams params = IPC_UnPackBit2Prm(frame, enhanced_ ? Layout::kEnhanced : Layout::kBase);
    synthesis_.IPC_SynthSC(parameters_.Decode(params, enhanced_), enhanced_, random_, samples);
  }

 private:
  // Separate from enhanced_, because a stream with the enhancement keeps its full frame length
  // even when only the base layer is decoded.
  const int frame_bits_;
  const bool enhanced_;
  Random random_;
  ParameterDecoder parameters_;
  Synthesis synthesis_;
};

// Returns null if there is no memory.
std::unique_ptr<Stream> hvxc_decode_init(int rate_mode, bool enhanced) {
  IPC_HVXCInit();
  return std::unique_ptr<Stream>(new (std::nothrow) Stream(kFrameBitsByRateMode[rate_mode], enhanced));
}

// What doesn't fit into the buffer lies beyond any frame.
BsBitStream Load(BsBitBuffer& buffer, std::span<const uint8_t> bytes) {
  // A payload of 100 bytes counts as 480 bits, so 60 bytes are copied.
  BsSetBufferBit(buffer, 8 * bytes.size());
  std::copy_n(bytes.begin(), BsBufferNumBit(buffer) / 8, BsGetBufferAddr(buffer));
  return BsOpenBufferRead(buffer);
}

bool ReadFrame(BsBitStream& stream, int bits, PackedFrame& frame) {
  for (int i = 0; 8 * i < bits; ++i) {
    const int count = std::min(bits - 8 * i, 8);
    if (BsGetBitChar(stream, &frame[i], count)) return false;
    // Aligns a short last byte to the top: in a frame of 46 bits the sixth byte has 6 bits and
    // moves up by 2.
    frame[i] <<= 8 - count;
  }
  return true;
}

}  // namespace

struct HvxcDecoder {
  std::unique_ptr<Stream> stream;
  BsBitBuffer input = BsAllocBuffer(kInputBits);
};

HvxcDecoder* DecHvxcOpen() {
  std::unique_ptr<HvxcDecoder> decoder(new (std::nothrow) HvxcDecoder);
  // If only the input buffer failed, the unique_ptr deletes the decoder. Otherwise the caller owns
  // it until DecHvxcFree.
  return decoder && decoder->input.size > 0 ? decoder.release() : nullptr;
}

int DecHvxcInit(const HvxcDecConfig& config, HvxcDecoder* decoder, uint8_t header) {
  BsBitStream bits = Load(decoder->input, {&header, 1});
  int DPvarMode, DPrateMode, DPextensionFlag;
  if (BsGetBitInt(bits, &DPvarMode, StreamHeader::kVariableRateBits) ||
      BsGetBitInt(bits, &DPrateMode, StreamHeader::kRateModeBits) ||
      BsGetBitInt(bits, &DPextensionFlag, StreamHeader::kExtensionBits)) {
    return CommonExit(1, "DecHvxcInit: error reading bit stream header");
  }
  BsClose(bits);
  // A refused header leaves the current stream in place, as it is replaced only further down.
  if (DPvarMode != 0 || DPrateMode > StreamHeader::k3700 || config.DPdelayMode == 0 ||
      config.loss_percentage != 0) {
    return CommonExit(1, "DecHvxcInit: mode not supported");
  }
  const bool enhanced = config.DPbitRate != 2000 && DPrateMode != StreamHeader::k2000;
  decoder->stream = hvxc_decode_init(DPrateMode, enhanced);
  return decoder->stream ? 0 : 1;
}

int DecHvxcFrame(HvxcDecoder* decoder, std::span<const uint8_t> payload, int16_t* samples, int* consumed_bits,
                 int* sample_count, float speed_factor, float pitch_factor) {
  if (!decoder->stream) return CommonExit(1, "DecHvxcFrame: not initialised");
  if (speed_factor < kMinSpeed) CommonWarning("DecHvxcFrame: speedFact below %f", kMinSpeed);
  if (speed_factor != 1 || pitch_factor != 1) return CommonExit(1, "DecHvxcFrame: factor not supported");

  BsBitStream bits = Load(decoder->input, payload);
  PackedFrame frame{};
  // A payload that is too short fails here, before the Stream's state has changed.
  if (!ReadFrame(bits, decoder->stream->frame_bits(), frame)) {
    return CommonExit(1, "DecHvxcFrame: error reading bit stream");
  }
  decoder->stream->hvxc_decode(frame, std::span<int16_t, kFrameLength>(samples, kFrameLength));
  *sample_count = kFrameLength;
  *consumed_bits = static_cast<int>(BsCurrentBit(bits));
  // Closing resets the position, so consumed_bits has to be taken first.
  BsCloseRemove(bits, true);
  return 0;
}

int DecHvxcFree(HvxcDecoder* decoder) {
  delete decoder;
  return 0;
}

}  // namespace hvxc
