#include "video_engine/participants/participant_manager.h"

#include <gmock/gmock.h>

#include <thread>

#include "modules/video_render/video_render.h"
#include "platform/simulated_views.h"
#include "video_engine/participants/user_params.h"

namespace vocta {
namespace {

using namespace testing;
using simulated_views::View;

class ParticipantManagerTest : public Test {
 protected:
  void bind(uint32_t uid, const View& view) {
    m_manager.PendingView(view.handle(), uid);
    m_manager.BindUserView(uid, view.handle(), -1);
  }
  // Counts the references besides the application's own.
  static int references(const View& view) { return view.retainCount() - 1; }

  const View m_first{4, 4}, m_second{4, 4};
  ParticipantManager m_manager;
};

TEST_F(ParticipantManagerTest, AViewHasOneUserAndOneReference) {
  bind(3, m_first);
  bind(3, m_first);
  EXPECT_EQ(references(m_first), 1);
  EXPECT_EQ(m_manager.GetParameters(3)->renderMode, 0);
  bind(4, m_first);
  EXPECT_EQ(references(m_first), 1);
  EXPECT_THAT(m_manager.GetInvisibleParticipantList(), ElementsAre(3));
  bind(4, m_second);
  EXPECT_EQ(references(m_first), 0);
  m_manager.BindUserView(4, nullptr, 0);
  EXPECT_EQ(references(m_second), 0);
}

TEST_F(ParticipantManagerTest, AViewIsHeldOnceThePlatformDrawsIt) {
  struct : media::ExternalRenderFactory {
    media::ExternalVideoRenderer* createRenderer(media::ExternalRenderContext*) override { return nullptr; }
  } factory;
  media::setExternalVideoRenderFactory(&factory);
  bind(3, m_first);
  EXPECT_EQ(references(m_first), 0);
  media::setExternalVideoRenderFactory(nullptr);
  bind(3, m_first);
  EXPECT_EQ(references(m_first), 1);
}

TEST_F(ParticipantManagerTest, BindingsOutOfOrderBindNothing) {
  m_manager.PendingView(m_first.handle(), 5);
  m_manager.PendingView(m_second.handle(), 7);
  m_manager.BindUserView(7, m_second.handle(), 1);
  m_manager.BindUserView(5, m_first.handle(), 1);
  m_manager.BindUserView(5, m_first.handle(), 1);
  EXPECT_EQ(m_manager.getRemoteParticipants(), 0);
  EXPECT_EQ(references(m_first) + references(m_second), 0);
}

TEST_F(ParticipantManagerTest, TheLocalUserAndViewsForTheNextCallOutliveTheEngine) {
  const View third(4, 4);
  m_manager.SetEngine(true);
  bind(0, m_first);
  bind(5, m_second);
  m_manager.PendingView(third.handle(), 6);
  m_manager.SetEngine(false);
  EXPECT_EQ(references(m_first), 1);
  EXPECT_EQ(references(m_second), 0);
  m_manager.BindUserView(6, third.handle(), 1);
  EXPECT_EQ(m_manager.GetParameters(6)->boundView.get(), third.handle());
  m_manager.Clear();
  EXPECT_EQ(references(m_first) + references(third), 0);
}

// The other one may begin while this one still ends, or goes on.
TEST_F(ParticipantManagerTest, AnEngineLeavesTheViewsAndPipelinesOfAnotherAlone) {
  const View third(4, 4);
  m_manager.SetEngine(true);
  bind(2, m_first);
  bind(5, third);
  m_manager.CreateUser(3);
  std::thread([&] { bind(2, m_second); }).join();
  EXPECT_EQ(m_manager.swapViews(2, 3), std::nullopt);
  m_manager.SetEnabled(3, false);
  m_manager.CreateUser(4);
  m_manager.GetParameters(4)->pipeline = {std::shared_ptr<void>(),
                                          reinterpret_cast<media::ReceivePipeline*>(this)};  // isn't used
  m_manager.ForgetCall(5);
  EXPECT_EQ(references(third), 1);
  m_manager.SetEngine(false);
  m_manager.Clear();
  EXPECT_EQ(references(m_first) + references(third), 0);
  EXPECT_EQ(m_manager.GetParameters(3)->boundView.get(), m_second.handle());
  EXPECT_TRUE(m_manager.GetParameters(3)->enabled);
  EXPECT_NE(m_manager.GetParameters(4), nullptr);
}

TEST(UserParamsTest, ListsRemoteUsersFirstAndSixtyAtMost) {
  ParticipantManager& manager = media::gParticipantsManager;
  manager.CreateUser(9);
  manager.SetWindowSize(9, {320, 180});
  manager.LockParameters(9)->renderedCount = 60;
  EXPECT_EQ(media::describeUsers(400000, 15, {640, 360}),
            " users: 2\n"
            " size 320 x 180 rendered 60 high 1 vedio 0 x 0 uid 9 connected 0 \n"
            " size 0 x 0 rendered 0 high 0 vedio 0 x 0 uid 0 connected 0 \n"
            " bpscfg 400000 fpscfg 15 sizecfg 640 x 360 \n");
  EXPECT_THAT(media::describeUser(9), HasSubstr("rendered 0"));
  for (uint32_t uid = 1; uid <= 75; ++uid) manager.CreateUser(uid);
  EXPECT_THAT(media::describeUsers(0, 0, {}),
              AllOf(StartsWith(" users: 60\n"), HasSubstr("uid 60 connected 0 \n bps")));
  manager.Clear();
}

}  // namespace
}  // namespace vocta
