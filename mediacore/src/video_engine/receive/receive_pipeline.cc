#include "video_engine/receive/receive_pipeline.h"

#include "common_video/video_mode.h"
#include "profile/device_profile.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

// A user may change between them at any time.
constexpr VideoCodecType kCodecs[] = {kVideoCodecVP8, kVideoCodecH264};
constexpr int kRenderDelayMs = 10;
constexpr int kCommunicationDelayMs = 200;
constexpr int kBroadcasterDelayMs = 400;

int minReceiverDelayMs(int audienceDelayMs) {
  if (!IsLiveBroadcasting()) return kCommunicationDelayMs;
  return get(profile::kAudienceMode) ? audienceDelayMs : kBroadcasterDelayMs;
}

}  // namespace

std::shared_ptr<ReceivePipeline> ReceivePipeline::create(const Settings& settings, Sink& sink) {
  std::shared_ptr<ReceivePipeline> pipeline(new ReceivePipeline);
  return pipeline->InitVideoDecodeModule(settings, sink) == 0 ? pipeline : nullptr;
}

int ReceivePipeline::InitVideoDecodeModule(const Settings& settings, Sink& sink) {
  m_coding.reset(VideoCodingModule::Create(static_cast<int32_t>(settings.uid)));
  if (!m_coding) return videoTrace.Fail("%s: VCM::Create error", __func__);
  if (m_coding->InitializeReceiver()) return videoTrace.Fail("%s: VCM::InitializeReceiver failure", __func__);
  if (m_coding->SetVideoProtection(kProtectionKeyOnLoss, true)) {
    return videoTrace.Fail("%s: VCM::SetVideoProtection failure", __func__);
  }
  if (m_coding->RegisterReceiveCallback(&sink)) {
    return videoTrace.Fail("%s: VCM::RegisterReceiveCallback failure", __func__);
  }
  registerOptionalCallbacks(sink);

  for (const VideoCodecType type : kCodecs) {
    VideoCodec codec;
    if (VideoCodingModule::Codec(type, &codec)) return -1;
    m_coding->RegisterReceiveCodec(&codec, settings.cores, false);
  }
  if (!g_tv_fec && startStandardDecoding(settings, sink)) return -1;

  m_file = createCodingFile(settings.uid);
  if (m_file) {
    m_coding->RegisterVideoFileCallback(m_file.get());
    m_file->StartVideo();
  }
  return 0;
}

void ReceivePipeline::registerOptionalCallbacks(Sink& sink) {
  const auto warnIf = [](int error, const char* format) {
    if (error) videoTrace(kTraceWarning, format, "InitVideoDecodeModule");
  };
  warnIf(m_coding->RegisterFrameTypeCallback(&sink), "%s: VCM::RegisterFrameTypeCallback failure");
  warnIf(m_coding->RegisterReceiveStatisticsCallback(&sink),
         "%s: VCM::RegisterReceiveStatisticsCallback failure");
  warnIf(m_coding->RegisterDecoderTimingCallback(&sink), "%s: VCM::RegisterDecoderTimingCallback failure");
  warnIf(m_coding->SetRenderDelay(kRenderDelayMs), "%s: VCM::SetRenderDelay failure");
}

int ReceivePipeline::startStandardDecoding(const Settings& settings, Sink& sink) {
  m_coding->SetReceiverRobustnessMode(ReceiverRobustness::kNone, kNoErrors);
  m_coding->SetMinReceiverDelay(minReceiverDelayMs(settings.audienceDelayMs));

  auto thread = ThreadWrapper::CreateThread(
      [this, live = IsLiveBroadcasting()] { return live ? pumpNext() : decodeNext(); }, kHighestPriority,
      "VideoDecodingThread");
  if (!thread) return videoTrace.Fail("%s: could not create video decode thread", __func__);
  if (!thread->Start()) return videoTrace.Fail("%s: could not start video decode thread", __func__);
  m_thread = std::move(thread);

  m_unpacker = std::make_unique<ViEUnpacker>(kVideoEngineId);
  m_unpacker->RegisterReceiver(&sink);
  m_unpacker->RegisterRtpHeaderExtension(kRtpExtensionVideoRotation,
                                         static_cast<uint8_t>(get(profile::kCvoId)));
  for (const VideoCodecType type : kCodecs) {
    VideoCodec codec;
    VideoCodingModule::Codec(type, &codec);
    m_unpacker->SetReceiveCodec(codec);
  }
  m_unpacker->StartReceive();
  return 0;
}

bool ReceivePipeline::decodeNext() {
  constexpr uint16_t kWaitMs = 200;
  m_coding->Decode(kWaitMs);
  return true;
}

bool ReceivePipeline::pumpNext() {
  constexpr uint16_t kWaitMs = 50;
  constexpr int kPauseMs = 30;
  if (m_coding->PumpFrame(kWaitMs) == kVcmFrameNotReady) SleepMs(kPauseMs);
  return true;
}

void ReceivePipeline::stop() {
  if (m_unpacker) m_unpacker->StopReceive();
  if (m_thread && !m_thread->Stop()) {
    videoTrace(kTraceWarning, "%s: could not stop video decode thread", __func__);
  }
  m_thread.reset();
  if (m_coding) m_coding->RegisterDecoderBcManager(nullptr);
}

}  // namespace vocta::media
