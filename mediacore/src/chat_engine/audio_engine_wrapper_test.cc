/*
 * Runs a whole chat engine against a test device and checks what comes out at either end: the
 * packets sent, the sound played and the state of the device. A test first calls init with profile
 * members as JSON text, then starts a call, and either captures blocks through the device or hands
 * encoded frames straight to the packet writer. What is sent gathers in packets, which a test
 * clears before the step it wants to judge. Some tests also change globals or register local
 * observers, and these have to be put back before the test ends.
 */
#include "chat_engine/audio_engine_wrapper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "chat_engine/test_chat_engine.h"
#include "common_audio/audio_file/audio_file_writer_wave.h"
#include "common_video/video_mode.h"
#include "mediacore/engine_events.h"
#include "mediacore/i_cm_file_observer.h"
#include "modules/audio_processing/audio_processing.h"
#include "profile/json_wrapper.h"
#include "system_wrappers/logging/test_trace.h"
#include "system_wrappers/tick_time.h"

namespace vocta::media {
namespace {

using namespace VoctaRTC;
using testing::Contains;
using testing::Each;
using testing::EndsWith;
using testing::Field;
using testing::Not;

class AudioEngineWrapperTest : public EngineTest {
 protected:
  // Asks the engine on each use, because ChatEngine can put another wrapper in place of the one it
  // had.
  AudioEngineWrapper& audio() { return *engine->getAudioEngine(); }

  // Captures fifty blocks in a row, half a second at 10 ms each. The index keeps the tone
  // continuous from block to block, and callers then look at whether packets is empty.
  void speak() {
    for (int i = 0; i < 50; ++i) voice().device().Capture(Tone(440, i));
  }

  // What the encoder hands over for the network.
  void encode(FrameType type, uint8_t payloadType) {
    // The bytes and the 640 are the same for each call, so packets differ through the frame type,
    // the payload type and the state of the wrapper alone.
    constexpr uint8_t kFrame[] = {1, 2, 3};
    voice()->base.packet_writer().SendData(type, payloadType, 640, kFrame, nullptr);
  }
};

TEST_F(AudioEngineWrapperTest, CarriesTheVoice) {
  // The test moves this clock by 10 for each block, so that what depends on time runs in step with
  // the loop and not with the speed of the machine.
  TickTime::UseFakeClock(100'000);
  // A steady tone that is also played would be taken for noise and for echo.
  init(R"("codec":"OPUS","overrideAPM":true,"aecOn":false,"nsOn":false)");
  ASSERT_EQ(engine->startCall(), 0);
  EXPECT_TRUE(engine->isCalling());
  // A second start during a call is refused, and the call goes on, as the loop below shows.
  EXPECT_EQ(engine->startCall(), -1);

  std::vector<int16_t> heard;
  for (int i = 0; i < 150; ++i) {
    voice().device().Capture(Tone(440, i));
    // The exchange empties packets while taking them, so each one is fed back once. They return
    // under the uid 7, as if another user had sent them.
    for (const SentPacket& packet : std::exchange(packets, {})) {
      EXPECT_EQ(packet.payloadType, 120u);
      audio().receiveNetPacket(7, packet.payload.data(), packet.payload.size(), packet.payloadType,
                               packet.timestamp, packet.sequence);
    }
    TickTime::AdvanceFakeClock(10);
    const TestDevice::Block block = voice().device().Play();
    // The first 50 blocks are left out, since playout needs time to get going. The other 100, one
    // second of sound, are measured.
    if (i >= 50) heard.insert(heard.end(), block.begin(), block.end());
  }
  // More than nine tenths of what is heard has to be the 440 Hz tone that was spoken, after
  // encoding, sending, receiving and decoding.
  EXPECT_GT(ShareOfTone(heard, 440, TestDevice::kSampleRateHz), 0.9);

  EXPECT_EQ(engine->stopCall(), 0);
  EXPECT_FALSE(voice().device().playing || voice().device().recording);
  EXPECT_EQ(engine->stopCall(), -1);
  // The clock is set through static calls and outlives the test, so the tests that follow need the
  // real one again.
  TickTime::UseRealClock();
}

TEST_F(AudioEngineWrapperTest, ARecordingServerGetsThePackets) {
  struct Files : ICMFileObserver {
    MOCK_METHOD(ICMFile*, CreateFile, (uint32_t), (override));
    MOCK_METHOD(int, ReceivePacket, (uint32_t, const void*, uint16_t, int, uint32_t, uint16_t), (override));
  };
  // The nice mock keeps gmock quiet about calls without an expectation, such as one to CreateFile.
  testing::NiceMock<Files> files;
  RegisterICMFileObserver(&files);
  init(R"("streamRawAudio":true)");
  // The uid, the size of three bytes, the payload type, the timestamp and the sequence number must
  // arrive unchanged, and the observer's 1 becomes the result of receiveNetPacket.
  EXPECT_CALL(files, ReceivePacket(7, testing::_, 3, 85, 640, 9)).WillOnce(testing::Return(1));
  EXPECT_EQ(audio().receiveNetPacket(7, "abc", 3, 85, 640, 9), 1);
  // The observer is a local object, so it has to be taken out before the test returns and its
  // address goes stale.
  RegisterICMFileObserver(nullptr);
}

TEST_F(AudioEngineWrapperTest, TheModeChoosesTheCodec) {
  // A codec name in the settings doesn't settle the matter: HWAAC alone still gives RYXA, while
  // AACLC together with specifyCodec is taken. In mode 1 the bitrate counts too: 47999 turns HWAAC
  // into HEAAC, and in stereo 64000 turns HEAAC_2ch into AACLC_2ch.
  const struct {
    const char *settings, *codec;
  } cases[] = {
      {"", "RYXA"},
      {R"("codec":"HWAAC")", "RYXA"},
      {R"("codec":"OPUSFB")", "OPUSFB"},
      {R"("codec":"AACLC","specifyCodec":true)", "AACLC"},
      {R"("extendedMode":true)", "HWAAC"},
      {R"("applicationMode":2)", "SILKWB"},
      {R"("applicationMode":2,"extendedMode":true)", "OQTA"},
      {R"("applicationMode":1)", "HWAAC"},
      {R"("applicationMode":1,"audioCodecBitrate":47999)", "HEAAC"},
      {R"("applicationMode":1,"stereoAudioCodec":true)", "HEAAC_2ch"},
      {R"("applicationMode":1,"stereoAudioCodec":true,"audioCodecBitrate":64000)", "AACLC_2ch"},
      {R"("applicationMode":1,"fullbandAudioCodec":true)", "HWAAC"},
      {R"("applicationMode":1,"fullbandAudioCodec":true,"soloMode":true)", "AACLC"},
  };
  for (const auto& [settings, codec] : cases) {
    // Each row begins with a fresh init, so that no choice of the row before is carried over.
    init(settings);
    ASSERT_EQ(engine->startCall(), 0);
    CodecInst used;
    EXPECT_EQ(voice()->codec.GetSendCodec(used), 0);
    EXPECT_STREQ(used.name, codec) << settings;
  }
  // Once chosen by name, it stays.
  init("");
  EXPECT_EQ(audio().setCodecByName("OPUS"), 0);
  EXPECT_EQ(audio().setCodecByName("OPUSFB"), 0);
  // Names are compared with regard to case, so "opus" is unknown although "OPUS" is taken.
  EXPECT_EQ(audio().setCodecByName("opus"), -1);
  ASSERT_EQ(engine->startCall(), 0);
  CodecInst used;
  voice()->codec.GetSendCodec(used);
  // The later request for OPUSFB was answered with 0 and still changed nothing, so a 0 doesn't
  // prove that the codec in use is the one asked for.
  EXPECT_STREQ(used.name, "OPUS");
}

TEST_F(AudioEngineWrapperTest, SilenceHasPacketsOfItsOwn) {
  init("");
  ASSERT_EQ(engine->startCall(), 0);
  // This bit on top of the payload type marks a frame of the second encoder: 85 | 0x80 is 213.
  constexpr uint8_t kSecondEncoder = 0x80;
  encode(kAudioFrameSpeech, 85);
  encode(kAudioFrameSpeech, 85 | kSecondEncoder);
  encode(kAudioFrameDtxSilent, 98);
  EXPECT_THAT(packets, Each(Field(&SentPacket::kind, 1)));
  // The second encoder's frame repeats the sequence number of the first, since both stand for the
  // same sound. The silent frame is a packet like any other here and takes the next number.
  EXPECT_EQ(packets[1].sequence, packets[0].sequence);
  EXPECT_EQ(packets[2].sequence, packets[0].sequence + 1);

  packets.clear();
  // From here on silence goes out as packets of kind 0. A refresh keeps its payload, a silent
  // frame is sent empty, and both repeat the number of the speech packet before them.
  ASSERT_EQ(audio().setDTXStatus(IAudioEngine::kDtxEmptyPackets), 0);
  encode(kAudioFrameSpeech, 85);
  encode(kAudioFrameDtxRefresh, 98);
  encode(kAudioFrameDtxSilent, 98);
  ASSERT_EQ(packets.size(), 3u);
  EXPECT_EQ(packets[0].kind, 1);
  EXPECT_EQ(packets[1].kind, 0);
  EXPECT_FALSE(packets[1].payload.empty());
  EXPECT_EQ(packets[2].kind, 0);
  EXPECT_TRUE(packets[2].payload.empty());
  EXPECT_THAT(packets, Each(Field(&SentPacket::sequence, packets[0].sequence)));

  packets.clear();
  audio().setMuteStatus(true);
  encode(kAudioFrameSpeech, 85);
  EXPECT_TRUE(packets.empty());
  ChatEngineEventData events;
  engine->getEngineEvents(events);
  // Three packets from the first round and three from the second make 6. The frame encoded while
  // muted isn't sent and isn't counted.
  EXPECT_EQ(events.sentPackets, 6);
}

TEST_F(AudioEngineWrapperTest, TheFileInPlaceOfTheMicrophoneBeginsAgainOnRequest) {
  const TestFile file("steps.wav");
  AudioFileWriterWave writer;
  ASSERT_TRUE(writer.AudioFileOpen(file.path(), 8000, 1));
  // Each block holds 80 samples, 10 ms at 8000 Hz, all with the value of its step, so a sample
  // tells which block of the file it comes from.
  for (int16_t step = 1; step <= 5; ++step) {
    std::vector<int16_t> block(80, step);
    writer.AudioFileWrite(block.data());
  }
  writer.AudioFileClose();

  // L16 sends samples uncompressed with the high byte first. The last byte of a payload is
  // therefore the low byte of its last sample, which is the step itself.
  init(R"("codec":"L16","specifyCodec":true)");
  ASSERT_EQ(engine->startCall(), 0);
  ASSERT_EQ(audio().startPlayoutNearendAudioFile(file.path(), 1), 0);
  // Captures one block, whose tone the file replaces, and returns the step that was sent. If there
  // isn't exactly one packet the result is 0, which no step in the file has, so the expectation
  // fails.
  const auto nextStep = [&] {
    packets.clear();
    voice().device().Capture(Tone(440, 0));
    return packets.size() == 1 ? packets[0].payload.back() : 0;
  };
  EXPECT_EQ(nextStep(), 1);
  EXPECT_EQ(nextStep(), 2);
  audio().getVoEVideoSync()->RequestFileRestart();
  // The request takes effect one block late: step 3 still goes out, and the file begins again with
  // 1 after it.
  EXPECT_EQ(nextStep(), 3);
  EXPECT_EQ(nextStep(), 1);
  EXPECT_EQ(nextStep(), 2);
}

TEST_F(AudioEngineWrapperTest, WhoIsMutedStaysSoWhenTheCallRestarts) {
  init(R"("codec":"OPUS")");
  ASSERT_EQ(engine->startCall(), 0);
  audio().setMuteStatus(true);
  // The restart has to carry the mute over, or a user who is muted would be heard again without
  // having asked for it.
  EXPECT_EQ(audio().restart(), 0);
  speak();
  EXPECT_TRUE(packets.empty());

  // A stop followed by a start is a new call, and that one begins unmuted.
  EXPECT_EQ(engine->stopCall(), 0);
  ASSERT_EQ(engine->startCall(), 0);
  speak();
  EXPECT_FALSE(packets.empty());
}

TEST_F(AudioEngineWrapperTest, TellsOfTenSpeakersAtMost) {
  struct Sink final : IJitterStatistics {
    int onJitterStatistics(int32_t, const JitterStatistics&) override { return 0; }
    int onRecapStatistics(const uint8_t*, int) override { return 0; }
    int onPacketStatistics(int32_t, const int64_t*, const uint16_t*) override { return 0; }
    // Returning the count lets the test see how many speakers were handed over, as
    // GetSpeakersReport passes this result on: 12 go in and 10 arrive.
    int onSpeakersReport(const SpeakerVolume*, int count, int) override { return count; }
  } sink;
  init("");
  audio().registerNetEQStatistics(&sink);
  const SpeakerVolume speakers[12] = {};
  EXPECT_EQ(voice()->shared.neteq.Hold()->GetSpeakersReport(speakers, 0), 10);
  // The sink lives on the stack, so it is taken out before it goes.
  audio().deRegisterNetEQStatistics();
}

// A user without one may listen, until the call is stopped.
TEST_F(AudioEngineWrapperTest, ACallNeedsAMicrophone) {
  init("");
  // Makes the device refuse to record while playout still works.
  voice().device().recording_result = -1;
  EXPECT_EQ(engine->startCall(), -1);
  EXPECT_FALSE(engine->isCalling());
  // Although isCalling is false, the half-started call holds the devices, so a microphone test is
  // refused.
  EXPECT_EQ(audio().startMicrophoneTest(200), -1);
  EXPECT_EQ(audio().stopMicrophoneTest(), -1);
  EXPECT_TRUE(voice().device().playing);
  // The result is -1 because there was no full call to stop, yet playout ends all the same.
  EXPECT_EQ(engine->stopCall(), -1);
  EXPECT_FALSE(voice().device().playing);
}

TEST_F(AudioEngineWrapperTest, ACallGoesOnOnceItHasItsDevices) {
  init(R"("codec":"OPUS")");
  voice().device().recording_result = -1;
  ASSERT_EQ(engine->startCall(), -1);
  // After a failed start both restart and startCall can complete the call. The std::function gives
  // the two lambdas one type, so that they fit in one list.
  for (const auto& goOn : {std::function([&] { return audio().restart(); }),
                           std::function([&] { return engine->startCall(); })}) {
    voice().device().recording_result = -1;
    // In the second round this restart hits the running call of the first round and brings it
    // down, so that startCall too sets out from a call without a microphone.
    EXPECT_EQ(audio().restart(), -1);
    EXPECT_FALSE(engine->isCalling());
    voice().device().recording_result = 0;
    EXPECT_EQ(goOn(), 0);
    EXPECT_TRUE(engine->isCalling());
    packets.clear();
    speak();
    EXPECT_FALSE(packets.empty());
  }
  EXPECT_EQ(engine->stopCall(), 0);
  // After stopCall nobody wants a call any more, so restart succeeds without beginning one.
  EXPECT_EQ(audio().restart(), 0);
  EXPECT_FALSE(engine->isCalling());
}

TEST_F(AudioEngineWrapperTest, OnlyGainControlRaisesTheMicrophone) {
  for (const bool isOn : {true, false}) {
    init("");
    if (!isOn) engine->setBoolParameter("che.audio.enable.agc", false);
    voice().device().microphone_volume = 50;  // of 100
    ASSERT_EQ(engine->startCall(), 0);
    voice().device().Capture(Tone(440, 0));
    // With gain control the wanted volume is 100 * 240 / 255, which is 94 in whole numbers and
    // above the 50 that was set. Without it the device has to report 0.
    EXPECT_EQ(voice().device().WantedMicrophoneVolume(), isOn ? 100u * 240 / 255 : 0u);
    engine->stopCall();
  }
}

TEST_F(AudioEngineWrapperTest, TheUsersGainControlOutlivesARestart) {
  auto processing = AudioProcessing::Create(0);
  // The reference is taken before the processing is moved into the engine. Moving the pointer
  // leaves the object where it is, so the test can still watch it from outside.
  const GainControl& gain = processing->gain_control();
  init("", std::move(processing));
  ASSERT_EQ(engine->startCall(), 0);
  EXPECT_TRUE(gain.is_enabled());
  // The switch is stored in the profile as well as applied, so the restart finds the user's choice
  // and not the default.
  engine->setBoolParameter("che.audio.enable.agc", false);
  EXPECT_EQ(audio().restart(), 0);
  EXPECT_FALSE(gain.is_enabled());
}

TEST_F(AudioEngineWrapperTest, ATestOfTheDevicesLeavesThemToTheCall) {
  init(R"("codec":"OPUS")");
  // A test that fails to start must not keep the device, or the call that follows couldn't have
  // it.
  EXPECT_NE(audio().startSpeakerTest("/missing.wav"), 0);
  ASSERT_EQ(engine->startCall(), 0);
  speak();
  EXPECT_FALSE(packets.empty());

  packets.clear();
  EXPECT_EQ(audio().startMicrophoneTest(200), -1);
  EXPECT_EQ(audio().startRecordIntro("/missing.wav", 8000, 1000), -1);
  // Stopping is refused as well, since the recording above never began.
  EXPECT_EQ(audio().stopRecordIntro(), -1);
  speak();
  EXPECT_FALSE(packets.empty());
}

TEST_F(AudioEngineWrapperTest, TheEndOfOneDevicesTestLeavesTheOthers) {
  init("");
  const TestFile file("test.wav");
  AudioFileWriterWave writer;
  ASSERT_TRUE(writer.AudioFileOpen(file.path(), TestDevice::kSampleRateHz, 1));
  writer.AudioFileWrite(Tone(440, 0).data());
  writer.AudioFileClose();
  const TestDevice& device = voice().device();
  // Both orders are tried. When the speaker test ends first, recording has to go on alone, and the
  // other way round. After the second stop neither device may run.
  for (const bool endsPlayoutFirst : {true, false}) {
    ASSERT_EQ(audio().startMicrophoneTest(200), 0);
    ASSERT_EQ(audio().startSpeakerTest(file.path()), 0);
    endsPlayoutFirst ? audio().stopSpeakerTest() : audio().stopMicrophoneTest();
    EXPECT_EQ(device.playing, !endsPlayoutFirst);
    EXPECT_EQ(device.recording, endsPlayoutFirst);
    endsPlayoutFirst ? audio().stopMicrophoneTest() : audio().stopSpeakerTest();
    EXPECT_FALSE(device.playing || device.recording);
  }
}

TEST_F(AudioEngineWrapperTest, ARestartGoesBackToTheLastDevicesThatWorked) {
  init(R"("codec":"OPUS")");
  ASSERT_EQ(engine->startCall(), 0);
  ASSERT_EQ(audio().setPlayoutDevice(TestDevice::kHeadsetId), 0);
  ASSERT_EQ(audio().setRecordingDevice(TestDevice::kHeadsetId), 0);
  // A device that is refused must not be remembered, or the restart would try it and lose the
  // headset that worked.
  EXPECT_NE(audio().setPlayoutDevice("missing"), 0);
  EXPECT_NE(audio().setRecordingDevice("missing"), 0);
  ASSERT_EQ(audio().restart(), 0);
  EXPECT_EQ(voice().device().playout_device, TestDevice::kHeadset);
  EXPECT_EQ(voice().device().recording_device, TestDevice::kHeadset);
}

TEST_F(AudioEngineWrapperTest, ASlowNetworkChangesTheCodec) {
  init(R"("tovu_app":true,"codec":"AACLC")");
  ASSERT_EQ(engine->startCall(), 0);
  // The network type is a global that would reach later tests, so it is 3 just while the tone is
  // spoken.
  VoctaRTC::gLocalNetworkType = 3;
  speak();
  VoctaRTC::gLocalNetworkType = 2;
  CodecInst used;
  voice()->codec.GetSendCodec(used);
  EXPECT_STREQ(used.name, "OQTA");
  // The last packet is taken because the first ones may date from before the change. The upper
  // four bits of its third byte count the frames: 0x80 >> 4 is 8.
  EXPECT_EQ(packets.back().payload[2], 0x80);  // eight frames
}

TEST_F(AudioEngineWrapperTest, KeepsOrForcesTheFramesInAPacket) {
  // The packed byte is frames << 4 | interleave, so 4 and 1 give 0x41. An interleave of 4 with 4
  // frames is refused and leaves 2 and 0, thus 0x20. With 20 frames the old 2 stay while the
  // interleave is taken, thus 0x21, and -1 keeps a value. In extendedMode the mode forces the
  // frames, to 1 or 3.
  const struct {
    const char* settings;
    int frames, interleave, result;
    uint8_t packed;  // both, as each packet tells them
  } cases[] = {
      {"", 4, 4, -1, 0x20},
      {"", 4, 1, 0, 0x41},
      {"", 20, 1, 0, 0x21},
      {"", 3, -1, 0, 0x30},
      {R"("extendedMode":true)", 4, 0, 0, 0x10},
      {R"("applicationMode":2,"extendedMode":true)", 4, 0, 0, 0x30},
  };
  for (const auto& [settings, frames, interleave, result, packed] : cases) {
    SCOPED_TRACE(testing::Message() << settings << frames << ", " << interleave);
    init(settings);
    ASSERT_EQ(engine->startCall(), 0);
    // Starts each row from 2 and 0, which differ from what the rows ask for, so that a value that
    // was kept can be told from one that was taken.
    audio().setMultiFrameInterleave(2, 0);
    EXPECT_EQ(audio().setMultiFrameInterleave(frames, interleave), result);
    packets.clear();
    // Four frames fill the largest packet that the table expects.
    for (int i = 0; i < 4; ++i) encode(kAudioFrameSpeech, 85);
    ASSERT_FALSE(packets.empty());
    EXPECT_EQ(packets[0].payload[2], packed);
  }
}

// What a mode leaves in the profile.
TEST_F(AudioEngineWrapperTest, TheModeSetsTheDevices) {
  // Each row names just the members it cares about. The original values are those that
  // ChatEngine::init saves before the mode overwrites them: with applicationMode 2 a rate of 44100
  // becomes 16000, and originalAudioSampleRate still tells 44100.
  const struct {
    const char *settings, *expected;
  } cases[] = {
      {"", R"({"appMode":0,"originalAudioSampleRate":0,"originalRecordingDevice":7,"originalAudioMode":3})"},
      {R"("extendedMode":true)", R"({"appMode":1})"},
      {R"("applicationMode":1,"audienceMode":true)",
       R"({"appMode":6,"streamMusic":true,"aecOn":false,"agcOn":false,"nsOn":false,"AESforSpeaker":false,
           "howlingControlOn":false})"},
      {R"("applicationMode":1,"audioSampleRate":44100,"recordingDevice":2)",
       R"({"appMode":4,"aecOn":true,"headsetQualityMode":false,"audioSampleRate":44100,"recordingDevice":2})"},
      {R"("applicationMode":2,"audioSampleRate":44100,"audioMode":1,"magicId":4000)",
       R"({"appMode":2,"audioSampleRate":16000,"recordingDevice":7,"audioMode":3,"streamMusic":false,
           "originalAudioSampleRate":44100,"originalAudioMode":1})"},
      {R"("applicationMode":2,"magicId":92)", R"({"recordingDevice":1,"streamMusic":true})"},
      {R"("applicationMode":2,"magicId":9)", R"({"recordingDevice":7,"streamMusic":false})"},
  };
  for (const auto& [settings, expected] : cases) {
    init(settings);
    const auto live = profile::GetProfile();
    const JsonWrapper section = live->getObject("audioEngine");
    const JsonWrapper wanted(expected);
    // Walks through the expected members and compares them as text, so that numbers and booleans
    // need no cases of their own. Further members of the profile aren't looked at.
    for (JsonWrapper member = wanted.getChild(); member.isValid(); member = member.getNext()) {
      EXPECT_EQ(JsonWrapper(section.findNode(member.getName()), false).toString(), member.toString())
          << member.getName() << " with " << settings;
    }
  }
}

TEST_F(AudioEngineWrapperTest, ARouteConfiguresTheProcessing) {
  // The same four lines are demanded in the first half and forbidden in the second. They are
  // compared by their ends, since a trace line has more in front.
  const char* const kSteps[] = {"SetEcStatus(enable=1, mode=3)", "SetDelayOffsetMs(offset = 188)",
                                "SetNearendNsStatus(enable=1, mode=5)",
                                "SetNearendAgcStatus(enable=1, mode=1)"};
  init(R"("magicId":2)");
  ASSERT_EQ(engine->startCall(), 0);
  TraceCapture trace;
  audio().setAudioOutputRouting(IAudioEngine::kRoutingSpeakerphone);
  for (const char* step : kSteps) EXPECT_THAT(trace.Lines(), Contains(EndsWith(step)));

  init(R"("magicId":2,"overrideAPM":true)");
  ASSERT_EQ(engine->startCall(), 0);
  // The trace still holds the lines of the first half, so these are counted and cut off before the
  // check that nothing was configured.
  const size_t before = trace.Lines().size();
  audio().setAudioOutputRouting(IAudioEngine::kRoutingHeadset);
  std::vector<std::string> lines = trace.Lines();
  lines.erase(lines.begin(), lines.begin() + static_cast<std::ptrdiff_t>(before));
  // With overrideAPM the user's own settings for the processing stand, and a change of route must
  // leave them alone.
  for (const char* step : kSteps) EXPECT_THAT(lines, Not(Contains(EndsWith(step))));
}

}  // namespace
}  // namespace vocta::media
