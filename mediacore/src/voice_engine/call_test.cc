// Calls between engines, from one's microphone to the other's loudspeaker.
#include <gtest/gtest.h>

#include <string>

#include "system_wrappers/tick_time.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

CodecInst CodecNamed(const char* name) {
  CodecInst codec;
  for (int i = 0; AudioCodingModule::Codec(i, &codec) == 0; ++i) {
    if (std::string(codec.name) == name) return codec;
  }
  ADD_FAILURE() << "no codec " << name;
  return codec;
}

// Carries voice packets to another engine at once.
class Wire final : public ChETransport {
 public:
  Wire(uint32_t uid, TestEngine& receiver) : uid_(uid), receiver_(receiver) {}

  int SendPacket(const void* packet, uint16_t length, uint32_t payload_type, SpeechFlag speech,
                 uint32_t timestamp) override {
    ++packets;
    bytes += length;
    return receiver_->network.ReceivedRawPacket(uid_, packet, length, static_cast<int>(payload_type),
                                                timestamp, sequence_number_++) < 0
               ? -1
               : 0;
  }

  int packets = 0;
  int bytes = 0;

 private:
  const uint32_t uid_;
  TestEngine& receiver_;
  uint16_t sequence_number_ = 0;
};

class CallTest : public testing::Test {
 protected:
  CallTest() { TickTime::UseFakeClock(100'000); }
  ~CallTest() override { TickTime::UseRealClock(); }

  void StartCall(const char* codec) {
    for (TestEngine* engine : {&speaker_, &listener_}) {
      ASSERT_EQ((*engine)->base.Init(), 0);
      ASSERT_EQ((*engine)->codec.SetSendCodec(CodecNamed(codec)), 0);
      ASSERT_EQ((*engine)->base.StartReceive(), 0);
      ASSERT_EQ((*engine)->base.StartPlayout(), 0);
      ASSERT_EQ((*engine)->base.StartSend(), 0);
    }
    ASSERT_EQ(speaker_->network.RegisterChETransport(wire_), 0);
  }

  // Speaks a tone and returns what the other hears, without the beginning.
  std::vector<int16_t> Talk(int blocks, double hz = 440) {
    std::vector<int16_t> heard;
    for (int i = 0; i < blocks; ++i) {
      speaker_.device().Capture(Tone(hz, i));
      const TestDevice::Block block = listener_.device().Play();
      if (i >= 50) heard.insert(heard.end(), block.begin(), block.end());
      TickTime::AdvanceFakeClock(10);
    }
    return heard;
  }

  TestEngine speaker_;
  TestEngine listener_;
  Wire wire_{7, listener_};
};

TEST_F(CallTest, EveryCodecCarriesTheVoice) {
  StartCall("OPUS");
  for (const char* name : {"OPUS", "PCMU", "OQTA", "HWAAC"}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(speaker_->codec.SetSendCodec(CodecNamed(name)), 0);
    EXPECT_GT(ShareOfTone(Talk(150), 440, TestDevice::kSampleRateHz), 0.8);
  }
}

}  // namespace
}  // namespace VoctaRTC
