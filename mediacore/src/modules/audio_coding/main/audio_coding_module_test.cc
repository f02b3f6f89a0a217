/*
 * Sends a tone through one audio coding module and plays it from another, to check that it arrives
 * at the right level and pitch. Capture feeds the sender, whose packets gather in Transport;
 * Deliver hands the new ones to the receiver, and Play fetches 10 ms and moves the shared clock
 * on. Each round of the test takes these three steps in this order.
 */
#include "modules/audio_coding/audio_coding_module.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <numbers>
#include <numeric>
#include <string>
#include <vector>

#include "modules/audio_coding/audio_profile.h"
#include "modules/audio_coding/neteq/test_clock.h"

namespace VoctaRTC {
namespace {

struct Sent {
  FrameType type;
  uint8_t payload_type;
  uint32_t timestamp;
  std::vector<uint8_t> payload;
  std::vector<RTPFragmentationHeader::Fragment> fragments;
};

class Transport : public AudioPacketizationCallback {
 public:
  int32_t SendData(FrameType type, uint8_t payload_type, uint32_t timestamp, std::span<const uint8_t> payload,
                   const RTPFragmentationHeader* fragmentation) override {
    // Copies the payload, since the span is only a view of the sender's bytes.
    sent.push_back({type, payload_type, timestamp, {payload.begin(), payload.end()}, {}});
    if (fragmentation != nullptr) sent.back().fragments = fragmentation->fragments;
    return 0;
  }
  std::vector<Sent> sent;
};

// Takes the first codec of that name; a frequency of -1 accepts whichever rate it has.
CodecInst Codec(const char* name, int frequency = -1) {
  CodecInst codec;
  for (int32_t i = 0; i < AudioCodingModule::NumberOfCodecs(); ++i) {
    AudioCodingModule::Codec(i, &codec);
    if (std::string(codec.name) == name && (frequency == -1 || frequency == codec.frequency)) return codec;
  }
  // Marks the test as failed but goes on, with the last codec that was looked at.
  ADD_FAILURE() << "no codec " << name;
  return codec;
}

// A sender and a receiver, each with its module. The caller carries what is sent.
class AudioCodingModuleTest : public testing::Test {
 protected:
  AudioCodingModuleTest() { sender->RegisterTransportCallback(&transport); }

  void Use(const CodecInst& codec) {
    ASSERT_EQ(sender->RegisterSendCodec(codec), 0);
    ASSERT_EQ(receiver->RegisterReceiveCodec(codec), 0);
  }

  // 10 ms of a tone, or of silence.
  int32_t Capture(int rate, int channels = 1, double hz = 440, double amplitude = 8000) {
    AudioFrame frame;
    frame.timestamp_ = timestamp;
    frame.sample_rate_hz_ = rate;
    frame.samples_per_channel_ = rate / 100;
    frame.num_channels_ = channels;
    // The timestamp goes on from block to block, and the sine is computed from it, so the tone has
    // no break between blocks.
    for (int i = 0; i < rate / 100; ++i, ++timestamp) {
      const double x = amplitude * std::sin(2 * std::numbers::pi * hz * timestamp / rate);
      for (int c = 0; c < channels; ++c) frame.data_[i * channels + c] = static_cast<int16_t>(x);
    }
    // Any result but 0 ends the capture here, and the caller sees it in place of that of Process.
    if (const int32_t result = sender->Add10MsData(frame); result != 0) return result;
    return sender->Process();
  }

  void Deliver() {
    // Starts at the first packet not yet delivered. The index doubles as the sequence number, so
    // the receiver sees neither loss nor reordering.
    for (; delivered < transport.sent.size(); ++delivered) {
      const Sent& it = transport.sent[delivered];
      receiver->IncomingPayload(it.payload, it.payload_type, it.timestamp, static_cast<uint16_t>(delivered));
    }
  }

  AudioFrame Play(int rate = -1) {
    AudioFrame frame;
    EXPECT_EQ(receiver->PlayoutData10Ms(rate, &frame), 0);
    // The one place where time passes: sender and receiver share this clock, so each block played
    // stands for 10 ms.
    clock.now += 10;
    return frame;
  }

  TestClock clock;
  Transport transport;
  std::unique_ptr<AudioCodingModule> sender = AudioCodingModule::Create(0, &clock);
  std::unique_ptr<AudioCodingModule> receiver = AudioCodingModule::Create(1, &clock);
  uint32_t timestamp = 16000 * 20;
  size_t delivered = 0;
};

// The root mean square over all channels; a sine of amplitude 8000 gives about 5657.
double Level(const AudioFrame& frame) {
  const int count = frame.samples_per_channel_ * frame.num_channels_;
  const double energy = std::inner_product(frame.data_, frame.data_ + count, frame.data_, 0.0);
  return std::sqrt(energy / count);
}

// Counts the periods of the first channel. The caller keeps the last sample between calls, so that
// a crossing on the border of two frames is counted too.
int UpwardCrossings(const AudioFrame& frame, int16_t* last) {
  int count = 0;
  for (int i = 0; i < frame.samples_per_channel_; ++i) {
    const int16_t sample = frame.data_[i * frame.num_channels_];
    count += *last < 0 && sample >= 0;
    *last = sample;
  }
  return count;
}

TEST_F(AudioCodingModuleTest, WhatIsSaidIsHeardWithEveryCodecAtAnyRates) {
  struct Case {
    const char* codec;
    int capture_hz;
    int play_hz;
  };
  // With -1 the receiver isn't asked for a certain rate, and the check of the rate is left out.
  for (const auto& [name, capture_hz, play_hz] :
       {Case{"OPUS", 16000, 16000}, {"OPUS", 48000, 48000}, {"OPUSFB", 16000, 32000}, {"G722", 48000, -1},
        {"L16", 32000, 44100}, {"AACLC", 48000, 48000}}) {
    SCOPED_TRACE(name);
    SetUp();
    // Each codec gets a new receiver, while the sender, the timestamps and the packet numbers go
    // on from the case before.
    receiver = AudioCodingModule::Create(1, &clock);
    Use(Codec(name));
    int crossings = 0;
    int16_t last = 0;
    for (int block = 0; block < 200; ++block) {
      ASSERT_GE(Capture(capture_hz), 0);
      Deliver();
      const AudioFrame frame = Play(play_hz);
      if (play_hz > 0) ASSERT_EQ(frame.sample_rate_hz_, play_hz);
      // The first second is played but not judged, which leaves codec and jitter buffer time to
      // settle.
      if (block < 100) continue;
      EXPECT_NEAR(Level(frame), 8000 / std::sqrt(2), 1500) << block;
      crossings += UpwardCrossings(frame, &last);
    }
    // The 100 blocks judged last one second, in which a tone of 440 Hz rises through zero 440
    // times.
    EXPECT_NEAR(crossings, 440, 5);
  }
}

}  // namespace
}  // namespace VoctaRTC
