/*
 * Checks how long sent packets stay available for repeating, and in what order and at what pace
 * waiting ones go out. No test sleeps: the cache ages by the creation time written into the
 * packets, while the pacing tests move `g_nowMs`, which the fixture installs as the steady clock.
 * Many expected numbers follow from constants of the cache and the pacer, such as 300 packets,
 * 1500 bytes or 200 ms, so a change there has to be carried over here.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "call_engine/links/paced_answers.h"
#include "call_engine/links/rexfer_cache.h"
#include "call_engine/links/send_pacer.h"
#include "common/clock.h"

namespace vocta::rtc {
namespace {

uint64_t g_nowMs = 0;

AudioLinkPacket audio(uint16_t seq, uint64_t timeMs, size_t size = 10) {
  AudioLinkPacket packet;
  packet.seq = seq;
  packet.createTimeMs = timeMs;
  packet.kind = 1;
  packet.payload.assign(size, 'a');
  return packet;
}

TEST(RexferCacheTest, KeepsTheNewestCopyOfWhatFitsADatagram) {
  RexferCache cache;
  for (auto& packet : {audio(1, 100, 1500), audio(2, 100, 1501), audio(3, 100, 5), audio(3, 120, 6)}) {
    // The elements of the braced list are const and the cache takes a non-const reference, hence
    // the copy.
    AudioLinkPacket sent = packet;
    EXPECT_EQ(cache.onAudioPacket(sent), 0);
  }
  AudioLinkPacket silence = audio(4, 100);
  silence.kind = 0;
  cache.onAudioPacket(silence);

  EXPECT_TRUE(cache.find(1));
  EXPECT_FALSE(cache.find(2));
  // The second packet 3 took the place of the first: 6 bytes, not 5.
  EXPECT_EQ(cache.find(3)->payload.size(), 6u);
  EXPECT_FALSE(cache.find(4));
}

TEST(RexferCacheTest, OldPacketsMakeRoom) {
  RexferCache cache;
  const auto held = [&] {
    int count = 0;
    for (int seq = 0; seq < 1000; ++seq) count += cache.find(static_cast<uint16_t>(seq)) != nullptr;
    return count;
  };
  for (uint16_t seq = 0; seq < 300; ++seq) {
    AudioLinkPacket packet = audio(seq, 1000 + seq * 20u);
    cache.onAudioPacket(packet);
  }
  AudioLinkPacket sweeping = audio(300, 7000);  // everything sent until 4000 goes
  cache.onAudioPacket(sweeping);
  // Packets 0 to 150 were made at 1000 to 4000 ms and are at least 3000 ms old by 7000; 149 are
  // left, and the new one makes 150.
  EXPECT_EQ(held(), 150);
  EXPECT_FALSE(cache.find(150));
  EXPECT_TRUE(cache.find(151));
}

// At a thousand packets a second all are young: still the latest must be there, also where the numbers wrap.
TEST(RexferCacheTest, AFastStreamKeepsItsLatestPackets) {
  RexferCache cache;
  for (uint32_t i = 0; i < 1500; ++i) {
    AudioLinkPacket packet = audio(static_cast<uint16_t>(65000 + i), 10000 + i);
    cache.onAudioPacket(packet);
    // The first sweep, at i = 300, finds nothing old, and for the next second each new packet
    // pushes out one, so about 300 stay; 299 of them are checked. Number 65535 comes at i = 535,
    // and 0 follows.
    for (uint32_t age = 0; age <= std::min(i, 298u); ++age) {
      ASSERT_TRUE(cache.find(static_cast<uint16_t>(65000 + i - age))) << i << " - " << age;
    }
  }
}

class Sender : public PacedSender {
 public:
  bool TimeToSendPacket(uint32_t, uint32_t key, int64_t) override {
    if (!accepts) return false;
    sent.push_back(key);
    return true;
  }
  bool accepts = true;
  std::vector<uint32_t> sent;
};

class SendPacerTest : public ::testing::Test {
 protected:
  SendPacerTest() {
    // Not 0: a new pacer has 0 as the time of its last send, so at 10000 its silence is long past
    // 200 ms and a packet may go without budget.
    g_nowMs = 10000;
    setSteadyClock([] { return g_nowMs; });
  }
  ~SendPacerTest() override { setSteadyClock(nullptr); }

  Sender sender;
};

TEST_F(SendPacerTest, BudgetFollowsTheRateAndAudioGoesFirst) {
  SendPacer pacer(sender, 80, 1);  // 10 bytes per ms, so 50 to begin with
  pacer.enqueue(SendPacer::kVideo, 0, 20, -1, 500);
  pacer.enqueue(SendPacer::kVideo, 0, 21, -1, 500);
  pacer.enqueue(SendPacer::kAudio, 1, 10, -1, 40);
  pacer.process();
  EXPECT_EQ(sender.sent, (std::vector<uint32_t>{10, 20}));  // now 490 bytes in debt

  // After 99 ms no refill is due; after 100 ms the 1000 bytes pay the debt and leave 510 to send
  // with.
  g_nowMs += 99;
  pacer.process();
  EXPECT_EQ(sender.sent.size(), 2u);
  g_nowMs += 1;
  pacer.process();  // 1000 bytes more
  EXPECT_EQ(sender.sent.back(), 21u);
}

TEST_F(SendPacerTest, WithoutBudgetOnePacketGoesAfterASilence) {
  SendPacer pacer(sender, 0, 1);
  pacer.enqueue(SendPacer::kPadding, 0, 30, -1, 100);
  pacer.enqueue(SendPacer::kVideo, 0, 20, -1, 100);
  pacer.enqueue(SendPacer::kVideo, 0, 21, -1, 100);
  pacer.process();
  EXPECT_EQ(sender.sent, (std::vector<uint32_t>{20}));
  g_nowMs += 200;
  pacer.process();
  EXPECT_EQ(sender.sent.size(), 1u);
  g_nowMs += 1;
  // The refused attempt still counts as a send, so 21 has to wait another 201 ms.
  sender.accepts = false;
  pacer.process();
  sender.accepts = true;
  g_nowMs += 201;
  pacer.process();
  EXPECT_EQ(sender.sent, (std::vector<uint32_t>{20, 21}));
  // The padding, queued at 10000 and not sent without budget, is the oldest at 10402.
  EXPECT_EQ(pacer.queuedAge(), 402);
}

// An hour of requests to one who sends nothing new must not pile up.
TEST_F(SendPacerTest, AnswersThatWouldComeTooLateAreNotKept) {
  size_t sent = 0;
  PacedAnswers answers([&](PacedAnswers::Media, std::span<const uint8_t>) { ++sent; });
  answers.restart();
  int resendKbps = 0;
  const auto run = [&](uint32_t ms, bool isAsked) {
    sent = 0;
    for (const uint64_t endMs = g_nowMs + ms; g_nowMs < endMs; g_nowMs += 20) {
      if (isAsked) answers.addAudio(static_cast<uint32_t>(g_nowMs), 100, {});
      answers.tick(resendKbps);
    }
    return sent;
  };
  EXPECT_EQ(run(1000, true), 50u);
  // That is 180,000 requests, one every 20 ms.
  run(3'600'000, true);
  EXPECT_GT(run(10'000, true), 40u);
  run(60'000, false);
  EXPECT_EQ(run(10'000, false), 0u);
}

TEST_F(SendPacerTest, UpToFourSecondsOfVideoWaitToBeSentAgain) {
  PacedAnswers answers([](PacedAnswers::Media, std::span<const uint8_t>) {});
  answers.restart();
  uint32_t count = 0;
  while (!answers.isVideoFull(928)) answers.addVideo(count++, 928, {});  // 1000 bytes on the line
  // At 16 ms each, 249 packets take 3984 ms; one more would make it 4000.
  EXPECT_EQ(count, 249u);                                                // of 500 kbit/s
}

// Each of several viewers loses a few packets: together, that is up to three in four. If they had to wait,
// nobody would see anything, also after a camera has paused.
TEST_F(SendPacerTest, MostOfTheVideoCanBeSentAgainAtOnce) {
  std::vector<uint64_t> askedMs, waitsMs;
  PacedAnswers answers([&](PacedAnswers::Media, std::span<const uint8_t>) {
    // Pairs the n-th answer sent with the n-th request, which holds as long as answers leave in
    // the order they were asked for.
    waitsMs.push_back(g_nowMs - askedMs[waitsMs.size()]);
  });
  answers.restart();
  int resendKbps = 0;
  for (uint32_t i = 0; i < 6000; ++i, g_nowMs += 20) {
    const bool isPaused = i / 2000 == 1;
    if (!isPaused) answers.countFreshVideo(1200);
    if (!isPaused && i % 4) {
      askedMs.push_back(g_nowMs);
      answers.addVideo(i, 1200, {});
    }
    answers.tick(resendKbps);
  }
  EXPECT_LT(std::ranges::max(waitsMs), 300u);
}

}  // namespace
}  // namespace vocta::rtc
