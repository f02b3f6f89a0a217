/*
 * Wraps the C functions of many codecs in the one AudioDecoder interface and picks the wrapper for
 * a kind. CreateAudioDecoder finds the kind in kKinds and calls its factory, whose constructor
 * makes the codec's instance; the caller then runs Init before decoding. A typical Decode checks
 * the sizes with Fits, lets Call run the C function and translate its speech type, and returns the
 * samples of all channels together, or a negative value. PacketDuration, in contrast, counts the
 * samples of one channel. kKinds also gives the sample rates from which the speech codecs work out
 * their frame size.
 */
#include "modules/audio_coding/codecs/audio_decoder.h"

#include <algorithm>

#include "codecs/cng/vrtc_cng.h"
#include "codecs/codec_handle.h"
#include "codecs/g711/g711_interface.h"
#include "codecs/g722/g722_interface.h"
#include "codecs/hvxc/hvxc_interface.h"
#include "codecs/opus/opus_interface.h"
#include "codecs/oqta/oqta_interface.h"
#include "codecs/pcm16b/pcm16b.h"
#include "codecs/silk/silk_interface.h"
#include "modules/audio_coding/codecs/audio_decoder_aac.h"

namespace VoctaRTC {
namespace {

using SpeechType = AudioDecoder::SpeechType;

// Codecs count in 16 bits. `samples` is what the payload decodes into at most.
bool Fits(std::span<const uint8_t> payload, size_t samples, std::span<int16_t> decoded) {
  // A payload above 32767 bytes would turn negative in the casts to int16_t that follow this
  // check.
  return payload.size() <= INT16_MAX && samples <= decoded.size();
}

// Calls a codec's function, whose last argument tells the kind of sound.
template <typename Function, typename... Arguments>
int Call(SpeechType* type, Function decode, Arguments... arguments) {
  // Starts as 1, which ConvertSpeechType takes for speech, in case the codec doesn't set it. The
  // type is written even when decoding fails, while the count is passed on as it is.
  int16_t speech_type = 1;
  const int count = decode(arguments..., &speech_type);
  *type = AudioDecoder::ConvertSpeechType(speech_type);
  return count;
}

// Codecs of a fixed number of bytes for each sample.
template <auto kDecode, size_t kBytes>
class AudioDecoderPcm : public AudioDecoder {
 public:
  explicit AudioDecoderPcm(NetEqDecoder kind, size_t channels = 1) : AudioDecoder(kind, channels) {}

  int Init() override { return 0; }
  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override {
    *type = kSpeechTypeSpeech;
    // All channels count here: 640 bytes at two bytes each need room for 320 samples, be it mono
    // or stereo.
    if (!Fits(payload, payload.size() / kBytes, decoded)) return -1;
    // These codecs are called without a state, hence the nullptr. Interleaved channels need no
    // special care, as each sample is decoded by itself.
    return Call(type, kDecode, nullptr, payload.data(), static_cast<int16_t>(payload.size()), decoded.data());
  }
  int PacketDuration(std::span<const uint8_t> payload) override {
    // Divided by the channels too: 640 bytes of 16-bit stereo last for 640 / (2 * 2) = 160
    // samples.
    return static_cast<int>(payload.size() / (kBytes * channels()));
  }
};

using AudioDecoderPcmU = AudioDecoderPcm<VoctaRtcG711_DecodeU, 1>;
using AudioDecoderPcmA = AudioDecoderPcm<VoctaRtcG711_DecodeA, 1>;
using AudioDecoderPcm16B = AudioDecoderPcm<VoctaRtcPcm16b_DecodeW16, 2>;

using G722Decoder = CodecHandle<G722DecInst, VoctaRtcG722_FreeDecoder>;

class AudioDecoderG722 : public AudioDecoder {
 public:
  explicit AudioDecoderG722(NetEqDecoder kind) : AudioDecoder(kind) {
    VoctaRtcG722_CreateDecoder(Out(decoder_));
  }

  int Init() override { return VoctaRtcG722_DecoderInit(decoder_.get()); }
  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override {
    *type = kSpeechTypeSpeech;
    // Each byte gives two samples, so 160 bytes need room for 320, which is 20 ms at 16 kHz. The
    // handle is tested here because the constructor can't report that it got no decoder.
    if (decoder_ == nullptr || !Fits(payload, 2 * payload.size(), decoded)) return -1;
    return Call(type, VoctaRtcG722_Decode, decoder_.get(), payload.data(),
                static_cast<int16_t>(payload.size()), decoded.data());
  }
  int PacketDuration(std::span<const uint8_t> payload) override {
    return static_cast<int>(2 * payload.size());
  }

 private:
  G722Decoder decoder_;
};

// Bytes come in pairs that hold the upper halves of a left and a right one, then the lower halves.
class AudioDecoderG722Stereo : public AudioDecoder {
 public:
  explicit AudioDecoderG722Stereo(NetEqDecoder kind) : AudioDecoder(kNetEqG722, 2) {
    for (G722Decoder& decoder : decoders_) VoctaRtcG722_CreateDecoder(Out(decoder));
  }

  int Init() override {
    // Stops at the first decoder that fails, so after -1 the right one may not have been
    // initialised at all.
    const bool ready = std::ranges::all_of(
        decoders_, [](const G722Decoder& decoder) { return VoctaRtcG722_DecoderInit(decoder.get()) == 0; });
    return ready ? 0 : -1;
  }

  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override {
    *type = kSpeechTypeSpeech;
    // An odd last byte is left out: 321 bytes make 160 pairs and 640 samples. Each pair holds one
    // code for each channel, and each code gives two samples.
    const size_t pairs = payload.size() / 2;
    if (!decoders_[0] || !decoders_[1] || !Fits(payload, 4 * pairs, decoded)) return -1;
    for (size_t i = 0; i < pairs; ++i) {
      const uint8_t upper = payload[2 * i], lower = payload[2 * i + 1];
      // For the bytes 0xAB and 0xCD the left code is 0xAC and the right one 0xBD. The cast cuts
      // off what the shift pushes above eight bits.
      const uint8_t codes[2] = {static_cast<uint8_t>((upper & 0xF0) | lower >> 4),
                                static_cast<uint8_t>(upper << 4 | (lower & 0x0F))};
      for (size_t channel = 0; channel < 2; ++channel) {
        int16_t samples[2];
        // Goes byte by byte, with a decoder for each channel, because G.722 predicts from earlier
        // samples and the two channels must not mix their states.
        Call(type, VoctaRtcG722_Decode, decoders_[channel].get(), &codes[channel], int16_t{1}, samples);
        // Interleaves the result: for the first pair, left goes to places 0 and 2 and right to 1
        // and 3.
        decoded[4 * i + channel] = samples[0];
        decoded[4 * i + 2 + channel] = samples[1];
      }
    }
    return static_cast<int>(4 * pairs);
  }

  // Two samples for each byte, shared by two channels: 320 bytes last for 320 samples.
  int PacketDuration(std::span<const uint8_t> payload) override { return static_cast<int>(payload.size()); }

 private:
  G722Decoder decoders_[2];  // left, right
};

class AudioDecoderOpus : public AudioDecoder {
 public:
  explicit AudioDecoderOpus(NetEqDecoder kind)
      : AudioDecoder(kind, kind == kNetEqOpus2ch ? 2 : 1),
        // 32 kHz frames were coded as if they were at 16 kHz and twice as long.
        sample_rate_(kind == kNetEqOpusFb ? 48000 : 16000) {
    // For kNetEqOpusSwb the decoder thus runs at 16000 although the table says 32000. A packet
    // that Opus counts as 40 ms gives 640 samples, which are 20 ms at 32 kHz.
    VoctaRtcOpus_DecoderCreate(Out(decoder_), sample_rate_, static_cast<int32_t>(channels()));
  }

  int Init() override { return VoctaRtcOpus_DecoderInit(decoder_.get()); }

  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override {
    // Without a payload the decoder goes on with its noise, for as long as its last frame.
    const int duration = payload.empty() ? VoctaRtcOpus_kMaxSamples : PacketDuration(payload);
    // For an empty payload the duration is only an upper bound for the room check, so `decoded`
    // must be able to hold VoctaRtcOpus_kMaxSamples for each channel. The count that comes back is
    // the real one.
    return Decode(VoctaRtcOpus_Decode, duration, payload, decoded, type);
  }
  int DecodeRedundant(std::span<const uint8_t> payload, std::span<int16_t> decoded,
                      SpeechType* type) override {
    // A whole payload that was sent again, rather than one that repeats another's frame.
    if (!PacketHasFec(payload)) return Decode(payload, decoded, type);
    // The room is judged by the length of the repeated frame, not by that of the packet's own
    // sound.
    return Decode(VoctaRtcOpus_DecodeFec, PacketDurationRedundant(payload), payload, decoded, type);
  }

  int PacketDuration(std::span<const uint8_t> payload) override {
    // 20 ms are 960 samples at 48 kHz; Scale makes 960 * 16 / 48 = 320 of them at 16 kHz and
    // leaves them at 960 for 48 kHz.
    return Scale(VoctaRtcOpus_DurationEst(decoder_.get(), payload.data(), Length(payload)));
  }
  int PacketDurationRedundant(std::span<const uint8_t> payload) const override {
    return Scale(VoctaRtcOpus_FecDurationEst(payload.data(), Length(payload)));
  }
  bool PacketHasFec(std::span<const uint8_t> payload) const override {
    // Any answer other than 1 counts as no FEC, and DecodeRedundant then decodes the payload as a
    // normal one.
    return VoctaRtcOpus_PacketHasFec(payload.data(), Length(payload)) == 1;
  }

 private:
  static int32_t Length(std::span<const uint8_t> payload) { return static_cast<int32_t>(payload.size()); }

  // Durations are counted at 48 kHz.
  int Scale(int samples) const { return samples * (sample_rate_ / 1000) / 48; }

  int Decode(decltype(VoctaRtcOpus_Decode) decode, int duration, std::span<const uint8_t> payload,
             std::span<int16_t> decoded, SpeechType* type) {
    *type = kSpeechTypeSpeech;
    // A negative duration, should the estimate fail, becomes a huge size in this call and is
    // refused.
    if (!Fits(payload, duration * channels(), decoded)) return -1;
    const int count = Call(type, decode, decoder_.get(), payload.data(), static_cast<int16_t>(payload.size()),
                           decoded.data());
    // Opus counts the samples of one channel, while callers expect all: 320 in stereo become 640.
    // Zero and errors pass unchanged.
    return count > 0 ? count * static_cast<int>(channels()) : count;
  }

  const int32_t sample_rate_;
  CodecHandle<OpusDecInst, VoctaRtcOpus_DecoderFree> decoder_;
};

// Speech codecs, whose every payload is one frame of 20 ms.
template <typename Instance, auto kFree, auto kDecode>
class AudioDecoderSpeech : public AudioDecoder {
 public:
  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override {
    *type = kSpeechTypeSpeech;
    // The room needed depends on the kind alone and not on the payload, since each payload is one
    // frame.
    if (decoder_ == nullptr || !Fits(payload, FrameSamples(), decoded)) return -1;
    return Call(type, kDecode, decoder_.get(), payload.data(), static_cast<int16_t>(payload.size()),
                decoded.data());
  }

 protected:
  explicit AudioDecoderSpeech(NetEqDecoder kind) : AudioDecoder(kind) {}

  // A fiftieth of a second: 160 samples at 8 kHz, 320 at 16 kHz and 640 at 32 kHz. The rate comes
  // from kKinds, so a new speech codec needs a right row there.
  size_t FrameSamples() const { return static_cast<size_t>(CodecSampleRateHz(codec_type()) / 50); }

  CodecHandle<Instance, kFree> decoder_;
};

class AudioDecoderSilk
    : public AudioDecoderSpeech<SilkDecInst, VoctaRtcSilk_FreeDecoder, VoctaRtcSilk_Decode> {
 public:
  explicit AudioDecoderSilk(NetEqDecoder kind) : AudioDecoderSpeech(kind) {
    VoctaRtcSilk_CreateDecoder(Out(decoder_), CodecSampleRateHz(kind));
  }

  int Init() override { return decoder_ == nullptr ? -1 : VoctaRtcSilk_DecoderInit(decoder_.get()); }
  bool HasDecodePlc() const override { return true; }
  int DecodePlc(int frames, std::span<int16_t> decoded) override {
    if (decoder_ == nullptr || decoded.size() < FrameSamples()) return -1;
    // Makes one frame whatever `frames` asks for, which is why room for one frame is enough.
    return VoctaRtcSilk_DecodePLC(decoder_.get(), decoded.data(), 1);
  }
};

class AudioDecoderOqta
    : public AudioDecoderSpeech<OqtaDecoderInst, VoctaRtcOqta_FreeDecoder, VoctaRtcOqta_Decode> {
 public:
  explicit AudioDecoderOqta(NetEqDecoder kind) : AudioDecoderSpeech(kind) {
    // The rate has to fit into 16 signed bits. The rows that use this class have 16000 and 32000;
    // 48000 would not fit.
    VoctaRtcOqta_CreateDecoder(Out(decoder_), static_cast<int16_t>(CodecSampleRateHz(kind)));
  }

  int Init() override { return decoder_ == nullptr ? -1 : VoctaRtcOqta_DecoderInit(decoder_.get()); }
};

class AudioDecoderHvxc
    : public AudioDecoderSpeech<HvxcDecInst, VoctaRtcHvxc_FreeDecoder, VoctaRtcHvxc_Decode> {
 public:
  explicit AudioDecoderHvxc(NetEqDecoder kind) : AudioDecoderSpeech(kind) {
    VoctaRtcHvxc_CreateDecoder(Out(decoder_));
  }

  int Init() override {
    // Only Init tells the codec which of the two kinds it is, so it has to run before the first
    // Decode.
    return VoctaRtcHvxc_DecoderInit(decoder_.get(), codec_type() == kNetEqHvxc4k ? 4000 : 2000);
  }
};

// Only keeps the state from which the jitter buffer makes noise.
class AudioDecoderCng : public AudioDecoder {
 public:
  // Init has to run on this state before it is used through CngState.
  explicit AudioDecoderCng(NetEqDecoder kind) : AudioDecoder(kind) { VrtcCng_CreateDec(Out(decoder_)); }

  int Init() override { return decoder_ == nullptr ? -1 : VrtcCng_InitDec(decoder_.get()); }
  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override {
    *type = kSpeechTypeComfortNoise;
    // Nothing is written to `decoded`. The noise comes from the state that CngState hands out, so
    // a caller must not take this -1 for a broken payload.
    return -1;
  }
  int IncomingPacket(std::span<const uint8_t> payload, uint16_t sequence_number, uint32_t rtp_timestamp,
                     uint32_t arrival_timestamp) override {
    return -1;
  }
  // The state still belongs to this object: the pointer must not be freed and ends with the
  // decoder.
  CngDecoderInst* CngState() override { return decoder_.get(); }

 private:
  CodecHandle<CngDecoderInst, VrtcCng_FreeDec> decoder_;
};

using Factory = std::unique_ptr<AudioDecoder> (*)(NetEqDecoder kind);

template <typename Decoder>
std::unique_ptr<AudioDecoder> Create(NetEqDecoder kind) {
  return std::make_unique<Decoder>(kind);
}

// Some decoders of several interleaved channels report the kind for one channel.
template <typename Decoder, NetEqDecoder kKind, size_t kChannels>
std::unique_ptr<AudioDecoder> CreateMultiChannel(NetEqDecoder kind) {
  // The kind from the table is ignored in favour of kKind. So kNetEqPcmu2ch makes a decoder of
  // kind kNetEqPcmu with two channels, while kNetEqPcm16b2ch keeps its own kind.
  return std::make_unique<Decoder>(kKind, kChannels);
}

// One row of the table. A sample_rate of -1 goes with the kinds that have no factory.
struct Kind {
  NetEqDecoder kind;
  int sample_rate;
  Factory create;
};

// Kinds without a decoder of their own have no factory.
constexpr Kind kKinds[] = {
    {kNetEqPcmu, 8000, Create<AudioDecoderPcmU>},
    {kNetEqPcma, 8000, Create<AudioDecoderPcmA>},
    {kNetEqPcmu2ch, 8000, CreateMultiChannel<AudioDecoderPcmU, kNetEqPcmu, 2>},
    {kNetEqPcma2ch, 8000, CreateMultiChannel<AudioDecoderPcmA, kNetEqPcma, 2>},
    {kNetEqPcm16b, 8000, Create<AudioDecoderPcm16B>},
    {kNetEqPcm16bWb, 16000, Create<AudioDecoderPcm16B>},
    {kNetEqPcm16bSwb32, 32000, Create<AudioDecoderPcm16B>},
    {kNetEqPcm16bSwb48, 48000, Create<AudioDecoderPcm16B>},
    {kNetEqPcm16b2ch, 8000, CreateMultiChannel<AudioDecoderPcm16B, kNetEqPcm16b2ch, 2>},
    {kNetEqPcm16bWb2ch, 16000, CreateMultiChannel<AudioDecoderPcm16B, kNetEqPcm16bWb2ch, 2>},
    {kNetEqPcm16bSwb32_2ch, 32000, CreateMultiChannel<AudioDecoderPcm16B, kNetEqPcm16bSwb32_2ch, 2>},
    {kNetEqPcm16bSwb48_2ch, 48000, CreateMultiChannel<AudioDecoderPcm16B, kNetEqPcm16bSwb48_2ch, 2>},
    {kNetEqPcm16b5ch, 8000, CreateMultiChannel<AudioDecoderPcm16B, kNetEqPcm16b5ch, 5>},
    {kNetEqG722, 16000, Create<AudioDecoderG722>},
    {kNetEqG722_2ch, 16000, Create<AudioDecoderG722Stereo>},
    {kNetEqRed, -1, nullptr},
    {kNetEqAvt, -1, nullptr},
    {kNetEqCngNb, 8000, Create<AudioDecoderCng>},
    {kNetEqCngWb, 16000, Create<AudioDecoderCng>},
    {kNetEqCngSwb32, 32000, Create<AudioDecoderCng>},
    {kNetEqCngSwb48, 32000, Create<AudioDecoderCng>},
    {kNetEqExternal, -1, nullptr},
    {kNetEqOpus, 16000, Create<AudioDecoderOpus>},
    {kNetEqOpus2ch, 16000, Create<AudioDecoderOpus>},
    {kNetEqOpusSwb, 32000, Create<AudioDecoderOpus>},
    {kNetEqOpusFb, 48000, Create<AudioDecoderOpus>},
    {kNetEqSilk, 8000, Create<AudioDecoderSilk>},
    {kNetEqSilkWb, 16000, Create<AudioDecoderSilk>},
    {kNetEqOqta, 16000, Create<AudioDecoderOqta>},
    {kNetEqRyxa, 32000, Create<AudioDecoderOqta>},
    {kNetEqHvxc2k, 8000, Create<AudioDecoderHvxc>},
    {kNetEqHvxc4k, 8000, Create<AudioDecoderHvxc>},
    {kNetEqHeaac, 32000, Create<AudioDecoderFdkaac>},
    {kNetEqHeaac2ch, 48000, Create<AudioDecoderFdkaac>},
    {kNetEqHwaac, 32000, Create<AudioDecoderHwaac>},
    {kNetEqAaclc, 48000, Create<AudioDecoderHwaac>},
    {kNetEqAaclc2ch, 48000, Create<AudioDecoderHwaac>},
};

const Kind* Find(NetEqDecoder kind) {
  const auto* const found = std::ranges::find(kKinds, kind, &Kind::kind);
  // Turns the end of the table into nullptr, so that the callers need not know the table's bounds.
  return found == std::end(kKinds) ? nullptr : found;
}

}  // namespace

std::unique_ptr<AudioDecoder> AudioDecoder::CreateAudioDecoder(NetEqDecoder kind) {
  const Kind* const found = Find(kind);
  // Gives null both for a kind that isn't in the table and for one without a factory. Init is left
  // to the caller, who owns the result.
  return found == nullptr || found->create == nullptr ? nullptr : found->create(kind);
}

// True for kNetEqRed, kNetEqAvt and kNetEqExternal as well, though CreateAudioDecoder gives null
// for them. Support here doesn't promise a decoder.
bool AudioDecoder::CodecSupported(NetEqDecoder kind) { return Find(kind) != nullptr; }

int AudioDecoder::CodecSampleRateHz(NetEqDecoder kind) {
  const Kind* const found = Find(kind);
  // -1 can mean an unknown kind or a known one without a rate, such as kNetEqRed.
  return found == nullptr ? -1 : found->sample_rate;
}

AudioDecoder::SpeechType AudioDecoder::ConvertSpeechType(int16_t type) {
  // Only 2 means comfort noise. Every other value, even one that a codec shouldn't give, is taken
  // for speech.
  return type == 2 ? kSpeechTypeComfortNoise : kSpeechTypeSpeech;
}

}  // namespace VoctaRTC
