extern "C" {
#include <libavcodec/avcodec.h>
}

#include <gtest/gtest.h>
#include <opus.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <random>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "codecs/aac/aac_interface.h"
#include "codecs/aac/adts_frame.h"
#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/codecs/acm_generic_codec.h"
#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "testing/codec_checks/codec_checks.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC::acm2 {
namespace {

// What one call of Encode gave. A result of 0 means that the packet isn't full yet. A result of 1
// with kEncodingNothing stands for a full packet that is left out, and a negative result is an
// error.
struct Payload {
  std::vector<uint8_t> bytes;
  int32_t result;
  uint32_t timestamp;
  VrtcACMEncodingType type;
};

// A sender with one codec, fed with 10 ms blocks as in a call.
class Sender {
 public:
  // Takes the first table entry that fits, where -1 accepts any frequency or rate and a packet
  // size of 0 keeps that of the table. Unlike the lookup in the database, the name must match in
  // upper and lower case.
  explicit Sender(const char* name, int frequency = -1, int packet_size = 0, int rate = -1) {
    for (int32_t id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
      CodecInst codec;
      ACMCodecDB::Codec(id, &codec);
      if (std::string(codec.name) == name && (frequency == -1 || frequency == codec.frequency) &&
          (rate == -1 || rate == codec.rate)) {
        params_.codec = codec;
        id_ = id;
        break;
      }
    }
    // Changed before the encoder is created, so that creation and init see the same size.
    if (packet_size > 0) params_.codec.packet_size = packet_size;
    encoder_ = ACMCodecDB::CreateCodecInstance(params_.codec);
    EXPECT_EQ(encoder_->InitEncoder(&params_, false), 0) << name;
  }

  const CodecInst& codec() const { return params_.codec; }
  ACMGenericCodec& encoder() { return *encoder_; }
  // Samples of one channel in 10 ms; stereo callers multiply it by the channels.
  int block() const { return codec().frequency / 100; }
  // Uses the id found by the constructor, so the decoder belongs to the same table entry as the
  // encoder.
  std::unique_ptr<AudioDecoder> NewDecoder() const {
    auto decoder = AudioDecoder::CreateAudioDecoder(ACMCodecDB::NetEQDecoders()[id_]);
    EXPECT_EQ(decoder->Init(), 0);
    return decoder;
  }

  // Adds one block and tries to encode once. Where a packet holds several blocks, only the call
  // that completes it gives a payload; where a block holds several packets, the rest must be
  // fetched with Encode.
  Payload Send(std::span<const int16_t> samples) {
    EXPECT_EQ(encoder_->Add10MsData(timestamp_, samples), 0);
    timestamp_ += static_cast<uint32_t>(block());
    return Encode();
  }
  Payload Encode() {
    Payload payload;
    payload.bytes.resize(ACMGenericCodec::kMaxPayloadBytes);
    payload.result = encoder_->Encode(payload.bytes, &payload.timestamp, &payload.type);
    // Cuts the buffer to what was written. An error is negative and would turn into a huge size
    // without the max.
    payload.bytes.resize(std::max(payload.result, 0));
    return payload;
  }

 private:
  VrtcACMCodecParams params_;
  int32_t id_ = 0;
  // Doesn't start at 0, so a payload that merely lacks its timestamp would be noticed.
  uint32_t timestamp_ = 1000;
  std::unique_ptr<ACMGenericCodec> encoder_;
};

// Voice-like: a buzz whose pitch wanders, a little higher in the second channel.
std::vector<int16_t> Voice(int rate, int channels, double seconds) {
  // Rounds down before multiplying, so every channel gets the same number of samples.
  std::vector<int16_t> samples(static_cast<size_t>(rate * seconds) * channels);
  for (size_t i = 0; i < samples.size(); ++i) {
    // The integer division gives all channels of one moment the same time.
    const double t = double(i / channels) / rate;
    // The sine term moves the pitch by up to 4 pi, about 12.6 Hz, to either side: 137 to 163 Hz in
    // the first channel and 197 to 223 Hz in the second.
    const double phase = 2 * M_PI * ((i % channels == 0 ? 150 : 210) * t + 2 * std::sin(2 * M_PI * t));
    double x = 0;
    for (int harmonic = 1; harmonic < 12; ++harmonic) {
      x += std::sin(harmonic * phase + harmonic * harmonic) / harmonic;
    }
    // The eleven harmonics add up to at most 1 + 1/2 + ... + 1/11, about 3.02, so no sample
    // exceeds 12080 and the cast can't overflow.
    samples[i] = static_cast<int16_t>(4000 * x);
  }
  return samples;
}

// Takes one channel out of interleaved samples; channel counts from 0.
std::vector<int16_t> Channel(const std::vector<int16_t>& samples, size_t channels, size_t channel) {
  std::vector<int16_t> one;
  for (size_t i = channel; i < samples.size(); i += channels) one.push_back(samples[i]);
  return one;
}

// The likeness of two sounds, at the delay where they are most alike. 1 is the same sound.
double Likeness(const std::vector<int16_t>& sent, const std::vector<int16_t>& heard, int most_delay) {
  // Starting at 0 means that a sound with its sign reversed counts as not alike at all.
  double best = 0;
  const size_t start = sent.size() / 3;  // codecs take time to settle
  for (size_t delay = 0; delay < size_t(most_delay) && delay < heard.size(); ++delay) {
    // The energies start at 1, so that silence doesn't divide by zero.
    double both = 0, one = 1, two = 1;
    // Comparing only each 13th sample keeps the search over all delays short.
    for (size_t i = start; i + delay < heard.size() && i < sent.size(); i += 13) {
      both += double(sent[i]) * heard[i + delay];
      one += double(sent[i]) * sent[i];
      two += double(heard[i + delay]) * heard[i + delay];
    }
    // Dividing by both energies takes out the loudness: the same sound at half the volume still
    // comes to about 1.
    best = std::max(best, both / std::sqrt(one * two));
  }
  return best;
}

TEST(Codecs, SpeechComesBack) {
  constexpr double kSeconds = 1.5;
  const struct {
    const char* name;
    int frequency;
    double likeness;
    int most_delay_ms;  // beyond that of the packet
  } cases[] = {{"L16", 8000, 0.9999, 1}, {"L16", 16000, 0.9999, 1},   {"L16", 32000, 0.9999, 1},
               {"G722", -1, 0.99, 2},    {"G722_2ch", -1, 0.99, 2},   {"OPUS", -1, 0.8, 10},
               {"OPUSSWB", -1, 0.5, 10}, {"OPUSFB", -1, 0.85, 10},    {"SILK", -1, 0.6, 10},
               {"SILKWB", -1, 0.6, 10},  {"OQTA", -1, 0.5, 10},       {"RYXA", -1, 0.6, 10},
               {"HEAAC", -1, 0.9, 220},  {"HEAAC_2ch", -1, 0.9, 150}, {"HWAAC", -1, 0.95, 100},
               {"AACLC", -1, 0.95, 70},  {"AACLC_2ch", -1, 0.95, 70}};
  for (const auto& [name, frequency, likeness, most_delay_ms] : cases) {
    SCOPED_TRACE(name);
    Sender sender(name, frequency);
    const auto decoder = sender.NewDecoder();
    const size_t channels = decoder->channels();
    const std::vector<int16_t> voice = Voice(sender.codec().frequency, static_cast<int>(channels), kSeconds);
    const size_t block = sender.block() * channels;
    // Room for 5760 samples of each channel, which is 120 ms at 48 kHz and so more than one
    // packet.
    std::vector<int16_t> heard, decoded(5760 * channels);
    for (size_t i = 0; i + block <= voice.size(); i += block) {
      const Payload payload = sender.Send(std::span(voice).subspan(i, block));
      ASSERT_GE(payload.result, 0);
      int count = 0;
      // One of three things happens to a block: its payload is decoded, the payload was left out
      // and the decoder supplies the sound from what it has cached, or the packet isn't full and
      // nothing is added.
      if (payload.type != kEncodingNothing) {
        AudioDecoder::SpeechType type;
        count = decoder->Decode(payload.bytes, decoded, &type);
        // Decode counts the samples of all channels, while packet_size and PacketDuration count
        // those of one.
        ASSERT_EQ(count, sender.codec().packet_size * static_cast<int>(channels));
        const int duration = decoder->PacketDuration(payload.bytes);
        if (duration != AudioDecoder::kDurationUnknown) {
          EXPECT_EQ(duration, sender.codec().packet_size);
        }
      } else if (payload.result == 1 && decoder->ExtraCacheDataAvailable()) {
        count = decoder->GetExtraCacheDataPointer(decoded);
      }
      // Blocks without sound add nothing, so the wait for a full packet doesn't show up as a delay
      // in the comparison.
      heard.insert(heard.end(), decoded.begin(), decoded.begin() + count);
    }
    for (size_t channel = 0; channel < channels; ++channel) {
      // The allowed delay is converted to samples: 10 ms at 16 kHz are 160.
      EXPECT_GT(Likeness(Channel(voice, channels, channel), Channel(heard, channels, channel),
                         sender.codec().frequency / 1000 * most_delay_ms),
                likeness);
    }
  }
}

// The vocoder keeps no waveform to compare.
TEST(Codecs, SpeechComesBackFromTheVocoder) {
  const std::vector<int16_t> speech = sounds::Speech(8000, 1.6);
  for (const int rate : {2000, 4000}) {
    Sender sender("HELP", -1, 0, rate);
    const auto decoder = sender.NewDecoder();
    std::vector<int16_t> heard(speech.size());
    for (size_t start = 0; start < speech.size(); start += 160) {
      // The first 10 ms only fill half of the 20 ms packet, so this result is of no interest.
      sender.Send(std::span(speech).subspan(start, 80));
      const Payload payload = sender.Send(std::span(speech).subspan(start + 80, 80));
      // A packet lasts a fiftieth of a second, so it holds rate / 50 bits or rate / 400 bytes: 5
      // at 2000 bps and 10 at 4000.
      ASSERT_EQ(payload.result, rate / 400);
      AudioDecoder::SpeechType type;
      // Decodes straight to the place of the sent speech, so the two envelopes line up.
      ASSERT_EQ(decoder->Decode(payload.bytes, std::span(heard).subspan(start), &type), 160);
    }
    EXPECT_GT(codec_checks::MatchEnvelopes(speech, heard, 8000).likeness, 0.95);
  }
}

TEST(Codecs, PlainOpusUnderstandsOurPayloads) {
  Sender sender("OPUS");
  // Exactly one packet: two blocks of 160 samples.
  const std::vector<int16_t> voice = Voice(16000, 1, 0.02);
  const Payload none = sender.Send(std::span(voice).first(160));
  EXPECT_EQ(none.result, 0);
  EXPECT_EQ(none.type, kEncodingNothing);
  const Payload payload = sender.Send(std::span(voice).last(160));
  EXPECT_EQ(payload.type, kEncodingActive);
  // A payload carries the time of its first block, not of the block that completed it, which would
  // be 1160.
  EXPECT_EQ(payload.timestamp, 1000);

  OpusDecoder* const decoder = opus_decoder_create(16000, 1, nullptr);
  int16_t decoded[5760];
  // Uses libopus directly, without AudioDecoder, to show that the payload is ordinary Opus.
  EXPECT_EQ(opus_decode(decoder, payload.bytes.data(), payload.result, decoded, 5760, 0), 320);
  opus_decoder_destroy(decoder);
}

TEST(Codecs, OpusTakes32kHzForTwiceAsMuchAt16kHz) {
  Sender sender("OPUSSWB");
  const std::vector<int16_t> voice = Voice(32000, 1, 0.02);
  sender.Send(std::span(voice).first(320));
  const Payload payload = sender.Send(std::span(voice).last(320));
  // More than 1 rules out the single byte that stands for a packet left out.
  ASSERT_GT(payload.result, 1);
  // The 640 samples are 20 ms at 32 kHz but 40 ms at 16 kHz, and 40 ms are 1920 samples at 48 kHz.
  EXPECT_EQ(opus_packet_get_samples_per_frame(payload.bytes.data(), 48000), 1920);
}

TEST(Codecs, ASilentSenderOnlyDescribesTheNoise) {
  for (const int packet_size : {160, 320, 480, 640}) {
    SCOPED_TRACE(packet_size);
    Sender sender("L16", 16000, packet_size);
    // SetVAD takes wishes and returns what was really set. L16 has no DTX of its own and needs the
    // voice detector for it, so vad_on comes back as true.
    bool dtx_on = true, vad_on = false;
    ASSERT_EQ(sender.encoder().SetVAD(&dtx_on, &vad_on, kVadAggressive), 0);
    EXPECT_TRUE(vad_on);
    // The fixed seed makes each run hear the same noise.
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 20);
    int speech = 0, descriptions = 0, nothing = 0;
    for (int i = 0; i < 300; ++i) {
      int16_t block[160];
      for (int16_t& sample : block) sample = static_cast<int16_t>(noise(random));
      const Payload payload = sender.Send(block);
      // The first second is left out, as the detector needs time to learn the noise; 200 blocks or
      // two seconds remain.
      if (i < 100 || payload.result == 0) continue;
      speech += payload.type == kEncodingActive || payload.type == kEncodingPassive;
      // Between two descriptions a full packet is reported with one byte and no type to send.
      nothing += payload.type == kEncodingNothing && payload.result == 1;
      if (payload.type != kEncodingDtxWb) continue;
      ++descriptions;
      EXPECT_EQ(payload.result, 9);
    }
    EXPECT_EQ(speech, 0);
    // One description in 100 ms, whatever the packet size, since time counts here and not the
    // number of packets.
    EXPECT_NEAR(descriptions, 20, 1) << "in two seconds";
    EXPECT_GT(nothing, 0);
  }
}

TEST(Codecs, OpusAacAndStereoRefuseDtx) {
  for (const char* name : {"OPUS", "OPUSSWB", "OPUSFB", "AACLC", "HWAAC", "HEAAC", "G722_2ch"}) {
    Sender sender(name);
    bool dtx_on = true, vad_on = true;
    // The refusal isn't an error: the call returns 0 and clears the flags, so a caller has to read
    // them back.
    EXPECT_EQ(sender.encoder().SetVAD(&dtx_on, &vad_on, kVadQuality), 0);
    EXPECT_FALSE(dtx_on || vad_on) << name;
  }
}

TEST(Codecs, OqtaTellsHowItPauses) {
  Sender sender("OQTA");
  bool dtx_on = true, vad_on = false;
  ASSERT_EQ(sender.encoder().SetVAD(&dtx_on, &vad_on, kVadQuality), 0);
  EXPECT_TRUE(dtx_on);
  EXPECT_FALSE(vad_on) << "it needs none";
  const int16_t silence[160] = {};
  std::string statuses;
  for (int i = 0; i < 200; ++i) {
    // A result of 0 is a packet that isn't full, for which the status would still be that of the
    // packet before.
    if (sender.Send(silence).result > 0) statuses += std::to_string(sender.encoder().GetOQTADTXPkgStatus());
  }
  // In steady silence a refresh (2) is followed by twenty empty packets (1) and then the next
  // refresh.
  EXPECT_NE(statuses.find("2" + std::string(20, '1') + "2"), std::string::npos) << statuses;
}

TEST(Codecs, TheOldestSoundMakesRoom) {
  Sender sender("OPUS");
  const std::vector<int16_t> block(160);
  ACMGenericCodec& encoder = sender.encoder();
  // 48 blocks of 160 samples fill the buffer: 7680 samples.
  for (uint32_t i = 0; i < 48; ++i) ASSERT_EQ(encoder.Add10MsData(i * 160, block), 0);
  // The negative result is the number of samples that were dropped for this block; the block
  // itself is accepted.
  EXPECT_EQ(encoder.Add10MsData(48 * 160, block), -160);
  EXPECT_EQ(encoder.NoMissedSamples(), 160);
  EXPECT_EQ(encoder.EarliestTimestamp(), 160);
  // The first packet starts at the second block, because the block of time 0 is gone. The next
  // follows 320 samples later.
  EXPECT_EQ(sender.Encode().timestamp, 160);
  EXPECT_EQ(sender.Encode().timestamp, 480);
}

TEST(Codecs, ABlockWithTheSameTimestampReplacesTheLast) {
  Sender sender("L16", 8000, 160);
  const std::vector<int16_t> first(80, 1), wrong(80, 2), second(80, 3);
  ACMGenericCodec& encoder = sender.encoder();
  encoder.Add10MsData(0, first);
  encoder.Add10MsData(80, wrong);
  // The same timestamp as the block before, so it takes that block's place and the buffer still
  // holds just one packet.
  encoder.Add10MsData(80, second);
  const Payload payload = sender.Encode();
  ASSERT_EQ(payload.result, 320);
  // L16 puts the high byte first, so odd positions hold the low bytes: 159 ends sample 79, the
  // last of the first block, and 161 ends sample 80, the first of the second.
  EXPECT_EQ(payload.bytes[159], 1);
  EXPECT_EQ(payload.bytes[161], 3);
  // Anything but a whole block of 10 ms is refused, and nothing of it is kept.
  EXPECT_EQ(encoder.Add10MsData(160, std::span(first).first(79)), -1);
  // Counts what the next packet still lacks, not what is waiting: the buffer is empty, so a whole
  // packet is missing.
  EXPECT_EQ(encoder.SamplesLeftToEncode(), 160);
}

TEST(Codecs, FramesShorterThanABlockHaveTheirOwnTime) {
  // 240 samples are 5 ms at 48 kHz, so each block of 480 holds two packets and the second starts
  // 240 samples later.
  Sender sender("OPUSFB", -1, 240);
  const std::vector<int16_t> block = Voice(48000, 1, 0.01);
  EXPECT_EQ(sender.Send(block).timestamp, 1000);
  EXPECT_EQ(sender.Encode().timestamp, 1240);
  EXPECT_EQ(sender.Send(block).timestamp, 1480);
  EXPECT_EQ(sender.encoder().Add10MsData(1480, block), 0) << "half of it is gone: it can't be replaced";
  // The half that was waiting since the last block still comes out next, with its own time.
  EXPECT_EQ(sender.Encode().timestamp, 1720);
}

TEST(Codecs, G722CountsTimeAt8kHz) {
  Sender sender("G722");
  const std::vector<int16_t> voice = Voice(16000, 1, 0.04);
  std::vector<uint32_t> timestamps;
  for (int i = 0; i < 4; ++i) {
    const Payload payload = sender.Send(std::span(voice).subspan(i * 160, 160));
    if (payload.result > 0) timestamps.push_back(payload.timestamp);
  }
  // The packets start at samples 1000 and 1320, which are 500 and 660 in ticks of 8 kHz. 20 ms are
  // thus 160 ticks.
  EXPECT_EQ(timestamps, (std::vector<uint32_t>{500, 660}));
}

// An AAC frame holds 1024 samples but a packet 960. Fifteen frames last as long as sixteen
// packets, 15360 samples, so one packet in sixteen has no frame of its own.
TEST(Codecs, AacLeavesOutOnePacketInSixteen) {
  Sender sender("AACLC");
  const std::vector<int16_t> voice = Voice(48000, 1, 2);
  std::string payloads;
  for (size_t i = 0; i < voice.size(); i += 480) {
    const Payload payload = sender.Send(std::span(voice).subspan(i, 480));
    // Only full packets are noted, one character for each: '+' with a frame and '-' without.
    if (payload.result == 0) continue;
    payloads += payload.type == kEncodingNothing ? '-' : '+';
    if (payload.type != kEncodingNothing) {
      // These two bytes open an ADTS header, so each frame carries one.
      EXPECT_EQ(payload.bytes[0], 0xFF);
      EXPECT_EQ(payload.bytes[1], 0xF1);
    }
  }
  // Looks at two rounds of sixteen and skips the first sixteen packets, in which the encoder is
  // still starting up.
  EXPECT_EQ(payloads.substr(16, 32), "-" + std::string(15, '+') + "-" + std::string(15, '+'));
}

// libavcodec plays a stream of frames with headers.
TEST(Codecs, AnyPlayerUnderstandsOurAac) {
  for (const char* name : {"AACLC", "HWAAC"}) {
    SCOPED_TRACE(name);
    Sender sender(name);
    const int rate = sender.codec().frequency;
    AVCodecContext* player = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_AAC));
    ASSERT_EQ(avcodec_open2(player, player->codec, nullptr), 0);
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    const std::vector<int16_t> voice = Voice(rate, 1, 1.5);
    std::vector<int16_t> heard;
    for (size_t i = 0; i < voice.size(); i += sender.block()) {
      const Payload payload = sender.Send(std::span(voice).subspan(i, sender.block()));
      if (payload.result == 0 || payload.type == kEncodingNothing) continue;
      // HWAAC payloads are raw, so they get a header here, while those of AACLC have their own.
      // The object needs a name because bytes only refers to its memory.
      const AdtsFrame with_header(payload.bytes, rate, 1);
      const auto bytes = AdtsFrame::HasHeader(payload.bytes) ? payload.bytes : with_header.bytes();
      // libavcodec reads a little past the end of its input, and av_new_packet adds the padding
      // for that, which the vector doesn't have.
      av_new_packet(packet, static_cast<int>(bytes.size()));
      std::ranges::copy(bytes, packet->data);
      EXPECT_EQ(avcodec_send_packet(player, packet), 0);
      av_packet_unref(packet);
      // One packet may give no frame or several, so the player is emptied after each.
      while (avcodec_receive_frame(player, frame) == 0) {
        EXPECT_EQ(frame->sample_rate, rate);
        // The AAC decoder gives floats from -1 to 1 with one plane for each channel; the sound is
        // mono, so the first plane is all of it.
        const auto* const samples = reinterpret_cast<const float*>(frame->data[0]);
        std::transform(samples, samples + frame->nb_samples, std::back_inserter(heard),
                       [](float sample) { return static_cast<int16_t>(sample * 32767); });
      }
    }
    // Searches delays of up to 100 ms.
    EXPECT_GT(Likeness(voice, heard, rate / 10), 0.95);
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&player);
  }
}

// The frames' headers name the rate.
TEST(Codecs, AacFromElsewhereKeepsItsPitch) {
  for (const int rate : {22050, 32000, 44100}) {
    AacEncInst* encoder = nullptr;
    VoctaRtcFDKAAC_CreateEncoder(&encoder, 96000);
    ASSERT_EQ(VoctaRtcFDKAAC_EncoderInit(encoder, kAacLowComplexity, rate, 2, true), 0);
    const auto decoder = AudioDecoder::CreateAudioDecoder(kNetEqAaclc2ch);
    decoder->Init();
    // One decoded packet: 960 stereo samples, 20 ms at 48 kHz.
    std::vector<int16_t> heard, packet(1920);
    for (int frame = 0; frame < 60; ++frame) {
      std::vector<int16_t> samples;
      // Starting at 1024 * frame continues the tone without a jump between frames. Each sample is
      // inserted twice, once for each channel.
      for (const int16_t sample : sounds::Tone(1024, 1000, rate, 8000, 1024 * frame))
        samples.insert(samples.end(), 2, sample);
      std::vector<uint8_t> payload(2000);
      payload.resize(VoctaRtcFDKAAC_Encode(encoder, samples.data(), 2048, 2000, payload.data()));
      AudioDecoder::SpeechType type;
      // The encoder may return nothing for its first frames, and there is then nothing to decode.
      if (!payload.empty()) ASSERT_EQ(decoder->Decode(payload, packet, &type), 1920);
      if (!payload.empty()) heard.insert(heard.end(), packet.begin(), packet.end());
      // A frame can last longer than a packet: 1024 samples at 22050 Hz become about 2229 at 48
      // kHz, which is two packets of 960 and a rest. Without this loop the surplus would pile up
      // in the decoder.
      while (decoder->ExtraCacheDataAvailable()) {
        decoder->GetExtraCacheDataPointer(packet);
        heard.insert(heard.end(), packet.begin(), packet.end());
      }
    }
    VoctaRtcFDKAAC_FreeEncoder(encoder);
    // The sound must last as long as before: 60 frames at 22050 Hz are 2.79 seconds.
    EXPECT_NEAR(heard.size() / 2 / 48000.0, 60 * 1024.0 / rate, 0.05);
    // Only the settled last half second is measured. If the rate were ignored, the tone sent at
    // 22050 Hz would sound at about 2177 Hz and little would be left at 1000 Hz.
    EXPECT_NEAR(sounds::Amplitude(std::span(heard).last(48000), 1000, 48000, 2), 8000, 400) << rate;
  }
}

TEST(Codecs, RawAacGetsItsHeader) {
  const std::vector<uint8_t> raw(100, 1);
  const AdtsFrame frame(raw, 32000, 1);
  // Seven bytes of header and the 100 raw ones.
  ASSERT_EQ(frame.bytes().size(), 107u);
  EXPECT_TRUE(std::ranges::equal(frame.bytes().first(7),
                                 std::to_array<uint8_t>({0xFF, 0xF9, 0x54, 0x40, 0x0D, 0x7F, 0xFC})));
}

// Whether a device's own encoder is of use makes no difference to the receiver.
TEST(Codecs, HwaacIsRawFromEveryDevice) {
  struct Profile : AudioProfile {
    // Answers only the one key and returns the caller's default for others, so the rest of the
    // settings stay as without a profile.
    int32_t GetInt(const char* key, int32_t absent) const override {
      return std::string(key) == "magicId" ? device : absent;
    }
    int32_t device = 0;
  } profile;
  // Installs a pointer to a local object, so it must be taken out again at the end. An ASSERT in
  // between could return early and leave it behind; hence only EXPECT is used.
  AudioProfile::Install(&profile);
  for (const int32_t device : {1001, 1003}) {
    // Set before the Sender is built, so that its encoder is created under this profile.
    profile.device = device;
    Sender sender("HWAAC");
    const std::vector<int16_t> voice = Voice(32000, 1, 0.5);
    size_t bytes = 0;
    for (size_t i = 0; i < voice.size(); i += 320) {
      const Payload payload = sender.Send(std::span(voice).subspan(i, 320));
      EXPECT_FALSE(AdtsFrame::HasHeader(payload.bytes));
      bytes += payload.bytes.size();
    }
    // Bytes of half a second as bits per second: 2750 bytes would be exactly 44000.
    EXPECT_NEAR(bytes * 8 / 0.5, 44000, 5000) << device;
  }
  AudioProfile::Install(nullptr);
}

TEST(Codecs, BitRates) {
  const struct {
    const char* name;
    int32_t rate, result;
  } cases[] = {{"OQTA", 40000, 0}, {"OQTA", 40001, -1}, {"OQTA", 7999, -1}, {"OPUS", 6000, 0},
               {"OPUS", 5999, -1}, {"G722", 64000, 0},  {"G722", 48000, -1}};
  // Each row gets a new Sender, so no rate depends on the one set before.
  for (const auto& [name, rate, result] : cases) {
    EXPECT_EQ(Sender(name).encoder().SetBitRate(rate), result) << name << " " << rate;
  }
  Sender opus("OPUS");
  opus.encoder().SetBitRate(30000);
  VrtcACMCodecParams params;
  // Reads the parameters back to show that the new rate was stored and not only passed to the
  // encoder.
  opus.encoder().EncoderParams(&params);
  EXPECT_EQ(params.codec.rate, 30000);
}

TEST(Codecs, WhatIsntThereCantBeCreated) {
  VrtcACMCodecParams params;
  ACMCodecDB::Codec(ACMCodecDB::CodecId("CN", -1, 1, -1), &params.codec);
  // The instance can be created, since CN has its place in the table; only starting it fails.
  const auto encoder = ACMCodecDB::CreateCodecInstance(params.codec);
  EXPECT_EQ(encoder->InitEncoder(&params, false), -1);
  uint8_t payload[ACMGenericCodec::kMaxPayloadBytes];
  uint32_t timestamp;
  VrtcACMEncodingType type;
  // After the failed start, encoding has to report an error as well.
  EXPECT_EQ(encoder->Encode(payload, &timestamp, &type), -1);
}

// The capture thread sends while an application changes its mind.
TEST(Codecs, SettingsChangeDuringTheCall) {
  Sender sender("L16", 16000);
  std::atomic<bool> sending = true;
  // Shares the sender's encoder with the test's thread and takes no lock here, so the encoder has
  // to guard its own state.
  std::thread application([&] {
    for (int i = 0; sending; ++i) {
      // Within six turns all four combinations of the two flags come up.
      bool dtx_on = i % 2 == 0, vad_on = i % 3 == 0;
      EXPECT_EQ(sender.encoder().SetVAD(&dtx_on, &vad_on, kVadQuality), 0);
      if (i % 5 == 0) EXPECT_EQ(sender.encoder().ResetEncoder(), 0);
      VrtcACMCodecParams params;
      EXPECT_EQ(sender.encoder().EncoderParams(&params), 0);
    }
  });
  const std::vector<int16_t> voice = Voice(16000, 1, 5);
  // What a block turns into depends on the timing of the threads, so only errors are ruled out.
  // This is no ASSERT, because returning before the join would end the program.
  for (size_t i = 0; i < voice.size(); i += 160)
    EXPECT_GE(sender.Send(std::span(voice).subspan(i, 160)).result, 0);
  // Must come before join, or the loop in the other thread would never end.
  sending = false;
  application.join();
}

// What comes from the network must neither crash a decoder nor write beyond the room it was given.
TEST(Decoders, StandAnyPayload) {
  // The fixed seed lets a failing payload come up again in the next run.
  std::mt19937 random(1);
  for (int kind = 0; kind <= 46; ++kind) {
    SCOPED_TRACE(kind);
    const auto decoder = AudioDecoder::CreateAudioDecoder(static_cast<NetEqDecoder>(kind));
    // Some numbers in the range have no decoder.
    if (decoder == nullptr) continue;
    decoder->Init();
    for (int i = 0; i < 300; ++i) {
      // Mostly up to 199 bytes, with every tenth drawn from up to 8999; an empty payload is
      // possible too.
      std::vector<uint8_t> payload(random() % (i % 10 == 0 ? 9000 : 200));
      for (uint8_t& byte : payload) byte = static_cast<uint8_t>(random());
      // The room is random as well and often too small for what a payload claims to hold.
      std::vector<int16_t> decoded(random() % 6000);
      AudioDecoder::SpeechType type;
      // Whatever these two answer is fine, as long as they cope with the bytes.
      decoder->PacketDuration(payload);
      decoder->PacketHasFec(payload);
      // Errors are negative and pass; a count must fit into the room that was given.
      EXPECT_LE(decoder->Decode(payload, decoded, &type), static_cast<int>(decoded.size()));
      EXPECT_LE(decoder->DecodeRedundant(payload, decoded, &type), static_cast<int>(decoded.size()));
    }
  }
}

}  // namespace
}  // namespace VoctaRTC::acm2
