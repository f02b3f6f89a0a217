#include "video_engine/send/encoder_feed.h"

#include <algorithm>

#include "common_video/video_mode.h"
#include "video_engine/frame_observer.h"

namespace vocta::media {

using namespace VoctaRTC;

void EncoderFeed::DeliverFrame(StreamId, I420VideoFrame& frame, std::span<const uint32_t> csrcs) {
  std::scoped_lock hold(m_lock);
  if (!admit(frame, csrcs)) return;
  const bool isDesktop = CaptureDevice::isDesktop(m_device.index());
  if (isDesktop && !m_encoding.followDesktop({frame.width(), frame.height()})) return;
  // Elsewhere the rotation travels with the packets, and the receivers turn the picture.
  const int rotation = IsLiveBroadcasting() ? m_device.GetVideoSourceRotation() * 90 : 0;
  const PictureSize target = m_encoding.sizes().target;
  I420VideoFrame* processed = nullptr;
  const int result =
      m_encoding.processing().PreprocessFrame(frame, &processed, rotation, target.width, target.height);
  if (result == kVpmFrameDropped) return;
  if (result != kVpmOk)
    return videoTrace(kTraceError, "%s: Error preprocessing frame %u", __func__, frame.timestamp());

  const I420VideoFrame& sent = processed ? *processed : frame;
  m_statistics.onFrameToEncode({sent.width(), sent.height()});
  if (m_encoding.coding().SendCodec() == m_encoding.codecIndex()) encode(sent);
}

int EncoderFeed::DeliverTexture(I420VideoFrame& frame, std::span<const uint32_t> csrcs) {
  std::scoped_lock hold(m_lock);
  if (!admit(frame, csrcs)) return -1;
  if (m_encoding.processing().PerformFrameControl(frame) == kVpmFrameDropped) return 0;
  m_statistics.onFrameToEncode(m_encoding.sizes().target);
  const VideoCodecType type = m_encoding.coding().SendCodec();
  if (m_encoding.isH264() && type == kVideoCodecH264) return encode(frame);
  return videoTrace.Fail("%s: Error Config for encoder, usedCodec type = %d!!", __func__, type);
}

bool EncoderFeed::admit(I420VideoFrame& frame, std::span<const uint32_t> csrcs) {
  constexpr uint32_t kTicksPerMs = kVideoPayloadTypeFrequency / 1000;
  constexpr uint32_t kMaxStepBack = 60'000 * kTicksPerMs;  // beyond it the time is another clock's
  if (!m_context.isInitialized()) return false;
  m_encoding.transport().packer().SetCSRCs(csrcs);
  m_statistics.onFrameCaptured();
  // Receivers tell pictures apart by it, and put them in order. An application may hand over two within a
  // millisecond, give all the same time, or have its clock set back.
  const uint32_t timestamp = static_cast<uint32_t>(frame.render_time_ms()) * kTicksPerMs;
  const bool goesOn = !m_timestamp || *m_timestamp - timestamp >= kMaxStepBack;
  m_timestamp = goesOn ? timestamp : *m_timestamp + 1;
  frame.set_timestamp(*m_timestamp);
  return true;
}

PictureSize EncoderFeed::sentSize() {
  const VideoEncoding::Sizes sizes = m_encoding.sizes();
  return sizes.encoder.IsSet() ? m_device.beforeTurn(sizes.target) : PictureSize{};
}

int EncoderFeed::encode(const I420VideoFrame& frame) {
  const CodecSpecificInfo vp8 = {.codec_type = kVideoCodecVP8};
  const VideoContentMetrics* const metrics = m_encoding.processing().ContentMetrics();
  if (m_encoding.coding().AddVideoFrame(frame, metrics, m_encoding.isH264() ? nullptr : &vp8) == kVcmOk)
    return 0;
  return videoTrace.Fail("%s: Error encoding frame %u", "DeliverFrame", frame.timestamp());
}

bool EncoderFeed::ProcessVideoFrame(I420VideoFrame& frame) {
  const auto observer = ExternalVideoFrameObserver.Hold();
  if (!observer) return true;
  ExternalVideoFrame described =
      describeFrame(frame, IsLiveBroadcasting() ? 0 : m_device.GetVideoSourceRotation() * 90);
  return observer->deliverCapturedFrame(described);
}

int EncoderFeed::GetPreferedFrameSettings(FrameFormat& format) {
  constexpr PictureSize kCutFromVga[] = {{640, 360}, {512, 320}, {360, 640}, {320, 512}};
  VideoCodec codec;
  if (m_encoding.coding().SendCodec(&codec))
    return videoTrace.Fail("%s: Could not get VCM send codec", __func__);
  PictureSize size = {codec.width, codec.height};
  if (m_device.crops() && std::ranges::count(kCutFromVga, size) > 0) size = {640, 480};
  format = {size.width, size.height, codec.max_framerate};
  return 0;
}

}  // namespace vocta::media
