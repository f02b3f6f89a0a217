// libavcodec is the judge.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "codecs/g722/g722_codec.h"
#include "codecs/g722/g722_interface.h"

namespace {

// The libav functions take the address of a pointer and set it to null, while unique_ptr hands
// over the pointer itself; the parameter `object` serves as the variable they clear.
template <auto kFree>
struct Free {
  void operator()(auto* object) const { kFree(&object); }
};
using Context = std::unique_ptr<AVCodecContext, Free<avcodec_free_context>>;
using Frame = std::unique_ptr<AVFrame, Free<av_frame_free>>;
using Packet = std::unique_ptr<AVPacket, Free<av_packet_free>>;

Context Open(const AVCodec* codec) {
  Context context(avcodec_alloc_context3(codec));
  context->sample_rate = 16000;
  context->sample_fmt = AV_SAMPLE_FMT_S16;
  context->frame_size = 320;
  av_channel_layout_default(&context->ch_layout, 1);
  EXPECT_EQ(avcodec_open2(context.get(), codec, nullptr), 0);
  return context;
}

std::vector<int16_t> JudgeDecodes(const std::vector<uint8_t>& codes, int bits_per_code = 8) {
  const Context context = Open(avcodec_find_decoder(AV_CODEC_ID_ADPCM_G722));
  av_opt_set_int(context->priv_data, "bits_per_codeword", bits_per_code, 0);
  const Packet packet(av_packet_alloc());
  const Frame frame(av_frame_alloc());
  // The whole stream goes in as one packet, while Decode feeds blocks of 160 codes: equal results
  // also show that the state carries over between calls.
  av_new_packet(packet.get(), static_cast<int>(codes.size()));
  std::ranges::copy(codes, packet->data);
  EXPECT_EQ(avcodec_send_packet(context.get(), packet.get()), 0);
  EXPECT_EQ(avcodec_receive_frame(context.get(), frame.get()), 0);
  const auto* const samples = reinterpret_cast<const int16_t*>(frame->data[0]);
  // Copies the samples out before the frame, and its buffer with it, is freed.
  return {samples, samples + frame->nb_samples};
}

std::vector<uint8_t> JudgeEncodes(std::vector<int16_t> samples) {
  const Context context = Open(avcodec_find_encoder(AV_CODEC_ID_ADPCM_G722));
  const Packet packet(av_packet_alloc());
  const Frame frame(av_frame_alloc());
  std::vector<uint8_t> codes;
  for (size_t i = 0; i < samples.size(); i += 320) {
    // av_frame_unref below resets the frame, so its fields are set anew in each round, and before
    // av_frame_get_buffer, which works out the size from them. The length of `samples` must be a
    // multiple of 320.
    frame->nb_samples = 320;
    frame->format = AV_SAMPLE_FMT_S16;
    frame->sample_rate = 16000;
    av_channel_layout_default(&frame->ch_layout, 1);
    av_frame_get_buffer(frame.get(), 0);
    std::copy_n(&samples[i], 320, reinterpret_cast<int16_t*>(frame->data[0]));
    EXPECT_EQ(avcodec_send_frame(context.get(), frame.get()), 0);
    av_frame_unref(frame.get());
    while (avcodec_receive_packet(context.get(), packet.get()) == 0) {
      codes.insert(codes.end(), packet->data, packet->data + packet->size);
      av_packet_unref(packet.get());
    }
  }
  return codes;
}

// One encoder takes the samples in blocks of 320, so `samples` must hold whole blocks.
std::vector<uint8_t> Encode(const std::vector<int16_t>& samples) {
  G722EncInst* encoder;
  EXPECT_EQ(VoctaRtcG722_CreateEncoder(&encoder), 0);
  EXPECT_EQ(VoctaRtcG722_EncoderInit(encoder), 0);
  std::vector<uint8_t> codes(samples.size() / 2);
  for (size_t i = 0; i < samples.size(); i += 320) {
    EXPECT_EQ(VoctaRtcG722_Encode(encoder, &samples[i], 320, &codes[i / 2]), 160);
  }
  VoctaRtcG722_FreeEncoder(encoder);
  return codes;
}

std::vector<int16_t> Decode(const std::vector<uint8_t>& codes) {
  G722DecInst* decoder;
  EXPECT_EQ(VoctaRtcG722_CreateDecoder(&decoder), 0);
  EXPECT_EQ(VoctaRtcG722_DecoderInit(decoder), 0);
  std::vector<int16_t> samples(codes.size() * 2);
  // Each block of 160 codes fills 320 samples, so the second block, at code 160, starts at sample
  // 320.
  for (size_t i = 0; i < codes.size(); i += 160) {
    int16_t speech_type;
    EXPECT_EQ(VoctaRtcG722_Decode(decoder, &codes[i], 160, &samples[2 * i], &speech_type), 320);
  }
  VoctaRtcG722_FreeDecoder(decoder);
  return samples;
}

// A sweep with noise that swells up to clipping.
std::vector<int16_t> Sweep() {
  std::mt19937 random(1);
  std::normal_distribution<double> noise;
  std::vector<int16_t> samples(320 * 200);
  for (size_t i = 0; i < samples.size(); ++i) {
    const double t = double(i) / double(samples.size());
    const double level = 40000 * t * t;
    // The phase is pi * i * i / (2 * size), so the frequency climbs from 0 to half the sample
    // rate, 8 kHz, and both bands get their turn. The level passes 32767 at about t = 0.905, so
    // the peaks in the last tenth clip.
    const double x = level * (std::sin(M_PI * t * double(i) / 2) + 0.1 * noise(random));
    samples[i] = static_cast<int16_t>(std::clamp(x, -32768.0, 32767.0));
  }
  return samples;
}

TEST(G722, DecodesLikeTheJudge) {
  std::mt19937 random(1);
  // Random bytes also reach codes that the encoder doesn't make, such as 0 to 3 in the low band.
  std::vector<uint8_t> any_codes(160 * 500);
  for (uint8_t& code : any_codes) code = static_cast<uint8_t>(random());
  EXPECT_EQ(Decode(any_codes), JudgeDecodes(any_codes));

  const std::vector<uint8_t> codes = Encode(Sweep());
  EXPECT_EQ(Decode(codes), JudgeDecodes(codes));
}

TEST(G722, EncodesLikeTheJudge) {
  const std::vector<int16_t> samples = Sweep();
  EXPECT_EQ(Encode(samples), JudgeEncodes(samples));
}

struct Release {
  void operator()(G722EncInst* encoder) const { VoctaRtc_g722_encode_release(encoder); }
  void operator()(G722DecInst* decoder) const { VoctaRtc_g722_decode_release(decoder); }
};

std::vector<uint8_t> EncodeAt(int rate, int options, const std::vector<int16_t>& samples) {
  const std::unique_ptr<G722EncInst, Release> encoder(VoctaRtc_g722_encode_init(nullptr, rate, options));
  // One byte for each sample is the most that is needed, at 8 kHz; the buffer is then cut to the
  // bytes written.
  std::vector<uint8_t> codes(samples.size());
  codes.resize(VoctaRtc_g722_encode(encoder.get(), codes.data(), samples.data(), int(samples.size())));
  return codes;
}

std::vector<int16_t> DecodeAt(int rate, int options, const std::vector<uint8_t>& codes) {
  const std::unique_ptr<G722DecInst, Release> decoder(VoctaRtc_g722_decode_init(nullptr, rate, options));
  // Packed 6-bit codes give the most samples: three bytes hold four codes, which make eight
  // samples, so room for three per byte is enough.
  std::vector<int16_t> samples(codes.size() * 3);
  samples.resize(VoctaRtc_g722_decode(decoder.get(), samples.data(), codes.data(), int(codes.size())));
  return samples;
}

TEST(G722, LowerRatesLeaveOutTheLastBits) {
  const std::vector<int16_t> sweep = Sweep();
  for (const int bits : {6, 7}) {
    SCOPED_TRACE(bits);
    const int rate = bits * 8000;
    const std::vector<uint8_t> codes = EncodeAt(rate, 0, sweep);
    ASSERT_EQ(codes.size(), sweep.size() / 2);
    std::vector<uint8_t> for_the_judge = codes;  // it wants them at the upper end of a byte
    for (uint8_t& code : for_the_judge) code = static_cast<uint8_t>(code << (8 - bits));
    const std::vector<int16_t> decoded = DecodeAt(rate, 0, codes);
    EXPECT_EQ(decoded, JudgeDecodes(for_the_judge, bits));

    const std::vector<uint8_t> packed = EncodeAt(rate, kG722Packed, sweep);
    // The 32000 codes make exactly 24000 bytes at 6 bits and 28000 at 7, so no bits stay behind in
    // the encoder.
    EXPECT_EQ(packed.size(), codes.size() * bits / 8);
    EXPECT_EQ(DecodeAt(rate, kG722Packed, packed), decoded);
  }
}

TEST(G722, NarrowSoundNeedsNoHighBand) {
  std::vector<int16_t> sound(800);
  for (size_t i = 0; i < sound.size(); ++i) sound[i] = static_cast<int16_t>(8000 * std::sin(0.3 * double(i)));
  const std::vector<uint8_t> codes = EncodeAt(64000, kG722At8kHz, sound);
  ASSERT_EQ(codes.size(), sound.size());
  // Both upper bits set stand for the high band's small positive difference, which the encoder
  // puts in when it has no high band.
  EXPECT_TRUE(std::ranges::all_of(codes, [](uint8_t code) { return code >> 6 == 3; }));
  const std::vector<int16_t> decoded = DecodeAt(64000, kG722At8kHz, codes);
  ASSERT_EQ(decoded.size(), sound.size());
  // No mirror filter runs at 8 kHz, so the samples line up without a delay. The first 100 are left
  // out, while the step size grows from its least value.
  for (size_t i = 100; i < sound.size(); ++i) EXPECT_NEAR(decoded[i], sound[i], 500) << i;
}

}  // namespace
