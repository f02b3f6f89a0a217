#include "modules/audio_coding/receiver/nack.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace VoctaRTC::acm2 {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kPacket = 320;  // 20 ms at 16 kHz

class NackTest : public testing::Test {
 protected:
  NackTest() { nack->UpdateSampleRate(16000); }
  void Receive(uint16_t number) {
    nack->UpdateLastReceivedPacket(number, static_cast<uint16_t>(number - 65530) * kPacket);
  }
  void Play(uint16_t number) {
    nack->UpdateLastDecodedPacket(number, static_cast<uint16_t>(number - 65530) * kPacket);
  }
  const std::unique_ptr<Nack> nack = Nack::Create(2);
};

TEST_F(NackTest, AsksForWhatIsMissingAndStillInTime) {
  Receive(65534);
  Receive(65535);
  Receive(3);                                         // 0, 1 and 2 didn't come
  EXPECT_THAT(nack->GetNackList(0), ElementsAre(0));  // the others may only be late
  Receive(4);
  EXPECT_THAT(nack->GetNackList(0), ElementsAre(0, 1));
  EXPECT_THAT(nack->GetNackList(45), ElementsAre(1));  // 0 plays in 40 ms, 1 in 60 ms

  Receive(1);
  Receive(5);
  EXPECT_THAT(nack->GetNackList(0), ElementsAre(0, 2));
  Play(65535);
  for (int i = 0; i < 2; ++i) Play(65535);  // concealment: the missing packet's time comes
  EXPECT_THAT(nack->GetNackList(0), ElementsAre(2));
  Play(3);
  EXPECT_THAT(nack->GetNackList(0), IsEmpty());
}

TEST_F(NackTest, JumpFillsTheListOnlyToItsLimit) {
  EXPECT_EQ(nack->SetMaxNackListSize(0), -1);
  EXPECT_EQ(nack->SetMaxNackListSize(501), -1);
  Receive(1);
  Receive(30000);
  EXPECT_EQ(nack->GetNackList().size(), 500u);
  EXPECT_EQ(nack->GetNackList().front().sequence_number, 29500);
  EXPECT_EQ(nack->SetMaxNackListSize(10), 0);
  EXPECT_EQ(nack->GetNackList().size(), 10u);
}

}  // namespace
}  // namespace VoctaRTC::acm2
