#pragma once

#include <mutex>
#include <optional>

#include "video_engine/capture/pipeline_manager.h"
#include "video_engine/send/video_encoding.h"
#include "video_engine/statistics/video_statistics.h"
#include "video_engine/vie_frame_provider_base.h"

namespace vocta::media {

// Brings the frames of a capturer or of the application's source to the rate and size that are sent, and
// gives them to the encoder. Callable from any thread.
class EncoderFeed final : public VoctaRTC::ViEFrameCallback, public PipelineManager::Destination {
 public:
  EncoderFeed(const VideoContext& context, const CaptureDevice& device, VideoEncoding& encoding,
              VideoStatistics& statistics)
      : m_context(context), m_device(device), m_encoding(encoding), m_statistics(statistics) {}

  // Frames wait for as long as this is held.
  [[nodiscard]] std::unique_lock<std::mutex> holdBack() { return std::unique_lock(m_lock); }

  // Delivers a frame without pixels, which only H.264 takes. Returns 0, or -1.
  int DeliverTexture(VoctaRTC::I420VideoFrame& frame, std::span<const uint32_t> csrcs = {});

  void DeliverFrame(VoctaRTC::StreamId, VoctaRTC::I420VideoFrame& frame,
                    std::span<const uint32_t> csrcs) override;
  bool ProcessVideoFrame(VoctaRTC::I420VideoFrame& frame) override;
  int GetPreferedFrameSettings(VoctaRTC::FrameFormat& format) override;
  void DelayChanged(int, int) override {}
  void ProviderDestroyed(int) override {}

  bool takesExternalFrames() override { return m_device.isCapturing() && m_device.isSource(); }
  PictureSize sentSize() override;
  void deliverExternalFrame(VoctaRTC::I420VideoFrame& frame) override {
    DeliverFrame(VoctaRTC::kCapturedFrame, frame, {});
  }

 private:
  bool admit(VoctaRTC::I420VideoFrame& frame, std::span<const uint32_t> csrcs);
  int encode(const VoctaRTC::I420VideoFrame& frame);

  const VideoContext& m_context;
  const CaptureDevice& m_device;
  VideoEncoding& m_encoding;
  VideoStatistics& m_statistics;
  std::mutex m_lock;                    // the pre-processor has one frame for its result
  std::optional<uint32_t> m_timestamp;  // of the latest frame
};

}  // namespace vocta::media
