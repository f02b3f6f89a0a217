#pragma once

#include <cstdint>

namespace VoctaRTC {

// What the codecs and the coding module tell the video engine, on the thread that encodes or decodes.
class VideoQualityListener {
 public:
  virtual ~VideoQualityListener() = default;
  virtual void onLocalVideoQualityStat(int32_t target_send_kbps) = 0;
  // The encoder wants pictures of another size. Returns 0, or -1 when they won't come.
  virtual int32_t onRequestVideoFrameResize(int32_t width, int32_t height) = 0;
  virtual void onReportVideoFile() = 0;
  virtual void onDecoderStat(uint32_t uid, bool decoded, uint32_t decode_time_ms, int32_t qp) = 0;
};

}  // namespace VoctaRTC
