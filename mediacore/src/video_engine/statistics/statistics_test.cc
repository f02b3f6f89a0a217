#include <gmock/gmock.h>

#include "common_video/video_mode.h"
#include "system_wrappers/tick_time.h"
#include "video_engine/participants/participant_manager.h"
#include "video_engine/statistics/send_quality.h"
#include "video_engine/statistics/statistics_reporter.h"

namespace vocta::media {
namespace {

using namespace testing;
using VoctaRTC::TickTime;

struct Listener : DummyVideoListener {
  void switchVideoStream(uint32_t uid, VideoStreamType type) override { switches.emplace_back(uid, type); }
  std::vector<std::pair<uint32_t, int>> switches;
};

class StatisticsTest : public Test {
 protected:
  StatisticsTest() { m_context.setListener(&m_listener); }
  ~StatisticsTest() override {
    gParticipantsManager.Clear();
    gParticipantsManager.SetLayoutType(0);
  }

  static void comeOnline(uint32_t uid, PictureSize view = {}) {
    gParticipantsManager.CreateUser(uid);
    gParticipantsManager.SetWindowSize(uid, view);
    gParticipantsManager.LockParameters(uid)->lastVideoMs = TickTime::Milliseconds();
  }

  // Each report is about user 1, who sent 30 frames.
  void report(int times, int decodedFrames, int lossPercent = 0) {
    for (int i = 0; i < times; ++i) {
      TickTime::AdvanceFakeClock(2000);
      comeOnline(1, {640, 360});
      const VideoStatistics::Remote record = {.uid = 1,
                                              .bytes = 9000,
                                              .lossPercentAfterFec = lossPercent,
                                              .decodedFrames = decodedFrames,
                                              .minFrameNumber = 1,
                                              .maxFrameNumber = 30};
      m_selector.remoteUserNetAnalyze({&record, 1}, TickTime::Milliseconds());
    }
  }

  auto takeSwitches() { return std::exchange(m_listener.switches, {}); }

  const VoctaRTC::ScopedFakeClock m_clock;
  Listener m_listener;
  VideoContext m_context{nullptr};
  VideoStatistics m_statistics;
  StreamSelector m_selector{m_context};
};

TEST_F(StatisticsTest, CountsFreezes) {
  for (const uint32_t uid : {1, 2}) m_statistics.onPacketReceived(uid, {.length = 100, .frameNumber = 9}, 4);
  m_statistics.onRemoteVideoRenderStat(1, {640, 360}, 30);
  m_statistics.onRemoteVideoRenderStat(2, {640, 360}, 30);
  m_statistics.onRemoteVideoRenderStat(3, {640, 360}, 30);
  TickTime::AdvanceFakeClock(700);
  m_statistics.onRemoteVideoRenderStat(1, {640, 360}, 20);
  for (const int quantizer : {20, 30}) {
    m_statistics.onDecoderStat(1, true, 3, quantizer);
    m_statistics.onFrameDecoded(1);
  }
  m_statistics.onDecoderStat(1, false, 3, 50);

  const auto remotes = m_statistics.takeReport(TickTime::Milliseconds(), 2000).remotes;
  ASSERT_EQ(remotes.size(), 2u);
  EXPECT_EQ(std::tie(remotes[0].freezes, remotes[0].freezeMs, remotes[0].delayMs), std::tuple(1, 700, 30));
  EXPECT_EQ(std::tie(remotes[0].quantizer, remotes[0].decodeMs, remotes[0].failedDecodes),
            std::tuple(25, 9, 1));
  EXPECT_EQ(std::tie(remotes[1].freezes, remotes[1].freezeMs), std::tuple(1, 2000));
  const auto next = m_statistics.takeReport(TickTime::Milliseconds(), 2000).remotes[0];
  EXPECT_EQ(std::tie(next.uid, next.bytes, next.minFrameNumber), std::tuple(1u, 0, UINT32_MAX));
}

TEST_F(StatisticsTest, TheGuardTripsFarAboveTheTarget) {
  const CodingModulePtr withoutEncoder(VoctaRTC::VideoCodingModule::Create(0));
  StatisticsReporter reporter(m_context, m_statistics, *withoutEncoder, m_selector);
  reporter.report(1000, {});
  for (const auto& [bytes, isInControl] : {std::pair(125'249, true), {125'250, false}, {0, true}}) {
    m_statistics.onPacketSent(kLargeStream, bytes, 1);
    m_statistics.onPacketSent(kSmallStream, 50'000, 1);
    reporter.report(3000, {});
    EXPECT_EQ(m_statistics.isBitrateInControl(), isInControl) << bytes;
  }
  const auto isInControlAfter = [&](int bytes, int64_t nowMs) {
    m_statistics.onPacketSent(kLargeStream, bytes, 1);
    reporter.report(nowMs, {});
    return m_statistics.isBitrateInControl();
  };
  EXPECT_TRUE(isInControlAfter(250'000, 7000)) << "in four seconds";
  EXPECT_TRUE(isInControlAfter(125'000, 7010)) << "a key frame between two reports that were late";
  EXPECT_FALSE(isInControlAfter(1'000'000, 9010));
  reporter.endCall();
  EXPECT_TRUE(m_statistics.isBitrateInControl());
  EXPECT_TRUE(isInControlAfter(1'000'000, 12'000)) << "what a preview encoded before the next call";
}

TEST_F(StatisticsTest, QualityIsBadAfterHalfASecondOfLowScores) {
  SendQuality quality;
  EXPECT_FALSE(quality.onScore(50));
  TickTime::AdvanceFakeClock(400);
  EXPECT_FALSE(quality.onScore(80));
  TickTime::AdvanceFakeClock(200);
  EXPECT_FALSE(quality.onScore(0));
  EXPECT_EQ(quality.onScore(50), 0);
  EXPECT_FALSE(quality.onScore(50));
  EXPECT_EQ(quality.onScore(81), 1);
}

TEST_F(StatisticsTest, TheLayoutChoosesStreams) {
  comeOnline(1, {500, 279});
  m_selector.checkLayoutAndAssignStreams();
  EXPECT_THAT(takeSwitches(), ElementsAre(Pair(1, 0)));
  comeOnline(2, {280, 280});
  comeOnline(3);
  m_selector.checkLayoutAndAssignStreams();
  EXPECT_THAT(takeSwitches(), ElementsAre(Pair(1, 1), Pair(2, 0)));
  gParticipantsManager.SetLayoutType(2);
  m_selector.checkLayoutAndAssignStreams();
  EXPECT_THAT(takeSwitches(), ElementsAre(Pair(1, 2), Pair(2, 2), Pair(3, 2)));
  comeOnline(4);
  m_selector.setFewParties(false);
  m_selector.checkLayoutAndAssignStreams();
  EXPECT_THAT(takeSwitches(), IsEmpty());
}

TEST_F(StatisticsTest, TheLastOtherUserIsSeenLargeAgain) {
  for (const uint32_t uid : {1, 2}) comeOnline(uid, {200, 200});
  m_selector.checkLayoutAndAssignStreams();
  takeSwitches();
  gParticipantsManager.LockParameters(2)->lastVideoMs = 0;
  for (int i = 0; i < 2; ++i) m_selector.remoteUserNetAnalyze({}, TickTime::Milliseconds());
  EXPECT_THAT(takeSwitches(), ElementsAre(Pair(1, 0)));
}

TEST_F(StatisticsTest, BadReceptionOutranksTheLayoutFor42Seconds) {
  report(5, 5);
  EXPECT_THAT(takeSwitches(), IsEmpty());  // alone, a user has the whole line
  report(6, 6, 42);
  comeOnline(2);
  report(3, 30, 43);
  EXPECT_THAT(takeSwitches(), IsEmpty());
  report(1, 5);
  EXPECT_THAT(takeSwitches(), ElementsAre(Pair(1, 1)));

  gParticipantsManager.LockParameters(1)->currentStream = kSmallStream;
  m_selector.checkLayoutAndAssignStreams();
  report(21, 30);
  EXPECT_THAT(takeSwitches(), IsEmpty());
  report(1, 30);
  EXPECT_THAT(takeSwitches(), ElementsAre(Pair(1, 0)));
}

}  // namespace
}  // namespace vocta::media
