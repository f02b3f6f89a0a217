// What media servers and policies can do to a user with all the parameters there are: microphone, camera and
// screen stay closed, no file is written, and no secret changes.

#include <event2/event.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>

#include "common/chat_engine_exports.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/parameter_registry.h"
#include "context/test_context.h"
#include "main/built_in_services.h"
#include "network/network_engine.h"
#include "platform/host.h"
#include "platform/living_objects.h"
#include "platform/simulated_audio.h"
#include "platform/simulated_camera.h"
#include "testing/calls/party.h"
#include "testing/source_tree/source_tree.h"

namespace vocta::rtc::testing {
namespace {

struct DocumentedKey {
  std::string name;
  std::string mark;  // "†": not for servers; "‡": only one way; or none
};

// docs/parameters.md has them all, which another test sees to.
std::vector<DocumentedKey> documentedKeys() {
  // The first group is the name, the second the mark, which is empty if none follows. The marks
  // are alternatives and not a character class, since each takes several bytes in UTF-8 and a
  // class would match single bytes.
  const std::regex keyAndMark("`((?:rtc|che)\\.[\\w.]+)`(?: (†|‡))?");
  std::vector<DocumentedKey> keys;
  std::ifstream document(InSourceTree("docs/parameters.md"));
  for (std::string line; std::getline(document, line);) {
    if (!line.starts_with("| `")) continue;
    // The search starts at 1 to pass the bar that opens the row. Only the first cell counts, so
    // keys mentioned in a description are left out.
    const std::string cell = line.substr(0, line.find('|', 1));
    // A cell can name several keys, each with a mark of its own.
    for (std::sregex_iterator key(cell.begin(), cell.end(), keyAndMark), end; key != end; ++key)
      keys.push_back({(*key)[1], (*key)[2]});
  }
  return keys;
}

std::string folder() { return host::documentsDirectory() + "/for servers"; }

// All keys are given each of these.
std::vector<std::string> values() {
  const std::string file = folder() + "/file.wav";
  // These are pieces of JSON, so strings bring their own quotes. The object at the end joins
  // members that different keys read, so that one value serves them all.
  return {"true",
          "false",
          "0",
          "1",
          "2048",
          '"' + folder() + '"',
          '"' + file + '"',
          R"("camera-2")",
          R"([1, ""])",
          R"([2, ""])",
          R"([0, true])",
          R"({"uid": 0, "uid1": 0, "uid2": 1, "mute": false, "enabled": true, "stream": 0, "orientation": 1,
              "sampleRate": 32000, "channelCnt": 1, "mode": 0, "interval": 100, "smooth": 1, "cycle": -1,
              "width": 320, "height": 180, "bitrate": 100, "frame_rate": 5, "filePath": ")" +
              file + R"(", "file": ")" + file + "\"}"};
}

// Nothing is quoted or escaped here: rtc.resend and false give {"rtc.resend": false}, while a
// string value must come with its quotes.
std::string setting(const std::string& key, const std::string& value) {
  return "{\"" + key + "\": " + value + "}";
}

TEST(ServerSettingsTest, TheDocumentTellsWhatServersMaySet) {
  bindChatEngineExports();
  TestContext context(builtInServices());
  context->start(host::documentsDirectory(), host::documentsDirectory());
  context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
  // If the document could not be read or its table looked different, the loop would have nothing
  // to check and would pass.
  ASSERT_GT(documentedKeys().size(), 100u);
  for (const auto& [name, mark] : documentedKeys()) {
    const ParameterKey* const key = context->parameterRegistry().findKey(name.c_str());
    // The mark follows from serverValue: none set gives †, one that is true gives ‡, and one that
    // is false gives no mark.
    const std::string_view right = !key                ? ""  // it can only be read
                                   : !key->serverValue ? "†"
                                   : *key->serverValue ? "‡"
                                                       : "";
    EXPECT_EQ(mark, right) << name;
  }
}

class ServerSettingsInCallTest : public ::testing::TestWithParam<int> {
 protected:
  static constexpr const char* kCamera = "camera-1";

  ServerSettingsInCallTest() {
    bindChatEngineExports();  // as the log does
    // An existing folder is no error, but files left in it from before would fail the check at the
    // end.
    std::filesystem::create_directory(folder());
    simulated_camera::plugIn({.id = kCamera});
    // The second camera is there so that the value "camera-2" names a real device and could have
    // an effect.
    simulated_camera::plugIn({.id = "camera-2"});
    m_microphone = simulated_audio::plugIn({.inputChannels = 1, .outputChannels = 1});
  }
  ~ServerSettingsInCallTest() override {
    simulated_camera::unplugAll();
    simulated_audio::unplug(m_microphone);
  }

  // Looks at the platform objects that exist and not at the engine's parameters, so it also
  // notices a device opened in a way that no parameter shows.
  static bool isCapturing() { return platform::living(platform::Kind::kCaptureSession) || isSharingScreen(); }
  static bool isSharingScreen() { return platform::living(platform::Kind::kPowerAssertion); }

 private:
  AudioDeviceID m_microphone;
};

INSTANTIATE_TEST_SUITE_P(Profile, ServerSettingsInCallTest,
                         ::testing::Values(kChannelCommunication, kChannelLiveBroadcasting));

// Each value has a call of its own, in which all keys get it: an "off" can't hide another key's "on".
TEST_P(ServerSettingsInCallTest, OpenNothing) {
  const std::vector<DocumentedKey> keys = documentedKeys();
  for (const std::string& value : values()) {
    SCOPED_TRACE(value);
    // The round before ended with the user's camera running. It must be closed first, or it would
    // look like something a server opened.
    ASSERT_TRUE(eventually([] { return !isCapturing(); }));
    LocalServers servers;
    TestContext context(builtInServices());
    context->start(host::documentsDirectory(), host::documentsDirectory());
    context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
    CallContext& call = *context->getTaskContext();
    const RtcParameters& parameters = call.parameters();
    // Three independent signs: a capture session or screen sharing, a microphone that is no longer
    // muted, and voice packets that have reached the server.
    const auto isOpen = [&] {
      return isCapturing() || !parameters.audio.muteMe() ||
             servers.received(kMediaService, VosAudioPacket::kMessageUri) > 0;
    };
    const auto user = [&](const std::string& json) {
      context->parameterRegistry().setParameters(json.c_str(), true, true);
    };
    // A failed assertion leaves only this lambda: the remaining keys are skipped, but the test
    // itself goes on.
    const auto setAll = [&](bool keepForLater) {
      for (const DocumentedKey& key : keys) {
        context->parameterRegistry().setServerParameters(setting(key.name, value).c_str(), keepForLater);
        // Checked after each key, so that the failure names the one that opened something.
        ASSERT_FALSE(isOpen()) << key.name;
      }
    };

    user(setting("rtc.channel_profile", std::to_string(GetParam())));
    // The user's own choices come before any server's, so there is something to override: capture
    // off, the microphone muted and a known secret.
    user(R"({"rtc.video.enabled": true, "rtc.video.capture": false, "rtc.audio.mute_me": true,
             "rtc.encryption.master_key": "S3cret"})");
    setAll(true);  // as a policy
    // These come after the round of settings, which has given the same keys test values. Without
    // them the call would not find the local directory.
    call.parameters().network.vocsList.set({"127.0.0.1"});
    call.parameters().network.vocsPort.set(servers.directoryPort());
    call.parameters().network.vosList.set({});
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    request.uid = 1;
    call.joinChannel(request);
    // In real time, since the media engine has threads of its own.
    ASSERT_TRUE(eventually([&] {
      // Nothing else runs the network engine's events here. The loop handles what is ready and
      // returns at once, so that eventually can keep its time.
      event_base_loop(context->networkEngine().eventBase(), EVLOOP_NONBLOCK);
      return call.isJoined();
    }));
    EXPECT_FALSE(isOpen()) << "at the join";
    // The same settings again, now in a running call, where a change could take effect at once.
    setAll(false);
    EXPECT_EQ(parameters.session.encryptionMasterKey(), "S3cret");
    // The user never set a mode, so this is the value that has to stand whatever the servers sent.
    EXPECT_EQ(parameters.session.encryptionMode(), "aes-128-xts");

    // What the user himself opens then is what it would have been.
    user(R"({"rtc.client_role": [1, ""], "rtc.video.enabled": true, "rtc.video.capture": true,
             "che.video.local.capture": true})");
    // The first camera has to run, which also shows that no server moved the choice to the second.
    EXPECT_TRUE(simulated_camera::waitUntilRunning(kCamera));
    // A server's setting must not lie in wait either, so that screen sharing starts along with the
    // user's camera.
    EXPECT_FALSE(isSharingScreen());
    call.leaveChannel();
  }
  // Checked once after all values, since a file from any round would still lie here.
  EXPECT_TRUE(std::filesystem::is_empty(folder()));
}

}  // namespace
}  // namespace vocta::rtc::testing
