// Calls as an application makes them: the shared library, its public headers, and servers that misbehave.

#include <gmock/gmock.h>

#include "platform/simulated_audio.h"
#include "rtc/rtc_engine_ex.h"
#include "testing/calls/party.h"

namespace vocta::rtc::testing {
namespace {

TEST(CallTest, TwoMeetAndPart) {
  LocalServers servers;
  Party ann(servers), bob(servers);
  ann.join(1);
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
  bob.join(2);
  EXPECT_TRUE(bob.events.waitFor("joined room 2"));
  EXPECT_EQ(servers.memberCount(), 2u);
  EXPECT_TRUE(bob.events.waitFor("online 1"));
  EXPECT_TRUE(ann.events.waitFor("online 2"));

  // Counted before the leave, because peer messages are also sent during the call. Others may
  // still slip in between, hence a lower bound below.
  const int before = servers.received(kMediaService, VosPeerMessage::kMessageUri);
  bob->leaveChannel();
  EXPECT_TRUE(ann.events.waitFor("offline 2 0"));
  EXPECT_TRUE(bob.events.waitFor("left"));
  EXPECT_TRUE(eventually([&] { return servers.memberCount() == 1; }));
  // The good-bye is said four times, and once more for older peers.
  EXPECT_GE(servers.received(kMediaService, VosPeerMessage::kMessageUri) - before, 4);
  // Counted from the start of the test, so this also says that no such message was sent before the
  // leave.
  EXPECT_EQ(servers.received(kMediaService, VosCompatPeerMessage::kMessageUri), 1);
}

TEST(CallTest, MessagesOfAReliableStreamArriveInOrderThroughABadNetwork) {
  LocalServers servers;
  // Set before anyone joins, so the joins have to get through the same losses as the messages.
  servers.setConditions({.lossPercent = 30, .jitterMs = 60});
  Party ann(servers), bob(servers);
  ann.join(1);
  bob.join(2);
  // Each tells of itself once in three seconds, and that may be lost many times in a row.
  ASSERT_TRUE(ann.events.waitFor("online 2", 45s));
  ASSERT_TRUE(bob.events.waitFor("online 1", 45s));
  int stream = 0;
  ASSERT_EQ(ann->createDataStream(&stream, true, true), 0);
  // A stream begins with the first message that arrives.
  do {
    // Repeated until one is heard. Copies of it that arrive later do no harm, as waitFor skips the
    // lines before the one it wants.
    ann->sendStreamMessage(stream, "hello", 5);
  } while (!bob.events.waitFor("message hello", 300ms));
  for (char message = 'a'; message <= 't'; ++message) ann->sendStreamMessage(stream, &message, 1);
  for (char message = 'a'; message <= 't'; ++message) {
    // This checks the order too, since waitFor forgets whatever came before its match. If b came
    // before a, the wait for a would drop b, and the next wait would find nothing.
    ASSERT_TRUE(bob.events.waitFor(std::string("message ") + message)) << message;
  }
}

TEST(CallTest, AReliableStreamOutlivesAnInterruption) {
  LocalServers servers;
  Party ann(servers), bob(servers);
  ann.join(1);
  bob.join(2);
  int stream = 0;
  ASSERT_EQ(ann->createDataStream(&stream, true, true), 0);
  do {
    ann->sendStreamMessage(stream, "hello", 5);
  } while (!bob.events.waitFor("message hello", 300ms));
  servers.silenceRelay(true);
  // Sent when the relay is already silent but the engine has not yet reported it, so only a later
  // resend can bring it to bob.
  ann->sendStreamMessage(stream, "unheard", 7);
  // Without this wait the silence might end before the engine notices it, and the test would show
  // no more than a short loss.
  ASSERT_TRUE(ann.events.waitFor("interrupted"));
  servers.silenceRelay(false);
  EXPECT_TRUE(bob.events.waitFor("message unheard"));
}

TEST(CallTest, TheFirstAndTheLastMessageReachTheRoomForWhichTheyAreMeant) {
  LocalServers servers;
  Party ann(servers), bob(servers), eve(servers);
  bob.join(2);
  ASSERT_TRUE(bob.events.waitFor("joined room 2"));
  // Eve listens in the second room. Party::join knows only "room", so she joins through the engine
  // itself.
  eve->joinChannel(nullptr, "next", nullptr, 3);
  ASSERT_TRUE(eve.events.waitFor("joined next 3"));
  // Set only after bob and eve are in, so it slows just ann's joins. Her first message is then
  // sent while she still waits for the directory.
  servers.setConditions({.delayMs = 200}, Way::kFromDirectory);
  ann.join(1);
  int stream = 0;
  ASSERT_EQ(ann->createDataStream(&stream, true, true), 0);
  ann->sendStreamMessage(stream, "first", 5);
  EXPECT_TRUE(bob.events.waitFor("message first"));
  // Message, leave and next join follow each other without a wait, so the message must still go to
  // the old room while the new join is under way.
  ann->sendStreamMessage(stream, "last", 4);
  ann->leaveChannel();
  ann->joinChannel(nullptr, "next", nullptr, 1);
  EXPECT_TRUE(bob.events.waitFor("message last"));
  ASSERT_TRUE(ann.events.waitFor("joined next 1"));
  // By now ann is in the second room, so a first or last message sent to the wrong place would
  // show among eve's lines.
  EXPECT_THAT(eve.events.takeAll(), ::testing::Each(::testing::Not(::testing::StartsWith("message"))));
}

TEST(CallTest, AStreamMadeAfterALeaveBelongsToTheNextCall) {
  LocalServers servers;
  Party ann(servers);
  ann.join(1);
  int old = 0, stream = 0;
  // Made before the join is confirmed, so it belongs to the first call.
  ann->createDataStream(&old, false, false);
  ASSERT_TRUE(ann.events.waitFor("joined room 1"));
  ann->leaveChannel();
  ann.join(1);
  // Made after the second join is asked for but before it succeeds, which is when the leave before
  // it could still sweep the new stream away.
  ASSERT_EQ(ann->createDataStream(&stream, true, true), 0);
  // The wait above removed the first such line, so this one can only come from the second call.
  ASSERT_TRUE(ann.events.waitFor("joined room 1"));
  EXPECT_EQ(ann->sendStreamMessage(stream, "a", 1), 0);
  // The ids have to differ as well: one id could not give 0 in the line above and -2 here.
  EXPECT_EQ(ann->sendStreamMessage(old, "a", 1), -2);
}

TEST(CallTest, AnApplicationReadsTheProfileAndDescribesItsNetwork) {
  LocalServers servers;
  Party ann(servers);
  auto& engine = static_cast<IRtcEngineEx&>(*ann);
  engine.setProfile(R"({"audioEngine": {"magicId": 7}})", true);
  JsonValue profile;
  ASSERT_EQ(engine.getProfile(profile), 0);
  // The default is 0, so 7 can only come from the profile set above.
  EXPECT_EQ(profile.getObject("audioEngine").getInt("magicId", 0), 7);
  NetworkInfo network;
  network.type = kNetwork4G;
  EXPECT_EQ(engine.updateNetworkInfo(network), 0);
  // Here the application makes the accessor itself instead of asking getParameterAccessor for one,
  // and AutoPtr holds it to the end of the test.
  const AutoPtr<ParameterAccessor> own(new ParameterAccessor(engine));
  EXPECT_EQ(own->setBool("rtc.resend", false), 0);
}

// Each call has a media engine of its own.
TEST(CallTest, SettingsOfTheMediaEngineReachTheCallsThatFollow) {
  simulated_audio::Device headset{.inputChannels = 1, .outputChannels = 1};
  headset.microphone = [](std::span<float> samples, uint64_t) {
    // A square wave with a period of 64 samples: samples 0 to 31 are -0.3, 32 to 63 are 0.3, and
    // so on. Each buffer begins again at -0.3.
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = i / 32 % 2 ? 0.3f : -0.3f;
  };
  const AudioDeviceID device = simulated_audio::plugIn(std::move(headset));
  LocalServers servers;
  Party ann(servers);
  // Set once, before the first join. The second round of the loop shows that the setting is also
  // applied to a media engine made later.
  getParameterAccessor(*ann)->setObject("che.audio.volume_indication", R"({"interval": 100, "smooth": 3})");
  for (int call = 1; call <= 2; ++call) {
    ann.join(1);
    EXPECT_TRUE(ann.events.waitFor("joined room 1"));
    EXPECT_TRUE(ann.events.waitFor("volume")) << "call " << call;
    ann->leaveChannel();
    // This also forgets the volume lines before it, so the next round can't pass on those of the
    // first call.
    EXPECT_TRUE(ann.events.waitFor("left"));
  }
  simulated_audio::unplug(device);
}

TEST(CallTest, AnExpiredKeyIsAskedForAndRenewed) {
  LocalServers servers;
  servers.refuseChannels(9);
  Party ann(servers);
  ann.join(1);
  EXPECT_TRUE(ann.events.waitFor("error 110"));
  EXPECT_TRUE(ann.events.waitFor("key wanted"));
  // Taken after the key is asked for. The comparison at the end then proves that the engine made
  // no request while it waited for the key, and one after it got it.
  const int asked = servers.received(kDirectoryService, VocsCreateChannelRequest::kMessageUri);
  servers.refuseChannels(0);
  ann->renewChannelKey("another key");
  // A directory server that refused is left alone for four seconds.
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
  EXPECT_EQ(servers.received(kDirectoryService, VocsCreateChannelRequest::kMessageUri), asked + 1);
}

TEST(CallTest, ASilentServerInterruptsTheCallUntilItIsHeardAgain) {
  LocalServers servers;
  Party ann(servers);
  // Taken before the join, so the four seconds below include the time that joining took.
  const auto start = std::chrono::steady_clock::now();
  ann.join(1);
  ASSERT_TRUE(ann.events.waitFor("joined room 1"));
  servers.silenceRelay(true);
  EXPECT_TRUE(ann.events.waitFor("interrupted"));
  EXPECT_GT(std::chrono::steady_clock::now() - start, 4s);
  servers.silenceRelay(false);
  EXPECT_TRUE(ann.events.waitFor("rejoined"));
}

TEST(CallTest, AnEchoTestComesBackAfterAnOutage) {
  // Media servers answer those who come without a channel at a fixed port.
  LocalServers servers({.lastmile = 5888});
  Party ann(servers);
  const auto logins = [&] { return servers.received(kMediaService, VosLoginRequest::kMessageUri); };
  const auto questions = [&] { return servers.received(kDirectoryService, VocsVosListRequest::kMessageUri); };
  ann->startEchoTest();
  ASSERT_TRUE(eventually([&] { return servers.memberCount() == 1; }));
  const int asked = questions();
  servers.silenceRelay(true);
  // New questions to the directory are the sign that the client has given up on the silent server
  // and looks for another.
  EXPECT_TRUE(eventually([&] { return questions() > asked; }));
  // Restarted while still silent, so the client never hears the old relay again and has to log in
  // to the new one.
  servers.restartRelay();
  servers.silenceRelay(false);
  EXPECT_TRUE(eventually([&] { return servers.memberCount() == 1; })) << logins();
}

TEST(CallTest, ARestartedServerIsJoinedAgain) {
  LocalServers servers;
  Party ann(servers), bob(servers);
  ann.join(1);
  bob.join(2);
  // Both must know each other before the restart, or the offline event at the end would have no
  // user to tell of.
  ASSERT_TRUE(ann.events.waitFor("online 2"));
  ASSERT_TRUE(bob.events.waitFor("online 1"));
  servers.restartRelay();
  EXPECT_TRUE(ann.events.waitFor("interrupted"));
  EXPECT_TRUE(ann.events.waitFor("rejoined"));
  EXPECT_TRUE(bob.events.waitFor("rejoined"));
  // A rejoined event alone would not show that both are in the same channel again. That bob's
  // leave reaches ann does.
  bob->leaveChannel();
  EXPECT_TRUE(ann.events.waitFor("offline 2 0"));
}

TEST(CallTest, ADirectoryThatAnswersLateAndTwiceIsBelievedOnce) {
  LocalServers servers;
  servers.setConditions({.delayMs = 800, .duplicatePercent = 100}, Way::kFromDirectory);
  Party ann(servers);
  ann.join(1);
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
  // The wait above took the first line away, so a match here would be a second join, brought about
  // by the copy of the answer.
  EXPECT_FALSE(ann.events.waitFor("joined room 1", 1s));
}

TEST(CallTest, AServerThatRefusesIsNotFlooded) {
  LocalServers servers;
  servers.answerLoginsWith(VosLoginResponse::kRefused);
  Party ann(servers);
  ann.join(1);
  // This is also the span over which the attempts are counted: fewer than 15 logins and fewer than
  // 6 channel requests in three seconds.
  EXPECT_FALSE(ann.events.waitFor("joined room 1", 3s));
  EXPECT_LT(servers.received(kMediaService, VosLoginRequest::kMessageUri), 15);
  EXPECT_LT(servers.received(kDirectoryService, VocsCreateChannelRequest::kMessageUri), 6);
  servers.answerLoginsWith(VosLoginResponse::kJoined);
  // The engine slows down but doesn't give up: it gets in without another call from the
  // application.
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
}

}  // namespace
}  // namespace vocta::rtc::testing
