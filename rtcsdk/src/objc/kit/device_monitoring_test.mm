#include <future>

#include "objc/testing/kit_fixture.h"
#include "platform/simulated_audio.h"
#include "platform/simulated_camera.h"

// Runs a function when it is told of a device.
@interface DeviceWatcher : NSObject <VoctaRtcEngineDelegate> {
 @public
  std::function<void()>* onReport;
}
@end

@implementation DeviceWatcher
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
           device:(NSString*)deviceId
             type:(NSInteger)type
     stateChanged:(NSInteger)state {
  (*onReport)();
}
@end

namespace vocta::rtc {
namespace {

using namespace ::testing;

class DeviceMonitoringTest : public KitFixture {
 protected:
  ~DeviceMonitoringTest() override { simulated_camera::unplugAll(); }

  // Each letter is the id of one. The hardware tells of a change.
  void setLoudspeakers(std::string_view ids) {
    std::string list;
    for (const char id : ids) list += std::string(list.empty() ? "" : ",") + "[0,\"" + id + "\"]";
    engine().answers["che.audio.enum_playback"] = "[" + list + "]";
    simulated_audio::unplug(simulated_audio::plugIn({.isDrivenByHand = true}));
  }

  void reportAtOnceTo(std::function<void()> onReport) {
    m_onReport = std::move(onReport);
    DeviceWatcher* const watcher = [[DeviceWatcher new] autorelease];
    watcher->onReport = &m_onReport;
    m_kit.voctaRtcEngineDelegate = watcher;
    m_kit.isDispatchedMainQueue = NO;
    [m_kit monitorDeviceChange:YES];
  }

  std::function<void()> m_onReport;
};

TEST_F(DeviceMonitoringTest, ReportsOneLoudspeakerForEachChange) {
  setLoudspeakers("ab");
  [m_kit monitorDeviceChange:YES];
  const std::pair<const char*, std::vector<std::string>> changes[] = {
      {"ab", {}}, {"b", {"device a 1 1"}}, {"cbd", {"device d 1 0"}}, {"cbe", {}}, {"", {"device e 1 1"}}};
  for (const auto& [ids, reports] : changes) {
    setLoudspeakers(ids);
    EXPECT_EQ(m_journal.take(), reports) << ids;
  }
  [m_kit monitorDeviceChange:NO];
  setLoudspeakers("f");
  EXPECT_THAT(m_journal.take(), IsEmpty());
  [m_kit monitorDeviceChange:YES];
  EXPECT_THAT(m_journal.take(), ElementsAre("device f 1 0"));
}

TEST_F(DeviceMonitoringTest, ACameraWithAMicrophoneIsReportedOnceAsEach) {
  [m_kit monitorDeviceChange:YES];
  [m_kit monitorDeviceChange:YES];
  simulated_camera::plugIn({.id = "eye", .hasSound = true});
  simulated_camera::plugIn({.id = "ear", .hasPictures = false, .hasSound = true});
  simulated_camera::unplug("eye");
  EXPECT_THAT(m_journal.take(), ElementsAre("device eye 3 0", "device eye 0 0", "device ear 0 0",
                                            "device eye 3 1", "device eye 0 1"));
}

TEST_F(DeviceMonitoringTest, AReportMayDestroyTheKit) {
  int reports = 0;
  reportAtOnceTo([&] {
    ++reports;
    [VoctaRtcEngineKit destroy];
  });
  simulated_camera::plugIn({.hasSound = true});
  EXPECT_EQ(reports, 1);
}

TEST_F(DeviceMonitoringTest, DestroyWaitsForAReportThatIsUnderWay) {
  std::promise<void> begun;
  std::atomic<bool> hadItsEngine = false;
  reportAtOnceTo([&] {
    begun.set_value();
    while (!m_kit.destroying) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // for a `destroy` that doesn't wait
    hadItsEngine = m_kit.engine;
  });
  const auto plugging = std::async(std::launch::async, [] { simulated_camera::plugIn({}); });
  begun.get_future().wait();
  [VoctaRtcEngineKit destroy];
  EXPECT_TRUE(hadItsEngine);
}

TEST_F(DeviceMonitoringTest, TheListenerLogsTheDataSourceOfOutputs) {
  const AudioDeviceID device = simulated_audio::plugIn({.outputChannels = 2, .isDrivenByHand = true});
  const AudioObjectPropertyAddress addresses[] = {
      {kAudioDevicePropertyDataSource, kAudioDevicePropertyScopeOutput, 0},
      {kAudioDevicePropertyDataSource, kAudioDevicePropertyScopeInput, 0},
      {kAudioDevicePropertyMute, kAudioDevicePropertyScopeOutput, 0}};
  for (const auto& [source, name] : {std::pair('ispk', "internal speaker"), std::pair('hdpn', "headset")}) {
    simulated_audio::change(device, addresses[0], source);
    internal::CaptureStderr();
    EXPECT_EQ(audioPropertyListener(device, 3, addresses, m_kit), 0);
    EXPECT_THAT(internal::GetCapturedStderr(),
                MatchesRegex(std::string("[^\n]*changed to ") + name + "!\n[^\n]*unknown message\n"));
  }
  simulated_audio::unplug(device);
}

}  // namespace
}  // namespace vocta::rtc
