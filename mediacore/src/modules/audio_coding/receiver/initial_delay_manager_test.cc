#include "modules/audio_coding/receiver/initial_delay_manager.h"

#include <gtest/gtest.h>

namespace VoctaRTC::acm2 {
namespace {

constexpr int32_t kRate = 16000;
constexpr uint32_t kPacket = 320;  // 20 ms
constexpr uint32_t kFirst = 100000;

class InitialDelayManagerTest : public testing::Test {
 protected:
  // Packets come when their sound was made.
  void Receive(uint16_t number) {
    const RTPHeader header{
        .payload_type = 120, .sequence_number = number, .timestamp = kFirst + number * kPacket};
    manager.UpdateLastReceivedPacket(header, number * kPacket, InitialDelayManager::kAudioPacket, number == 0,
                                     kRate, &stream);
  }

  InitialDelayManager manager{100, 5};
  InitialDelayManager::SyncStream stream;
};

TEST_F(InitialDelayManagerTest, PlayoutWaitsForTheInitialDelay) {
  uint32_t timestamp;
  for (uint16_t number = 0; number < 5; ++number) {
    Receive(number);
    ASSERT_TRUE(manager.GetPlayoutTimestamp(&timestamp)) << number;
    EXPECT_EQ(timestamp, kFirst + number * kPacket - kRate / 10);
  }
  Receive(5);
  EXPECT_FALSE(manager.GetPlayoutTimestamp(&timestamp));
}

TEST_F(InitialDelayManagerTest, SyncPacketsFillAGapButForItsEdges) {
  for (uint16_t number = 0; number <= 10; ++number) Receive(number);
  EXPECT_EQ(stream.num_sync_packets, 0u);
  Receive(16);
  EXPECT_EQ(stream.num_sync_packets, 3u);
  EXPECT_EQ(stream.rtp_info.sequence_number, 12);
  EXPECT_EQ(stream.rtp_info.timestamp, kFirst + 12 * kPacket);
  EXPECT_EQ(stream.receive_timestamp, 12 * kPacket);
  EXPECT_EQ(stream.timestamp_step, kPacket);

  Receive(30000);  // a forged number must not cost more than the buffer holds
  EXPECT_EQ(stream.num_sync_packets, InitialDelayManager::kMaxSyncPackets);
  EXPECT_EQ(stream.rtp_info.sequence_number, 30000 - 301);
}

TEST_F(InitialDelayManagerTest, SyncPacketsStandInForLateOnes) {
  for (uint16_t number = 0; number <= 10; ++number) Receive(number);
  manager.LatePackets(14 * kPacket, &stream);
  EXPECT_EQ(stream.num_sync_packets, 0u);
  manager.LatePackets(15 * kPacket, &stream);
  EXPECT_EQ(stream.num_sync_packets, 4u);
  EXPECT_EQ(stream.rtp_info.sequence_number, 12);
  manager.LatePackets(20 * kPacket, &stream);
  EXPECT_EQ(stream.num_sync_packets, 5u);
  EXPECT_EQ(stream.rtp_info.sequence_number, 16);
}

}  // namespace
}  // namespace VoctaRTC::acm2
