// The operations that one part of the engine does alone.

#include <algorithm>
#include <climits>
#include <cstdio>

#include "common_video/video_mode.h"
#include "video_engine/participants/participant_manager.h"
#include "video_engine/participants/user_params.h"
#include "video_engine/video_engine_impl.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

int ignoreCameraParameter(const char* operation) {
  videoTrace(kTraceError, "enter %s", operation);
  videoTrace(kTraceError, "should not go to there");
  return 0;
}

}  // namespace

// --- Packets

int VideoEngineImpl::setListener(IVideoListener* listener) {
  m_context.setListener(listener);
  return 0;
}

int VideoEngineImpl::receiveNetPacket(uint32_t uid, const IVideoListener::PacketInfo& packet) {
  const auto hold = serialised();
  return m_remote.receiveNetPacket(uid, packet);
}

int VideoEngineImpl::receiveRtcpPacket(uint32_t uid, const void* data, uint32_t length, bool) {
  const auto hold = serialised();
  return data ? m_remote.receiveRtcpPacket(uid, {static_cast<const uint8_t*>(data), length}) : -1;
}

// --- Sources

int VideoEngineImpl::startCapture(const CaptureCapability* capability) {
  const auto hold = serialised();
  return m_local.startCapture(capability);
}

int VideoEngineImpl::stopCapture() {
  const auto hold = serialised();
  return m_local.stopCapture();
}

int VideoEngineImpl::EnableLocalVideoCapture(bool enable) {
  const auto hold = serialised();
  return m_local.EnableLocalVideoCapture(enable);
}

int VideoEngineImpl::getCaptureDevice(uint32_t index, char* name, uint32_t nameLength, char* id,
                                      uint32_t idLength) {
  return m_device.inputs().GetDeviceName(index, name, nameLength, id, idLength);
}

const char* VideoEngineImpl::getCaptureDeviceId() {
  const auto hold = serialised();
  return m_local.cameraId();
}

int VideoEngineImpl::setCaptureDevice(int index) {
  const auto hold = serialised();
  return m_local.setCaptureDevice(index);
}

int VideoEngineImpl::setCaptureDevice(const char* id) {
  const auto hold = serialised();
  const int index = m_device.findCamera(id);
  return index < 0 ? -1 : m_local.setCaptureDevice(index);
}

int VideoEngineImpl::setCaptureRotation(int degrees) {
  const auto hold = serialised();
  videoTrace(kTraceInfo, "%s: %d", __func__, degrees);
  m_device.setCaptureRotation(degrees);
  m_device.cropTo(m_encoding.sizes().target);
  return 0;
}

int VideoEngineImpl::setCameraParameter(const std::string&, const std::string&) {
  return ignoreCameraParameter(__func__);
}

int VideoEngineImpl::getCameraParameter(const std::string&, std::string&) {
  return ignoreCameraParameter(__func__);
}

int VideoEngineImpl::startDesktopCapture(bool window) {
  const auto hold = serialised();
  return m_local.startDesktopCapture(window);
}

int VideoEngineImpl::stopDesktopCapture() {
  const auto hold = serialised();
  return m_local.stopDesktopCapture();
}

int VideoEngineImpl::setWindowSharingID(int window) {
  const auto hold = serialised();
  m_device.setWindowId(window);
  return 0;
}

// --- What is sent

int VideoEngineImpl::getCodecInfo(int index, char* text, int size) {
  VideoCodec codec;
  if (index < 0 || index >= numOfCodecs() || VideoCodingModule::Codec(static_cast<uint8_t>(index), &codec)) {
    return videoTrace.Fail("%s: Could not get codec for index: %u", __func__, index);
  }
  std::snprintf(text, std::max(size, 0), "%s", codec.name);
  return 0;
}

int VideoEngineImpl::getCodecSizeInfo(int index, char* text, int size) {
  int32_t width = 0, height = 0;
  if (VideoCodingModule::CodecSize(index, &width, &height)) {
    return videoTrace.Fail("%s: Could not get codec size for index: %u", __func__, index);
  }
  std::snprintf(text, std::max(size, 0), "%d*%d", width, height);
  return 0;
}

int VideoEngineImpl::setCodec(int index, uint16_t width, uint16_t height) {
  const auto hold = serialised();
  return m_encoding.setCodec(index, {width, height});
}

int VideoEngineImpl::setCodecResolution(int width, int height) {
  const auto hold = serialised();
  const int result =
      m_encoding.setCodecResolution({static_cast<uint16_t>(width), static_cast<uint16_t>(height)});
  m_local.followTarget();
  return result;
}

int VideoEngineImpl::setCodecRates(uint32_t, uint32_t frameRate) {
  const auto hold = serialised();
  return m_encoding.setCodecRates(static_cast<int>(std::min<uint32_t>(frameRate, UINT8_MAX)));
}

int VideoEngineImpl::adjustCodecFrameRates(int frameRate) {
  const auto hold = serialised();
  return m_encoding.adjustCodecFrameRates(frameRate);
}

int VideoEngineImpl::setMaxVideoBitrate(int bitsPerSecond) {
  const auto hold = serialised();
  return m_encoding.setMaxVideoBitrate(bitsPerSecond);
}

int VideoEngineImpl::getSendTargetBitRate() {
  return m_context.requireInit(__func__) ? static_cast<int>(BcManager::Instance()->GetTargetSendRate()) : 0;
}

int VideoEngineImpl::setActualSendBitrate(int videoBitrate, int resendBitrate) {
  if (!m_context.isInitialized()) {
    return videoTrace.Fail("VideoEngine::setActualSendBitrate() VideoEngine not init");
  }
  BcManager::Instance()->ActualSendBitrate(videoBitrate, resendBitrate);
  return 0;
}

int VideoEngineImpl::notifyNetworkType(uint32_t uid, int network) {
  const auto hold = serialised();
  return m_encoding.notifyNetworkType(uid, network);
}

int VideoEngineImpl::setSendFecLevel(uint32_t level) {
  const auto hold = serialised();
  return m_context.requireInit(__func__) ? m_encoding.coding().SetSendFecLevel(level) : -1;
}

int VideoEngineImpl::setFecMode(int mode, int parameter) {
  const auto hold = serialised();
  return m_encoding.setFecMode(mode, parameter);
}

void VideoEngineImpl::enableLocalVideoSend(bool enable) {
  const auto hold = serialised();
  videoTrace(kTraceInfo, "%s: enable=%d", __func__, enable);
  m_sender.setEnabled(enable);
  // In a call the encoder goes by what the receivers have confirmed; in a broadcast they'd wait for seconds.
  if (enable && !g_tv_fec) RequestEncodeKeyFrame();
  m_context.report(enable ? VideoStatus::kSendingOn : VideoStatus::kSendingOff);
}

int VideoEngineImpl::EnableLowBitRateStream(bool enable) {
  const auto hold = serialised();
  return m_sender.EnableLowBitRateStream(enable);
}

int VideoEngineImpl::StartVideoFile(const char* file) {
  m_encoding.coding().StartVideoFile(file);
  return 0;
}

int VideoEngineImpl::StopVideoFile() {
  m_encoding.coding().StopVideoFile();
  return 0;
}

// --- Views

int VideoEngineImpl::startLocalRender() {
  const auto hold = serialised();
  return m_views.startLocalRender();
}

int VideoEngineImpl::stopLocalRender() {
  const auto hold = serialised();
  return m_views.stopLocalRender();
}

bool VideoEngineImpl::isLocalRendering() {
  const auto hold = serialised();
  return m_views.isLocalRendering();
}

int VideoEngineImpl::enableLocalVideoRender(bool enable) {
  const auto hold = serialised();
  return m_views.enableLocalVideoRender(enable);
}

int VideoEngineImpl::startRemoteRender(uint32_t uid) {
  const auto hold = serialised();
  return m_views.startRemoteRender(uid);
}

int VideoEngineImpl::stopRemoteRenderWithUid(uint32_t uid) {
  const auto hold = serialised();
  return m_views.stopRemoteRenderWithUid(uid);
}

bool VideoEngineImpl::isRemoteRendering() {
  const auto hold = serialised();
  return m_views.isRemoteRendering();
}

void VideoEngineImpl::EnableRemoteVideo(uint32_t uid, bool enable) {
  const auto hold = serialised();
  m_views.EnableRemoteVideo(uid, enable);
}

int VideoEngineImpl::SwitchViewByUid(uint32_t uid, uint32_t other) {
  const auto hold = serialised();
  return m_views.SwitchViewByUid(uid, other);
}

int VideoEngineImpl::setRenderMode(uint32_t uid, int mode) {
  const auto hold = serialised();
  return m_views.setRenderMode(uid, mode);
}

int VideoEngineImpl::setRenderRotation(int degrees) {
  const auto hold = serialised();
  return m_views.setRenderRotation(degrees);
}

int VideoEngineImpl::setViewOrientation(uint32_t uid, int orientation) {
  const auto hold = serialised();
  const int result = m_views.setViewOrientation(uid, orientation);
  m_device.cropTo(m_encoding.sizes().target);
  return result;
}

int VideoEngineImpl::EnableLocalViewMirror(bool enable) {
  const auto hold = serialised();
  if (!m_context.isInitialized()) {
    return videoTrace.Fail("VideoEngine::EnableLocalViewMirror() VideoEngine not init");
  }
  m_views.setLocalMirror(enable);
  return 0;
}

// --- Remote users

int VideoEngineImpl::stopRemoteRender() {
  const auto hold = serialised();
  m_remote.stopAll();
  m_reporter.endCall();
  return 0;
}

int VideoEngineImpl::stopRemoteVideo(uint32_t uid) {
  const auto hold = serialised();
  return m_remote.stopRemoteVideo(uid);
}

int VideoEngineImpl::setVideoMinimumPlayout(uint32_t uid, int delayMs) {
  return m_remote.syncModule().SetLeastVideoDelay(uid, delayMs);
}

int VideoEngineImpl::enableAvSync(bool enable) {
  if (!m_context.requireInit(__func__)) return -1;
  videoTrace(kTraceInfo, "%s %d", __func__, enable);
  return m_remote.syncModule().EnableAvSync(enable);
}

int VideoEngineImpl::setDefaultLiveVideoDelay(int delayMs) {
  const auto hold = serialised();
  return m_remote.setDefaultLiveVideoDelay(delayMs);
}

void VideoEngineImpl::SetUserStream(uint32_t uid, int type) {
  if (type != kLargeStream && type != kSmallStream) return;
  m_selector.setFewParties(false);
  m_selector.switchStream(uid, static_cast<VideoStreamType>(type), false);
}

int VideoEngineImpl::setViewLayoutType(int type) {
  gParticipantsManager.SetLayoutType(type);
  return 0;
}

void VideoEngineImpl::EnableManyParties(bool enable) {
  const auto hold = serialised();
  videoTrace(kTraceInfo, "Large group video call mode: %d", enable);
  m_selector.setFewParties(!enable);
  m_sender.setManyParties(enable);
}

int VideoEngineImpl::SetVideoQosInterval(int seconds) {
  const auto hold = serialised();
  return m_reporter.SetVideoQosInterval(seconds);
}

const char* VideoEngineImpl::getUserParams(uint32_t uid) {
  const auto hold = serialised();
  m_userText = describeUser(uid);
  return m_userText.c_str();
}

const char* VideoEngineImpl::getUserParams() {
  const auto hold = serialised();
  m_usersText = describeUsers(m_encoding.bitrate(), m_encoding.frameRate(), m_encoding.sizes().target);
  return m_usersText.c_str();
}

}  // namespace vocta::media
