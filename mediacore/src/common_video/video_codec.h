#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace VoctaRTC {

class Config;

enum VideoCodecType : int32_t {
  kVideoCodecVP8 = 0,
  kVideoCodecH264 = 1,
  kVideoCodecI420 = 2,
  kVideoCodecRED = 3,
  kVideoCodecULPFEC = 4,
  kVideoCodecGeneric = 5,
  kVideoCodecUnknown = 6,  // also the answer of a query while no codec is registered
};

enum VideoCodecMode : int32_t { kRealtimeVideo = 0, kScreenSharing = 1 };

inline constexpr int kMaxSimulcastStreams = 4;

struct VideoCodecVP8 {
  bool picture_loss_indication = false;
  // Reference selection by RPSI and SLI, without automatic key frames. Not the mode that `g_tv_fec` chooses.
  bool feedback_mode = false;
  int32_t complexity = 0;  // 0 is normal
  int32_t resilience = 0;
  uint8_t temporal_layers = 0;
  bool denoising = false;
  bool error_concealment = false;
  bool automatic_resize = false;
  bool frame_dropping = false;
  int32_t key_frame_interval = 0;  // frames

  bool operator==(const VideoCodecVP8&) const = default;
};

struct VideoCodecH264 {
  int32_t profile = 0;  // 0 is baseline
  bool frame_dropping = false;
  int32_t key_frame_interval = 0;
  const uint8_t* sps = nullptr;
  size_t sps_length = 0;
  const uint8_t* pps = nullptr;
  size_t pps_length = 0;

  bool operator==(const VideoCodecH264&) const = default;
};

// Bitrates in kbit/s.
struct SimulcastStream {
  uint16_t width = 0;
  uint16_t height = 0;
  uint8_t temporal_layers = 0;
  uint32_t max_bitrate = 0;
  uint32_t target_bitrate = 0;
  uint32_t min_bitrate = 0;
  uint32_t max_qp = 0;

  bool operator==(const SimulcastStream&) const = default;
};

// The settings of a video encoder or decoder. Copied by value: it owns nothing. Bitrates in kbit/s.
struct VideoCodec {
  VideoCodecType type = kVideoCodecVP8;
  char name[32] = {};  // of the payload; ends with a zero
  uint8_t payload_type = 0;
  uint16_t width = 0;
  uint16_t height = 0;
  uint32_t start_bitrate = 0;
  uint32_t max_bitrate = 0;  // 0: the coding module derives it from the size
  uint32_t min_bitrate = 0;
  uint8_t max_framerate = 0;
  VideoCodecVP8 vp8 = {};  // of these two, only that of `type` counts
  VideoCodecH264 h264 = {};
  uint32_t max_qp = 0;
  uint8_t simulcast_stream_count = 0;
  std::array<SimulcastStream, kMaxSimulcastStreams> simulcast_streams = {};
  VideoCodecMode mode = kRealtimeVideo;
  bool hardware = false;       // the platform's H.264 codec is in use; set by the coding module alone
  bool reserved_flag = false;  // the coding module stores it as false
  const Config* extra_options = nullptr;  // compared by identity

  // Keeps as much of the text as fits.
  void set_name(std::string_view text) {
    std::ranges::fill(name, '\0');
    text.copy(name, sizeof(name) - 1);
  }
};

}  // namespace VoctaRTC
