// What is heard in a call, through the public interface.

#include "testing/instruments/voice.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/host.h"
#include "rtc/rtc_engine_ex.h"
#include "testing/calls/party.h"
#include "testing/sounds/sounds.h"

namespace vocta::rtc::testing {
namespace {

constexpr int kRate = 32000;
constexpr double kAudible = -40;  // dB

// The engines of one process share their devices. Bob is muted, so the loudspeaker has what he hears of Ann.
class VoiceTest : public ::testing::Test {
 protected:
  VoiceTest() {
    voice.plugInDevices();
    voice.startToSpeak();
  }

  void meet() {
    bob.set(R"({"rtc.audio.mute_me": true})");
    ann.join(1);
    bob.join(2);
    ASSERT_TRUE(becomesAudible());
  }
  bool becomesAudible() {
    return eventually([&] { return voice.levelOfLastSecond() > kAudible; });
  }
  bool fallsSilent() {
    return eventually([&] { return voice.levelOfLastSecond() < kAudible - 10; });
  }

  Voice voice{{kRate, sounds::Speech(kRate, 1.6)}, kRate};
  LocalServers servers;
  Party ann{servers};
  Party bob{servers};
};

TEST_F(VoiceTest, EachWayOfMutingSilencesAndEnds) {
  const struct {
    Party& who;
    std::string on, off;
  } cases[] = {
      {ann, R"({"rtc.audio.mute_me": true})", R"({"rtc.audio.mute_me": false})"},
      {bob, R"({"rtc.audio.mute_peers": true})", R"({"rtc.audio.mute_peers": false})"},
      {bob, R"({"rtc.audio.mute_peer": {"uid": 1, "mute": true}})",
       R"({"rtc.audio.mute_peer": {"uid": 1, "mute": false}})"},
      {bob, R"({"che.audio.mute_output": true})", R"({"che.audio.mute_output": false})"},
      // Nobody brings sound to the external device; afterwards the call is back on the hardware.
      {ann, R"({"che.audio.external_device": true})", R"({"che.audio.external_device": false})"},
  };
  meet();
  for (const auto& [who, on, off] : cases) {
    who.set(on);
    EXPECT_TRUE(fallsSilent()) << on;
    who.set(off);
    ASSERT_TRUE(becomesAudible()) << off;
  }
}

TEST_F(VoiceTest, AnEncryptedCallIsHeardAndRecorded) {
  const std::string file = host::documentsDirectory() + "/call.wav";
  ann->setEncryptionSecret("secret");
  bob->setEncryptionSecret("secret");
  meet();
  bob.set(R"({"che.audio.start_farend_recording": ")" + file + "\"}");
  ASSERT_TRUE(bob.events.waitFor("che.audio.start_farend_recording 0"));
  EXPECT_TRUE(eventually([&] { return std::filesystem::file_size(file) > 4 * kRate; }));
  bob.set(R"({"che.audio.stop_farend_recording": true})");
  ASSERT_TRUE(bob.events.waitFor("che.audio.stop_farend_recording 0"));
  EXPECT_GT(levelOf(readWavFile(file).samples), kAudible);
}

TEST_F(VoiceTest, AFileTakesThePlaceOfTheMicrophone) {
  const std::string file = host::documentsDirectory() + "/silence.wav";
  writeWavFile(file, {kRate, std::vector<int16_t>(kRate)});
  meet();
  ann.set(R"({"che.audio.start_file_as_record": "/no/such/file.wav"})");
  EXPECT_FALSE(ann.events.waitFor("che.audio.start_file_as_record 0", 500ms));
  ann.set(R"({"che.audio.start_file_as_record": ")" + file + "\"}");
  EXPECT_TRUE(fallsSilent());
}

TEST_F(VoiceTest, FilesEndWithTheirCallThoughTheMediaEngineStays) {
  const std::string folder = host::documentsDirectory();
  const auto recordTo = [&](const std::string& file) {
    ann.set(R"({"che.audio.start_recording": ")" + file + "\"}");
    return eventually(
        [&] { return std::filesystem::exists(file) && std::filesystem::file_size(file) > kRate; });
  };
  writeWavFile(folder + "/silence.wav", {kRate, std::vector<int16_t>(kRate)});
  int held = 0;
  getParameterAccessor(*ann)->getInt("rtc.addref_media_engine", held);
  meet();
  ann.set(R"({"che.audio.start_file_as_record": ")" + folder + "/silence.wav\"}");
  EXPECT_TRUE(fallsSilent());
  EXPECT_TRUE(recordTo(folder + "/first.wav"));
  for (Party* party : {&ann, &bob}) (*party)->leaveChannel();
  meet();
  EXPECT_TRUE(recordTo(folder + "/second.wav"));  // not while the first goes on
}

class VoiceOnEachDeviceTest : public VoiceTest, public ::testing::WithParamInterface<bool> {
 protected:
  void useExternalDevice() {
    void* registrar = nullptr;
    ann->queryInterface(kMediaEngineRegistrar, &registrar);
    static_cast<MediaEngineRegistrar*>(registrar)->registerAudioFrameObserver(&voice);
    voice.unplugDevices();
    for (Party* party : {&ann, &bob}) {
      party->set(R"({"che.audio.external_device": true, "che.audio.external.to.apm": true,
          "che.audio.set_capture_raw_audio_format": {"sampleRate": 32000, "channelCnt": 1, "mode": 1},
          "che.audio.set_render_raw_audio_format": {"sampleRate": 32000, "channelCnt": 1, "mode": 0}})");
    }
  }
};

INSTANTIATE_TEST_SUITE_P(IsExternal, VoiceOnEachDeviceTest, ::testing::Bool());

TEST_P(VoiceOnEachDeviceTest, AFileThatOnePlaysReachesTheOther) {
  if (GetParam()) useExternalDevice();
  const std::string song = host::documentsDirectory() + "/song.wav";
  const std::string heard = host::documentsDirectory() + "/heard.wav";
  constexpr double kPitch = 1700;
  writeWavFile(song, {kRate, sounds::Tone(kRate, kPitch, kRate, 8000)});
  meet();
  ann.set(R"({"che.audio.start_file_as_playout": {"cycle": -1, "replace": true, "filePath": ")" + song +
          "\"}}");
  // The shared loudspeaker has the song from both, so what Bob gets is recorded.
  EXPECT_TRUE(eventually([&] {
    bob.set(R"({"che.audio.start_farend_recording": ")" + heard + "\"}");
    if (!bob.events.waitFor("che.audio.start_farend_recording 0")) return false;
    eventually([&] { return std::filesystem::file_size(heard) > kRate / 2; });
    bob.set(R"({"che.audio.stop_farend_recording": true})");
    if (!bob.events.waitFor("che.audio.stop_farend_recording 0")) return false;
    const Sound sound = readWavFile(heard);
    const auto tone =
        sounds::MeasureTone(std::span(sound.samples).last(sound.sampleRate / 50), kPitch, sound.sampleRate);
    return tone.amplitude > 4000 && tone.rest < 1500;
  }));
}

TEST_F(VoiceTest, TheAudienceSpeaksOnlyAfterAChangeOfRole) {
  const auto voicePackets = [&] { return servers.received(kMediaService, VosAudioPacket::kMessageUri); };
  ann->setChannelProfile(kChannelLiveBroadcasting);
  ann.join(1);
  ASSERT_TRUE(ann.events.waitFor("joined room 1"));
  EXPECT_FALSE(eventually([&] { return voicePackets() > 0; }, 1s));
  ann->setClientRole(kRoleBroadcaster, nullptr);
  EXPECT_TRUE(eventually([&] { return voicePackets() > 20; }));
}

// Both engines exist before either is in its channel.
TEST_F(VoiceTest, AnAudienceInTheSameProcessLeavesTheOthersTheirVoice) {
  int held = 0;
  getParameterAccessor(*ann)->getInt("rtc.addref_media_engine", held);
  bob->setChannelProfile(kChannelLiveBroadcasting);
  bob->joinChannel(nullptr, "broadcast", nullptr, 2);
  ASSERT_TRUE(bob.events.waitFor("joined broadcast 2"));
  ann.join(1);
  EXPECT_TRUE(eventually([&] { return servers.received(kMediaService, VosAudioPacket::kMessageUri) > 20; }));
}

}  // namespace
}  // namespace vocta::rtc::testing
