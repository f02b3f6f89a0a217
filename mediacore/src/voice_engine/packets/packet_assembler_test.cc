#include "voice_engine/packets/packet_assembler.h"

#include <gtest/gtest.h>

#include <vector>

namespace VoctaRTC {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint8_t kCodec = 82;
constexpr uint8_t kNoise = 13;

struct Packet {
  Bytes payload;
  VoicePacketInfo info;
};

class PacketAssemblerTest : public testing::Test {
 protected:
  // Frame `number` is its number alone, 320 samples after the one before.
  int Add(uint8_t number, FrameType type = kAudioFrameSpeech, uint8_t payload_type = kCodec) {
    const uint8_t payload[] = {number};
    assembler_.InsertFrame(type, payload_type, 320u * number, payload);
    packet_.payload.assign(2045, 0);
    const int size = assembler_.GetPacketToSend(packet_.payload, packet_.info);
    packet_.payload.resize(std::max(size, 0));
    return size;
  }

  PacketAssembler assembler_;
  Packet packet_;
};

TEST_F(PacketAssemblerTest, PacketsRepeatTheEndOfTheOneBefore) {
  ASSERT_EQ(assembler_.SetAssemblerPara(3, 2), 0);
  EXPECT_EQ(Add(1), 0);
  EXPECT_EQ(Add(2), 0);
  EXPECT_EQ(Add(3), 6);
  EXPECT_EQ(packet_.payload, (Bytes{1, 1, 1, 2, 1, 3}));
  EXPECT_EQ(packet_.info.timestamp, 320u);
  EXPECT_EQ(Add(4), 0);
  EXPECT_EQ(Add(5), 6);
  EXPECT_EQ(packet_.payload, (Bytes{1, 3, 1, 4, 1, 5}));
  EXPECT_EQ(packet_.info.timestamp, 960u);
}

TEST_F(PacketAssemblerTest, SilenceIsMarkedOnceAfterSpeech) {
  struct Case {
    FrameType first;
    FrameType second;
    ChETransport::SpeechFlag flag;
  };
  ASSERT_EQ(assembler_.SetAssemblerPara(2, 2), 0);
  for (const Case& c : {Case{kAudioFrameDtxSilent, kAudioFrameSpeech, ChETransport::kSpeech},
                        {kAudioFrameDtxSilent, kAudioFrameDtxSilent, ChETransport::kSilenceMarker},
                        {kAudioFrameDtxSilent, kAudioFrameDtxSilent, ChETransport::kSilence},
                        {kAudioFrameDtxSilent, kAudioFrameDtxRefresh, ChETransport::kSilenceMarker},
                        {kAudioFrameDtxRefresh, kAudioFrameDtxSilent, ChETransport::kSilence},
                        {kAudioFrameSpeech, kAudioFrameDtxRefresh, ChETransport::kSpeech}}) {
    Add(1, c.first);
    ASSERT_EQ(Add(2, c.second), 4);
    EXPECT_EQ(packet_.info.speech, c.flag) << c.first << " " << c.second;
  }
}

TEST_F(PacketAssemblerTest, ComfortNoiseIsNoCodecChange) {
  ASSERT_EQ(assembler_.SetAssemblerPara(2, 2), 0);
  Add(1, kAudioFrameCN, kNoise);
  EXPECT_EQ(Add(2), 4);
  EXPECT_EQ(packet_.info.payload_type, kCodec);

  // Another codec drops what was collected, and the next frames go out.
  Add(3);
  EXPECT_EQ(Add(4, kAudioFrameSpeech, 120), 0);
  EXPECT_EQ(Add(5, kAudioFrameSpeech, 120), 0);
  EXPECT_EQ(Add(6, kAudioFrameSpeech, 120), 4);
  EXPECT_EQ(packet_.payload, (Bytes{1, 5, 1, 6}));
}

TEST_F(PacketAssemblerTest, RefusesWhatDoesNotFit) {
  EXPECT_EQ(assembler_.SetAssemblerPara(0, 1), -1);
  EXPECT_EQ(assembler_.InsertFrame(kAudioFrameSpeech, kCodec, 0, Bytes(256)), -1);
  ASSERT_EQ(assembler_.SetAssemblerPara(15, 15), 0);
  for (int i = 0; i < 15; ++i) assembler_.InsertFrame(kAudioFrameSpeech, kCodec, 0, Bytes(200));
  Bytes room(2045);
  EXPECT_EQ(assembler_.GetPacketToSend(room, packet_.info), -1);
}

}  // namespace
}  // namespace VoctaRTC
