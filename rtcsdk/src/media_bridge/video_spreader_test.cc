/*
 * Feeds pictures of equal packets to a spreader and counts how many leave at once and how many
 * after the loop has run on. Each packet counts as 1200 bytes, 1100 of payload and 100 for
 * headers. Sequence numbers show whether the order is kept.
 */
#include "media_bridge/video_spreader.h"

#include <gtest/gtest.h>

#include <vector>

#include "network/network_engine.h"
#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

class VideoSpreaderTest : public testing::Test {
 protected:
  // As many packets of 1100 bytes as the picture has; answers how many have gone since.
  size_t sendPicture(int packets, uint32_t ms) {
    sent.clear();
    for (int i = 0; i < packets; ++i) {
      auto packet = std::make_shared<VideoLinkPacket>();
      packet->seq = seq++;
      packet->payload.assign(1100, 'p');
      spreader.add(std::move(packet));
    }
    const size_t atOnce = sent.size();
    advance(engine, ms);
    return atOnce;
  }

  NetworkEngine engine;
  std::vector<uint16_t> sent;
  uint16_t seq = 0;
  VideoSpreader spreader{engine, [this](VideoLinkPacket& packet) { sent.push_back(packet.seq); }};
};

TEST_F(VideoSpreaderTest, OnlyLargePicturesTakeTime) {
  for (int i = 0; i < 40; ++i) {
    spreader.setLossy(i > 30);
    EXPECT_EQ(sendPicture(2, 67), 2u);
  }
  const uint16_t first = seq;
  // The budget is capped at 2500 here, so three packets go and leave it at -1100; each further one
  // waits about 17 ms.
  EXPECT_LT(sendPicture(12, 40), 4u);
  EXPECT_LT(sent.size(), 6u);
  advance(engine, 210);
  ASSERT_EQ(sent.size(), 12u);
  for (uint16_t i = 0; i < 12; ++i) EXPECT_EQ(sent[i], first + i);
}

TEST_F(VideoSpreaderTest, TheFirstPictureIsNotKeptBack) {
  for (int call = 0; call < 2; ++call) {
    // These 18000 bytes fit into the first 20000; the next picture finds little more than 2000 and
    // must wait.
    EXPECT_EQ(sendPicture(15, 10), 15u);
    EXPECT_LT(sendPicture(15, 10), 15u);
    spreader.clear();
  }
}

TEST_F(VideoSpreaderTest, WithoutLossesNothingWaits) {
  spreader.setLossy(false);
  EXPECT_EQ(sendPicture(50, 10), 50u);
  spreader.setLossy(true);
  EXPECT_LT(sendPicture(30, 10), 30u);
  // The next add sets the budget to all that waits, so the backlog goes with it.
  spreader.setLossy(false);
  EXPECT_EQ(sendPicture(1, 0), sent.size());
  EXPECT_EQ(sent.back(), seq - 1);
}

}  // namespace
}  // namespace vocta::rtc
