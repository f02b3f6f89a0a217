/*
 * Turns one frame of samples into a payload. Initialisation picks the rate, fills the stream
 * header and allocates the buffers. Each frame call then analyses the samples, packs the
 * parameters into bits and passes these through one or two layer buffers into a single output. All
 * state lives in the encoder object, so initialisation must succeed once before the first frame.
 */
#include "codecs/hvxc/encoder/enc_par.h"

#include <algorithm>
#include <memory>
#include <new>

#include "codecs/hvxc/bitstream.h"
#include "codecs/hvxc/encoder/frame_analysis.h"
#include "codecs/hvxc/messages.h"
#include "codecs/hvxc/spectrum.h"

namespace hvxc {

struct HvxcEncoder {
  AnalysisMode mode;
  int max_frame_bits = 0;
  bool scalable = false;
  std::unique_ptr<float[]> input;  // null until the encoder has been initialised
  std::array<BsBitBuffer, 2> layers;
  BsBitBuffer output;
  FrameAnalysis analysis;
};

namespace {

constexpr size_t kHeaderBits = 16;
constexpr size_t kLayerBits = 80;
constexpr size_t kOutputBits = 320;

struct Rate {
  int from;  // bit/s
  StreamHeader::RateMode EPrateMode;
  int frame_bits;
};
// Searched from the top for the first entry that the bit rate reaches, so the order must stay
// descending: 3999 gives the entry of 3700. The last entry matches every int, so EncHvxcInit can
// use the result unchecked.
constexpr Rate kRates[] = {{4000, StreamHeader::k4000, kEnhancedBits},
                           {3700, StreamHeader::k3700, kShortEnhancedBits},
                           {INT32_MIN, StreamHeader::k2000, kBaseBits}};

bool WriteHeader(const HvxcEncConfig& config, const Rate& rate, uint8_t* header) {
  BsBitBuffer buffer = BsAllocBuffer(kHeaderBits);
  BsBitStream stream = BsOpenBufferWrite(buffer);
  if (BsPutBit(stream, config.EPvrMode, StreamHeader::kVariableRateBits) ||
      BsPutBit(stream, rate.EPrateMode, StreamHeader::kRateModeBits) ||
      BsPutBit(stream, config.extension, StreamHeader::kExtensionBits)) {
    return false;
  }
  // Only the first byte is handed on, so the three fields together must fit in 8 bits. It is
  // merged by OR: bits already set in the caller's byte stay set.
  BsClose(stream);
  *header |= BsGetBufferAddr(buffer)[0];
  return true;
}

// The first `bits` of the frame, through the layers into the output.
bool WriteLayers(HvxcEncoder& encoder, const PackedFrame& frame, int bits) {
  BsBitStream layers[] = {BsOpenBufferWrite(encoder.layers[0]), BsOpenBufferWrite(encoder.layers[1])};
  for (int first = 0; first < bits; first += 8) {
    // Bits fill each byte from the top, so a last piece of 2 bits is shifted right by 6. A piece
    // goes whole into one layer, chosen by its first bit.
    const int count = std::min(bits - first, 8);
    BsBitStream& layer = layers[encoder.scalable && first >= kBaseBits];
    if (BsPutBit(layer, frame[first / 8] >> (8 - count), count)) return false;
  }
  for (BsBitStream& layer : layers) BsClose(layer);
  BsBitStream output = BsOpenBufferWrite(encoder.output);
  return std::ranges::none_of(encoder.layers, [&](BsBitBuffer& layer) { return BsPutBuffer(output, layer); });
}

// A variable rate takes precedence: with both flags set, the enhanced layout is not used.
Layout LayoutOf(const AnalysisMode& mode) {
  if (mode.variable_rate) return Layout::kVariableRate;
  return mode.enhanced ? Layout::kEnhanced : Layout::kBase;
}

}  // namespace

HvxcEncoder* EncHvxcOpen() { return new (std::nothrow) HvxcEncoder; }

int EncHvxcInit(const HvxcEncConfig& config, HvxcEncoder* encoder, uint8_t* header) {
  if (!encoder) return 0;
  if (config.sampling_rate != kSampleRate) return CommonExit(1, "EncHvxcInit: sampling rate not supported");
  const Rate& rate = *std::ranges::find_if(kRates, [&](const Rate& r) { return config.bit_rate >= r.from; });
  if (!WriteHeader(config, rate, header)) {
    return CommonExit(1, "EncParInitHvx: error generating bit stream header");
  }
  encoder->mode = {.enhanced = rate.frame_bits > kBaseBits,
                   .look_ahead = config.delay_mode != 0,
                   .variable_rate = config.EPvrMode == 1};
  encoder->max_frame_bits = rate.frame_bits;
  encoder->scalable = config.scalable != 0;

  IPC_HVXCInit();
  BsFreeBuffer(encoder->layers[1]);
  for (int i = 0; i <= encoder->scalable; ++i) encoder->layers[i] = BsAllocBuffer(kLayerBits);
  encoder->output = BsAllocBuffer(kOutputBits);
  // The input comes last, as EncHvxcFrame takes it as the sign that the encoder is ready.
  if (!CommonFreeAlloc(encoder->input, kFrameLength))
    return CommonExit(1, "EncHvxcInit: memory allocation error");
  return 0;
}

int EncHvxcFrame(HvxcEncoder* encoder, const int16_t* samples, uint8_t* payload, int* byte_count) {
  if (!encoder->input) return CommonExit(1, "EncHvxcFrame: not initialised");
  const std::span<float, kFrameLength> input(encoder->input.get(), kFrameLength);
  std::copy_n(samples, kFrameLength, input.begin());
  const HvxcParams params = encoder->analysis.IPC_HVXCEncParFrm(input, encoder->mode);

  PackedFrame frame;
  const int bits = IPC_PackPrm2Bit(params, LayoutOf(encoder->mode), frame);
  // Both enhanced fixed rates pack the same layout; the lower one cuts off the end of the frame
  // here.
  if (!WriteLayers(*encoder, frame, std::min(bits, encoder->max_frame_bits))) {
    return CommonExit(1, "EncParFrameHvx: error generating bit stream");
  }
  *byte_count = static_cast<int>(BsBufferNumBit(encoder->output) + 7) / 8;
  // The byte count is rounded up: 28 bits take (28 + 7) / 8 = 4 bytes.
  std::copy_n(BsGetBufferAddr(encoder->output), *byte_count, payload);
  return 0;
}

int EncHvxcFree(HvxcEncoder* encoder) {
  delete encoder;
  return 0;
}

}  // namespace hvxc
