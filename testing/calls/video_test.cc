// Calls with video, through the public interface. The test is user 1; the others are processes of their own.

#include <fcntl.h>
#include <gmock/gmock.h>

#include <cstdio>
#include <map>

#include "platform/main_loop.h"
#include "platform/simulated_camera.h"
#include "testing/calls/video_party.h"
#include "testing/instruments/video/watched_view.h"

namespace vocta::rtc::testing {
namespace {

using namespace ::testing;

// The widths of the pictures that somebody saw of each user. Any thread may call it.
class Sightings {
 public:
  void add(uint32_t uid, int width) {
    std::lock_guard lock(m_lock);
    m_widths[uid].push_back(width);
  }
  // Returns the widths since the last call.
  std::vector<int> take(uint32_t uid) {
    std::lock_guard lock(m_lock);
    return std::exchange(m_widths[uid], {});
  }
  // Whether some more of that width come.
  AssertionResult sees(uint32_t uid, int width = VideoParty::kFormat.width) {
    take(uid);
    std::map<int, int> counts;
    const auto enough = [&] {
      for (const int seen : take(uid)) ++counts[seen];
      return counts[width] >= 3;
    };
    if (eventually(enough, kVideoPatience)) return AssertionSuccess();
    return AssertionFailure() << "pictures by width: " << PrintToString(counts);
  }

 private:
  std::mutex m_lock;
  std::map<uint32_t, std::vector<int>> m_widths;
};

class Guest : public Sightings {
 public:
  struct Wishes {
    std::string parameters = "{}";
    std::string key = {};
    std::string watched = "1";
  };

  Guest(const LocalServers& servers, uint32_t uid, const Wishes& wishes)
      : m_output(popen(
            ("exec \"" VIDEO_GUEST "\" " + std::to_string(servers.directoryPort()) + " " +
             std::to_string(uid) + " '" + wishes.parameters + "' '" + wishes.key + "' " + wishes.watched)
                .c_str(),
            "re")) {}
  ~Guest() {
    m_isListening = false;
    m_reader.join();
    EXPECT_EQ(pclose(m_output), 0);
  }

  std::atomic<int> firstFrames = 0;  // that it was told of

 private:
  void read() {
    fcntl(fileno(m_output), F_SETFL, O_NONBLOCK);
    for (; m_isListening; std::this_thread::sleep_for(10ms)) {
      clearerr(m_output);
      for (unsigned uid, width; std::fscanf(m_output, "%u %u", &uid, &width) == 2;) {
        if (width == 0) ++firstFrames;
        add(uid, width);
      }
    }
  }

  FILE* const m_output;
  std::atomic<bool> m_isListening = true;
  std::thread m_reader{&Guest::read, this};
};

class VideoCallTest : public Test {
 protected:
  struct Sent {
    VosVideoInfo info;
    std::string payload;
  };

  VideoCallTest() {
    m_servers.watchRelay([this](std::span<const uint8_t> datagram, int) {
      Unpacker unpacker(datagram);
      uint16_t service = 0, uri = 0;
      if (!unpacker.checkHeader(service, uri) || uri != VosVideoPacket::kMessageUri) return;
      const auto packet = readMessage<VosVideoPacket>(unpacker);
      std::lock_guard lock(m_lock);
      if (packet && packet->uid == 1) m_sent.push_back({packet->info, std::string(packet->payload)});
    });
  }
  ~VideoCallTest() override {
    m_servers.watchRelay(nullptr);
    simulated_camera::unplugAll();
  }

  Party& me() { return m_me.party(); }
  std::vector<Sent> sentToRelay() {
    std::lock_guard lock(m_lock);
    return m_sent;
  }

  std::mutex m_lock;
  std::vector<Sent> m_sent;
  LocalServers m_servers;
  Sightings m_seen;
  VideoParty m_me{m_servers.directoryPort(), [this](uint32_t uid, const OwnView::Shown& shown) {
                    m_seen.add(uid, shown.picture.width);
                  }};
};

struct Codec {
  std::string name;
  int codec;
  int payloadType;
};
void PrintTo(const Codec& codec, std::ostream* out) { *out << codec.name; }

struct EachCodecTest : VideoCallTest, WithParamInterface<Codec> {};
INSTANTIATE_TEST_SUITE_P(VideoCall, EachCodecTest,
                         Values(Codec{"e264", 4, 40}, Codec{"evp", 3, 36}, Codec{"h264", 2, 127},
                                Codec{"vp8", 1, 100}),
                         PrintToStringParamName());

TEST_P(EachCodecTest, TwoSeeEachOther) {
  const std::string codec = R"({"rtc.video.codec": ")" + GetParam().name + "\"}";
  m_me.useSource();
  m_me.show(2);
  me().set(codec);
  me().join(1);
  Guest guest(m_servers, 2, {.parameters = codec});
  EXPECT_TRUE(m_seen.sees(2));
  EXPECT_TRUE(guest.sees(1));
  EXPECT_TRUE(me().events.waitFor("video decoded 2", kVideoPatience));

  ASSERT_THAT(sentToRelay(), Not(IsEmpty()));
  const Sent last = sentToRelay().back();
  EXPECT_EQ(last.info.codec, GetParam().codec);
  EXPECT_EQ(last.info.version, 1);
  EXPECT_EQ(last.info.flags, 1);
  EXPECT_EQ(last.payload[1] & 0x7F, GetParam().payloadType);
}

TEST_F(VideoCallTest, WithAKeyNoFrameTravelsInClear) {
  // What begins each coded H.264 frame, and nothing else by chance.
  const std::string startCode("\0\0\0\1", 4);
  const auto countInClear = [&] {
    return std::ranges::count_if(sentToRelay(), [&](const Sent& sent) {
      return sent.payload.find(startCode, 24) != std::string::npos;
    });
  };
  m_me.useSource();
  me().join(1);
  ASSERT_TRUE(eventually([&] { return countInClear() > 0; }, kVideoPatience));
  me()->leaveChannel();
  ASSERT_TRUE(me().events.waitFor("left", kVideoPatience));
  ASSERT_TRUE(eventually([&] { return m_servers.memberCount() == 0; }, kVideoPatience));
  const auto before = countInClear();

  me()->setEncryptionSecret("secret");
  me().join(1);
  Guest guest(m_servers, 2, {.key = "secret"});
  EXPECT_TRUE(guest.sees(1));
  EXPECT_EQ(countInClear(), before);
}

TEST_F(VideoCallTest, SmallViewsGetSmallStreamsAndLeaveTheOthersTheirLargeOnes) {
  constexpr int kSmallWidth = 144;
  m_me.useCamera();
  m_me.show(0);
  for (const uint32_t uid : {2, 4097}) m_me.show(uid, 320, 180);
  me().join(1);
  Guest second(m_servers, 2, {.watched = "4097"}), third(m_servers, 4097, {.watched = "2"});
  EXPECT_TRUE(m_seen.sees(2, kSmallWidth));
  EXPECT_TRUE(m_seen.sees(4097, kSmallWidth));
  EXPECT_TRUE(m_seen.sees(0, 640));
  EXPECT_TRUE(second.sees(4097));
  EXPECT_TRUE(third.sees(2));

  m_me.show(2);
  EXPECT_TRUE(m_seen.sees(2));
}

TEST_F(VideoCallTest, ThePlatformDrawsIntoViewsThatAreSetInTheCall) {
  std::atomic<int> mine = 0, theirs = 0;
  const WatchedView mirror(160, 90, [&](const auto&) { ++mine; });
  const WatchedView view(320, 180, [&](const auto&) { ++theirs; });
  m_me.letPlatformDraw();
  m_me.useCamera();
  me()->disableVideo();
  me().join(1);
  const Guest guest(m_servers, 2, {});
  ASSERT_TRUE(me().events.waitFor("online 2", kVideoPatience));
  me()->setupLocalVideo({.view = mirror.handle()});
  me()->setupRemoteVideo({.view = view.handle(), .uid = 2});
  me()->enableVideo();
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return mine > 10 && theirs > 10; }, kVideoPatience));
}

TEST_F(VideoCallTest, AViewThatAHiddenUserGetsShowsNobody) {
  std::atomic<int> number = 0;  // 0 is black
  const WatchedView view(320, 180, [&](const auto& picture) { number = ReadNumber(picture).value_or(0); });
  const simulated_views::View another(320, 180);
  m_me.letPlatformDraw();
  me().join(1);
  const Guest guest(m_servers, 2, {});
  me()->setupRemoteVideo({.view = another.handle(), .uid = 3});
  me()->setupRemoteVideo({.view = view.handle(), .uid = 2});
  ASSERT_TRUE(platform::runMainLoopUntil([&] { return number > 0; }, kVideoPatience));
  me().set(R"({"che.video.peer.receive": {"uid": 3, "enabled": false}})");
  me()->setupRemoteVideo({.view = view.handle(), .uid = 3});
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return number == 0; }, 10s));
}

TEST_F(VideoCallTest, ThePreviewKeepsNothingOfOneRoomForTheNext) {
  m_me.useCamera();
  me()->startPreview();
  m_me.show(2);
  me().join(1);
  Guest guest(m_servers, 2, {});
  ASSERT_TRUE(m_seen.sees(2));
  me()->leaveChannel();
  ASSERT_TRUE(me().events.waitFor("left", kVideoPatience));
  m_seen.take(2);
  m_me.show(2);
  me()->joinChannel(nullptr, "another room", nullptr, 1);
  ASSERT_TRUE(me().events.waitFor("joined another room 1", kVideoPatience));
  EXPECT_THAT(m_seen.take(2), IsEmpty());

  // This time, user 2 isn't given a view.
  me()->leaveChannel();
  me().join(1);
  ASSERT_TRUE(me().events.waitFor("video decoded 2", kVideoPatience));
  EXPECT_TRUE(guest.sees(1));
  EXPECT_THAT(m_seen.take(2), IsEmpty());
}

TEST_F(VideoCallTest, AnEngineMayJoinWhileTheOneBeforeItLeaves) {
  m_me.useSource();
  me().join(1);
  Guest guest(m_servers, 2, {.watched = "1 3"});
  ASSERT_TRUE(guest.sees(1));
  VideoParty next(m_servers.directoryPort(), [this](uint32_t uid, const OwnView::Shown& shown) {
    m_seen.add(uid, shown.picture.width);
  });
  next.show(2);
  me()->leaveChannel();
  next.party().join(3);
  EXPECT_TRUE(m_seen.sees(2));
  EXPECT_TRUE(guest.sees(3));
}

TEST_F(VideoCallTest, PicturesReturnAfterALongSilence) {
  m_me.useSource();
  m_me.show(2);
  me().join(1);
  Guest guest(m_servers, 2, {});
  ASSERT_TRUE(guest.sees(1));

  // A receiver gives up after four seconds and checks every two; a busy one may need a longer silence.
  for (const auto silence : {7s, 20s, 60s}) {
    me().set(R"({"rtc.video.mute_me": true})");
    std::this_thread::sleep_for(silence);
    me().set(R"({"rtc.video.mute_me": false})");
    ASSERT_TRUE(guest.sees(1));
    if (eventually([&] { return guest.firstFrames >= 2; }, 5s)) break;
  }
  EXPECT_GE(guest.firstFrames, 2);
  EXPECT_TRUE(m_seen.sees(2));
}

TEST_F(VideoCallTest, ABroadcastReachesItsAudience) {
  m_me.useCamera();
  me()->setChannelProfile(kChannelLiveBroadcasting);
  me()->setClientRole(kRoleBroadcaster, nullptr);
  me().join(1);
  Guest audience(m_servers, 2, {.parameters = R"({"rtc.channel_profile": 1})"});
  EXPECT_TRUE(audience.sees(1));
  ASSERT_THAT(sentToRelay(), Not(IsEmpty()));
  EXPECT_EQ(sentToRelay().back().info.codec, 2);
  EXPECT_EQ(sentToRelay().back().info.flags, 5) << "one stream, from the hardware encoder";
}

TEST_F(VideoCallTest, ViewsVideoAndUsersComeAndGoWhileEncryptedPacketsArrive) {
  m_me.useCamera();
  me()->setEncryptionSecret("secret");
  me().join(1);
  Guest staying(m_servers, 2, {.key = "secret"});
  for (int round = 0; round < 2; ++round) {
    const Guest leaving(m_servers, 3, {.key = "secret"});
    for (const uint32_t uid : {0, 2, 3}) m_me.show(uid);
    ASSERT_TRUE(m_seen.sees(3));
    me().set(R"({"che.video.switch_view_by_uid": {"uid1": 2, "uid2": 0}})");
    me()->setupRemoteVideo({.uid = 2});
    me()->disableVideo();
    me()->enableVideo();
  }
  m_me.show(2);
  EXPECT_TRUE(m_seen.sees(2));
  EXPECT_TRUE(staying.sees(1));
}

}  // namespace
}  // namespace vocta::rtc::testing
