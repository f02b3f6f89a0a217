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

TEST_F(RenderingAlgorithmTest, SendsLessToMoreUsersAndMoreToFewer) {
  video()->setCodecResolution(1280, 720);
  const std::pair<uint32_t, const char*> steps[] = {
      {3, "bpscfg 500000 fpscfg 15 sizecfg 1280 x 720 \n"},
      {5, "bpscfg 80000 fpscfg 12 sizecfg 640 x 360 \n"},
      {8, "bpscfg 50000 fpscfg 8 sizecfg 320 x 320 \n"},
      {13, "bpscfg 30769 fpscfg 8 sizecfg 240 x 240 \n"},
      {8, "bpscfg 50000 fpscfg 8 sizecfg 320 x 320 \n"},
      {4, "bpscfg 100000 fpscfg 15 sizecfg 640 x 360 \n"},
      {3, "bpscfg 500000 fpscfg 15 sizecfg 1280 x 720 \n"},
  };
  for (const auto& [users, sent] : steps) {
    setOnline(users);
    EXPECT_EQ(cycle(), sent) << users;
  }
  // What the application chooses for a small group stays.
  video()->setMaxVideoBitrate(300'000);
  EXPECT_EQ(cycle(), "bpscfg 300000 fpscfg 15 sizecfg 1280 x 720 \n");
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

}  // namespace
}  // namespace vocta::media
