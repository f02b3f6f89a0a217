/*
 * Tests a NetEq jitter buffer in two ways. The first group runs whole calls through EmulatedCall:
 * a function gives each packet its network delay or loses it, Run appends the 10 ms blocks that
 * were played, and the checks look at their type, samples and delay. Calls keep their state
 * between runs, so a test changes the network or the speaker midway and then judges blocks by
 * index, where block n starts at n * 10 ms. The second group hands single packets to NetEq and
 * pulls blocks by hand, so there the balance of inserts and pulls is the clock.
 */
#include "modules/audio_coding/neteq/neteq.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/codecs/acm_generic_codec.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "modules/audio_coding/neteq/test_emulated_call.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using Block = EmulatedCall::Block;
using Blocks = std::vector<Block>;

// Built once and shared by the tests, which also use it as the reference for what was said. The
// reference stays valid until the program ends.
const std::vector<int16_t>& Speech() {
  static const std::vector<int16_t> speech = sounds::Speech(EmulatedCall::kRate, 8);
  return speech;
}

// The blocks played since `from_ms`.
std::span<const Block> Since(const Blocks& heard, int from_ms) {
  // One block is 10 ms, so 1000 ms skips 100 blocks. The span points into `heard` and dies with
  // the next Run that makes the vector grow; `from_ms` must not lie past its end.
  return std::span(heard).subspan(from_ms / 10);
}

// Counts both stages of concealment, the one made from speech and the one that has turned to
// noise. Comfort noise isn't counted, so silence doesn't look like loss.
int Concealed(std::span<const Block> heard) {
  return static_cast<int>(std::ranges::count_if(heard, [](const Block& block) {
    return block.type == kOutputConcealment || block.type == kOutputConcealmentToNoise;
  }));
}

// How many blocks aren't exactly what was said.
int Altered(std::span<const Block> heard, const std::vector<int16_t>& voice) {
  // `position` is the end of a block in the voice, so its first sample lies kBlock before it. The
  // modulo follows the voice as it loops. A block that begins before position 0 can't be compared,
  // as the negative index would wrap to a huge size_t; callers skip the start of the call.
  return static_cast<int>(std::ranges::count_if(heard, [&](const Block& block) {
    for (int i = 0; i < EmulatedCall::kBlock; ++i) {
      const size_t said = static_cast<size_t>(block.position - EmulatedCall::kBlock + i) % voice.size();
      if (block.samples[i] != voice[said]) return true;
    }
    return false;
  }));
}

// Counts the steps from negative to non-negative, one for each period of a plain tone. With 100
// blocks, which is one second, 440 steps give 440 * 100 / 100 = 440 Hz.
double FrequencyHz(std::span<const Block> heard) {
  int crossings = 0;
  // Starting below zero lets a first sample at or above zero count as a crossing, so the result
  // may be one too high per span.
  int16_t last = -1;
  for (const Block& block : heard) {
    for (const int16_t sample : block.samples) {
      crossings += last < 0 && sample >= 0 ? 1 : 0;
      last = sample;
    }
  }
  return crossings * 100.0 / static_cast<double>(heard.size());
}

// The first second is left out, so that the buffer may settle. The delay may reach 90 ms: 40 of
// network, 20 for a packet and 30 to spare.
TEST(NetEqTest, CleanNetworkPlaysWhatWasSaidWithLittleDelay) {
  for (const auto codec : {EmulatedCall::kL16, EmulatedCall::kOpus}) {
    EmulatedCall call(codec, Speech(), [](int) { return 40; });
    Blocks heard;
    call.Run(5000, &heard);
    EXPECT_EQ(Concealed(Since(heard, 1000)), 0);
    EXPECT_LE(heard.back().delay_ms, 40 + 20 + 30);
    // Only L16 carries the samples unchanged; Opus is lossy and can't be compared sample by
    // sample.
    if (codec == EmulatedCall::kL16) EXPECT_EQ(Altered(Since(heard, 1000), Speech()), 0);
  }
}

// Packets leave every 20 ms. Packet 5 leaves at 100 and comes at 175 ms, after packet 6, which
// leaves at 120 and comes at 160. The exact comparison would show a swap, a gap or a copy played
// twice.
TEST(NetEqTest, ReorderedAndRepeatedPacketsAreHeardOnceInOrder) {
  EmulatedCall call(EmulatedCall::kL16, Speech(), [](int packet) { return packet % 5 == 0 ? 75 : 40; });
  call.set_duplicates(true);
  Blocks heard;
  call.Run(5000, &heard);
  EXPECT_EQ(Concealed(Since(heard, 1000)), 0);
  EXPECT_EQ(Altered(Since(heard, 2000), Speech()), 0);
}

TEST(NetEqTest, LostPacketIsConcealed) {
  for (const auto codec : {EmulatedCall::kL16, EmulatedCall::kOpus}) {
    // A steady vowel keeps the same level throughout, so the level of a concealed block can be
    // compared with that of any earlier one.
    EmulatedCall call(codec, sounds::Vowel(16'000, 125, 16'000), [](int) { return 40; });
    Blocks heard;
    call.Run(2000, &heard);
    NetEqNetworkStatistics statistics;
    call.neteq().NetworkStatistics(&statistics);
    // Packet 100 is the first one sent after the 2000 ms above. The function returns an optional,
    // and an empty one means that the packet is lost.
    call.set_network([](int packet) { return packet == 100 ? std::nullopt : std::optional(40); });
    call.Run(500, &heard);
    call.neteq().NetworkStatistics(&statistics);
    EXPECT_EQ(statistics.lost_frames, 1);

    // Block 150 was played at 1.5 s, well before the loss, and serves as the clean reference.
    const double level = sounds::Level(heard[150].samples);
    for (const Block& block : Since(heard, 2000)) {
      EXPECT_NE(block.type, kOutputConcealmentToNoise);
      EXPECT_NEAR(sounds::Level(block.samples), level, 0.5 * level);
    }
  }
}

TEST(NetEqTest, VoiceFadesInAnOutageAndComesBack) {
  EmulatedCall call(EmulatedCall::kL16, sounds::Vowel(16'000, 125, 16'000), [](int) { return 40; });
  Blocks heard;
  call.Run(2000, &heard);
  const double level = sounds::Level(heard.back().samples);
  // The 2 s before sent packets 0 to 99, so packets 100 to 199 are lost: an outage from 2000 to
  // 4000 ms.
  call.set_network([](int packet) { return packet < 200 ? std::nullopt : std::optional(40); });
  call.Run(2000, &heard);
  // Block 210 is 100 ms into the outage and still made from speech; block 230 is 300 ms in and
  // must be noise at less than a thirtieth of the level, about 30 dB down.
  EXPECT_EQ(heard[210].type, kOutputConcealment);
  EXPECT_EQ(heard[230].type, kOutputConcealmentToNoise);
  EXPECT_LT(sounds::Level(heard[230].samples), level / 30);
  call.Run(1000, &heard);
  // Packet 200 leaves at 4000 and comes at 4040 ms, so the voice has about 160 ms to return before
  // this check begins.
  EXPECT_EQ(Concealed(Since(heard, 4200)), 0);
  EXPECT_NEAR(sounds::Level(heard.back().samples), level, 0.1 * level);
}

TEST(NetEqTest, ConcealmentIsNoLouderThanTheSpeechBefore) {
  // A factor of the square root of two in amplitude is 3 dB.
  constexpr double k3Db = std::numbers::sqrt2;
  // Floor for the reference level. Without it, a loss in a pause of the speech would be measured
  // against almost nothing.
  constexpr double kSilence = 100;
  // The seed is fixed and the sequence of mt19937 is laid down by the standard, so the same
  // packets are lost in each run.
  std::mt19937 random(3);
  std::set<int> lost;
  // Loses about one packet in five and notes its number in `lost`, which the check below needs to
  // find the last packet that did come.
  EmulatedCall call(EmulatedCall::kL16, Speech(), [&](int packet) -> std::optional<int> {
    if (random() % 5 != 0) return 40;
    lost.insert(packet);
    return std::nullopt;
  });
  Blocks heard;
  call.Run(60'000, &heard);
  double before = 0;
  for (size_t i = 100; i < heard.size(); ++i) {
    if (heard[i].type != kOutputConcealment) continue;
    // The reference is worked out only where a concealment begins and is kept until it ends, so
    // that later blocks aren't measured against speech that was never received.
    if (heard[i - 1].type != kOutputConcealment) {
      // The loudest 10 ms of the last 40 that came.
      int packet = (heard[i].position - 1) / EmulatedCall::kFrame;
      while (lost.contains(packet)) --packet;
      // `position` is the end of the block, so the sample before it names the packet; the loop
      // above then steps back over lost ones. `end` is the first sample after the last packet
      // received.
      const int end = (packet + 1) * EmulatedCall::kFrame;
      before = kSilence;
      // Windows of 160 samples start every 20 samples from end - 640 to end - 160, which makes 25
      // windows. The fine step finds the peak wherever it falls.
      for (int start = end - 640; start <= end - 160; start += 20) {
        std::array<int16_t, 160> said;
        for (int k = 0; k < 160; ++k) said[k] = Speech()[(start + k) % Speech().size()];
        before = std::max(before, sounds::Level(said));
      }
    }
    EXPECT_LT(sounds::Level(heard[i].samples), k3Db * before) << "at " << i * 10 << " ms";
  }
}

TEST(NetEqTest, DelayFollowsGapsAndComesBackWithoutChangeOfPitch) {
  // One second holds 440 whole periods, so the voice loops without a jump that would disturb the
  // count of crossings.
  std::vector<int16_t> tone(16'000);
  for (size_t i = 0; i < tone.size(); ++i)
    tone[i] =
        static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * 440 * static_cast<double>(i) / 16'000));
  // Every 3 s nothing comes for 100 ms.
  EmulatedCall call(EmulatedCall::kOpus, tone, [](int packet) {
    // Packet 450 leaves at 9000 ms with a delay of 140, packet 451 at 9020 with 120, and so on to
    // packet 454 at 9080 with 60. They all come at 9140 ms together with packet 455, while packet
    // 449 came at 9020.
    const int since_gap = packet % 150;
    return packet > 300 && since_gap < 5 ? 40 + (5 - since_gap) * 20 : 40;
  });
  Blocks heard;
  call.Run(20'000, &heard);
  // The gaps near 6, 9 and 12 s teach the buffer its delay; those near 15 and 18 s must then pass
  // unheard.
  EXPECT_EQ(Concealed(Since(heard, 13'000)), 0);
  EXPECT_GT(heard.back().delay_ms, 150);
  call.set_network([](int) { return 40; });
  call.Run(20'000, &heard);
  EXPECT_LT(heard.back().delay_ms, 100);
  // Checks each second on its own, both while the delay is high and while it shrinks. Playing
  // faster by plain resampling would raise the tone; the limit is 1 %.
  for (int ms = 14'000; ms < 40'000; ms += 1000) {
    EXPECT_NEAR(FrequencyHz(Since(heard, ms).first(100)), 440, 4.4) << "at " << ms << " ms";
  }
}

TEST(NetEqTest, DelayDoesNotStayAfterABadMinute) {
  EmulatedCall call(EmulatedCall::kOpus, Speech(), [](int) { return 40; });
  Blocks heard;
  call.Run(5000, &heard);
  const int clean_ms = heard.back().delay_ms;
  std::mt19937 random(1);
  // Adds 0 to 59 ms at random to each packet, so packets 20 ms apart can overtake each other.
  call.set_network([&](int) { return 40 + static_cast<int>(random() % 60); });
  call.Run(60'000, &heard);
  EXPECT_GT(heard.back().delay_ms, clean_ms + 40);
  // Looks at 10 to 65 s, some 5500 blocks, after the buffer has had 5 s of the jitter to adapt.
  EXPECT_LT(Concealed(Since(heard, 10'000)), 20);
  call.set_network([](int) { return 40; });
  call.Run(90'000, &heard);  // the histogram forgets slowly
  EXPECT_LE(heard.back().delay_ms, clean_ms + 20);
}

TEST(NetEqTest, JitterMeasuredElsewhereRaisesTheDelay) {
  EmulatedCall call(EmulatedCall::kL16, Speech(), [](int) { return 40; });
  // The jitter is told before the first packet, and the network itself stays even, so a delay
  // above 300 ms can only come from what was told here.
  for (int i = 0; i < 5; ++i) call.neteq().SetExternalJitterInfo(400, true);
  Blocks heard;
  call.Run(12'000, &heard);
  EXPECT_GT(heard.back().delay_ms, 300);
}

TEST(NetEqTest, ClocksMayDrift) {
  // A drift of 0.1 % adds up to 60 ms in the minute, or three packets. Left alone, it would either
  // empty the buffer or let the delay grow, so both signs are tried.
  for (const double drift : {0.001, -0.001}) {
    EmulatedCall call(
        EmulatedCall::kOpus, Speech(), [](int) { return 40; }, drift);
    Blocks heard;
    call.Run(60'000, &heard);
    EXPECT_LT(Concealed(Since(heard, 1000)), 10) << drift;
    const auto delay = [](const Block& block) { return block.delay_ms; };
    EXPECT_LT(std::ranges::max(Since(heard, 1000), {}, delay).delay_ms, 120) << drift;
  }
}

TEST(NetEqTest, SilenceIsComfortNoiseUntilSpeechReturnsOnTime) {
  for (const DtxModes mode : {kDtxMode0, kDtxMode2}) {
    EmulatedCall call(EmulatedCall::kL16, Speech(), [](int) { return 40; });
    call.neteq().SetDtxMode(mode);
    Blocks heard;
    call.Run(3000, &heard);
    const int delay_ms = heard.back().delay_ms;
    call.set_silent(true);
    call.Run(3000, &heard);
    // Leaves 200 ms for the speech still on its way to be played. This is checked before the
    // speaker starts again, so the span ends with the silence.
    EXPECT_TRUE(std::ranges::all_of(Since(heard, 3200),
                                    [](const Block& block) { return block.type == kOutputComfortNoise; }));
    call.set_silent(false);
    call.Run(3000, &heard);
    // Covers both changes, into the silence and out of it, whereas the check above skips the first
    // one.
    EXPECT_EQ(Concealed(Since(heard, 3000)), 0);
    // The silence may not be used to grow or shrink the delay by more than one packet.
    EXPECT_NEAR(heard.back().delay_ms, delay_ms, 20);
  }
}

// Most calls begin so: nobody speaks while people join.
TEST(NetEqTest, FirstWordAfterSilenceIsHeldBackForTheNetwork) {
  EmulatedCall call(EmulatedCall::kL16, Speech(), [](int packet) { return packet % 5 == 0 ? 75 : 40; });
  call.set_silent(true);
  Blocks heard;
  call.Run(1500, &heard);
  // The next packet is number 75, one of those that take 75 ms: it comes at 1575 ms, after packet
  // 76 at 1560. Playing the first word as soon as something comes would leave a hole.
  call.set_silent(false);
  call.Run(1000, &heard);
  EXPECT_EQ(Concealed(Since(heard, 100)), 0);
}

TEST(NetEqTest, FirstWordIsNotLateAfterStopsInTheSilence) {
  // With 0 the call starts in silence and no speech has been decoded before the stops.
  for (const int speech_ms : {0, 1000}) {  // before the silence
    EmulatedCall call(EmulatedCall::kL16, Speech(), [](int packet) { return packet % 5 == 0 ? 75 : 40; });
    call.neteq().SetMinimumDelay(250);
    Blocks heard;
    call.Run(speech_ms, &heard);
    call.set_silent(true);
    // If each stop added its 250 ms to the delay for good, the 30 stops would make it 7.5 s; the
    // limit below is 750 ms.
    for (int i = 0; i < 30; ++i) {
      call.StandStill(250);
      call.Run(750, &heard);
    }
    call.set_silent(false);
    // Drops what was played so far, so that the search below finds the returning word and not the
    // speech before the silence.
    heard.clear();
    call.Run(1000, &heard);
    EXPECT_EQ(Concealed(heard), 0) << speech_ms;
    const auto word = std::ranges::find(heard, kOutputNormal, &Block::type);
    ASSERT_NE(word, heard.end()) << speech_ms;
    EXPECT_LT(word->delay_ms, 250 + 500) << speech_ms;
  }
}

// Each codec of the table, from its encoder to the ear.
TEST(NetEqTest, EveryCodecIsHeard) {
  using acm2::ACMCodecDB;
  int codecs_heard = 0;
  for (int32_t id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
    VrtcACMCodecParams params;
    // A reference into `params`, so that filling in the codec also fills in what InitEncoder gets.
    CodecInst& codec = params.codec;
    ACMCodecDB::Codec(id, &codec);
    const NetEqDecoder kind = ACMCodecDB::NetEQDecoders()[id];
    const auto encoder = ACMCodecDB::CreateCodecInstance(codec);
    // Redundancy and comfort noise carry no voice of their own. The test relies on the comfort
    // noise kinds lying next to each other in the enum.
    if (kind == kNetEqRed || (kind >= kNetEqCngNb && kind <= kNetEqCngSwb48)) continue;
    if (encoder == nullptr || encoder->InitEncoder(&params, false) != 0) continue;
    SCOPED_TRACE(std::string(codec.name) + " " + std::to_string(codec.frequency));

    const auto neteq = NetEq::Create({});
    neteq->RegisterPayloadType(kind, static_cast<uint8_t>(codec.payload_type));
    const std::vector<int16_t> voice = sounds::Vowel(codec.frequency, 200, codec.frequency);
    const int block = codec.frequency / 100;
    RTPHeader header{.payload_type = static_cast<uint8_t>(codec.payload_type), .ssrc = 1};
    double level = 0;
    for (int i = 0; i < 250; ++i) {
      std::vector<int16_t> samples;
      for (int k = 0; k < block; ++k)
        samples.insert(samples.end(), codec.channels, voice[(i * block + k) % voice.size()]);
      // The samples are interleaved, the same voice sample once for each channel. Time goes on by
      // `block` samples per channel, whatever the number of channels.
      encoder->Add10MsData(1000 + i * block, samples);
      std::vector<uint8_t> payload(acm2::ACMGenericCodec::kMaxPayloadBytes);
      VrtcACMEncodingType type;
      // Packets may be longer than 10 ms, so many rounds yield none. Encode sets the timestamp
      // itself; the sequence number goes up only when there is a packet, or NetEq would see
      // losses.
      if (const int length = encoder->Encode(payload, &header.timestamp, &type); length > 0) {
        // A packet with nothing encoded is handed over empty, which stands for silence.
        payload.resize(type == kEncodingNothing ? 0 : length);
        ++header.sequence_number;
        EXPECT_EQ(neteq->InsertPacket(header, payload, 1000 + i * block), 0) << i;
      }
      // Room for 10 ms of stereo at 48 kHz: 480 samples for each of two channels.
      std::vector<int16_t> heard(960);
      int heard_length = 0;
      int channels = 0;
      NetEqOutputType output_type = kOutputNormal;
      EXPECT_EQ(neteq->GetAudio(heard, &heard_length, &channels, &output_type), 0) << i;
      // The first 1.5 s are only played. The 100 blocks that remain are averaged, hence the
      // division by 100 below.
      if (i < 150) continue;
      EXPECT_EQ(output_type, kOutputNormal) << i;
      EXPECT_EQ(channels, codec.channels);
      heard.resize(heard_length * channels);
      level += sounds::Level(heard) / 100;
    }
    EXPECT_GT(level, 0.1 * sounds::Level(voice));
    EXPECT_LT(level, 1.5 * sounds::Level(voice));
    ++codecs_heard;
  }
  // Codecs whose encoder can't be made are skipped above, so without this count the test could
  // pass with none heard.
  EXPECT_GE(codecs_heard, 17);
}

// --- Single packets ---

constexpr uint8_t kL16Wide = 108;
// These numbers are the tests' own choice; each has to be registered with NetEq before a packet
// may carry it.
constexpr uint8_t kL16Full = 109;
constexpr uint8_t kL16Stereo = 110;
constexpr uint8_t kNarrowNoise = 13;
constexpr uint8_t kWideNoise = 98;
constexpr uint8_t kSuperWideNoise = 99;
constexpr uint8_t kEvent = 106;
constexpr uint8_t kRed = 127;

// Holds one NetEq with a few decoders registered. Nothing runs by itself: a 20 ms packet takes two
// pulls, and a test that pulls more or less drains or fills the buffer.
class NetEqPacketTest : public testing::Test {
 protected:
  NetEqPacketTest() {
    neteq_->RegisterPayloadType(kNetEqPcm16bWb, kL16Wide);
    neteq_->RegisterPayloadType(kNetEqPcm16bSwb48, kL16Full);
    neteq_->RegisterPayloadType(kNetEqCngWb, kWideNoise);
    neteq_->RegisterPayloadType(kNetEqAvt, kEvent);
    neteq_->RegisterPayloadType(kNetEqRed, kRed);
  }

  // The source stays 1 and the time of arrival 0, so the tests steer by number and timestamp
  // alone.
  int Insert(uint8_t type, uint16_t number, uint32_t timestamp, std::vector<uint8_t> payload) {
    return neteq_->InsertPacket(
        {.payload_type = type, .sequence_number = number, .timestamp = timestamp, .ssrc = 1}, payload, 0);
  }
  // 20 ms of a constant value at 16 kHz.
  int InsertLevel(uint16_t number, uint8_t level, uint8_t type = kL16Wide) {
    // Both bytes of a sample are the same, so level 1 becomes 0x0101 = 257 and level 40 becomes
    // 10280. The timestamp follows from the number, 320 samples a packet.
    return Insert(type, number, number * 320, std::vector<uint8_t>(640, level));
  }
  // Returns the samples of a block, or nothing after an error.
  std::vector<int16_t> Pull() {
    // Room for 10 ms of stereo at 48 kHz. Since an error gives an empty vector, a check of the
    // size also catches failures.
    std::vector<int16_t> samples(960);
    int length = 0;
    int channels = 0;
    if (neteq_->GetAudio(samples, &length, &channels, &type_) != 0) return {};
    samples.resize(length * channels);
    return samples;
  }

  std::unique_ptr<NetEq> neteq_ = NetEq::Create({});
  NetEqOutputType type_ = kOutputNormal;
};

TEST_F(NetEqPacketTest, LatePacketIsReportedAndNotHeard) {
  for (uint16_t number = 0; number < 50; ++number) {
    // Packet 30 is left out here and brought after its turn has passed.
    if (number != 30) EXPECT_EQ(InsertLevel(number, 1), 0);
    Pull();
    Pull();
  }
  EXPECT_EQ(InsertLevel(30, 40), NetEq::kLatePacket);
  for (uint16_t number = 50; number < 60; ++number) {
    InsertLevel(number, 1);
    // The late packet would be heard at 10280, the others at 257, so 1000 tells them apart.
    for (int i = 0; i < 2; ++i) EXPECT_LT(std::ranges::max(Pull()), 1000);
  }
}

// In DTX mode 2 the buffer is measured by timestamps, which are the sender's to choose.
TEST_F(NetEqPacketTest, TimestampFarAheadDoesNotOverflowTheLevel) {
  neteq_->SetDtxMode(kDtxMode2);
  for (const uint32_t jump : {0x4000'0000u, 0x7FFF'FF00u}) {
    neteq_->FlushBuffers();
    // Queues 59 packets, or 1180 ms, without playing, so the buffer is far too full and has to
    // speed up.
    for (uint16_t number = 1; number < 60; ++number) InsertLevel(number, 1);
    Pull();
    // The jump brings the span of timestamps close to what 31 bits can hold. Should the level turn
    // negative, the full buffer would look empty and the operation would change.
    Insert(kL16Wide, 60, jump, std::vector<uint8_t>(640, 1));
    for (int i = 0; i < 20; ++i) {
      ASSERT_EQ(Pull().size(), 160u);
      int packets, most, frame_length, operation;
      neteq_->GetNetEqSimpleStatus(&packets, &most, &frame_length, &operation);
      EXPECT_EQ(operation, kOperationAccelerate) << jump << ' ' << i;
    }
  }
}

// Noise is left out to reach a packet in time, however far ahead it is.
TEST_F(NetEqPacketTest, NoiseIsCountedPastHalfTheTimestamps) {
  constexpr uint8_t kL16Narrow = 100;
  neteq_->RegisterPayloadType(kNetEqPcm16b, kL16Narrow);
  neteq_->RegisterPayloadType(kNetEqCngNb, kNarrowNoise);
  Insert(kL16Narrow, 0, 0, {});  // silence
  for (int i = 0; i < 6; ++i) Pull();
  neteq_->SetDtxMode(kDtxMode2);
  neteq_->SetPlayoutMode(kPlayoutStreaming);
  // Exactly half of the 32-bit range away from the first packet, where the sign of a difference no
  // longer tells earlier from later.
  Insert(kL16Narrow, 0, 0x8000'0000u, std::vector<uint8_t>(255, 1));
  for (int i = 0; i < 7; ++i) Pull();
  // The top bit of the type marks a redundant copy. Number 0xFFFF and timestamp 2^32 - 160 both
  // lie just before zero, so both counters are tried across their wrap.
  Insert(kL16Wide | 0x80, 0xFFFF, 0u - 160, std::vector<uint8_t>(62, 1));
  for (int i = 0; i < 7; ++i) ASSERT_FALSE(Pull().empty());
}

TEST_F(NetEqPacketTest, FollowsTheCodecsRate) {
  for (uint16_t number = 0; number < 10; ++number) {
    InsertLevel(number, 1);
    Pull();
    // Only the second block of each packet is measured, so the first one after the change may
    // still have the old rate.
    EXPECT_EQ(Pull().size(), 160u);
  }
  for (uint16_t number = 10; number < 20; ++number) {
    EXPECT_EQ(Insert(kL16Full, number, number * 960, std::vector<uint8_t>(1920, 2)), 0);
    Pull();
    EXPECT_EQ(Pull().size(), 480u);
  }
  // Both bytes of each sample were 2, so the decoded value must be exactly this.
  EXPECT_EQ(Pull()[0], 0x0202);
}

// Packets of as many samples, but 30 ms in place of 20.
TEST_F(NetEqPacketTest, MinimumDelayHoldsAfterAChangeOfRate) {
  constexpr uint8_t kL16SuperWide = 111;
  neteq_->RegisterPayloadType(kNetEqPcm16bSwb32, kL16SuperWide);
  neteq_->SetMinimumDelay(300);
  for (uint16_t number = 0; number < 60; ++number) {
    const bool changed = number >= 30;
    Insert(changed ? kL16SuperWide : kL16Full, number, number * 960, std::vector<uint8_t>(1920, 2));
    // The 1920 bytes are 960 samples: 20 ms at 48 kHz, but 30 ms at 32 kHz. Three pulls in place
    // of two keep the buffer level.
    for (int i = 0; i < (changed ? 3 : 2); ++i) Pull();
  }
  NetEqNetworkStatistics statistics;
  neteq_->NetworkStatistics(&statistics);
  // A target kept as a number of packets would be 300 / 20 = 15, and 15 packets of 30 ms would
  // make it 450 ms.
  EXPECT_EQ(statistics.preferred_buffer_size_ms, 300);
}

TEST_F(NetEqPacketTest, SilenceTellsTheRateOfTheStream) {
  neteq_->RegisterPayloadType(kNetEqCngSwb32, kSuperWideNoise);
  EXPECT_EQ(Insert(kSuperWideNoise, 1, 640, {}), 0);
  // The empty noise packet is the first of the stream, yet its type alone must set the output to
  // 32 kHz, or 320 samples a block.
  EXPECT_EQ(Pull().size(), 320u);
}

TEST_F(NetEqPacketTest, SentenceAfterTheFirstSilenceIsHeardToItsEnd) {
  neteq_->RegisterPayloadType(kNetEqCngSwb32, kSuperWideNoise);
  const auto insert = [&](uint16_t number, size_t bytes) {
    Insert(kL16Full, number, number * 960, std::vector<uint8_t>(bytes, 2));
  };
  insert(0, 0);
  // Ten packets of 20 ms, queued at once behind the silence, make 20 blocks of speech.
  for (uint16_t number = 1; number <= 10; ++number) insert(number, 1920);
  int blocks_heard = 0;
  for (int i = 0; i < 30; ++i) {
    if (i == 5) insert(11, 0);
    const std::vector<int16_t> block = Pull();
    // A block has 480 samples and counts when more than 400 are the exact value, so an edge
    // blended with noise doesn't spoil it. One of the 20 blocks may be missed.
    blocks_heard += std::ranges::count(block, 0x0202) > 400;
  }
  EXPECT_GE(blocks_heard, 19);
}

// The buffer for AAC is five packets ahead.
TEST_F(NetEqPacketTest, AacStreamDoesNotStartWithTheEndOfTheLast) {
  constexpr uint8_t kAac = 75, kOther = 109;
  neteq_->RegisterPayloadType(kNetEqPcm16bSwb32, kAac);  // any decoder of 30 ms will do
  neteq_->RegisterPayloadType(kNetEqPcm16bSwb32_2ch, kOther);
  // Goes on across the streams, so numbers and timestamps never start again and only the type or a
  // flush separates one stream from the next.
  uint16_t number = 0;
  // Returns the level of each packet's end.
  const auto play = [&](uint8_t type, size_t bytes, uint8_t value) {
    std::vector<double> levels(10);
    for (double& level : levels) {
      Insert(type, number, number * 960, std::vector<uint8_t>(bytes, value));
      ++number;
      // Overwrites the level twice, so that the last 10 ms of the 30 remain.
      for (int i = 0; i < 3; ++i) level = sounds::Level(Pull());
    }
    return levels;
  };
  // The flag tells how a round ends: with a flush, or with a silent stream of another decoder. The
  // AAC streams thus start on a fresh NetEq, after another stream and after a flush.
  for (const bool is_flushed : {false, true, false}) {
    const std::vector<double> levels = play(kAac, 1920, 9);
    // The stream before ended at 9 * 257 = 2313, so a remainder of it would show as a level above
    // 0 in these first packets.
    EXPECT_EQ(*std::max_element(levels.begin(), levels.begin() + 4), 0) << number;
    EXPECT_GT(levels.back(), 1000);
    is_flushed ? neteq_->FlushBuffers() : void(play(kOther, 3840, 0));
  }
}

TEST_F(NetEqPacketTest, OpusGoesOnWithItsOwnNoiseAfterASilencePacket) {
  constexpr uint8_t kOpus = 120;
  constexpr uint8_t kWideband20Ms = 0x48;  // a header without a frame
  neteq_->RegisterPayloadType(kNetEqOpus, kOpus);
  ASSERT_EQ(Insert(kOpus, 0, 0, {kWideband20Ms}), 0);
  // One packet has to last for 2 s of output. An error would give an empty block and a change of
  // rate another size.
  for (int i = 0; i < 200; ++i) ASSERT_THAT(Pull(), testing::SizeIs(160)) << i;
}

TEST_F(NetEqPacketTest, CopyAtLowBitRateFillsAGap) {
  EXPECT_EQ(InsertLevel(0, 1, kL16Wide | 0x80), 0);  // dropped: the stream hasn't started
  for (uint16_t number = 0; number < 50; ++number) {
    // Packets 9, 19 and so on come only as the copy below, which has the same number and
    // timestamp. For the others the copy is a duplicate and must do no harm.
    if (number % 10 != 9) InsertLevel(number, 1);
    InsertLevel(number, 1, kL16Wide | 0x80);
    Pull();
    Pull();
    if (number > 5) EXPECT_EQ(type_, kOutputNormal) << number;
  }
}

TEST_F(NetEqPacketTest, TelephoneEventIsHeard) {
  for (uint16_t number = 0; number < 20; ++number) {
    InsertLevel(number, 0);
    Pull();
    Pull();
  }
  // The key 5 for 40 ms, told twice.
  const std::vector<uint8_t> event = {5, 0x80 | 10, 2, 128};
  EXPECT_EQ(Insert(kEvent, 20, 20 * 320, event), 0);
  // Another number but the same timestamp, so it is the same key press told again.
  EXPECT_EQ(Insert(kEvent, 21, 20 * 320, event), 0);
  int loud = 0;
  for (uint16_t number = 22; number < 32; ++number) {
    for (int i = 0; i < 2; ++i) loud += sounds::Level(Pull()) > 1000 ? 1 : 0;
    InsertLevel(number, 0);
  }
  // The speech is all zeros, so only the tone is loud. 40 ms are 4 blocks; a tone played once for
  // each telling would last for 8.
  EXPECT_GE(loud, 4);
  EXPECT_LE(loud, 6);
}

// The packet after the event is lost, so that the tone has to bridge the gap.
TEST_F(NetEqPacketTest, TelephoneEventDoesNotEndAStereoStream) {
  neteq_->RegisterPayloadType(kNetEqPcm16bWb2ch, kL16Stereo);
  int tones = 0;
  for (uint16_t number = 0; number < 40; ++number) {
    if (number == 20) Insert(kEvent, number, number * 320, {5, 0x80 | 10, 2, 128});
    // Number 20 is the event and 21 and 22 are missing. The 1280 bytes are 20 ms of silence in two
    // channels.
    if (number < 20 || number > 22) Insert(kL16Stereo, number, number * 320, std::vector<uint8_t>(1280));
    for (int i = 0; i < 2; ++i) {
      const std::vector<int16_t> block = Pull();
      // 160 samples for each of two channels. The tone must fill both, or the output would fall
      // back to mono during the event.
      ASSERT_EQ(block.size(), 320u) << number;
      tones += sounds::Level(block) > 1000 ? 1 : 0;
    }
  }
  EXPECT_GE(tones, 4);
  EXPECT_EQ(type_, kOutputNormal);
}

// Each refusal returns -1 and leaves its reason in LastError, which is read at once because the
// next call may replace it.
TEST_F(NetEqPacketTest, RefusesWhatItCannotPlay) {
  EXPECT_EQ(neteq_->InsertSyncPacket({.payload_type = kL16Wide}, 0), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kSyncPacketRefused);
  EXPECT_EQ(Insert(3, 0, 0, {1, 2}), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kPayloadTypeUnknown);
  // The redundancy header announces a block of 1023 bytes, from the low two bits of 3 and the 255,
  // but a single byte follows the headers.
  EXPECT_EQ(Insert(kRed, 1, 320, {0x80 | kL16Wide, 0, 3, 255, kL16Wide, 1}), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kRedundancySplitError);
  // A telephone event takes four bytes.
  EXPECT_EQ(Insert(kEvent, 2, 640, {1}), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kDtmfParsingError);
  int packets = -1;
  int most = 0;
  neteq_->PacketBufferStatistics(&packets, &most);
  // None of the refused packets may have stayed in the buffer. Starting from -1 shows that the
  // count was really written.
  EXPECT_EQ(packets, 0);
  EXPECT_EQ(most, 300);
}

TEST_F(NetEqPacketTest, RegistrationTellsItsErrors) {
  // The constructor has registered this type already, and even the same decoder doesn't make a
  // second registration valid.
  EXPECT_EQ(neteq_->RegisterPayloadType(kNetEqCngWb, kWideNoise), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kPayloadTypeTaken);
  EXPECT_EQ(neteq_->RemovePayloadType(kNarrowNoise), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kDecoderNotFound);
  // Payload types have seven bits, so 127 is the highest.
  EXPECT_EQ(neteq_->RegisterPayloadType(kNetEqCngNb, 128), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kPayloadTypeOutOfRange);
  EXPECT_EQ(neteq_->RegisterExternalDecoder(nullptr, kNetEqPcm16b, 5), -1);
  EXPECT_EQ(neteq_->RemovePayloadType(kWideNoise), 0);
}

TEST_F(NetEqPacketTest, PositionIsKnownWhileAStreamPlays) {
  uint32_t timestamp = 0;
  uint32_t max = 0;
  uint32_t min = 0;
  EXPECT_FALSE(neteq_->GetPlayoutTimestamp(&timestamp));
  EXPECT_EQ(neteq_->GetMaxMinSeqNumber(&max, &min), -1);
  EXPECT_EQ(InsertLevel(7, 1), 0);
  // The position is known from the first packet on, before a block is pulled.
  EXPECT_TRUE(neteq_->GetPlayoutTimestamp(&timestamp));
  EXPECT_EQ(timestamp, 7u * 320);
  Pull();
  EXPECT_EQ(neteq_->GetMaxMinSeqNumber(&max, &min), 0);
  EXPECT_EQ(max, 7u);
  EXPECT_EQ(min, 7u);
  // Reading the range also clears it: the second call succeeds but has no number to tell.
  EXPECT_EQ(neteq_->GetMaxMinSeqNumber(&max, &min), 0);
  EXPECT_EQ(max, NetEq::kNoSequenceNumber);

  // The pull above took packet 7 out of the buffer, so the same number counts as late, and the
  // buffer stays empty.
  EXPECT_EQ(InsertLevel(7, 1), NetEq::kLatePacket);  // known already
  int packets = -1;
  int most = 0;
  neteq_->PacketBufferStatistics(&packets, &most);
  EXPECT_EQ(packets, 0);
  neteq_->FlushBuffers();
  EXPECT_FALSE(neteq_->GetPlayoutTimestamp(&timestamp));
  // After a flush NetEq no longer knows number 7, so the same packet starts a new stream and is
  // kept.
  InsertLevel(7, 1);
  neteq_->PacketBufferStatistics(&packets, &most);
  EXPECT_EQ(packets, 1);
}

TEST_F(NetEqPacketTest, FaxIsNeverConcealedBySpeech) {
  neteq_->SetPlayoutMode(kPlayoutFax);
  for (uint16_t number = 0; number < 10; ++number) {
    InsertLevel(number, 9);
    Pull();
    Pull();
  }
  // The last block is repeated as it is, where concealment would fade.
  const std::vector<int16_t> last = Pull();
  EXPECT_NE(last.back(), 0);
  // Half a second without packets, long enough for a fade to show in the comparison below.
  for (int i = 0; i < 50; ++i) Pull();
  EXPECT_EQ(Pull(), last);

  neteq_->SetPlayoutMode(kPlayoutOff);
  // The block during which the mode changes isn't checked; the one after it must be pure silence.
  Pull();
  EXPECT_EQ(Pull(), std::vector<int16_t>(160, 0));
}

TEST_F(NetEqPacketTest, ShortOutputIsSilentAndAnError) {
  InsertLevel(0, 1);
  // A block needs 160 samples and only 100 fit. They start as 7, so that zeros prove they were
  // overwritten.
  std::vector<int16_t> samples(100, 7);
  int length = 0;
  int channels = 0;
  EXPECT_EQ(neteq_->GetAudio(samples, &length, &channels, nullptr), -1);
  EXPECT_EQ(neteq_->LastError(), NetEq::kSampleUnderrun);
  EXPECT_EQ(samples, std::vector<int16_t>(100, 0));
}

TEST(NetEqConfigTest, UnknownRateRunsAt8000) {
  const auto neteq = NetEq::Create({.sample_rate_hz = 44'100});
  std::array<int16_t, 960> samples;
  int length = 0;
  int channels = 0;
  EXPECT_EQ(neteq->GetAudio(samples, &length, &channels, nullptr), 0);
  // 10 ms at 8000 Hz, not the 441 samples of the rate asked for.
  EXPECT_EQ(length, 80);
  EXPECT_EQ(neteq->EnableRecap(), NetEq::kInvalidPointer);
  EXPECT_EQ(neteq->StartRecap(), 1);
  EXPECT_FALSE(neteq->SetMinimumDelay(10'000));
}

}  // namespace
}  // namespace VoctaRTC
