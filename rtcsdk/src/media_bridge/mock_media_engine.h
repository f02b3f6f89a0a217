/*
 * Replaces the voice, video and chat engines by Google Mock objects, which record the calls made
 * to them and check them against what a test expects. The mocks don't know each other: a test that
 * wants the chat engine to hand out a voice or video engine must tell its getters to return one,
 * else they answer null. Expectations have to be set before the calls they cover, and a mock must
 * outlive the code that holds its pointer.
 */
#pragma once

#include <gmock/gmock.h>

#include "mediacore/i_chat_engine.h"
#include "mocks/mock_i_video_engine.h"

// For tests: a media engine that does nothing and answers 0 or false, unless told otherwise.
namespace vocta::media {

// With `override`, a signature that changes in the interface stops the build here instead of
// leaving a mock that nobody calls. A pure virtual function added there needs a line here too,
// else the struct is abstract and no test can create it.
struct MockAudioEngine : IAudioEngine {
  MOCK_METHOD(int, init, (), (override));
  MOCK_METHOD(int, terminate, (), (override));
  MOCK_METHOD(int, registerTransport, (IAudioTransport*), (override));
  MOCK_METHOD(int, deRegisterTransport, (), (override));
  MOCK_METHOD(int, receiveNetPacket, (uint32_t, const void*, uint16_t, int, uint32_t, uint16_t), (override));
  MOCK_METHOD(int, registerNetEQStatistics, (IJitterStatistics*), (override));
  MOCK_METHOD(int, deRegisterNetEQStatistics, (), (override));
  MOCK_METHOD(int, registerChatEngineObserver, (IChatEngineObserver*), (override));
  MOCK_METHOD(int, deRegisterChatEngineObserver, (), (override));
  MOCK_METHOD(int, setListenOnly, (bool), (override));
  MOCK_METHOD(int, startCall, (), (override));
  MOCK_METHOD(int, stopCall, (), (override));
  MOCK_METHOD(bool, isCalling, (), (override));
  MOCK_METHOD(bool, isCallInterrupted, (), (override));
  MOCK_METHOD(int, startPlayoutNearendAudioFile, (const char*, int), (override));
  MOCK_METHOD(int, numOfCodecs, (), (override));
  MOCK_METHOD(int, getCodecInfo, (int, char*, int), (override));
  MOCK_METHOD(int, setCodec, (int), (override));
  MOCK_METHOD(int, setMultiFrameInterleave, (int, int), (override));
  MOCK_METHOD(int, setREDStatus, (bool), (override));
  MOCK_METHOD(int, setDTXStatus, (DTX_MODE), (override));
  MOCK_METHOD(int, setAecType, (AEC_TYPE), (override));
  MOCK_METHOD(int, setAudioOutputRouting, (AUDIO_OUTPUT_ROUTING), (override));
  MOCK_METHOD(int, setAgcStatus, (bool), (override));
  MOCK_METHOD(int, setNsStatus, (bool), (override));
  MOCK_METHOD(int, getJitterBufferMaxMetric, (), (override));
  MOCK_METHOD(int, startDebugRecording, (const char*), (override));
  MOCK_METHOD(int, stopDebugRecording, (), (override));
  MOCK_METHOD(int, startRecapPlaying, (), (override));
  MOCK_METHOD(int, setRecapStatus, (int), (override));
  MOCK_METHOD(int, setNetEQMaximumPlayoutDelay, (int), (override));
  MOCK_METHOD(int, setNetEQMinimumPlayoutDelay, (int), (override));
  MOCK_METHOD(int, setNetEQMaxPlayoutDelayWithUid, (uint32_t, int), (override));
  MOCK_METHOD(int, setNetEQMinPlayoutDelayWithUid, (uint32_t, int), (override));
  MOCK_METHOD(int, setSpeakerStatus, (bool), (override));
  MOCK_METHOD(int, getPlayoutTS, (uint32_t, int*), (override));
  MOCK_METHOD(int, queryGameSoundStatus, (bool&), (override));
  MOCK_METHOD(int, setSpeakersReportStatus, (int, int), (override));
  MOCK_METHOD(int, startCallRecording, (const char*), (override));
  MOCK_METHOD(int, stopCallRecording, (), (override));
  MOCK_METHOD(int, startDecodeRecording, (const char*, int), (override));
  MOCK_METHOD(int, stopDecodeRecording, (), (override));
  MOCK_METHOD(int, setMuteStatus, (bool), (override));
  MOCK_METHOD(int, setAudioDeviceLayer, (AUDIO_LAYERS), (override));
  // By default the reference keeps the value the caller gave it, although the answer is 0. A test
  // that needs two devices sets the argument itself, for example with SetArgReferee<0>(2).
  MOCK_METHOD(int, getNumOfRecordingDevices, (int&), (override));
  MOCK_METHOD(int, getNumOfPlayoutDevices, (int&), (override));
  MOCK_METHOD(int, getRecordingDeviceName, (int, char*, char*), (override));
  MOCK_METHOD(int, getPlayoutDeviceName, (int, char*, char*), (override));
  MOCK_METHOD(int, getRecordingDeviceStatus, (bool&), (override));
  MOCK_METHOD(int, getPlayoutDeviceStatus, (bool&), (override));
  // Devices are chosen by index or by name through two overloads. A bare `_` in an expectation is
  // ambiguous between them; An<int>() or An<const char*>() says which one is meant.
  MOCK_METHOD(int, setRecordingDevice, (int), (override));
  MOCK_METHOD(int, setRecordingDevice, (const char*), (override));
  MOCK_METHOD(int, setPlayoutDevice, (int), (override));
  MOCK_METHOD(int, setPlayoutDevice, (const char*), (override));
  MOCK_METHOD(int, getCurrentRecordingDevice, (char*), (override));
  MOCK_METHOD(int, getCurrentPlayoutDevice, (char*), (override));
};

using MockVideoEngine = MockIVideoEngine<IVideoEngine>;

struct MockChatEngine : IChatEngine {
  // Frees nothing by default: the test keeps the mock, and its expectations are checked when it is
  // destroyed.
  MOCK_METHOD(void, release, (), (override));
  MOCK_METHOD(int, init, (IChatEngineObserver*), (override));
  MOCK_METHOD(int, initVideo, (), (override));
  MOCK_METHOD(int, terminate, (), (override));
  MOCK_METHOD(int, startCall, (), (override));
  MOCK_METHOD(int, stopCall, (), (override));
  MOCK_METHOD(bool, isCalling, (), (override));
  MOCK_METHOD(int, setParameters, (const char*), (override));
  MOCK_METHOD(int, getParameters, (const char*, char*, size_t*), (override));
  MOCK_METHOD(IAudioEngine*, getAudioEngine, (), (override));
  // Null by default, while initVideo answers 0. ChatEngineWrapper::initVideo takes that for a
  // failure, warns and returns -kErrorFailed, so tests with video must return a MockVideoEngine
  // here.
  MOCK_METHOD(IVideoEngine*, getVideoEngine, (), (override));
  MOCK_METHOD(int, getEngineEvents, (ChatEngineEventData&), (override));
  // Match the parameter's name with StrEq: a plain literal is compared with a `const char*` by
  // address, not by text. The same goes for the other setters below.
  MOCK_METHOD(int, setBoolParameter, (const char*, bool), (override));
  MOCK_METHOD(int, setIntParameter, (const char*, int), (override));
  MOCK_METHOD(int, setNumberParameter, (const char*, double), (override));
  MOCK_METHOD(int, setStringParameter, (const char*, const char*), (override));
  MOCK_METHOD(int, setObjectParameter, (const char*, const char*), (override));
  MOCK_METHOD(int, getParameter, (const char*, const char*, util::AutoPtr<util::IString>&), (override));
};

}  // namespace vocta::media
