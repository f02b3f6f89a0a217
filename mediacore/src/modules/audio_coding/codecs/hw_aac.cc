/*
 * Implements the platform's AAC interfaces with the library, in mono and low complexity. Each
 * object holds a library handle and the sample rate: the create call sets both, the init call
 * prepares the codec, and then frames can pass through. The decoder puts a header before each
 * payload, since payloads come without one through this interface.
 */
#include "modules/audio_coding/codecs/hw_aac.h"

#include "codecs/aac/aac_interface.h"
#include "codecs/aac/adts_frame.h"
#include "codecs/codec_handle.h"

// This platform has no AAC codec of its own: the library takes its place.
namespace VoctaRTC {
namespace {

constexpr int16_t kMono = 1;

class LibraryEncoder : public ACMHwAACEncoder {
 public:
  int32_t HwAACCreateEncoder(int32_t sample_rate, int32_t bit_rate) override {
    // Kept because the library's create call takes the bit rate alone; the sample rate is due at
    // HwAACInitEncoder.
    sample_rate_ = sample_rate;
    return VoctaRtcFDKAAC_CreateEncoder(Out(encoder_), bit_rate);
  }
  int32_t HwAACInitEncoder() override {
    return VoctaRtcFDKAAC_EncoderInit(encoder_.get(), kAacLowComplexity, sample_rate_, kMono, false);
  }
  int32_t HwAACEncode(std::span<const int16_t> samples, std::span<uint8_t> payload) override {
    return VoctaRtcFDKAAC_Encode(encoder_.get(), samples.data(), static_cast<int16_t>(samples.size()),
                                 static_cast<int16_t>(payload.size()), payload.data());
  }
  void HwAACDestructEncoder() override { encoder_.reset(); }

 private:
  CodecHandle<AacEncInst, VoctaRtcFDKAAC_FreeEncoder> encoder_;
  int32_t sample_rate_ = 0;
};

class LibraryDecoder : public ACMHwAACDecoder {
 public:
  int32_t HwAACCreateDecoder(int32_t sample_rate) override {
    // Needed later for the header of each frame, not for creating or starting the decoder.
    sample_rate_ = sample_rate;
    return VoctaRtcFDKAAC_CreateDecoder(Out(decoder_), true);
  }
  int32_t HwAACDecoderInit() override {
    // Refuses when creation failed or the decoder was freed.
    return decoder_ == nullptr ? -1 : VoctaRtcFDKAAC_DecoderInit(decoder_.get(), kMono);
  }
  void HwAACFreeDecoder() override { decoder_.reset(); }
  int32_t HwAACDecode(std::span<const uint8_t> payload, std::span<int16_t> samples) override {
    if (decoder_ == nullptr) return -1;
    // A local object, so that its bytes last until the library has decoded them.
    const AdtsFrame frame(payload, sample_rate_, kMono);
    int16_t speech_type;
    return VoctaRtcFDKAAC_Decode(decoder_.get(), frame.bytes().data(),
                                 static_cast<int32_t>(frame.bytes().size()),
                                 static_cast<int32_t>(samples.size()), samples.data(), &speech_type);
  }

 private:
  CodecHandle<AacDecInst, VoctaRtcFDKAAC_FreeDecoder> decoder_;
  int32_t sample_rate_ = 0;
};

}  // namespace

std::unique_ptr<ACMHwAACEncoder> ACMHwAACEncoder::Create() { return std::make_unique<LibraryEncoder>(); }
// The caller owns the new object, which refuses to decode until HwAACCreateDecoder has succeeded.
std::unique_ptr<ACMHwAACDecoder> ACMHwAACDecoder::Create() { return std::make_unique<LibraryDecoder>(); }

}  // namespace VoctaRTC
