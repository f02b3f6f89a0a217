#include "call_engine/streams/stream_message_screener.h"

#include <gmock/gmock.h>

#include <atomic>

#include "common/clock.h"
#include "context/call_context.h"
#include "context/test_context.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kUser = 7;
constexpr uint16_t kStream = 1;

class StreamMessageScreenerTest : public testing::Test {
 protected:
  StreamMessageScreenerTest() {
    nowMs = steadyMs();
    setSteadyClock([] { return nowMs.load(); });
    call.signals().streamMessageError.connect(&m_slots, [this](const StreamMessageError& error) {
      heard += " lost:" + std::to_string(error.missed) + "+" + std::to_string(error.cached);
      EXPECT_EQ(std::tuple(error.uid, error.streamId, error.error), std::tuple(kUser, kStream, 117));
    });
  }
  ~StreamMessageScreenerTest() override { setSteadyClock(nullptr); }

  // A message says its number, and nothing at the end of the stream.
  void receive(uint32_t seq, bool isEnd = false, bool isResent = false) {
    StreamLinkPacket packet;
    packet.uid = kUser;
    packet.streamId = kStream;
    packet.streamSeq = seq;
    packet.sendTimeMs = senderMs;
    packet.receiveTimeMs = nowMs;
    if (!isEnd) packet.payload = std::to_string(seq);
    const auto verdict = screener.onDataPacket(packet, isResent);
    listen();
    if (verdict == StreamMessageScreener::Verdict::kDeliver) heard += " " + packet.payload;
  }
  // What the screener itself delivered.
  void listen() {
    for (const std::string& event : context.takeEvents()) {
      const std::string prefix = "stream message 7 1";
      ASSERT_TRUE(event.starts_with(prefix)) << event;
      heard += event.substr(prefix.size());
    }
  }
  std::vector<uint32_t> wanted() { return screener.getResendSeqList(nowMs, 100); }

  TestContext context;
  CallContext call{*context, ""};
  static inline std::atomic<uint64_t> nowMs;  // the thread of the events reads the clock too
  uint32_t senderMs = 0xffffff00;
  std::string heard;
  StreamMessageScreener screener{call, kUser, kStream};

 private:
  SlotOwner m_slots;
};

TEST_F(StreamMessageScreenerTest, DeliversEachMessageOnceAndInOrder) {
  const std::pair<std::vector<uint32_t>, const char*> cases[] = {
      {{1, 3, 2}, " 1 2 3"},
      {{1, 4, 3, 2, 5}, " 1 2 3 4 5"},
      {{1, 1, 2, 2, 1}, " 1 2"},
      {{5, 4, 6}, " 5 6"},
      {{1, 1002, 2}, " 1 2"},
      {{1, 3, 3, 2, 3}, " 1 2 3"},
      {{4000000000, 4000000001}, " 4000000000 4000000001"},
  };
  for (const auto& [messages, delivered] : cases) {
    screener.~StreamMessageScreener();
    new (&screener) StreamMessageScreener(call, kUser, kStream);
    heard.clear();
    for (uint32_t seq : messages) receive(seq);
    EXPECT_EQ(heard, delivered);
  }
  receive(4000000002, true);
  EXPECT_TRUE(heard.ends_with(" 4000000001 ")) << heard;
}

TEST_F(StreamMessageScreenerTest, AsksForMissingMessagesUntilTheyCome) {
  receive(1);
  receive(3);
  EXPECT_THAT(wanted(), ElementsAre(2));
  nowMs += 99;
  EXPECT_THAT(wanted(), IsEmpty());
  nowMs += 1;
  EXPECT_THAT(wanted(), ElementsAre(2));
  screener.onSyncSeq(5);
  EXPECT_THAT(wanted(), ElementsAre(4, 5));
  // An answer is no news of what was sent behind it.
  receive(7, false, true);
  receive(2, false, true);
  nowMs += 100;
  EXPECT_THAT(wanted(), ElementsAre(4, 5));
  EXPECT_EQ(heard, " 1 2 3");

  // Messages that came in order aren't missing.
  receive(4);
  receive(5);
  receive(6);
  screener.onSyncSeq(7);
  nowMs += 100;
  EXPECT_THAT(wanted(), IsEmpty());
  EXPECT_EQ(heard, " 1 2 3 4 5 6 7");
}

TEST_F(StreamMessageScreenerTest, AsksForTenAtATimeAndNeverForTooMany) {
  receive(1);
  receive(13);
  EXPECT_EQ(wanted().size(), 10u);
  EXPECT_THAT(wanted(), ElementsAre(12));
  receive(300);
  screener.onSyncSeq(400);
  EXPECT_THAT(wanted(), IsEmpty());
  // Nobody makes us remember missing messages without end.
  for (uint32_t last = 200; last < 1'000'000; last += 180) screener.onSyncSeq(last);
  size_t asked = 0;
  while (const size_t more = wanted().size()) asked += more;
  EXPECT_LT(asked, 1300u);
}

TEST_F(StreamMessageScreenerTest, ALateAnswerDoesNotTakeTheStreamBackAfterALoss) {
  const auto waitInVain = [this] {
    nowMs += 5001;
    screener.houseKeep(nowMs, true);
    EXPECT_TRUE(screener.filterNextBroken(nowMs));
    listen();
  };
  for (uint32_t seq : {1, 2}) receive(seq);
  waitInVain();
  receive(1, false, true);
  receive(3);
  screener.onSyncSeq(6);
  waitInVain();
  for (uint32_t seq : {2, 5, 7}) receive(seq, false, true);
  EXPECT_EQ(heard, " 1 2 lost:0+0 3 lost:3+0 7");
}

TEST_F(StreamMessageScreenerTest, GivesUpAfterFiveSeconds) {
  for (uint32_t seq : {1, 3, 4, 7, 9}) receive(seq);
  nowMs += 4999;
  EXPECT_FALSE(screener.filterNextBroken(nowMs));
  nowMs += 1;
  EXPECT_TRUE(screener.filterNextBroken(nowMs));
  listen();
  // The losses are told at once, the messages through the application's queue.
  EXPECT_EQ(heard, " 1 lost:1+2 lost:2+1 lost:1+1 3 4 7 9");
  EXPECT_FALSE(screener.filterNextBroken(nowMs));
  receive(10);
  EXPECT_TRUE(heard.ends_with(" 9 10"));
}

TEST_F(StreamMessageScreenerTest, ASilentStreamBeginsAnew) {
  receive(1);
  receive(500);  // too far ahead to ask for the others
  nowMs += 5000;
  EXPECT_FALSE(screener.filterNextBroken(nowMs));
  nowMs += 1;
  EXPECT_TRUE(screener.filterNextBroken(nowMs));
  listen();
  EXPECT_EQ(heard, " 1 lost:0+0 500");
}

TEST_F(StreamMessageScreenerTest, WhatWasSentDuringASilenceIsAskedFor) {
  const auto silence = [&] {
    nowMs += 5001;
    EXPECT_TRUE(screener.filterNextBroken(nowMs));
    heard.clear();
  };
  receive(1);
  silence();
  receive(4);
  EXPECT_THAT(wanted(), ElementsAre(2, 3));
  receive(3, false, true);
  receive(2, false, true);
  EXPECT_EQ(heard, " 2 3 4");

  silence();
  screener.onSyncSeq(6);
  receive(7);
  receive(6, false, true);
  receive(5, false, true);
  EXPECT_EQ(heard, " 5 6 7");

  // What never comes holds the others back no longer than usual.
  silence();
  receive(9);
  nowMs += 5000;
  EXPECT_TRUE(screener.filterNextBroken(nowMs));
  listen();
  EXPECT_EQ(heard, " lost:1+1 9");
}

TEST_F(StreamMessageScreenerTest, WhatWasSentDuringASilenceIsGivenUpInTheEnd) {
  receive(1);
  nowMs += 5001;
  EXPECT_TRUE(screener.filterNextBroken(nowMs));
  heard.clear();

  screener.onSyncSeq(3);
  EXPECT_THAT(wanted(), ElementsAre(2, 3));
  nowMs += 5000;
  EXPECT_TRUE(screener.filterNextBroken(nowMs));
  listen();
  EXPECT_EQ(heard, " lost:2+0");
  nowMs += 5001;
  EXPECT_FALSE(screener.filterNextBroken(nowMs));
  EXPECT_THAT(wanted(), IsEmpty());
  receive(4);
  EXPECT_EQ(heard, " lost:2+0 4");
}

TEST_F(StreamMessageScreenerTest, ASenderThatStartsAgainIsHeardAtOnce) {
  for (uint32_t seq : {1, 2, 3, 5}) receive(seq);
  senderMs += 2000;
  for (uint32_t seq : {1, 2, 4, 3}) receive(seq);
  EXPECT_EQ(heard, " 1 2 3 lost:1+1 5 1 2 3 4");

  heard.clear();
  senderMs -= 3000;  // copies that come late
  for (uint32_t seq : {1, 4}) receive(seq);
  EXPECT_EQ(heard, "");
  senderMs -= 3'600'000;  // another device, which was switched on later
  for (uint32_t seq : {1, 2}) receive(seq);
  EXPECT_EQ(heard, " 1 2");
}

TEST_F(StreamMessageScreenerTest, AnEarlyEndDeliversWhatIsThere) {
  for (uint32_t seq : {1, 3, 6}) receive(seq);
  receive(7, true);
  EXPECT_EQ(heard, " 1 lost:3+2 3 6");
  nowMs += 6000;
  EXPECT_THAT(wanted(), IsEmpty());
}

}  // namespace
}  // namespace vocta::rtc
