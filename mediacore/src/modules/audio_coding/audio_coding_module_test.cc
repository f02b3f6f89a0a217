/*
 * Drives two modules against each other: one captures and encodes a synthetic tone, the other
 * decodes and plays it. A fake transport collects the packets, and the fixture passes them on with
 * chosen losses or shifted timestamps. A test clock moves by 10 ms with each block the fixture
 * plays, so most results don't depend on real time. Most checks measure how strong a frequency is
 * in what was played rather than comparing samples, since codecs change the samples but keep the
 * pitch. One test shares the modules between real threads, and another uses the receiver without a
 * module.
 */
#include "modules/audio_coding/audio_coding_module.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "modules/audio_coding/neteq/test_clock.h"
#include "modules/audio_coding/receiver/acm_receiver.h"

namespace VoctaRTC {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

// One call of SendData, copied so that it can be looked at or delivered after the call.
struct Sent {
  FrameType type;
  uint8_t payload_type;
  uint32_t timestamp;
  std::vector<uint8_t> payload;
  std::vector<RTPFragmentationHeader::Fragment> fragments;

  // The payload as the receiver expects redundancy (RFC 2198).
  std::vector<uint8_t> Packed() const {
    if (fragments.empty()) return payload;
    const auto& [own, repeated] = std::pair(fragments[0], fragments[1]);
    // The header has one bit that says another block follows, 7 bits of type, 14 bits of time
    // difference and 10 of length, then one byte with the type of the new payload. A difference of
    // 320 and a length of 40 give the bytes 5, 0 and 40 after the first.
    std::vector<uint8_t> packed = {static_cast<uint8_t>(repeated.payload_type | 0x80),
                                   static_cast<uint8_t>(repeated.time_diff >> 6),
                                   static_cast<uint8_t>(repeated.time_diff << 2 | repeated.length >> 8),
                                   static_cast<uint8_t>(repeated.length), own.payload_type};
    // The older payload comes first on the wire, while the module lists the newest first.
    for (const auto& fragment : {repeated, own}) {
      const auto start = payload.begin() + fragment.offset;
      packed.insert(packed.end(), start, start + fragment.length);
    }
    return packed;
  }
};

class Transport : public AudioPacketizationCallback {
 public:
  int32_t SendData(FrameType type, uint8_t payload_type, uint32_t timestamp, std::span<const uint8_t> payload,
                   const RTPFragmentationHeader* fragmentation) override {
    // The span and the fragmentation belong to the module and are valid during the call, so both
    // are copied.
    sent.push_back({type, payload_type, timestamp, {payload.begin(), payload.end()}, {}});
    if (fragmentation != nullptr) sent.back().fragments = fragmentation->fragments;
    return 0;
  }
  std::vector<Sent> sent;
};

// Without a frequency the first entry of that name is taken. An unknown name fails the test but
// still returns a codec, so the test runs on.
CodecInst Codec(const std::string& name, int frequency = -1) {
  CodecInst codec;
  for (int32_t i = 0; i < AudioCodingModule::NumberOfCodecs(); ++i) {
    AudioCodingModule::Codec(i, &codec);
    if (codec.name == name && (frequency == -1 || frequency == codec.frequency)) return codec;
  }
  ADD_FAILURE() << "no codec " << name;
  return codec;
}

constexpr int kRate = 16000;
// A tone of 0 Hz: every sine is 0, so Capture produces zero samples while timestamps go on as
// usual.
constexpr double kSilence = 0;

// A sender and a receiver, each with its module.
class AudioCodingModuleTest : public testing::Test {
 protected:
  AudioCodingModuleTest() { sender->RegisterTransportCallback(&transport); }

  // A failed assertion leaves this helper, not the test that called it.
  void Use(const CodecInst& codec) {
    ASSERT_EQ(sender->RegisterSendCodec(codec), 0);
    ASSERT_EQ(receiver->RegisterReceiveCodec(codec), 0);
  }

  // 10 ms of a tone with some harmonics.
  int32_t Capture(double hz = 200, int rate = kRate, int channels = 1) {
    AudioFrame frame;
    frame.timestamp_ = timestamp;
    frame.sample_rate_hz_ = rate;
    frame.samples_per_channel_ = rate / 100;
    frame.num_channels_ = channels;
    // The running timestamp is also the sample index, so the tone continues without a jump from
    // block to block. It moves on even if the module refuses the block.
    for (int i = 0; i < rate / 100; ++i, ++timestamp) {
      double sample = 0;
      // Harmonic k has the level 4000 / k. Together they stay below 4000 * (1 + 1/2 + 1/3 + 1/4 +
      // 1/5) = 9133, which fits into 16 bits. The tests expect about 4000 at the base frequency
      // for this reason.
      for (int k = 1; k <= 5; ++k)
        sample += 4000 * std::sin(2 * std::numbers::pi * k * hz * timestamp / rate) / k;
      for (int c = 0; c < channels; ++c) frame.data_[i * channels + c] = static_cast<int16_t>(sample);
    }
    if (const int32_t result = sender->Add10MsData(frame); result != 0) return result;
    // Negative on an error. With one codec it is otherwise the payload's length, 0 while a frame
    // is still filling.
    return sender->Process();
  }

  void Deliver(const std::function<bool(size_t packet)>& arrives = [](size_t) { return true; }) {
    for (; delivered < transport.sent.size(); ++delivered) {
      const Sent& it = transport.sent[delivered];
      // Silent frames are withheld like lost ones. Both still use up a number, so the receiver
      // sees a gap in the sequence.
      if (it.type == kAudioFrameDtxSilent || !arrives(delivered)) continue;
      receiver->IncomingPayload(it.Packed(), it.payload_type, it.timestamp + timestamp_shift,
                                static_cast<uint16_t>(delivered));
    }
  }

  AudioFrame Play(int rate = -1) {
    AudioFrame frame;
    EXPECT_EQ(receiver->PlayoutData10Ms(rate, &frame), 0);
    // Time passes by playing alone, so blocks captured without playing all arrive at the same
    // moment.
    clock.now += 10;
    return frame;
  }

  // What is heard when everything arrives.
  std::vector<int16_t> Talk(int blocks, double hz = 200, int rate = kRate) {
    std::vector<int16_t> heard;
    for (int i = 0; i < blocks; ++i) {
      // Not an exact 0, because Process returns the length of a payload.
      EXPECT_GE(Capture(hz, rate), 0);
      Deliver();
      const AudioFrame frame = Play();
      heard.insert(heard.end(), frame.data_, frame.data_ + frame.samples_per_channel_ * frame.num_channels_);
    }
    return heard;
  }

  // Declared ahead of the modules because they are created with its address, and it has to outlive
  // them.
  TestClock clock;
  Transport transport;
  std::unique_ptr<AudioCodingModule> sender = AudioCodingModule::Create(0, &clock);
  std::unique_ptr<AudioCodingModule> receiver = AudioCodingModule::Create(1, &clock);
  // Starts 20 s in, as the sender marks silent frames within the first second of timestamps as
  // speech.
  uint32_t timestamp = 20 * kRate;
  uint32_t timestamp_shift = 0;  // on the way to the receiver
  size_t delivered = 0;
};

// The root of the mean square, which needs at least one sample.
double Level(std::span<const int16_t> samples) {
  const double energy = std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
  return std::sqrt(energy / static_cast<double>(samples.size()));
}

double Level(const AudioFrame& frame) {
  return Level({frame.data_, static_cast<size_t>(frame.samples_per_channel_ * frame.num_channels_)});
}

// The level of the part that one frequency has in the sound.
double LevelAt(double hz, int rate, std::span<const int16_t> samples) {
  double re = 0;
  double im = 0;
  // Multiplying by a cosine and a sine and joining both sums makes the result independent of the
  // phase. A sine of amplitude 4000 gives 4000 when the samples span whole periods, which is why
  // the tests choose such lengths.
  for (size_t i = 0; i < samples.size(); ++i) {
    const double phase = 2 * std::numbers::pi * hz * static_cast<double>(i) / rate;
    re += samples[i] * std::cos(phase);
    im += samples[i] * std::sin(phase);
  }
  return 2 * std::hypot(re, im) / static_cast<double>(samples.size());
}

TEST_F(AudioCodingModuleTest, WhatIsSaidIsHeardWithEveryCodecAtAnyRate) {
  struct Case {
    const char* codec;
    int capture_hz;
    int capture_channels;
    int play_hz;
  };
  for (const auto& [name, capture_hz, channels, play_hz] : {Case{"OPUS", 16000, 1, 16000},
                                                            {"OPUS", 48000, 2, 48000},
                                                            {"OPUSFB", 16000, 1, 32000},
                                                            {"G722", 48000, 1, 16000},
                                                            {"G722_2ch", 16000, 1, 16000},
                                                            {"L16", 32000, 2, 44100},
                                                            {"OPUSSWB", 32000, 1, 32000},
                                                            {"AACLC", 48000, 1, 48000},
                                                            {"HWAAC", 32000, 1, 32000},
                                                            {"HEAAC", 32000, 1, 32000}}) {
    SCOPED_TRACE(name);
    // A fresh receiver for each codec, while the sender goes on and changes codecs in mid-stream.
    receiver = AudioCodingModule::Create(1, &clock);
    Use(Codec(name));
    std::vector<int16_t> heard;
    for (int block = 0; block < 200; ++block) {
      ASSERT_GE(Capture(440, capture_hz, channels), 0);
      Deliver();
      const AudioFrame frame = Play(play_hz);
      ASSERT_EQ(frame.sample_rate_hz_, play_hz);
      // The first second is left out so that the codec and the jitter buffer can settle. Of
      // stereo, the first channel is measured.
      for (int i = 0; block >= 100 && i < frame.samples_per_channel_; ++i) {
        heard.push_back(frame.data_[i * frame.num_channels_]);
      }
    }
    EXPECT_NEAR(LevelAt(440, play_hz, heard), 4000, 400);
  }
}

TEST_F(AudioCodingModuleTest, TimestampsFollowTheCapturedOnesAtTheCodecsRate) {
  struct Case {
    int capture_hz;
    uint32_t jump;
    uint32_t passed_on;
  };
  // A block is 160 units at the codec's 16 kHz. A gap of 80 at 8 kHz doubles to 160 there, and one
  // of 1000 at the codec's own rate stays as it is. At 48 kHz the gap is expected not to show at
  // all.
  for (const auto& [capture_hz, jump, passed_on] :
       {Case{16000, 1000, 1000}, {8000, 80, 160}, {48000, 480, 0}}) {
    Use(Codec("L16", 16000));
    // Clears what the last case has sent, so that the two packets below belong to this case.
    transport.sent.clear();
    Capture(200, capture_hz);
    timestamp += jump;
    Capture(200, capture_hz);
    ASSERT_EQ(transport.sent.size(), 2u);
    EXPECT_EQ(transport.sent[1].timestamp - transport.sent[0].timestamp, 160 + passed_on) << capture_hz;
  }
}

TEST_F(AudioCodingModuleTest, RedundancyFillsSingleLosses) {
  Use(Codec("OPUS"));
  ASSERT_EQ(sender->SetREDStatus(true), 0);
  // Four blocks make two frames of 20 ms.
  for (int block = 0; block < 4; ++block) Capture();
  ASSERT_EQ(transport.sent.size(), 1u);  // the first frame only comes with the second
  const Sent& packet = transport.sent[0];
  EXPECT_EQ(packet.payload_type, 127);
  ASSERT_EQ(packet.fragments.size(), 2u);
  // The repeated payload is one frame older: 20 ms at 16 kHz.
  EXPECT_EQ(packet.fragments[1].time_diff, 320);
  EXPECT_EQ(packet.fragments[0].length + packet.fragments[1].length, packet.payload.size());

  int concealed = 0;
  for (int block = 0; block < 300; ++block) {
    Capture();
    // Every third packet is lost, and the next one brings its payload along. No two in a row are
    // lost, which one repeated payload couldn't make up for.
    Deliver([](size_t number) { return number % 3 != 2; });
    // The first second isn't judged, as playout is still starting.
    if (Play().speech_type_ == AudioFrame::kConcealment && block > 100) ++concealed;
  }
  EXPECT_EQ(concealed, 0);
  // Refused while redundancy is on.
  EXPECT_EQ(sender->SetCodecFEC(true), -1);
}

TEST_F(AudioCodingModuleTest, TwoCodecsShareAPacket) {
  Use(Codec("OPUS"));
  CodecInst second = Codec("L16", 16000);
  // Frames of 10 ms against the first codec's 20 ms, so the second is ready twice as often.
  second.packet_size = 160;
  ASSERT_EQ(sender->RegisterSecondarySendCodec(second), 0);
  // Silence detection is refused as long as there are two codecs.
  EXPECT_EQ(sender->SetVAD(true, true, kVadQuality), -1);
  Capture();  // the second codec's frame waits
  EXPECT_TRUE(transport.sent.empty());
  Capture();
  ASSERT_EQ(transport.sent.size(), 1u);
  const Sent& packet = transport.sent[0];
  ASSERT_EQ(packet.fragments.size(), 3u);
  std::vector<std::pair<int, int>> parts;
  for (const auto& fragment : packet.fragments) parts.emplace_back(fragment.payload_type, fragment.time_diff);
  // The second codec's new frame is the newest. The first codec's frame and the kept one both
  // began 160 samples earlier, and at equal times the first codec goes before the kept payload.
  EXPECT_THAT(parts, ElementsAre(std::pair(108, 0), std::pair(120, 160), std::pair(108, 160)));
}

TEST_F(AudioCodingModuleTest, SilenceIsMarkedAndRenewedNowAndThen) {
  ASSERT_EQ(sender->SetDtxMode(kDtxMode2), 0);
  for (const char* name : {"L16", "OQTA"}) {  // the module finds the silence of one, the other does so itself
    SCOPED_TRACE(name);
    CodecInst codec = Codec(name, 16000);
    // 20 ms, which makes the interval of renewal 420 / 20 = 21 frames.
    codec.packet_size = 320;
    ASSERT_EQ(sender->RegisterSendCodec(codec), 0);
    ASSERT_EQ(sender->SetVAD(true, true, kVadQuality), 0);
    transport.sent.clear();
    for (int block = 0; block < 50; ++block) Capture();
    EXPECT_EQ(transport.sent.back().type, kAudioFrameSpeech);
    for (int block = 0; block < 300; ++block) Capture(kSilence);
    // The encoder may take a while to notice the silence, so counting begins at the first frame
    // that starts the noise.
    const auto start = std::ranges::find(transport.sent, kAudioFrameDtxRefresh, &Sent::type);
    // Long enough to hold the renewal at frame 105 and short enough to leave out the next at 126.
    const auto silence = std::span(start, transport.sent.end()).first(107);
    EXPECT_EQ(silence[1].type, kAudioFrameDtxRefresh);
    for (const Sent& frame : silence) {
      ASSERT_TRUE(frame.payload.empty());
      ASSERT_EQ(frame.payload_type, 98);
      ASSERT_TRUE(frame.type == kAudioFrameDtxRefresh || frame.type == kAudioFrameDtxSilent);
    }
    // Two starting frames, then frames 21, 42, 63, 84 and 105.
    EXPECT_EQ(std::ranges::count(silence, kAudioFrameDtxRefresh, &Sent::type), 2 + 5);
  }
}

TEST_F(AudioCodingModuleTest, SpeechAfterSilenceIsHeardAtOnce) {
  // The receiver needs the mode as well, because the silent frames reach it without a payload.
  for (const auto& module : {&sender, &receiver}) ASSERT_EQ((*module)->SetDtxMode(kDtxMode2), 0);
  for (const char* name : {"L16", "OQTA", "OPUS"}) {
    SCOPED_TRACE(name);
    CodecInst codec = Codec(name, 16000);
    codec.packet_size = 320;
    Use(codec);
    ASSERT_EQ(sender->SetVAD(true, true, kVadQuality), 0);
    Talk(100);
    const std::vector<int16_t> silence = Talk(500, kSilence);
    // The first of the five seconds is left out, as the sound may still fade there.
    EXPECT_LT(Level(std::span(silence).last(400 * 160)), 200);
    const std::vector<int16_t> speech = Talk(30);
    // Speech has to be back after eight blocks, or 80 ms.
    EXPECT_GT(Level(std::span(speech).subspan(8 * 160)), 1500);
  }
}

TEST_F(AudioCodingModuleTest, RestartedSenderIsHeardAgain) {
  Use(Codec("L16", 16000));
  Talk(500);
  // The new sender counts from 0, far behind the receiver, whose time stands near 400000 by now.
  // Its packets look very old at first and have to be accepted all the same.
  timestamp = 0;
  sender = AudioCodingModule::Create(0, &clock);
  sender->RegisterTransportCallback(&transport);
  sender->RegisterSendCodec(Codec("L16", 16000));
  // The earlier 200 Hz tone has a harmonic at 1000 Hz too, but just at 4000 / 5 = 800. A level
  // near 4000 thus proves that the new sender is heard.
  const std::vector<int16_t> heard = Talk(40, 1000);
  // The eleventh frame is played, and fades in.
  EXPECT_NEAR(LevelAt(1000, kRate, std::span(heard).subspan(14 * 160)), 4000, 400);
}

TEST_F(AudioCodingModuleTest, LostPacketIsConcealedAndCounted) {
  Use(Codec("OPUS"));
  Talk(200);
  ACMNetworkStatistics statistics;
  receiver->NetworkStatistics(&statistics);
  // The sixth packet from here, well after playout has settled.
  const size_t lost = transport.sent.size() + 5;
  int concealed = 0;
  for (int block = 0; block < 100; ++block) {
    Capture();
    Deliver([&](size_t number) { return number != lost; });
    const AudioFrame frame = Play();
    if (frame.speech_type_ == AudioFrame::kConcealment) ++concealed;
    // Holds for the concealed blocks as well: a loss must not leave a hole.
    EXPECT_GT(Level(frame), 1000) << block;
  }
  // The packet holds 20 ms, so one or two blocks of 10 ms have to be made up.
  EXPECT_GE(concealed, 1);
  EXPECT_LE(concealed, 2);
  receiver->NetworkStatistics(&statistics);
  EXPECT_EQ(statistics.lost_frames, 1);
  EXPECT_GE(statistics.max_waiting_time_ms, statistics.median_waiting_time_ms);

  const Sent& late = transport.sent[lost];
  // The lost packet arrives when its time has long been played. This is no error, and the result 1
  // sets it apart from one that was taken in.
  EXPECT_EQ(receiver->IncomingPayload(late.payload, late.payload_type, late.timestamp, 0), 1);
}

TEST_F(AudioCodingModuleTest, LostPacketsAreAskedForUntilTheirTimeHasPassed) {
  Use(Codec("L16", 16000));
  ASSERT_EQ(receiver->EnableNack(100), 0);
  for (int i = 0; i < 20; ++i) Capture();
  // Each packet holds 10 ms here, so packet 10 starts 100 ms into the stream.
  Deliver([](size_t packet) { return packet != 10 && packet != 12 && packet != 13; });
  Play();
  Play();
  EXPECT_THAT(receiver->GetNackList(0), ElementsAre(10, 12, 13));
  // With 20 ms played, packet 10 is due in 80 ms and couldn't come back within a round trip of 100
  // ms. Packet 12 is due in 100 ms and still can.
  EXPECT_THAT(receiver->GetNackList(100), ElementsAre(12, 13));
  // Goes 300 ms on, past the end of all 20 packets.
  for (int i = 0; i < 30; ++i) Play();
  EXPECT_THAT(receiver->GetNackList(0), IsEmpty());
}

TEST_F(AudioCodingModuleTest, PlayoutWaitsForTheInitialDelay) {
  for (const CodecInst& codec : {Codec("OPUS"), Codec("G722"), Codec("L16", 8000)}) {
    SCOPED_TRACE(codec.name);
    // The delay can be set just before playout begins, so each codec needs a new receiver.
    receiver = AudioCodingModule::Create(1, &clock);
    Use(codec);
    receiver->SetBweEnable(true);
    ASSERT_EQ(receiver->SetInitialPlayoutDelay(200), 0);
    std::vector<double> levels;
    for (int i = 0; i < 100; ++i) levels.push_back(Level(Talk(1)));
    // Blocks before the delay is over are pure zeros, so the first level above 0 marks the start.
    // Its index times 10 is the time in milliseconds.
    const auto first = std::ranges::find_if(levels, [](double level) { return level > 0; });
    EXPECT_NEAR(10 * (first - levels.begin()), 210, 30);
    EXPECT_GT(levels.back(), 1000);
    EXPECT_EQ(receiver->SetInitialPlayoutDelay(100), -1);  // too late
    // Zero is still accepted after playout has begun, unlike another delay.
    EXPECT_EQ(receiver->SetInitialPlayoutDelay(0), 0);
  }
}

TEST_F(AudioCodingModuleTest, RecapRepeatsFasterAndCatchesUp) {
  for (const char* name : {"OPUS", "G722"}) {
    SCOPED_TRACE(name);
    receiver = AudioCodingModule::Create(1, &clock);
    Use(Codec(name));
    // The result 1 says that the function isn't enabled, as opposed to an error.
    ASSERT_EQ(receiver->StartRecapPlaying(), 1);  // it's off
    ASSERT_EQ(receiver->SetRecapFunctionEnable(true), 0);
    Talk(400, 300);
    std::vector<uint8_t> available(400);
    // Writes one flag per recorded frame: 400 blocks of 10 ms are 200 frames of 20 ms. The array
    // has twice the room.
    const int frames = receiver->PullRecapArray(available.data());
    EXPECT_EQ(frames, 200);
    EXPECT_GE(std::accumulate(available.begin(), available.end(), 0), 195);

    ASSERT_EQ(receiver->StartRecapPlaying(), 0);
    constexpr double kLive = 500;
    constexpr double kLatest = 700;
    std::vector<int16_t> heard = Talk(2300, kLive);
    std::ranges::copy(Talk(200, kLatest), std::back_inserter(heard));
    // At 16 kHz a millisecond is 16 samples.
    const auto at = [&](int ms, int length_ms) { return std::span(heard).subspan(ms * 16, length_ms * 16); };
    // A loud tone at 2100 Hz announces the recap and is gone after 220 ms. The limit of 10000 is
    // far above what speech tones bring here: 700 Hz has its third harmonic at 2100 Hz, at 4000 /
    // 3 = 1333.
    EXPECT_GT(LevelAt(2100, kRate, at(20, 100)), 10000);
    EXPECT_LT(LevelAt(2100, kRate, at(220, 100)), 500);
    EXPECT_NEAR(LevelAt(300, kRate, at(1000, 100)), 4000, 400);  // the old words, at their own pitch
    // 4 s take 3.2 s; what is said meanwhile is repeated, too.
    EXPECT_NEAR(LevelAt(kLive, kRate, at(3500, 1000)), 4000, 800);
    // In the end, what is said is heard at once.
    EXPECT_NEAR(LevelAt(kLatest, kRate, at(23300, 1000)), 4000, 400);
  }
}

TEST_F(AudioCodingModuleTest, RecapRepeatsFullBandSoundAcrossTheWrapOfTimestamps) {
  constexpr int kFullRate = 48000;
  Use(Codec("OPUSFB"));
  ASSERT_EQ(receiver->SetRecapFunctionEnable(true), 0);
  while (transport.sent.empty()) ASSERT_GE(Capture(300, kFullRate), 0);
  // The first packet gets the timestamp 2^32 - 48000, so the wrap comes 48000 samples later, in
  // the middle of what is recorded.
  timestamp_shift = 0u - kFullRate - transport.sent[0].timestamp;  // it wraps after a second
  Talk(400, 300, kFullRate);
  ASSERT_EQ(receiver->StartRecapPlaying(), 0);
  const std::vector<int16_t> heard = Talk(300, 500, kFullRate);
  const auto at = [&](int ms) { return std::span(heard).subspan(ms * 48, 4800); };
  EXPECT_GT(LevelAt(2100, kFullRate, at(20)), 10000);
  // Both moments lie within the repeated 4 s, so the old 300 Hz must be heard and not the live 500
  // Hz, before the wrap as well as after it.
  for (const int ms : {400, 2500}) EXPECT_NEAR(LevelAt(300, kFullRate, at(ms)), 4000, 400) << ms;
}

TEST_F(AudioCodingModuleTest, RecapBeginsWithoutTheEndOfTheLastOne) {
  Use(Codec("L16", 16000));
  ASSERT_EQ(receiver->SetRecapFunctionEnable(true), 0);
  constexpr double kOldWords = 700;
  Talk(200, kOldWords);
  receiver->StartRecapPlaying();
  // Stops the first recap after half a second, with most of the old words still unplayed.
  Talk(50, kOldWords);
  receiver->StopRecapPlaying();
  Talk(200, kSilence);
  receiver->StartRecapPlaying();
  const std::vector<int16_t> heard = Talk(10, kSilence);
  EXPECT_GT(LevelAt(2100, kRate, heard), 10000);
  // In the first 50 ms nothing of the old words may sound beside the announcing tone.
  EXPECT_LT(LevelAt(kOldWords, kRate, std::span(heard).first(800)), 200);
}

// The level of the band from 4.5 to 7.5 kHz.
double UpperBandLevel(std::span<const int16_t> samples) {
  double sum = 0;
  // Adds up the energy at 60 frequencies, 50 Hz apart. The harmonics of 150 Hz all lie on this
  // grid, and 100 ms hold whole periods of each step.
  for (double hz = 4500; hz < 7500; hz += 50) sum += std::pow(LevelAt(hz, kRate, samples), 2);
  return std::sqrt(sum);
}

TEST_F(AudioCodingModuleTest, NarrowBandSpeechGetsAnUpperBand) {
  Use(Codec("L16", 8000));
  // 80 samples per block: without the extension the output stays at 8 kHz. With it, below, the
  // rate and the count double.
  EXPECT_EQ(std::size(Talk(100, 150, 8000)), 100u * 80);
  ASSERT_EQ(receiver->SetBweEnable(true), 0);
  const std::vector<int16_t> heard = Talk(100, 150, 8000);
  ASSERT_EQ(heard.size(), 100u * 160);
  EXPECT_NEAR(LevelAt(150, kRate, std::span(heard).subspan(8000, 3200)), 4000, 400);
  // The captured tone ends at 5 * 150 = 750 Hz, so what is found up here has been added by the
  // receiver.
  EXPECT_GT(UpperBandLevel(std::span(heard).subspan(8000, 1600)), 10);
  const std::vector<int16_t> silence = Talk(100, kSilence, 8000);
  // Exactly 0, so nothing may be made up out of silence.
  EXPECT_EQ(UpperBandLevel(std::span(silence).subspan(8000, 1600)), 0);
}

TEST_F(AudioCodingModuleTest, UpperBandTakesTenMilliseconds) {
  Use(Codec("L16", 8000));
  const auto first_sound_ms = [&] {
    Talk(100, kSilence, 8000);
    const std::vector<int16_t> heard = Talk(50, 150, 8000);
    const auto sound = std::ranges::find_if(heard, [](int16_t sample) { return sample > 1000; });
    // The place in the vector is scaled by its length, so it works at both output rates: sample
    // 400 of 4000 and sample 800 of 8000 are both 50 ms.
    return 500.0 * static_cast<double>(sound - heard.begin()) / static_cast<double>(heard.size());
  };
  // Measured before the extension is switched on, as the same receiver serves both runs.
  const double plain_ms = first_sound_ms();
  ASSERT_EQ(receiver->SetBweEnable(true), 0);
  EXPECT_NEAR(first_sound_ms(), plain_ms + 10, 1.5);
}

TEST_F(AudioCodingModuleTest, MutedSpeakerphoneDropsWhatWaitsOnce) {
  struct Profile : AudioProfile {
    bool GetBool(const char* key, bool absent) const override {
      return std::string(key) == "muteSpeakerphone" ? muted : absent;
    }
    // Ignores the key and takes over the value, which lets the test see the module clear the
    // setting.
    void SetBool(const char*, bool value) override { muted = value; }
    bool muted = false;
  } profile;
  AudioProfile::Install(&profile);
  Use(Codec("OPUS"));
  Talk(50);
  // Ten blocks are captured but not played, which leaves five packets of 20 ms waiting.
  for (int i = 0; i < 10; ++i) Capture();
  Deliver();
  uint32_t packets;
  receiver->PacketInJitter(&packets);
  EXPECT_GE(packets, 5u);
  profile.muted = true;
  Play();
  receiver->PacketInJitter(&packets);
  EXPECT_EQ(packets, 0u);
  // The module has cleared the setting itself, so the next block won't drop anything.
  EXPECT_FALSE(profile.muted);
  // The installed pointer leads to a local variable and has to be withdrawn before that goes away.
  AudioProfile::Install(nullptr);
}

// The capture thread, the one that gets the packets, the playout thread and an API thread share the modules.
TEST_F(AudioCodingModuleTest, EachThreadMayDoItsPart) {
  class Loopback : public AudioPacketizationCallback {
   public:
    explicit Loopback(AudioCodingModule& receiver) : receiver_(receiver) {}
    int32_t SendData(FrameType, uint8_t payload_type, uint32_t timestamp, std::span<const uint8_t> payload,
                     const RTPFragmentationHeader*) override {
      // Runs on the capture thread from within the sender's Process, so one call goes through both
      // modules.
      return receiver_.IncomingPayload(payload, payload_type, timestamp, sequence_number_++);
    }

   private:
    AudioCodingModule& receiver_;
    uint16_t sequence_number_ = 0;
  } loopback(*receiver);
  Use(Codec("OPUS"));
  sender->RegisterTransportCallback(&loopback);
  std::atomic<bool> done = false;
  std::thread playout([&] {
    AudioFrame frame;
    while (!done) receiver->PlayoutData10Ms(48000, &frame);
  });
  std::thread settings([&] {
    ACMNetworkStatistics statistics;
    CodecInst codec;
    // Redundancy changes with every turn and the codec follows a cycle of three, so the
    // combinations vary while sound is being sent.
    for (int i = 0; !done; ++i) {
      sender->SetREDStatus(i % 2 == 0);
      sender->RegisterSendCodec(Codec(i % 3 == 0 ? "L16" : "OPUS", 16000));
      sender->SendCodec(&codec);
      receiver->SetBweEnable(i % 2 == 0);
      receiver->SetMinimumPlayoutDelay(i % 100);
      receiver->NetworkStatistics(&statistics);
    }
  });
  // Changes by the other threads must not make capturing fail. The played sound isn't judged,
  // since it depends on how the threads run.
  for (int block = 0; block < 300; ++block) EXPECT_GE(Capture(), 0);
  done = true;
  // Both threads use locals of this test and have to end before it does.
  playout.join();
  settings.join();
}

TEST_F(AudioCodingModuleTest, UnusableSettingsChangeNothing) {
  EXPECT_EQ(sender->SendFrequency(), -1);
  // Fails because Add10MsData finds no encoder.
  EXPECT_EQ(Capture(), -1);
  Use(Codec("OPUS"));
  CodecInst codec = Codec("OPUS");
  codec.channels = 2;  // the encoder takes one
  EXPECT_EQ(sender->RegisterSendCodec(codec), -1);
  // The refused codec hasn't replaced the one before: the answer is OPUS with one channel again.
  EXPECT_EQ(sender->SendCodec(&codec), 0);
  EXPECT_STREQ(codec.name, "OPUS");
  EXPECT_EQ(codec.channels, 1);
  EXPECT_EQ(sender->SetVAD(true, true, static_cast<ACMVADMode>(4)), -1);

  codec.channels = 3;
  EXPECT_EQ(receiver->RegisterReceiveCodec(codec), -1);
  // Gathered first and compared together, so a failure shows which places in the list differ from
  // -1.
  const std::vector<int> results = {
      receiver->SetMinimumPlayoutDelay(-1),
      receiver->SetMinimumPlayoutDelay(10001),
      receiver->SetMaximumPlayoutDelay(-1),
      receiver->SetInitialPlayoutDelay(10001),
      receiver->SetAudioRouting(5),
      receiver->SetExternalJitterInfo(-1, false),
      sender->SetOqtaBitRate(7999),
      sender->SetOqtaBitRate(40001),
      receiver->EnableNack(0),
      receiver->EnableNack(501),
      receiver->IncomingPayload({}, 50, 0, 0),  // unknown
      receiver->IncomingPayload({}, 127, 0, 0)  // redundancy that names no codec
  };
  EXPECT_THAT(results, Each(-1));
  // The receiver still takes a usable delay after all the refusals.
  EXPECT_EQ(receiver->SetMinimumPlayoutDelay(5000), 0);
}

TEST_F(AudioCodingModuleTest, OpusPlaysInStereoAtItsOwnSpeed) {
  CodecInst codec = Codec("OPUS");
  ASSERT_EQ(sender->RegisterSendCodec(codec), 0);
  // The sender encodes mono, while the receiver is told to play the same codec in stereo.
  codec.channels = 2;
  ASSERT_EQ(receiver->RegisterReceiveCodec(codec), 0);
  Talk(100, 440);
  const std::vector<int16_t> heard = Talk(100, 440);
  // One second at 16 kHz in two channels. With the wrong speed the count could still be right, but
  // the 440 Hz measured below would have moved.
  ASSERT_EQ(heard.size(), 2u * kRate);
  std::vector<int16_t> left;
  for (size_t i = 0; i < heard.size(); i += 2) left.push_back(heard[i]);
  EXPECT_NEAR(LevelAt(440, kRate, left), 4000, 400);
}

TEST_F(AudioCodingModuleTest, PayloadTypeCannotServeTwoCodecs) {
  Use(Codec("OPUS"));
  Talk(10);
  CodecInst codec = Codec("OPUS");
  codec.payload_type = Codec("CN", 16000).payload_type;
  // The type already belongs to comfort noise. The refusal leaves no current receive codec to
  // report, yet playout goes on with blocks of the usual length.
  EXPECT_EQ(receiver->RegisterReceiveCodec(codec), -1);
  EXPECT_EQ(receiver->ReceiveCodec(&codec), -1);
  EXPECT_EQ(Play().samples_per_channel_, kRate / 100);
}

TEST_F(AudioCodingModuleTest, ComfortNoiseDoesNotDisturbStereo) {
  CodecInst codec = Codec("G722_2ch");
  Use(codec);
  Talk(20);
  const std::vector<uint8_t> noise = {40, 127, 127};
  // Number 100 is far ahead of what has been delivered, so this can't be taken for a repeated
  // packet.
  EXPECT_EQ(receiver->IncomingPayload(noise, 98, timestamp, 100), 0);
  // The noise is mono, but neither the channels of the output nor the reported codec may follow
  // it.
  EXPECT_EQ(Play().num_channels_, 2);
  EXPECT_EQ(receiver->ReceiveCodec(&codec), 0);
  EXPECT_STREQ(codec.name, "G722_2ch");
}

// G.722's timestamps run at half the rate of the noise between its words.
TEST(AcmReceiverTest, APauseIsNoJitter) {
  TestClock clock;
  clock.now = 1'000'000;
  acm2::AcmReceiver receiver({.clock = &clock});
  RTPHeader header = {.ssrc = 1};
  for (const char* name : {"G722", "CN"}) {
    const CodecInst codec = Codec(name, 16000);
    ASSERT_EQ(receiver.AddCodec(acm2::ACMCodecDB::CodecId(codec), codec.payload_type, 1), 0);
  }
  // 160 bytes of G.722 at 64 kbit/s are 20 ms.
  const std::vector<uint8_t> speech(160), noise = {40};
  for (int packet = 0; packet < 100; ++packet) {
    // Ten packets of speech, then ten of noise, in turns.
    const bool is_pause = packet / 10 % 2 == 1;
    header.payload_type = Codec(is_pause ? "CN" : "G722", 16000).payload_type;
    ASSERT_GE(receiver.InsertPacket(header, is_pause ? noise : speech), 0);
    ++header.sequence_number;
    // 160 units are 20 ms at the 8 kHz clock that RTP uses for G.722, the same as the clock's step
    // below. Read at the noise's 16 kHz they would be 10 ms, and each pause would look like
    // jitter.
    header.timestamp += 160;
    clock.now += 20;
  }
  RtcpStatistics statistics;
  receiver.neteq().GetRtcpStatisticsNoReset(&statistics);
  EXPECT_EQ(statistics.jitter, 0u);
}

}  // namespace
}  // namespace VoctaRTC
