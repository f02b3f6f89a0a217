#include "video_engine/send/video_encoding.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "video_engine/capture/vie_capturer.h"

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

PictureSize limitByNetwork(PictureSize size) {
  if (!eitherNetworkIs(kNetwork2G)) return size;
  if (size == PictureSize{240, 240}) return {180, 180};
  return size.width == 320 ? PictureSize{212, 120} : size;
}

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

SendFormat chooseSharingSize(PictureSize size) {
  constexpr int kLongestSide = 1280;
  constexpr int64_t kUnitArea = 640 * 360;
  constexpr int kUnitBitrate = 300000;
  const bool isWide = size.width >= size.height;
  int& longer = isWide ? size.width : size.height;
  int& shorter = isWide ? size.height : size.width;
  if (longer > kLongestSide) {
    shorter = static_cast<int>(static_cast<float>(shorter) / static_cast<float>(longer) * kLongestSide);
    longer = kLongestSide;
  }
  size = {size.width & ~3, size.height & ~3};
  return {size, static_cast<int>(size.Area() / kUnitArea) * kUnitBitrate};
}

VideoEncoding::VideoEncoding(const VideoContext& context, ProcessThread& processThread, ViEUnpacker& unpacker,
                             CaptureDevice& device, VideoQualityListener& qualityListener)
    : m_context(context),
      m_unpacker(unpacker),
      m_device(device),
      m_qualityListener(qualityListener),
      m_processing(VideoProcessingModule::Create(kVideoEngineId)),
      m_qmCallback(*this),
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
  m_coding->RegisterVideoFileCallback(file.get());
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
  m_choice.size = kDefaultSize;
  const PictureSize size = {codec.width, codec.height};
  const auto begin = [&](Sizes& sizes) { sizes.target = sizes.encoder = sizes.scaled = size; };
  if (changeSizes(begin) == 0 && setSourceRate(get(profile::kMaxVideoFrameRate)) == 0) return 0;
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

void VideoEncoding::stopEncoder() {
  m_coding->InitializeSender();
  changeSizes([](Sizes& sizes) { sizes.encoder = {}; });
}

// --- Codec and size

VideoEncoding::Sizes VideoEncoding::sizes() const {
  std::scoped_lock hold(m_sizesLock);
  return m_sizes;
}

int VideoEncoding::changeSizes(const std::function<void(Sizes&)>& change) {
  std::scoped_lock hold(m_sizesLock);
  Sizes sizes = m_sizes;
  change(sizes);
  if (m_processing->SetTargetResolution(sizes.scaled.width, sizes.scaled.height, sizes.frameRate)) return -1;
  m_sizes = sizes;
  return 0;
}

int VideoEncoding::setCodec(int index, PictureSize size) {
  std::scoped_lock hold(m_settingsLock);
  videoTrace(kTraceInfo, "%s: index=%d width=%d height=%d framerate=%d", __func__, index, size.width,
             size.height, m_maxFrameRate);
  if (!m_context.requireInit(__func__)) return -1;
  VideoCodec codec;
  if (index < 0 || index > UINT8_MAX || VideoCodingModule::Codec(static_cast<uint8_t>(index), &codec)) {
    videoTrace(kTraceApiCall, "%s: Could not get codec for index: %u", __func__, index);
    return -1;
  }
  m_codecIndex = index;
  const PictureSize before = std::exchange(m_choice.size, size);
  const int result = applyCodec();
  if (result) m_choice.size = before;
  return result;
}

int VideoEncoding::setCodec(int index) {
  std::scoped_lock hold(m_settingsLock);
  return setCodec(index, m_choice.size);
}

int VideoEncoding::setCodecResolution(PictureSize size) {
  if (!m_context.requireInit(__func__)) return -1;
  videoTrace(kTraceInfo, "%s: set to %d x %d", __func__, size.width, size.height);
  return setCodec(m_codecIndex, size);
}

// Makes a new encoder where the present one can't take what is to be sent.
int VideoEncoding::applyCodec() {
  if (get(profile::kTovuApp)) setSourceRate(frameRateByNetwork());
  VideoCodec codec, current = {.type = kVideoCodecUnknown};
  VideoCodingModule::Codec(static_cast<uint8_t>(codecIndex()), &codec);
  m_coding->SendCodec(&current);
  m_usesHardware = current.hardware;
  const PictureSize target = chooseTarget();
  const PictureSize made = {current.width, current.height};
  const bool isOtherType = current.type != codec.type;
  const bool isSame = target == made && current.max_framerate == m_maxFrameRate;
  // A running VP8 encoder follows smaller pictures by itself.
  const bool follows = !isH264() && m_device.isCapturing() && target.Area() <= made.Area();
  return !isOtherType && (isSame || follows) ? sendAs(target) : replaceSendCodec(codec, target, isOtherType);
}

PictureSize VideoEncoding::chooseTarget() const {
  PictureSize size = format().size;
  if (get(profile::kTovuApp)) size = limitByNetwork(size);
  size = fitToHardware(size);
  return isH264() ? PictureSize{size.width & ~1, size.height & ~1} : size;  // it has no odd sizes
}

// The same target leaves the encoder the smaller size that it may have asked for.
int VideoEncoding::sendAs(PictureSize target) {
  if (target == sizes().target) return 0;
  if (changeSizes([&](Sizes& sizes) { sizes.target = sizes.scaled = target; })) {
    return videoTrace.Fail("%s : Could not set resolution to %d x %d", "setCodecResolution", target.width,
                           target.height);
  }
  m_device.cropTo(target);
  return 0;
}

int VideoEncoding::replaceSendCodec(VideoCodec codec, PictureSize target, bool isOtherType) {
  if (!target.IsSet()) return videoTrace.Fail("%s : Could not set VPM target dimensions", "setCodec");
  if (target.width < target.height) {
    videoTrace(kTraceWarning, "%s: codec resolution width (%u) < height (%u)", "setCodec", target.width,
               target.height);
  }
  const Sizes before = sizes();
  if (isH264() && before.encoder.IsSet() && before.encoder != before.scaled) {
    stopEncoder();  // else the coding module might keep one that waits for the size that it has asked for
    registerCallbacks("setCodec");
  }
  codec.width = static_cast<uint16_t>(target.width);
  codec.height = static_cast<uint16_t>(target.height);
  if (m_maxFrameRate > 0) codec.max_framerate = static_cast<uint8_t>(m_maxFrameRate);
  if (format().bitrate >= 1000) codec.max_bitrate = format().bitrate / 1000;
  if (isStandardLive()) codec.start_bitrate = BcManager::Instance()->GetTargetSendRate();

  if (registerSendCodec(codec)) {
    return videoTrace.Fail("%s: VCM Could not register send codec %d, %s", "setCodec", codecIndex(),
                           codec.name);
  }
  // The sizes change only now, for the old encoder might have asked for a size meanwhile.
  changeSizes([&](Sizes& sizes) { sizes = {target, target, target, m_sentFrameRate}; });
  tellEncoderRate();
  m_device.cropTo(target);
  if (m_transport.packer().RegisterSendPayload(codec, isOtherType)) {
    return videoTrace.Fail("%s: VideoPacker could not register send codec %d, %s", "setCodec", codecIndex(),
                           codec.name);
  }
  if (isOtherType) m_coding->IntraFrameRequest(0);
  m_unpacker.RegisterAllBackChannelManager();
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

int VideoEncoding::changeTransport(bool evp, int index) {
  std::scoped_lock hold(m_settingsLock);
  stopEncoder();  // first: a frame that is being encoded would leave in the wrong format
  g_tv_fec = evp;
  m_transport.followTransportMode();
  if (registerCallbacks("setCodec")) return -1;
  return setCodec(index);
}

int VideoEncoding::EnableAutoVideoResize(bool enable) {
  videoTrace(kTraceInfo, "%s : enable %d", __func__, enable);
  m_resizesAutomatically = enable;
  return 0;
}

int VideoEncoding::onRequestVideoFrameResize(PictureSize size) {
  constexpr float kAspectTolerance = 0.05f;
  if (!m_resizesAutomatically) return -1;
  const PictureSize target = sizes().target;
  if (size.Area() > target.Area()) {
    return videoTrace.Fail("%s : resize to a bigger resolution than initialized values", __func__);
  }
  if (!size.IsSet() || std::abs(size.Aspect() - target.Aspect()) >= kAspectTolerance) {
    return videoTrace.Fail("%s : Could not resize to a new ratio (%d / %d)", __func__, size.width,
                           size.height);
  }
  if (changeSizes([&](Sizes& sizes) { sizes.scaled = size; }))
    return videoTrace.Fail("%s : Could not set VPM target dimensions", __func__);
  if (isH264()) m_coding->ForceQuickEncKeyFrame(true);
  videoTrace(kTraceInfo, "%s: request (%d x %d)", __func__, size.width, size.height);
  return 0;
}

int32_t VideoEncoding::QMVideoSettingsCallback::SetVideoQMSettings(uint32_t frameRate, uint32_t width,
                                                                   uint32_t height) {
  return m_encoding.changeSizes([&](Sizes& sizes) {
    sizes.scaled = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
    sizes.frameRate = static_cast<int>(frameRate);
  });
}

// --- Rates

int VideoEncoding::setSourceRate(int frameRate) {
  if (setSentRate(frameRate)) return -1;
  m_frameRate = m_maxFrameRate = frameRate;
  return 0;
}

int VideoEncoding::setSentRate(int frameRate) {
  if (changeSizes([&](Sizes& sizes) { sizes.frameRate = frameRate; })) return -1;
  m_sentFrameRate = frameRate;
  tellEncoderRate();
  return 0;
}

// Over standard RTP the encoder counts pictures for its bitrate and its regular key frames. In the evp mode
// it would hold back each picture of a desktop that comes a little early.
void VideoEncoding::tellEncoderRate() {
  const bool isSlower = m_share && !g_tv_fec;
  m_coding->SetFrameRateToEncoder(isSlower ? std::min(m_sentFrameRate, kDesktopFrameRate) : m_sentFrameRate);
}

int VideoEncoding::setCodecRates(int frameRate) {
  std::scoped_lock hold(m_settingsLock);
  if (!m_context.requireInit(__func__)) return -1;
  videoTrace(kTraceInfo, "%s: set frame rate to %d", __func__, frameRate);
  const bool isFixed = m_device.isCapturing() && !get(profile::kTovuApp);
  if (isFixed && frameRate > m_maxFrameRate) {
    videoTrace(
        kTraceWarning,
        "%s: set frame rate to %d might not work because it higher than the capture frameRate is roughly %d",
        __func__, frameRate, m_maxFrameRate);
    frameRate = m_maxFrameRate;
  }
  if (isFixed ? setSentRate(frameRate) : setSourceRate(frameRate)) {
    return videoTrace.Fail("%s : Could not set max frame rate to %d", __func__, frameRate);
  }
  m_frameRate = frameRate;
  return isFixed ? 0 : applyCodec();
}

int VideoEncoding::adjustCodecFrameRates(int frameRate) {
  std::scoped_lock hold(m_settingsLock);
  if (!m_context.requireInit(__func__)) return -1;
  if (frameRate > m_maxFrameRate) {
    videoTrace(kTraceInfo, "%s: can not adjust frame rate greater than codec max framerate", __func__);
    frameRate = m_maxFrameRate;
  }
  videoTrace(kTraceInfo, "%s: adjust frame rate to %d", __func__, frameRate);
  if (frameRate < 0 || setSentRate(frameRate)) {
    return videoTrace.Fail("%s : Could not adjust frame rate to %d", __func__, frameRate);
  }
  return 0;
}

int VideoEncoding::bitrate() const {
  std::scoped_lock hold(m_settingsLock);
  return format().bitrate;
}

int VideoEncoding::setMaxVideoBitrate(int bitsPerSecond) {
  std::scoped_lock hold(m_settingsLock);
  videoTrace(kTraceInfo, "%s: max bitrate=%d", __func__, bitsPerSecond);
  if (!m_context.requireInit(__func__)) return -1;
  m_choice.bitrate = limitBitrate(bitsPerSecond);
  if (m_share) m_share->format.bitrate = m_choice.bitrate;
  return m_coding->SetMaxVideoBitrate(m_choice.bitrate);
}

int VideoEncoding::limitBitrate(int bitsPerSecond) {
  if (get(profile::kTovuApp)) {
    bitsPerSecond = bitrateByNetwork();
    if (m_maxSupportedBitrate > 0) m_maxSupportedBitrate = std::max(m_maxSupportedBitrate, bitsPerSecond);
  }
  if (m_maxSupportedBitrate <= 0) return bitsPerSecond;
  // 0 asks for no limit.
  return bitsPerSecond > 0 ? std::min(bitsPerSecond, m_maxSupportedBitrate) : m_maxSupportedBitrate;
}

int VideoEncoding::notifyNetworkType(uint32_t uid, int network) {
  std::atomic<int32_t>& known = uid == 0 ? gLocalNetworkType : gRemoteNetworkType;
  if (network <= 0 || known.exchange(network) == network) return 0;
  videoTrace(kTraceInfo, "%s: might have to reinit codec for network changed uid %u network %d", __func__,
             uid, network);
  if (!get(profile::kTovuApp)) return 0;  // nothing here depends on the network
  setCodecRates(m_frameRate);
  setMaxVideoBitrate(bitrate());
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

// --- The source

void VideoEncoding::prepareCamera() {
  std::scoped_lock hold(m_settingsLock);
  m_share.reset();
  applyFormat();
  m_coding->SetCodecApplicationMode(gApplicationMode);
}

bool VideoEncoding::prepareDesktop(int index, PictureSize desktop) {
  std::scoped_lock hold(m_settingsLock);
  if (!share(desktop)) return false;
  m_coding->SetCodecApplicationMode(index);
  return true;
}

bool VideoEncoding::share(PictureSize desktop) {
  const SendFormat format = chooseSharingSize(desktop);
  if (!format.size.IsSet()) return false;
  m_share = {.desktop = desktop, .format = {format.size, limitBitrate(format.bitrate)}};
  applyFormat();
  return true;
}

void VideoEncoding::applyFormat() {
  applyCodec();
  tellEncoderRate();
  m_coding->SetMaxVideoBitrate(format().bitrate);
  m_device.cropTo(sizes().target);  // it may be another device
}

// A window that is dragged to another size has a new one in each picture, and each would cost an encoder and
// a key frame.
bool VideoEncoding::followDesktop(PictureSize size) {
  std::scoped_lock hold(m_settingsLock);
  if (!m_share) return false;
  if (size == m_share->desktop) return true;
  return std::exchange(m_share->nextDesktop, size) == size && share(size);
}

void VideoEncoding::beginSending() {
  std::scoped_lock hold(m_settingsLock);
  restartBackChannel();
  BcManager::Instance()->SetFecMode(m_fecMode);
  m_transport.rtp().SetPacedSenderStatus(false);
  if (m_maxSupportedBitrate > 0 && !g_tv_fec) {
    m_transport.packer().GetPacedSender().UpdateBitrate(m_maxSupportedBitrate, 0, 0);
  }
  RequestEncodeKeyFrame();
  m_coding->SetListener(&m_qualityListener);
  m_unpacker.RegisterAllBackChannelManager();
  // What the receivers have confirmed is forgotten: an encoder that runs on would wait for it.
  m_coding->ForceQuickEncKeyFrame(true);
  if (m_file) m_file->StartVideo();
}

void VideoEncoding::endSending() {
  std::scoped_lock hold(m_settingsLock);
  m_transport.rtp().SetPacedSenderStatus(false);
  m_coding->DeRegisterEncoderBcManager();
  m_share.reset();
}

}  // namespace vocta::media
