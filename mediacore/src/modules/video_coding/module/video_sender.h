#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <vector>

#include "modules/video_coding/media_optimization/media_optimization.h"
#include "modules/video_coding/module/codec_database.h"
#include "modules/video_coding/module/process_timer.h"

namespace VoctaRTC::vcm {

// The sending half of the coding module; video_coding.h describes the operations. One lock covers the
// encoder, for the whole of an encode.
class VideoSender {
 public:
  VideoSender(int32_t id, Clock& clock);

  int32_t TimeUntilNextProcess() const { return timer_.TimeUntilProcess(); }
  void Process() { timer_.TakeTurn(); }

  int32_t InitializeSender();
  int32_t RegisterSendCodec(const VideoCodec* codec, uint32_t cores, uint32_t max_payload_size);
  std::optional<VideoCodec> SendCodec() const;
  int32_t RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type, bool internal_source);

  // Calls `use` with the VCMGenericEncoder, under the lock, and returns its result: kVcmOk when it has none,
  // kVcmUninitialized without an encoder.
  template <typename Use>
  int32_t WithEncoder(Use use) const {
    std::scoped_lock hold(lock_);
    VCMGenericEncoder* const encoder = codecs_.GetEncoder();
    if (!encoder) return kVcmUninitialized;
    if constexpr (std::is_void_v<decltype(use(*encoder))>) {
      use(*encoder);
      return kVcmOk;
    } else {
      return use(*encoder);
    }
  }

  int32_t SetMaxVideoBitrate(uint32_t bps);
  int32_t SetSendFecLevel(uint32_t level);
  int32_t SetChannelParameters(uint32_t target_bps, uint8_t loss, uint32_t rtt_ms);
  int32_t SetVideoProtection(VCMVideoProtection protection, bool enable);
  int32_t SetSenderNackMode(SenderNackMode mode);
  void EnableFrameDropper(bool enable);
  void EnableAutoMuting();

  void RegisterTransportCallback(VCMPacketizationCallback* callback);
  void RegisterVideoFileCallback(VCMVideoFileCallback* callback);

  // Encodes the picture now, unless media optimisation drops it.
  int32_t AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                        const CodecSpecificInfo* info);
  int32_t IntraFrameRequest(int32_t simulcast_index);
  void ForceQuickEncKeyFrame(bool force);
  int32_t GetEncoderStatistics(EncoderStats* stats);

  int32_t StartDebugRecording(const char* path);
  void StopDebugRecording();

  media_optimization::MediaOptimization& optimization() { return optimization_; }
  const media_optimization::MediaOptimization& optimization() const { return optimization_; }

 private:
  const int32_t id_;
  VCMProcessTimer timer_;
  media_optimization::MediaOptimization optimization_;
  VCMEncodedFrameCallback encoded_frame_callback_{optimization_};

  mutable CriticalSection lock_;
  VCMCodecDataBase codecs_;
  std::vector<VideoFrameType> next_frame_types_ = {kDeltaFrame};  // one for each simulcast stream
  int32_t failed_encodes_ = 0;
  std::unique_ptr<FILE, decltype(&std::fclose)> debug_recording_{nullptr, std::fclose};

  // These are kept for the next send codec.
  uint32_t max_bps_ = 0;
  std::optional<uint32_t> fec_level_;
  VCMVideoFileCallback* file_callback_ = nullptr;
};

}  // namespace VoctaRTC::vcm
