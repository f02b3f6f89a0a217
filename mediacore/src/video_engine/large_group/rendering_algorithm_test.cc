#include "video_engine/large_group/rendering_algorithm.h"

#include <gmock/gmock.h>

#include "video_engine/looped_video_test.h"
#include "video_engine/participants/participant_manager.h"

namespace vocta::media {
namespace {

using namespace testing;

class RenderingAlgorithmTest : public LoopedVideoTest {
 protected:
  RenderingAlgorithmTest() {
    create();
    video()->setMaxVideoBitrate(500'000);
  }

  // Each is shown smoothly in a view as large as its video.
  static void setOnline(uint32_t users) {
    for (uint32_t uid = 1; uid <= users; ++uid) gParticipantsManager.CreateUser(uid);
    for (const uint32_t uid : gParticipantsManager.GetRemoteParticipantList()) {
      const LockedParticipant user = gParticipantsManager.LockParameters(uid);
      user->decoded = uid <= users;
      user->renderedCount = 60;
      user->windowSize = user->pictureSize = {640, 360};
    }
  }

  // Answers what is sent afterwards.
  std::string cycle() {
    VideoEngine* const engine = video().operator->();
    if (m_algorithm.CollectVideoStatusData(engine, 4000) == 0 && m_algorithm.MakeDecision() == 0) {
      m_algorithm.Execution(engine);
    }
    const std::string text = video()->getUserParams();
    return text.substr(text.find("bpscfg"));
  }

  RenderingAlgorithm m_algorithm;
};

TEST_F(RenderingAlgorithmTest, SendsLessToMoreUsers) {
  const std::pair<uint32_t, const char*> steps[] = {
      {3, "bpscfg 500000 fpscfg 15 sizecfg 640 x 360 \n"}, {5, "bpscfg 80000 fpscfg 12 sizecfg 640 x 360 \n"},
      {8, "bpscfg 50000 fpscfg 8 sizecfg 320 x 320 \n"},   {13, "bpscfg 30769 fpscfg 8 sizecfg 240 x 240 \n"},
      {2, "bpscfg 30769 fpscfg 8 sizecfg 240 x 240 \n"},   {4, "bpscfg 30769 fpscfg 15 sizecfg 640 x 360 \n"},
  };
  for (const auto& [users, sent] : steps) {
    setOnline(users);
    EXPECT_EQ(cycle(), sent) << users;
  }
}

TEST_F(RenderingAlgorithmTest, NineUsersGetTheLargeStream) {
  setOnline(14);
  gParticipantsManager.LockParameters(1)->renderedCount = 0;
  gParticipantsManager.LockParameters(2)->currentStream = kSmallStream;
  gParticipantsManager.LockParameters(3)->renderedCount = 8;
  gParticipantsManager.SetWindowSize(14, {1280, 720});
  cycle();
  for (uint32_t uid = 1; uid <= 14; ++uid) {
    const bool isLarge = (uid >= 4 && uid <= 11) || uid == 14;
    EXPECT_EQ(timesHeard((isLarge ? "stream 0 of " : "stream 1 of ") + std::to_string(uid)), 1) << uid;
  }
}

TEST(AdaptSendingTest, FewUsersGetTheBaselineBack) {
  const RenderingAlgorithm::SendSettings baseline = {900'000, 15, {1280, 720}},
                                         lowered = {50'000, 8, {320, 320}};
  const auto forTwo = RenderingAlgorithm::adaptSending(2, lowered, baseline);
  EXPECT_EQ(std::tie(forTwo.bitrate, forTwo.frameRate, forTwo.size), std::tuple(900'000, 15, baseline.size));
  EXPECT_EQ(RenderingAlgorithm::adaptSending(3, baseline, baseline).size, (PictureSize{640, 360}));
}

}  // namespace
}  // namespace vocta::media
