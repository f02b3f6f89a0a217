#pragma once

#include <array>
#include <cstdint>

namespace VoctaRTC {

// What a stream is for. Any other value leaves references and key frames to x264.
enum AvcUsage : int32_t {
  kUsageFeedback = 257,   // predicts from pictures that the receivers have confirmed; no IDR pictures
  kUsageLowStream = 258,  // one reference; its key frames are I pictures, not IDR
  kUsageSmallP = 513,     // most P pictures are no references
  kUsageBroadcast = 514,  // one reference, regular IDR pictures
};

// What the encoder gives up when the QP stays high.
enum AvcControlMode : int32_t {
  kControlNone = 0,
  kControlFrameRate = 256,  // the size changes only on the caller's hint
  kControlResolution = 512,
  kControlBoth = 768,  // first the frame rate, then the size
};

enum ResolutionRequest : int32_t { kKeepResolution = 0, kLowerResolution = 1, kRaiseResolution = 2 };

// The settings of one H.264 stream. It outlives a change of size, for which the encoder is opened anew.
struct config_t {
  struct Rung {
    int32_t width = 0;  // 0: the ladder has ended
    int32_t height = 0;
    int32_t low_threshold = 0;  // kbit/s between which this size is at home
    int32_t high_threshold = 0;
  };
  struct SpsSlot {
    int32_t width = 0;  // 0: free
    int32_t id = 0;
  };

  int32_t usage = 0;
  int32_t control_mode = kControlNone;
  bool pre_denoise = false;
  int32_t bitrate = 0;  // kbit/s; the caller's note: the encoder takes kAvcSetBitrate

  // The sizes to code at, largest first. The current one is at ladder_base + ladder_level.
  std::array<Rung, 14> ladder = {};
  int32_t ladder_level = 0;
  int32_t ladder_base = 0;

  float frame_rate = 0;
  float min_frame_rate = 0;
  int32_t max_qp = 0;
  int32_t min_qp = 0;
  int32_t max_consecutive_drops = 0;  // of P pictures while the buffer is low; needs frame_rate_switch
  bool frame_rate_switch = false;
  bool resolution_switch = false;
  int32_t resolution_request = kKeepResolution;

  // Each width has an SPS id of its own, so that a receiver can keep the parameter sets of all.
  std::array<SpsSlot, 16> sps_slots = {};
  int32_t carried_value = 0;
  int32_t complexity = 0;
  int32_t restart_rate_control = 0;  // 1: for every picture while not connected
  int32_t connected = 0;
};

// A raw I420 picture, lent.
struct image_e_t {
  std::array<const uint8_t*, 3> planes{};
  std::array<int32_t, 3> strides{};
};

}  // namespace VoctaRTC
