#include "video_engine/send/video_encoding.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "chat_engine/profile/device_profile.h"
#include "common_video/video_mode.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

constexpr uint32_t kStartSendRateKbps = 200;

bool isStandardLive() { return !g_tv_fec && IsLiveBroadcasting(); }

PictureSize fitToHardware(PictureSize size) {
  if (!isStandardLive() || size.width % 16 == 0) return size;
  const PictureSize fitted = {size.width & ~15, size.height};
  videoTrace(kTraceWarning,
             "Warning: requested video size is %d x %d. The width may not be supported by some hardware "
             "encoder. Change it to %d x %d",
             size.width, size.height, fitted.width, fitted.height);
  return fitted;
}

// With "tovu_app", the slower of the two networks decides what is sent.
bool eitherNetworkIs(int type) { return gLocalNetworkType == type || gRemoteNetworkType == type; }

int frameRateByNetwork() { return eitherNetworkIs(kNetwork2G) ? 10 : 15; }

int bitrateByNetwork() {
  constexpr std::pair<int, int> kBitrates[] = {
      {kNetwork2G, 80000}, {kNetwork3G, 240000}, {kNetwork4G, 400000}};
  for (const auto& [network, bitrate] : kBitrates) {
    if (eitherNetworkIs(network)) return bitrate;
  }
  return 500000;
}

void restartBackChannel() {
  BcManager::Instance()->Reset();
  BcManager::Instance()->SetTargetSendRate(kStartSendRateKbps);
}

}  // namespace

VideoEncoding::VideoEncoding(const VideoContext& context, ProcessThread& processThread, ViEUnpacker& unpacker,
                             CaptureDevice& device, VideoQualityListener& qualityListener)
    : m_context(context),
      m_unpacker(unpacker),
      m_device(device),
      m_qualityListener(qualityListener),
      m_processing(VideoProcessingModule::Create(kVideoEngineId)),
      m_qmCallback(*m_processing),
      m_coding(VideoCodingModule::Create(kVideoEngineId)),
      m_transport(context.cores(), processThread, *m_coding, unpacker) {
  m_unpacker.RegisterEncoderMsg(this);
}

VideoEncoding::~VideoEncoding() { m_unpacker.RegisterEncoderMsg(nullptr); }

// --- Initialising

int VideoEncoding::init(VCMPacketizationCallback& output) {
  m_output = &output;
  m_codecIndex = get(profile::kVideoCodecIndex);
  videoTrace(kTraceInfo, "Vocta Engine video codec index %d", codecIndex());

  if (m_coding->InitializeSender()) return videoTrace.Fail("%s VCM::InitializeSender failure", __func__);
  m_processing->EnableTemporalDecimation(true);
  m_processing->EnableContentAnalysis(false);
  if (m_coding->SetVideoProtection(kProtectionKeyOnLoss, true)) {
    return videoTrace.Fail("%s: VCM::SetVideoProtection failure", __func__);
  }
  if (!m_transport.open()) return -1;

  CodingFile file = createCodingFile(0);
  m_coding->RegisterVideoFileCallback(file ? file->VideoCallback() : nullptr);
  m_file = std::move(file);

  if (registerInitialCodec() || registerCallbacks(__func__)) return -1;
  if (m_coding->RegisterVideoQMCallback(&m_qmCallback)) {
    return videoTrace.Fail("%s: VCM::RegisterQMCallback failure", __func__);
  }
  return 0;
}

int VideoEncoding::registerInitialCodec() {
  VideoCodec codec;
  if (VideoCodingModule::Codec(static_cast<VideoCodecType>(codecIndex()), &codec) ||
      registerSendCodec(codec) || m_transport.packer().RegisterSendPayload(codec, true)) {
    return videoTrace.Fail("%s: VCM Could not register send codec %d, %s", "init", codecIndex(), codec.name);
  }
  m_unpacker.SetReceiveCodec(codec);
  m_frameRate = m_maxFrameRate = get(profile::kMaxVideoFrameRate);
  m_targetSize = kDefaultSize;
  if (preprocessTo({codec.width, codec.height}, m_frameRate) == 0) return 0;
  return videoTrace.Fail("%s :Could not set VPM target dimensions", "init");
}

int VideoEncoding::registerCallbacks(const char* operation) {
  if (m_coding->RegisterTransportCallback(m_output)) {
    return videoTrace.Fail("%s: VCM::RegisterTransportCallback failure", operation);
  }
  if (m_coding->RegisterSendStatisticsCallback(this)) {
    return videoTrace.Fail("%s: VCM::RegisterSendStatisticsCallback failure", operation);
  }
  return 0;
}

void VideoEncoding::applyInitialSettings() {
  m_maxSupportedBitrate = get(profile::kMaxBitRateSupported);
  if (m_maxSupportedBitrate > 0) setMaxVideoBitrate(m_maxSupportedBitrate);
  restartBackChannel();
  setCodec(m_codecIndex, kDefaultSize);
}

// --- Codec and size

PictureSize VideoEncoding::sendCodecSize() const {
  VideoCodec codec;
  return m_coding->SendCodec(&codec) == kVcmOk ? PictureSize{codec.width, codec.height} : PictureSize{};
}

int VideoEncoding::setCodec(int index, PictureSize size) {
  videoTrace(kTraceInfo, "%s: index=%d width=%d height=%d framerate=%d", __func__, index, size.width,
             size.height, m_maxFrameRate);
  if (!m_context.requireInit(__func__)) return -1;
  if (get(profile::kTovuApp)) size = applyNetworkLimits(size);
  VideoCodec codec;
  if (index < 0 || index > UINT8_MAX || VideoCodingModule::Codec(static_cast<uint8_t>(index), &codec)) {
    videoTrace(kTraceApiCall, "%s: Could not get codec for index: %u", __func__, index);
    return -1;
  }
  size = fitToHardware(size);
  if (codec.type == kVideoCodecH264) size = {size.width & ~1, size.height & ~1};  // it has no odd sizes
  m_codecIndex = index;

  VideoCodec current = {.type = kVideoCodecUnknown};
  m_coding->SendCodec(&current);
  m_usesHardware = current.hardware;
  const bool isOtherType = current.type != codec.type;
  if (!isOtherType && PictureSize{current.width, current.height} == size &&
      current.max_framerate == m_maxFrameRate) {
    return 0;
  }
  if (size.width < size.height) {
    videoTrace(kTraceWarning, "%s: codec resolution width (%u) < height (&u)", __func__, size.width);
  }
  codec.width = static_cast<uint16_t>(size.width);
  codec.height = static_cast<uint16_t>(size.height);
  return replaceSendCodec(codec, isOtherType);
}

PictureSize VideoEncoding::applyNetworkLimits(PictureSize size) {
  m_frameRate = m_maxFrameRate = frameRateByNetwork();
  if (!eitherNetworkIs(kNetwork2G)) return size;
  if (size == PictureSize{240, 240}) return {180, 180};
  return size.width == 320 ? PictureSize{212, 120} : size;
}

int VideoEncoding::replaceSendCodec(VideoCodec codec, bool isOtherType) {
  const PictureSize size = {codec.width, codec.height};
  if (size.IsSet() && hasEncoderResized()) {  // else the coding module might keep that encoder
    stopEncoder();
    registerCallbacks("setCodec");
  }
  if (m_frameRate > 0) codec.max_framerate = static_cast<uint8_t>(m_frameRate);
  if (m_bitrate >= 1000) codec.max_bitrate = m_bitrate / 1000;
  if (preprocessTo(size, m_frameRate))
    return videoTrace.Fail("%s : Could not set VPM target dimensions", "setCodec");
  if (isStandardLive()) codec.start_bitrate = BcManager::Instance()->GetTargetSendRate();

  if (registerSendCodec(codec)) {
    return videoTrace.Fail("%s: VCM Could not register send codec %d, %s", "setCodec", codecIndex(),
                           codec.name);
  }
  m_device.cropTo(size);
  if (m_transport.packer().RegisterSendPayload(codec, isOtherType)) {
    return videoTrace.Fail("%s: VideoPacker could not register send codec %d, %s", "setCodec", codecIndex(),
                           codec.name);
  }
  if (isOtherType) m_coding->IntraFrameRequest(0);
  m_unpacker.RegisterAllBackChannelManager();
  m_targetSize = size;
  videoTrace(kTraceApiCall, "%s : %d :%s", "setCodec", codecIndex(), codec.name);
  return 0;
}

int VideoEncoding::registerSendCodec(const VideoCodec& codec) {
  if (m_coding->RegisterSendCodec(&codec, m_context.cores(), m_transport.packer().MaxDataPayloadLength()))
    return -1;
  VideoCodec registered;
  m_coding->SendCodec(&registered);
  m_usesHardware = registered.hardware;
  m_coding->SetListener(&m_qualityListener);
  return 0;
}

int VideoEncoding::preprocessTo(PictureSize size, int frameRate) {
  std::scoped_lock hold(m_preprocessedSizeLock);
  if (m_processing->SetTargetResolution(size.width, size.height, frameRate)) return -1;
  m_preprocessedSize = size;
  return 0;
}

int VideoEncoding::preprocessAt(int frameRate) {
  std::scoped_lock hold(m_preprocessedSizeLock);
  return preprocessTo(m_preprocessedSize, frameRate);
}

bool VideoEncoding::hasEncoderResized() {
  const PictureSize registered = sendCodecSize();
  std::scoped_lock hold(m_preprocessedSizeLock);
  return isH264() && registered.IsSet() && registered != m_preprocessedSize;
}

int VideoEncoding::changeTransport(bool evp, int index) {
  const PictureSize size = sendCodecSize();
  stopEncoder();  // first: a frame that is being encoded would leave in the wrong format
  g_tv_fec = evp;
  m_transport.followTransportMode();
  if (registerCallbacks("setCodec")) return -1;
  return setCodec(index, size);
}

int VideoEncoding::setCodecResolution(PictureSize size) {
  if (!m_context.requireInit(__func__)) return -1;
  size = fitToHardware(size);
  videoTrace(kTraceInfo, "%s: set to %d x %d", __func__, size.width, size.height);
  if (size == targetSize()) return 0;
  if (sendCodecSize().Area() < size.Area() || !m_device.isCapturing() || isH264()) {
    return setCodec(m_codecIndex, size);
  }
  // A running VP8 encoder follows smaller pictures by itself.
  if (preprocessTo(size, m_frameRate)) {
    return videoTrace.Fail("%s : Could not set resolution to %d x %d", __func__, size.width, size.height);
  }
  m_targetSize = size;
  m_device.cropTo(size);
  return 0;
}

int VideoEncoding::EnableAutoVideoResize(bool enable) {
  videoTrace(kTraceInfo, "%s : enable %d", __func__, enable);
  m_resizesAutomatically = enable;
  return 0;
}

int VideoEncoding::onRequestVideoFrameResize(PictureSize size) {
  constexpr float kAspectTolerance = 0.05f;
  if (!m_resizesAutomatically) return -1;
  if (size.Area() > sendCodecSize().Area()) {
    return videoTrace.Fail("%s : resize to a bigger resolution than initialized values", __func__);
  }
  if (!size.IsSet() || std::abs(size.Aspect() - targetSize().Aspect()) >= kAspectTolerance) {
    return videoTrace.Fail("%s : Could not resize to a new ratio (%d / %d)", __func__, size.width,
                           size.height);
  }
  if (preprocessTo(size, m_frameRate))
    return videoTrace.Fail("%s : Could not set VPM target dimensions", __func__);
  if (isH264()) m_coding->ForceQuickEncKeyFrame(true);
  videoTrace(kTraceInfo, "%s: request (%d x %d)", __func__, size.width, size.height);
  return 0;
}

// --- Rates

int VideoEncoding::setCodecRates(int frameRate) {
  if (!m_context.requireInit(__func__)) return -1;
  videoTrace(kTraceInfo, "%s: set frame rate to %d", __func__, frameRate);
  const bool followsNetwork = get(profile::kTovuApp);
  if (followsNetwork || !m_device.isCapturing()) {
    m_frameRate = m_maxFrameRate = followsNetwork ? frameRateByNetwork() : frameRate;
    return setCodec(m_codecIndex, m_targetSize);
  }
  if (frameRate > m_maxFrameRate) {
    videoTrace(
        kTraceWarning,
        "%s: set frame rate to %d might not work because it higher than the capture frameRate is roughly %d",
        __func__, frameRate, m_maxFrameRate);
    frameRate = m_maxFrameRate;
  }
  if (preprocessAt(frameRate)) {
    return videoTrace.Fail("%s : Could not set max frame rate to %d", __func__, frameRate);
  }
  m_coding->SetFrameRateToEncoder(frameRate);
  m_frameRate = frameRate;
  return 0;
}

int VideoEncoding::adjustCodecFrameRates(int frameRate) {
  if (!m_context.requireInit(__func__)) return -1;
  if (frameRate > m_maxFrameRate) {
    videoTrace(kTraceInfo, "%s: can not adjust frame rate greater than codec max framerate", __func__);
    return -1;
  }
  videoTrace(kTraceInfo, "%s: adjust frame rate to %d", __func__, frameRate);
  if (frameRate < 0 || preprocessAt(frameRate)) {
    return videoTrace.Fail("%s : Could not adjust frame rate to %d", __func__, frameRate);
  }
  m_coding->SetFrameRateToEncoder(frameRate);
  return 0;
}

int VideoEncoding::setMaxVideoBitrate(int bitsPerSecond) {
  videoTrace(kTraceInfo, "%s: max bitrate=%d", __func__, bitsPerSecond);
  if (!m_context.requireInit(__func__)) return -1;
  if (get(profile::kTovuApp)) {
    bitsPerSecond = bitrateByNetwork();
    if (m_maxSupportedBitrate > 0) m_maxSupportedBitrate = std::max(m_maxSupportedBitrate, bitsPerSecond);
  }
  m_bitrate = m_maxSupportedBitrate > 0 ? std::min(bitsPerSecond, m_maxSupportedBitrate) : bitsPerSecond;
  return m_coding->SetMaxVideoBitrate(m_bitrate);
}

int VideoEncoding::notifyNetworkType(uint32_t uid, int network) {
  std::atomic<int32_t>& known = uid == 0 ? gLocalNetworkType : gRemoteNetworkType;
  if (network <= 0 || known.exchange(network) == network) return 0;
  videoTrace(kTraceInfo, "%s: might have to reinit codec for network changed uid %u network %d", __func__,
             uid, network);
  if (!get(profile::kTovuApp)) return 0;  // nothing here depends on the network
  setCodecRates(m_frameRate);
  setMaxVideoBitrate(m_bitrate);
  return 0;
}

int VideoEncoding::setFecMode(int mode, int parameter) {
  if (!m_context.isInitialized()) return videoTrace.Fail("VideoEngine::setFecMode() VideoEngine not init");
  m_fecMode = mode;
  m_coding->SetFecMode(mode, parameter);
  return 0;
}

int VideoEncoding::RequestEncodeKeyFrame() {
  videoTrace(kTraceInfo, "%s", __func__);
  return m_coding->IntraFrameRequest(0);
}

// --- With the source

void VideoEncoding::setTarget(PictureSize size, int bitrate) {
  m_targetSize = size;
  m_bitrate = bitrate;
}

void VideoEncoding::applyTarget(int applicationMode) {
  setCodec(m_codecIndex, m_targetSize);
  setMaxVideoBitrate(m_bitrate);
  m_coding->SetCodecApplicationMode(applicationMode);
  m_device.cropTo(m_targetSize);
}

void VideoEncoding::beginSending() {
  restartBackChannel();
  BcManager::Instance()->SetFecMode(m_fecMode);
  m_transport.rtp().SetPacedSenderStatus(false);
  if (m_maxSupportedBitrate > 0 && g_tv_fec) setMaxVideoBitrate(m_maxSupportedBitrate);
  if (m_maxSupportedBitrate > 0 && !g_tv_fec) {
    m_transport.packer().GetPacedSender().UpdateBitrate(m_maxSupportedBitrate, 0, 0);
  }
  RequestEncodeKeyFrame();
  m_coding->SetListener(&m_qualityListener);
  m_unpacker.RegisterAllBackChannelManager();
  if (m_file) m_file->StartVideo();
}

void VideoEncoding::endSending() {
  m_transport.rtp().SetPacedSenderStatus(false);
  m_coding->DeRegisterEncoderBcManager();
}

}  // namespace vocta::media
