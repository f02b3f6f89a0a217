#pragma once

#include <VideoToolbox/VideoToolbox.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

#include "modules/video_coding/codecs/encoder_statistics.h"
#include "modules/video_coding/codecs/h264/parser/parser_264.h"
#include "modules/video_coding/codecs/video_encoder.h"
#include "system_wrappers/scoped_cf_type.h"

namespace VoctaRTC {

// One H.264 stream from the platform's hardware encoder, with our reference SEI before each P picture. Frames
// are delivered on the platform's thread. InitEncode, Release and the destructor wait for that thread: the
// callback must not take a lock that their caller holds.
class H264VideoToolboxEncoder : public VideoEncoder {
 public:
  explicit H264VideoToolboxEncoder(int32_t stream) : stream_(stream) {}
  ~H264VideoToolboxEncoder() override { DestroyCompressionSession(); }

  static const char* ImplementationName() { return "VideoToolbox"; }

  // The session follows with the first picture.
  int32_t InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) override;
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>* frame_types) override;
  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) override;
  // Delivers the frames that are under way, then forgets the callback.
  int32_t Release() override;

  int32_t SetChannelParameters(uint32_t packet_loss, int32_t rtt_ms) override { return kCodecOk; }
  int32_t SetRates(uint32_t kbps, uint32_t frame_rate) override;
  int32_t SetFrameRateToEncoder(uint32_t frame_rate) override;
  int32_t SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) override;
  int32_t SetSendFecLevel(uint32_t level) override { return kCodecOk; }
  int32_t SetFecMode(int32_t mode, int32_t value) override { return kCodecOk; }
  int32_t SetCodecApplicationMode(int32_t mode) override { return kCodecOk; }
  int32_t GetEncoderStatistics(EncoderStats* stats) override;

  // Aims the session a little below `bps`.
  void SetBitrateBps(uint32_t bps);

 private:
  // Travels through the session with its picture.
  struct SourceFrame {
    CodecSpecificInfo info;
    EncodedImage image;
  };

  void ResetCompressionSession();
  void CompleteFrames();
  void DestroyCompressionSession();
  void SetEncoderBitrateBps(uint32_t bps);
  ScopedCFType<CVPixelBufferRef> CreatePixelBuffer(const I420VideoFrame& frame);
  void OnEncodedFrame(SourceFrame& source, OSStatus status, VTEncodeInfoFlags flags,
                      CMSampleBufferRef sample);
  void CountEncodedFrame();

  const int32_t stream_;
  std::atomic<EncodedImageCallback*> callback_ = nullptr;
  std::atomic<uint32_t> target_bps_ = 0;

  bool initialized_ = false;
  ScopedCFType<VTCompressionSessionRef> session_;
  uint32_t current_bps_ = 0;
  int32_t width_ = 0;
  int32_t height_ = 0;
  uint32_t frame_rate_ = 0;
  int64_t presentation_time_ms_ = 0;

  // Used by the platform's thread alone.
  uint32_t next_frame_number_ = 0;
  Parser_264 parser_;
  std::vector<uint8_t> annex_b_;
  std::vector<uint8_t> output_;

  std::mutex statistics_lock_;
  EncoderStatistics statistics_;
  std::optional<int64_t> encode_start_ms_;
};

}  // namespace VoctaRTC
