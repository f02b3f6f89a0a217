/*
 * Lets tests of code that talks to the engine see its calls and choose the answers, with no engine
 * thread or media behind them. Calls have no effect on each other: what `setParameters` is given
 * does not turn up in `getParameters`, and `initializeEx` does not lead to `initialize`. A test
 * links them with its own actions where it needs to.
 */
#pragma once

#include <gmock/gmock.h>

#include "network/network_info.h"
#include "rtc/json_value.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {

// For tests: an engine that does nothing and answers 0, unless told otherwise.
struct MockRtcEngine : IRtcEngineEx {
  // Only records the call. The mock is not destroyed by it, so a test can own the object as a
  // local variable or a fixture member.
  MOCK_METHOD(void, release, (bool), (override));
  MOCK_METHOD(int, initialize, (const RtcEngineContext&), (override));
  // Returns 0 by default without writing the pointer, so a caller that takes 0 as success would
  // use what was there before. A test that needs an interface sets both.
  MOCK_METHOD(int, queryInterface, (InterfaceId, void**), (override));
  // A null pointer by default, not an empty string; the same goes for `getErrorDescription` and
  // `getSourceVersion`.
  MOCK_METHOD(const char*, getVersion, (int*), (override));
  MOCK_METHOD(const char*, getErrorDescription, (int), (override));
  MOCK_METHOD(int, joinChannel, (const char*, const char*, const char*, uint32_t), (override));
  MOCK_METHOD(int, leaveChannel, (), (override));
  MOCK_METHOD(int, renewChannelKey, (const char*), (override));
  MOCK_METHOD(int, setChannelProfile, (int32_t), (override));
  MOCK_METHOD(int, setClientRole, (int32_t, const char*), (override));
  MOCK_METHOD(int, startEchoTest, (), (override));
  MOCK_METHOD(int, stopEchoTest, (), (override));
  MOCK_METHOD(int, enableLastmileTest, (), (override));
  MOCK_METHOD(int, disableLastmileTest, (), (override));
  MOCK_METHOD(int, enableVideo, (), (override));
  MOCK_METHOD(int, disableVideo, (), (override));
  MOCK_METHOD(int, startPreview, (), (override));
  MOCK_METHOD(int, stopPreview, (), (override));
  MOCK_METHOD(int, setVideoProfile, (int32_t, bool), (override));
  MOCK_METHOD(int, setupRemoteVideo, (const VideoCanvas&), (override));
  MOCK_METHOD(int, setupLocalVideo, (const VideoCanvas&), (override));
  // The default 0 leaves the caller's `AutoPtr` as it was, as in `makeQualityReportUrl`.
  MOCK_METHOD(int, getCallId, (AutoPtr<IString>&), (override));
  MOCK_METHOD(int, rate, (const char*, int32_t, const char*), (override));
  MOCK_METHOD(int, complain, (const char*, const char*), (override));
  MOCK_METHOD(int, registerPacketObserver, (IPacketObserver*), (override));
  MOCK_METHOD(int, setEncryptionMode, (const char*), (override));
  MOCK_METHOD(int, setEncryptionSecret, (const char*), (override));
  MOCK_METHOD(int, createDataStream, (int*, bool, bool), (override));
  MOCK_METHOD(int, sendStreamMessage, (int, const char*, size_t), (override));
  MOCK_METHOD(int, initializeEx, (const RtcEngineContextEx&), (override));
  MOCK_METHOD(int, setVideoCanvas, (const VideoCanvas&), (override));
  MOCK_METHOD(int, setParameters, (const char*), (override));
  // The answer travels in the second argument, apart from the error code. A test that wants a
  // parameter to be found parses an object with that key into it.
  MOCK_METHOD(int, getParameters, (const char*, JsonValue&), (override));
  MOCK_METHOD(int, setProfile, (const char*, bool), (override));
  MOCK_METHOD(int, getProfile, (JsonValue&), (override));
  MOCK_METHOD(int, updateNetworkInfo, (const NetworkInfo&), (override));
  MOCK_METHOD(int, sendReportMessage, (const char*, size_t, int32_t), (override));
  MOCK_METHOD(int, getVideoProfileInfo, (int32_t, VideoProfileInfo*), (override));
  // Null unless a test supplies a context.
  MOCK_METHOD(RtcContext*, getRtcContext, (), (override));
  MOCK_METHOD(int, enableTraceCallback, (bool), (override));
  MOCK_METHOD(int, makeQualityReportUrl, (const char*, uint32_t, uint32_t, int32_t, AutoPtr<IString>&),
              (override));
  MOCK_METHOD(const char*, getSourceVersion, (), (override));
  MOCK_METHOD(int, reportWebAgentVideoStats, (const WebAgentVideoStats&), (override));
  MOCK_METHOD(int, setVideoProfileEx, (int32_t, int32_t, int32_t, int32_t), (override));
  // gMock cannot mock a method with C-style variable arguments, so this is a plain override that
  // drops the message.
  void log(uint32_t, const char*, ...) override {}
};

}  // namespace vocta::rtc
