#pragma once

#include <gmock/gmock.h>

#include <string>

#include "mocks/mock_i_video_engine.h"
#include "video_engine/group_conf_streaming.h"
#include "video_engine/video_engine.h"

namespace vocta::media {

class MockVideoEngine : public MockIVideoEngine<VideoEngine> {
 public:
  using Role = IChatEngine::MEDIA_ENGINE_ROLE_TYPE;

  MOCK_METHOD(int, setClientRole, (Role, bool), (override));
  MOCK_METHOD(int, EnableLocalVideoCapture, (bool), (override));
  MOCK_METHOD(const char*, getCaptureDeviceId, (), (override));
  MOCK_METHOD(int, setCaptureRotation, (int), (override));
  MOCK_METHOD(int, getCameraParameter, (const std::string&, std::string&), (override));
  MOCK_METHOD(int, StartVideoFile, (const char*), (override));
  MOCK_METHOD(int, StopVideoFile, (), (override));
  MOCK_METHOD(int, startDesktopCapture, (bool), (override));
  MOCK_METHOD(int, stopDesktopCapture, (), (override));
  MOCK_METHOD(int, setWindowSharingID, (int), (override));
  MOCK_METHOD(void, enableLocalVideoSend, (bool), (override));
  MOCK_METHOD(int, adjustCodecFrameRates, (int), (override));
  MOCK_METHOD(int, EnableLowBitRateStream, (bool), (override));
  MOCK_METHOD(int, EnableAutoVideoResize, (bool), (override));
  MOCK_METHOD(int, setSendFecLevel, (uint32_t), (override));
  MOCK_METHOD(int, setFecMode, (int, int), (override));
  MOCK_METHOD(int, SwitchServerMode, (bool), (override));
  MOCK_METHOD(int, enableLocalVideoRender, (bool), (override));
  MOCK_METHOD(int, EnableLocalViewMirror, (bool), (override));
  MOCK_METHOD(int, stopRemoteVideo, (uint32_t), (override));
  MOCK_METHOD(void, EnableRemoteVideo, (uint32_t, bool), (override));
  MOCK_METHOD(void, SetUserStream, (uint32_t, int), (override));
  MOCK_METHOD(int, SwitchViewByUid, (uint32_t, uint32_t), (override));
  MOCK_METHOD(int, setRenderMode, (uint32_t, int), (override));
  MOCK_METHOD(int, setRenderRotation, (int), (override));
  MOCK_METHOD(int, setViewOrientation, (uint32_t, int), (override));
  MOCK_METHOD(int, setViewLayoutType, (int), (override));
  MOCK_METHOD(int, enableAvSync, (bool), (override));
  MOCK_METHOD(int, setDefaultLiveVideoDelay, (int), (override));
  MOCK_METHOD(int, SetVideoQosInterval, (int), (override));
  MOCK_METHOD(const char*, getUserParams, (uint32_t), (override));
  MOCK_METHOD(const char*, getUserParams, (), (override));
  MOCK_METHOD(void, EnableManyParties, (bool), (override));
  MOCK_METHOD(void, EnableCropping, (bool), (override));
  MOCK_METHOD(int, setCameraParameter, (const std::string&, const std::string&), (override));
  MOCK_METHOD(int, DeliverTexture, (VoctaRTC::I420VideoFrame&), (override));
  MOCK_METHOD(bool, isLocalRendering, (), (override));
  MOCK_METHOD(int, stopRemoteRenderWithUid, (uint32_t), (override));
};

class MockGroupConfStreaming : public GroupConfStreaming {
 public:
  MOCK_METHOD(void, enableLargeGroupCall, (bool), (override));
  MOCK_METHOD(void, videoEngineWillStart, (), (override));
  MOCK_METHOD(void, engineStarted, (), (override));
  MOCK_METHOD(void, willTerminate, (), (override));
};

}  // namespace vocta::media
