#pragma once

#include <cstdint>

#include "common_rtp/rtp_records.h"
#include "common_video/i420_video_frame.h"
#include "common_video/video_codec.h"
#include "mediacore/i_cm_file_observer.h"

// The results and settings of the video coding module, and the callbacks through which it reports.
namespace VoctaRTC {

enum VCMResult : int32_t {
  kVcmFlushIndicator = 4,
  kVcmFrameNotReady = 3,
  kVcmRequestSli = 2,
  kVcmMissingCallback = 1,
  kVcmOk = 0,
  kVcmGeneralError = -1,
  kVcmMemory = -3,
  kVcmParameterError = -4,
  kVcmUnknownPayload = -5,
  kVcmCodecError = -6,
  kVcmUninitialized = -7,
  kVcmNoCodecRegistered = -8,
  kVcmJitterBufferError = -9,
  kVcmOldPacket = -10,
  kVcmErrorRequestSli = -12,
  kVcmNotImplemented = -20,
};

enum VCMVideoProtection : int32_t {
  kProtectionNack = 0,  // on both sides
  kProtectionNackSender = 1,
  kProtectionNackReceiver = 2,
  kProtectionDualDecoder = 3,
  kProtectionFEC = 4,
  kProtectionNackFEC = 5,
  kProtectionKeyOnLoss = 6,
  kProtectionKeyOnKeyLoss = 7,
  kProtectionPeriodicKeyFrames = 8,
};

enum class SenderNackMode : int32_t { kNone = 0, kAll = 1, kSelective = 2 };

enum class ReceiverRobustness : int32_t {
  kNone = 0,
  kHardNack = 1,
  kSoftNack = 2,
  kDualDecoder = 3,
  kReferenceSelection = 4,
};

// Which frames with missing packets go to the decoder: none, those likely to look right, or all.
enum VCMDecodeErrorMode : int32_t { kNoErrors = 0, kSelectiveErrors = 1, kWithErrors = 2 };

struct VCMFrameCount {
  uint32_t key_frames = 0;
  uint32_t delta_frames = 0;
};

// Takes each encoded frame, on the encoder's thread.
class VCMPacketizationCallback {
 public:
  // `video_header` may be null. `stream` is 0 for the main stream, 1 for the low one. Returns a negative
  // value on failure.
  virtual int32_t SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                           int64_t capture_time_ms, const uint8_t* payload, uint32_t payload_size,
                           const RTPFragmentationHeader& fragmentation, const RTPVideoHeader* video_header,
                           uint32_t frame_number, int32_t stream) = 0;
  virtual ~VCMPacketizationCallback() = default;
};

// Can be registered; the module doesn't call it.
class VCMSendStatisticsCallback {
 public:
  virtual int32_t SendStatistics(uint32_t bitrate, uint32_t frame_rate, double* psnr) = 0;
  virtual ~VCMSendStatisticsCallback() = default;
};

// What a receiver asks of the remote encoder.
class VCMFrameTypeCallback {
 public:
  virtual int32_t RequestKeyFrame(uint32_t uid) = 0;
  virtual int32_t SliceLossIndicationRequest(uint64_t picture_id) { return -1; }
  virtual ~VCMFrameTypeCallback() = default;
};

class VCMReceiveCallback {
 public:
  virtual int32_t FrameToRender(uint32_t uid, I420VideoFrame& frame) = 0;
  virtual int32_t ReceivedDecodedReferenceFrame(uint64_t picture_id) { return -1; }
  virtual void IncomingCodecChanged(const VideoCodec& codec) {}
  virtual ~VCMReceiveCallback() = default;
};

// This and the next two are called once a second, by Process.
class VCMReceiveStatisticsCallback {
 public:
  virtual int32_t OnReceiveStatisticsUpdate(uint32_t bitrate_bps, uint32_t frame_rate) = 0;
  virtual ~VCMReceiveStatisticsCallback() = default;
};

class VCMDecoderTimingCallback {
 public:
  virtual void OnDecoderTiming(int32_t decode_ms, int32_t max_decode_ms, int32_t current_delay_ms,
                               int32_t target_delay_ms, int32_t jitter_buffer_ms,
                               int32_t min_playout_delay_ms, int32_t render_delay_ms) = 0;
  virtual ~VCMDecoderTimingCallback() = default;
};

class VCMRenderBufferSizeCallback {
 public:
  virtual void RenderBufferSizeMs(int32_t size_ms) = 0;
  virtual ~VCMRenderBufferSizeCallback() = default;
};

// Called every 10 ms, by Process, while packets are missing.
class VCMPacketRequestCallback {
 public:
  virtual int32_t ResendPackets(const uint16_t* sequence_numbers, uint16_t count) = 0;
  virtual ~VCMPacketRequestCallback() = default;
};

// The size and frame rate that suit the bitrate and the content.
class VCMQMSettingsCallback {
 public:
  virtual int32_t SetVideoQMSettings(uint32_t frame_rate, uint32_t width, uint32_t height) = 0;
  virtual ~VCMQMSettingsCallback() = default;
};

// Takes the FEC settings, and answers with the rates that are really sent.
class VCMProtectionCallback {
 public:
  virtual int32_t ProtectionRequest(const FecProtectionParams* delta_params,
                                    const FecProtectionParams* key_params, uint32_t* sent_video_bps,
                                    uint32_t* sent_nack_bps, uint32_t* sent_fec_bps) = 0;
  virtual ~VCMProtectionCallback() = default;
};

}  // namespace VoctaRTC
