#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common_rtp/rtp_records.h"
#include "common_video/video_codec.h"

// What the video codecs and the coding module hand to each other.
namespace VoctaRTC {

// What encoders and decoders return.
enum CodecResult : int32_t {
  kCodecOk = 0,
  kCodecNoOutput = 1,
  kCodecRequestSli = 2,
  kCodecError = -1,
  kCodecMemory = -3,
  kCodecParameterError = -4,
  kCodecSizeError = -5,
  kCodecUninitialized = -7,
  kCodecErrorRequestSli = -12,           // a decoder failed and asks for a slice-loss indication
  kCodecBackChannelUninitialized = -40,  // a decoder still waits for the picture that starts its stream
  kCodecFrameHeldBack = -622,            // an encoder chose to code nothing; no error
};

// Decoders refuse a larger picture: a few bytes of a stream could ask for gigabytes.
inline constexpr int64_t kMaxDecodedPixels = 4096 * 2304;

// A frame's type as the codecs count it; the transport's is FrameType.
enum VideoFrameType : int32_t {
  kKeyFrame = 0,
  kDeltaFrame = 1,
  kGoldenFrame = 2,
  kAltRefFrame = 3,
  kSkipFrame = 4,
  kAdditionalFrame = 5,
};

// An unknown type becomes a delta frame; so do, on the way to the codecs, an empty and an additional frame.
FrameType ConvertFrameType(VideoFrameType type);
VideoFrameType ConvertFrameType(FrameType type);
std::vector<VideoFrameType> ConvertFrameTypes(std::span<const FrameType> types);

// One encoded picture. It doesn't own its buffer.
struct EncodedImage {
  uint32_t encoded_width = 0;
  uint32_t encoded_height = 0;
  uint32_t timestamp = 0;  // RTP time, 90 kHz
  int64_t ntp_time_ms = 0;
  int64_t capture_time_ms = 0;
  VideoFrameType frame_type = kDeltaFrame;
  uint8_t* buffer = nullptr;
  uint32_t length = 0;  // bytes used
  uint32_t size = 0;    // bytes allocated
  bool complete_frame = false;
  int32_t rotation = 0;  // degrees
  double psnr[3] = {};   // of Y, U and V, where the encoder measures them
};

// A negative id or index is an absent one.
struct CodecSpecificInfoVP8 {
  bool has_received_sli = false;
  uint8_t picture_id_sli = 0;
  bool has_received_rpsi = false;
  uint64_t picture_id_rpsi = 0;
  int16_t picture_id = 0;
  bool non_reference = false;
  uint8_t simulcast_idx = 0;
  uint8_t temporal_idx = 0;
  bool layer_sync = false;
  int32_t tl0_pic_idx = 0;
  int8_t key_idx = 0;
};

// A received frame's copy of its RTP video header.
struct CodecSpecificInfoH264 {
  bool single_nalu = false;
  bool reserved_flag = false;
  uint32_t reserved_value = 0;
  uint32_t frame_number = 0;  // of the stream, as the transport counts
};

struct CodecSpecificInfoGeneric {
  uint8_t simulcast_idx = 0;
};

// What a codec tells or is told about one frame, besides its bytes.
struct CodecSpecificInfo {
  VideoCodecType codec_type = kVideoCodecUnknown;
  CodecSpecificInfoVP8 vp8 = {};
  CodecSpecificInfoH264 h264 = {};  // in the evp mode the frame number is set for every codec
  CodecSpecificInfoGeneric generic = {};
};

// An encoder's work since the previous query. Averages stay as they were when no frame was encoded.
struct EncoderStats {
  int32_t max_rtt_ms = 0;
  int32_t max_loss_percent = 0;
  int32_t average_qp = 0;
  int32_t average_target_kbps = 0;
  int32_t encode_time_ms = 0;  // summed
  int32_t input_frames = 0;
  int32_t encoded_frames = 0;
  int32_t failed_encodes = 0;  // calls that returned other than 0; the module's to write, no encoder's
  int32_t skipped_frames = 0;
  int32_t min_fec_level = 0;
  int32_t average_max_bandwidth_kbps = 0;
  int32_t max_frame_interval_ms = 0;  // VP8 only
  int32_t error_status = 0;
};

}  // namespace VoctaRTC
