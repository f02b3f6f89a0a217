#pragma once

#include <gmock/gmock.h>

#include "mediacore/i_video_engine.h"

namespace vocta::media {

// The operations of IVideoEngine, for that interface or one that extends it.
template <class Interface>
struct MockIVideoEngine : Interface {
  MOCK_METHOD(int, init, (), (override));
  MOCK_METHOD(int, terminate, (), (override));
  MOCK_METHOD(int, setListener, (IVideoListener*), (override));
  MOCK_METHOD(int, receiveNetPacket, (uint32_t, const IVideoListener::PacketInfo&), (override));
  MOCK_METHOD(int, receiveRtcpPacket, (uint32_t, const void*, uint32_t, bool), (override));
  MOCK_METHOD(int, startCapture, (const IVideoEngine::CaptureCapability*), (override));
  MOCK_METHOD(int, stopCapture, (), (override));
  MOCK_METHOD(bool, isCapturing, (), (override));
  MOCK_METHOD(int, startLocalRender, (), (override));
  MOCK_METHOD(int, stopLocalRender, (), (override));
  MOCK_METHOD(int, startRemoteRender, (uint32_t), (override));
  MOCK_METHOD(bool, isRemoteRendering, (), (override));
  MOCK_METHOD(int, setCodec, (IVideoEngine::VideoCodecType), (override));
  MOCK_METHOD(int, setCodecResolution, (int, int), (override));
  MOCK_METHOD(int, setMaxVideoBitrate, (int), (override));
  MOCK_METHOD(int, RequestSendKeyFrame, (uint32_t), (override));
  MOCK_METHOD(int, getSendTargetBitRate, (), (override));
  MOCK_METHOD(int, requestEncodeStreamByUser, (uint32_t, VideoStreamType), (override));
  MOCK_METHOD(int, setVideoMinimumPlayout, (uint32_t, int), (override));
  MOCK_METHOD(int, setActualSendBitrate, (int, int), (override));
  MOCK_METHOD(void, checkUserOffline, (), (override));
  MOCK_METHOD(int, stopRemoteRender, (), (override));
  MOCK_METHOD(int, setCodecRates, (uint32_t, uint32_t), (override));
  MOCK_METHOD(int, numberOfCaptureDevices, (), (override));
  MOCK_METHOD(int, getCaptureDevice, (uint32_t, char*, uint32_t, char*, uint32_t), (override));
  MOCK_METHOD(int, setCaptureDevice, (int), (override));
  MOCK_METHOD(int, setCaptureDevice, (const char*), (override));
  MOCK_METHOD(int, deregisterTransport, (), (override));
  MOCK_METHOD(int, setRotateCapturedFrames, (int, int), (override));
  MOCK_METHOD(int, numOfCodecs, (), (override));
  MOCK_METHOD(int, getCodecInfo, (int, char*, int), (override));
  MOCK_METHOD(int, numOfCodecSizes, (), (override));
  MOCK_METHOD(int, getCodecSizeInfo, (int, char*, int), (override));
  MOCK_METHOD(int, setCodec, (int, uint16_t, uint16_t), (override));
  MOCK_METHOD(int, RequestEncodeKeyFrame, (), (override));
  MOCK_METHOD(int, notifyNetworkType, (uint32_t, int), (override));
};

}  // namespace vocta::media
