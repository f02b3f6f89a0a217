/*
 * Drives the codec through its interface as a conversation would: Call pairs an encoder with a
 * decoder, and Run takes a sound through both, frame by frame, with a hook that may alter payloads
 * in between. Both ends carry state from one frame to the next, so payloads are decoded in the
 * order of their encoding, and a clean start takes a new Call. The output is judged by its energy,
 * overall or in the upper half of the band, or by a checksum. The last test goes to the objects
 * beneath.
 */
#include "codecs/oqta/oqta_interface.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>
#include <string>
#include <vector>

#include "codecs/oqta/sdk_api.h"
#include "testing/codec_checks/codec_checks.h"
#include "testing/sounds/sounds.h"

namespace oqta {
namespace {

using Payload = std::vector<uint8_t>;

class Call {
 public:
  Call(int16_t rate, int32_t bit_rate, int16_t low_power = 0) : length_(rate / 50) {
    EXPECT_EQ(VoctaRtcOqta_CreateEncoder(&encoder_, rate, bit_rate, low_power), 0);
    EXPECT_EQ(VoctaRtcOqta_CreateDecoder(&decoder_, rate), 0);
  }
  ~Call() {
    VoctaRtcOqta_FreeEncoder(encoder_);
    VoctaRtcOqta_FreeDecoder(decoder_);
  }

  void SetDtx(int16_t on) { VoctaRtcOqta_EncoderInit(encoder_, on); }
  Payload Encode(const int16_t* samples) {
    Payload payload(2 * length_);
    payload.resize(VoctaRtcOqta_Encode(encoder_, samples, length_, 0, payload.data(), &refresh));
    return payload;
  }
  std::vector<int16_t> Decode(const Payload& payload) {
    std::vector<int16_t> samples(length_);
    // A value that the decoder doesn't write, so finding 0 later proves that the type was set.
    int16_t type = 7;
    samples.resize(VoctaRtcOqta_Decode(decoder_, payload.data(), static_cast<int16_t>(payload.size()),
                                       samples.data(), &type));
    EXPECT_EQ(type, 0);
    return samples;
  }
  // Everything that comes out for `speech`; `change` may alter the payloads.
  template <class Change>
  std::vector<int16_t> Run(const std::vector<int16_t>& speech, const Change& change) {
    std::vector<int16_t> heard;
    for (size_t start = 0; start + length_ <= speech.size(); start += length_) {
      Payload payload = Encode(&speech[start]);
      // Counted before the hook, so altered payloads don't change the measured bit rate. Frames
      // encoded outside Run aren't counted.
      bytes += payload.size();
      change(payload);
      const auto samples = Decode(payload);
      heard.insert(heard.end(), samples.begin(), samples.end());
    }
    return heard;
  }
  std::vector<int16_t> Run(const std::vector<int16_t>& speech) {
    return Run(speech, [](Payload&) {});
  }

  int16_t refresh = 0;
  size_t bytes = 0;

 private:
  const int16_t length_;
  OqtaEncoderInst* encoder_ = nullptr;
  OqtaDecoderInst* decoder_ = nullptr;
};

double Energy(std::span<const int16_t> samples) {
  double sum = 0;
  for (const double sample : samples) sum += sample * sample;
  return sum / samples.size();
}

// What lies above half the band, by a filter that doubles it and stops the rest.
std::vector<int16_t> UpperHalf(const std::vector<int16_t>& samples) {
  std::vector<int16_t> upper(samples.size());
  constexpr int kReach = 31;
  // The filter needs 31 samples on both sides, so the ends of the result stay 0. Being symmetric,
  // it adds no delay.
  for (size_t n = kReach; n + kReach < samples.size(); ++n) {
    double sum = 0.5 * samples[n];
    for (int k = 1; k <= kReach; k += 2) {
      const double window = 0.5 + 0.5 * std::cos(std::numbers::pi * k / (kReach + 1));
      // Half-band low-pass taps, subtracted to turn the filter into a high-pass; they are 0 at
      // even distances, hence the step of 2. The odd taps sum to about 0.5, so a constant signal
      // gives 0.5 - 0.5 = 0 and one that alternates in sign gives 0.5 + 0.5 = 1.
      const double tap = std::sin(std::numbers::pi * k / 2) / (std::numbers::pi * k) * window;
      sum -= tap * (samples[n - k] + samples[n + k]);
    }
    upper[n] = static_cast<int16_t>(std::lround(sum));
  }
  return upper;
}

TEST(OqtaFormat, StoredStreamsSoundAsTheyDid) {
  for (const auto& [rate, checksum] : {std::pair(16000, 518421783u), std::pair(32000, 199562418u)}) {
    Call call(static_cast<int16_t>(rate), 18000);
    const std::vector<int16_t> speech = sounds::Speech(rate, 0.8);
    const auto encode = [&] {
      std::vector<Payload> payloads;
      call.Run(speech, [&](const Payload& payload) { payloads.push_back(payload); });
      return payloads;
    };
    // A decoder of its own, which starts from the same state whether or not `encode` has run the
    // other one.
    Call listener(static_cast<int16_t>(rate), 18000);
    std::vector<int16_t> heard;
    const std::string path = "mediacore/src/codecs/oqta/stored_stream_" + std::to_string(rate) + ".bin";
    for (const Payload& payload : codec_checks::StoredStream(path, encode)) {
      std::ranges::copy(listener.Decode(payload), std::back_inserter(heard));
    }
    // Exact equality: the arithmetic must give the same samples, not merely similar ones.
    EXPECT_EQ(codec_checks::Checksum(heard), checksum) << rate;
  }
}

TEST(OqtaInterface, SpeaksAtTheRateAskedFor) {
  for (const auto& [rate, bit_rate, low_power] : {std::tuple{32000, 18000, 0},
                                                  {32000, 18000, 1},
                                                  {32000, 30000, 0},
                                                  {32000, 9000, 0},
                                                  {16000, 12000, 0}}) {
    Call call(static_cast<int16_t>(rate), bit_rate, static_cast<int16_t>(low_power));
    const auto speech = sounds::Speech(rate, 4);
    const auto heard = call.Run(speech);
    ASSERT_EQ(heard.size(), speech.size());
    // Four seconds of speech: at 18000 bit/s that allows 5400 to 10350 bytes.
    EXPECT_LT(call.bytes * 8 / 4.0, 1.15 * bit_rate);
    EXPECT_GT(call.bytes * 8 / 4.0, 0.6 * bit_rate);
    // Half a power of two either way is about 1.5 dB.
    EXPECT_NEAR(std::log2(Energy(heard) / Energy(speech)), 0, 0.5) << rate << " Hz, " << bit_rate << " bit/s";
  }
}

// A consonant keeps its hiss; a vowel masks what lies far below it; a pause stays quiet.
TEST(OqtaInterface, HighBandFollowsTheConsonants) {
  Call call(32000, 18000);
  auto speech = sounds::Speech(32000, 4);
  for (int16_t& sample : speech) sample /= 2;  // at full scale the output would clip, into the high band
  const auto sent = UpperHalf(speech);
  const auto heard = UpperHalf(call.Run(speech));
  constexpr size_t kSyllable = 6400;
  const auto decibels = [](const std::vector<int16_t>& sound, size_t start) {
    // The 1 keeps the logarithm finite for digital silence, which comes out as 0 dB.
    return 10 * std::log10(Energy(std::span(sound).subspan(start, kSyllable)) + 1);
  };
  // Delay of the core and of the filters.
  constexpr size_t kDelay = 32000 / 1000 * 7;
  for (size_t start = kSyllable; start + kSyllable + kDelay <= heard.size(); start += kSyllable) {
    const double out = decibels(heard, start + kDelay);
    // The third of every four syllables is the one expected to hiss: 12800 / 6400 = 2.
    if (start / kSyllable % 4 == 2) {
      EXPECT_NEAR(out, decibels(sent, start), 7) << start;
    } else {
      // A syllable at 70 dB may have 45 dB up here; one at 50 dB gets the floor of 35 rather than
      // 25.
      EXPECT_LT(out, std::max(decibels(speech, start) - 25, 35.0)) << start;
    }
  }
}

TEST(OqtaInterface, SideBitsChangeTheHighBandAlone) {
  const auto speech = sounds::Speech(32000, 2);
  const auto with_side_bits = [&](Payload last) {
    Call call(32000, 18000);
    // The last four bytes of a payload carry the high band. Both runs encode the same speech from
    // a fresh state, so these bytes are the sole difference between them.
    return call.Run(speech,
                    [&](Payload& payload) { std::copy(last.begin(), last.end(), payload.end() - 4); });
  };
  // Spectrum 14 * 256 + 255 (flat), gains 0, 5, 17, 31, and the same with the lowest gain throughout.
  const auto loud = with_side_bits({0xEF, 0xF0, 0x16, 0x3F});
  // Index 31 is the lowest gain. The fourth gain is 31 in both payloads, so the first three make
  // the difference.
  const auto quiet = with_side_bits({0xEF, 0xFF, 0xFF, 0xFF});
  std::vector<int16_t> difference(loud.size());
  // The low band is the same in both and cancels out.
  for (size_t n = 0; n < loud.size(); ++n) difference[n] = static_cast<int16_t>(loud[n] - quiet[n]);
  EXPECT_GT(Energy(difference), 1000);
  EXPECT_GT(Energy(UpperHalf(difference)), 0.9 * Energy(difference));
}

TEST(OqtaInterface, SendsLittleInSilence) {
  Call call(32000, 18000);
  call.SetDtx(1);
  const std::vector<int16_t> silence(640);
  std::string sent;
  for (int i = 0; i < 47; ++i) {
    const bool empty = call.Encode(silence.data()).empty();
    sent += empty ? '.' : call.refresh ? 'R' : 'x';
  }
  // Five frames go out before the pauses begin, and 5 + 20 + 1 + 20 + 1 makes the 47 frames.
  EXPECT_EQ(sent, "xxxxx" + std::string(20, '.') + "R" + std::string(20, '.') + "R");
  const auto speech = sounds::Speech(32000, 0.2);
  // The comma operator encodes three frames in order and tests the third, so the first two may
  // still be empty.
  EXPECT_FALSE((call.Encode(&speech[0]), call.Encode(&speech[640]), call.Encode(&speech[1280])).empty());
}

TEST(OqtaInterface, ConcealsShortPayloadsAndRefusesOthers) {
  Call call(32000, 18000);
  const auto speech = sounds::Speech(32000, 0.12);
  double level = 0;
  for (size_t start = 0; start + 640 <= speech.size(); start += 640) {
    level = Energy(call.Decode(call.Encode(&speech[start])));
  }
  // The refused payloads come before the short one, so this also checks that they leave enough
  // state to conceal from.
  EXPECT_EQ(call.Decode({}).size(), 0u);
  EXPECT_EQ(call.Decode(Payload(1255)).size(), 0u);
  const auto concealed = call.Decode(Payload(3));
  ASSERT_EQ(concealed.size(), 640u);
  EXPECT_GT(Energy(concealed), level / 10);
  EXPECT_EQ(call.Decode(Payload(5)).size(), 640u);
}

TEST(OqtaInterface, AHeldNoteKeepsItsLevelAfterALostFrame) {
  // Steps of 3% take the pitch lag from about 89 samples down to 40 at 16 kHz.
  for (double pitch_hz = 180; pitch_hz < 400; pitch_hz *= 1.03) {
    Call call(16000, 18000);
    int frames = 0;
    const auto heard = call.Run(sounds::Vowel(16000, pitch_hz, 16000), [&](Payload& payload) {
      // The payload is cut after encoding, so the encoder goes on predicting from a frame that the
      // decoder never got.
      if (++frames == 20) payload.resize(1);
    });
    const double before = Energy(std::span(heard).subspan(4800, 1600));
    const double after = Energy(std::span(heard).last(1600));
    // 3 dB is a factor of two in energy, up or down.
    EXPECT_NEAR(10 * std::log10(after / before), 0, 3) << pitch_hz;
  }
}

TEST(OqtaInterface, TellsItsVersion) {
  char version[8] = "";
  // Six characters and the terminator need 7.
  EXPECT_EQ(VoctaRtcOqta_Version(version, 6), -1);
  EXPECT_EQ(VoctaRtcOqta_Version(version, 7), 0);
  EXPECT_STREQ(version, "1.0.0\n");
}

TEST(OqtaObject, RefusesWhatItDoesNotKnow) {
  EXPECT_EQ(OQTA_Encoder_Init({4, 18000, 32000, 0}), nullptr);
  EXPECT_EQ(OQTA_Encoder_Init({-1, 18000, 32000, 0}), nullptr);
  for (const int rate : {-16000, 0, 44100, 48000}) {
    EXPECT_EQ(OQTA_Encoder_Init({2, 18000, rate, 0}), nullptr) << rate;
    EXPECT_EQ(OQTA_Decoder_Init({0, rate}), nullptr) << rate;
  }
  // 1600 bit/s would be 4 bytes a frame. It is accepted, yet the frame encoded below must come out
  // longer than that.
  OQTA_Encoder* encoder = OQTA_Encoder_Init({2, 1600, 32000, 0});
  EXPECT_EQ(OQTA_Encoder_SetPar(encoder, 0, 1), -1);
  EXPECT_EQ(OQTA_Encoder_SetPar(encoder, 15, 1), -1);
  EXPECT_EQ(OQTA_Encoder_SetPar(encoder, 11, 17), -1);
  EXPECT_EQ(OQTA_Encoder_SetPar(encoder, 12, 641), -1);
  EXPECT_EQ(OQTA_Encoder_SetPar(encoder, 5, 1), 0);
  std::vector<uint8_t> payload(1280);
  int16_t refresh = 0;
  EXPECT_GT(OQTA_Encoder_Encode(encoder, sounds::Speech(32000, 0.02).data(), payload.data(), 1280, &refresh),
            4);
  EXPECT_EQ(OQTA_Encoder_Uninit(encoder), 0);
  // The interface's create functions rely on null being accepted here when the object couldn't be
  // made.
  EXPECT_EQ(OQTA_Encoder_Uninit(nullptr), -1);
  EXPECT_EQ(OQTA_Encoder_SetPar(nullptr, 1, 1), -1);
  OQTA_Decoder* decoder = OQTA_Decoder_Init({0, 16000});
  EXPECT_EQ(OQTA_Decoder_SetPar(decoder, 8, 1), -1);
  EXPECT_EQ(OQTA_Decoder_Uninit(decoder), 0);
}

}  // namespace
}  // namespace oqta
