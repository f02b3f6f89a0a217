#pragma once

#include <cstdint>
#include <optional>

#include "common_video/video_codec.h"
#include "modules/video_coding/codecs/h264/core/avc_encoder.h"
#include "modules/video_coding/codecs/receiver_feedback.h"

namespace VoctaRTC {

// The software encoder's rates and key frames, and how the receivers' reports steer them in the evp mode.
//
// A stream begins unconnected: it sends a small, well protected key frame and then nothing, and another
// whenever the wait has passed, until the receivers confirm one. It's unconnected again when none of its
// references is confirmed, or all receivers have fallen silent. Rates are in kbit/s.
class H264FeedbackSteering {
 public:
  // Begins a new stream, unconnected. The receivers stay.
  void Start(const VideoCodec& codec, int32_t low_stream_max_rate, int32_t low_stream_rate);
  // Called before each picture: unless a report has set a rate, picks one to start with.
  void EnsureStartRate(int32_t pixels);
  void ForceQuickEncKeyFrame(bool on);

  // In the evp mode, for each picture of the main stream: Prepare, then unless it says false the encoder's
  // turn, then OnEncoded if that gave a frame, and Finish in any case.
  bool Prepare(AvcEncoder* encoder, bool key_frame_requested, int32_t encoded_pixels, int64_t now_ms);
  void OnEncoded(AvcEncoder* encoder, int64_t now_ms);
  void Finish();

  void SetSendFecLevel(uint32_t level);
  void set_main_rate(int32_t rate) { main_rate_ = rate; }

  ReceiverFeedback& receivers() { return receivers_; }
  bool connected() const { return link_.connected; }
  int32_t main_rate() const { return main_rate_; }
  int32_t low_rate() const { return low_rate_; }
  int32_t fec_level() const { return link_.fec_level; }
  int32_t round_trip_ms() const { return link_.round_trip_ms; }
  int32_t loss_percent() const { return link_.loss_percent; }

 private:
  // What is known of the way to the receivers, as Start leaves it.
  struct Link {
    bool connected = false;
    int32_t video_rate = 0;  // of the main stream while connected
    int32_t fec_level = 0;
    int32_t saved_fec_level = 0;  // while a key frame has its own
    int32_t loss_class = 0;
    int32_t loss_percent = 0;
    int32_t round_trip_ms = 0;
    double expected_frame_rate = 8;

    std::optional<int64_t> window_start_ms;
    int32_t frames_in_window = -1;
    int32_t good_in_window = 0;
    int32_t good_percent = 0;  // of the last window
  };
  enum class Action { kHoldBack, kKeyFrame, kDeltaFrame };

  bool TakeIntraRequest(int64_t now_ms);
  void TakeBandwidth(bool delay_spike);
  void UpdateGoodPercent(int64_t now_ms);
  void UpdateExpectedFrameRate(int32_t encoded_pixels);
  Action ChooseAction(AvcEncoder* encoder, bool key_frame, int64_t now_ms);
  void ChooseRates(bool key_frame);
  void SendReports(AvcEncoder* encoder) const;

  ReceiverFeedback receivers_{ReceiverFeedback::kH264Rules};
  Link link_;
  int32_t codec_pixels_ = 640 * 360;
  float max_frame_rate_ = 0;

  int32_t main_rate_ = 0;  // for the next picture
  int32_t low_rate_ = 0;
  int32_t low_max_rate_ = 0;
  int32_t send_rate_ = 0;                     // with parity
  std::optional<int32_t> send_rate_to_tell_;  // to the transport, by Finish

  bool quick_key_frame_ = false;
  int32_t key_frame_wait_ms_ = 320;
  std::optional<int64_t> last_key_frame_ms_;
  int32_t first_key_frame_ = -1;
  int32_t last_key_frame_ = 0;
  std::optional<int64_t> last_intra_check_ms_;
};

}  // namespace VoctaRTC
