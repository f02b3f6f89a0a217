#pragma once

#include <cstdint>
#include <optional>

#include "common_video/video_codec.h"
#include "modules/video_coding/codecs/receiver_feedback.h"
#include "modules/video_coding/codecs/vp8/core/encoder_core.h"
#include "modules/video_coding/codecs/vp8/frame_limiter.h"

namespace VoctaRTC::vp8 {

// Decides from the receivers' reports, for each picture of the feedback mode, whether it is coded, as what,
// and at which rate and FEC level. A stream begins with a handshake: key frames, and nothing in between,
// until one is confirmed. Rates are in kbit/s.
class VP8FeedbackSteering {
 public:
  struct Decision {
    bool key_frame = false;
    EncoderCore::Steering steering = {};
  };

  VP8FeedbackSteering(ReceiverFeedback& receivers, const VideoCodec& codec);

  // Begins the handshake again, for pictures of this size; with `quick_key_frame` without waiting.
  void Disconnect(bool quick_key_frame, int pixels);
  // Leaves room for parity in the last known send rate.
  void ApplyFecLevel(int level);

  // Returns none to hold the picture back, as it always does with the first one.
  std::optional<Decision> Prepare(const EncoderPool& pool, bool key_frame_requested, int pixels,
                                  int64_t now_ms);
  // Called when the main stream has coded the picture; `frame` is null after a failure.
  void OnCoded(const EncoderCore::Frame* frame, int64_t now_ms);
  // Called after either: tells the transport the send rate, if there is news.
  void PublishSendRate();

  bool connected() const { return connected_; }
  int fec_level() const { return fec_level_; }
  int loss_percent() const { return loss_percent_; }
  int round_trip_ms() const { return round_trip_ms_; }

 private:
  bool TakeReports(int pixels, int64_t now_ms);
  void TakeBandwidth(bool delay_spike);
  void UpdateQualityWindow(const ReceiverFeedback::PictureReports& reports, int64_t now_ms);
  bool ComesTooSoon(int64_t now_ms);
  bool Connect(int frame_number);
  void ChooseRates(bool key_frame);

  ReceiverFeedback& receivers_;
  const int initial_pixels_;
  const int max_frame_rate_;
  bool has_begun_ = false;

  bool connected_ = false;
  bool quick_key_frame_ = true;
  int key_frame_wait_ms_ = 0;
  std::optional<int64_t> last_key_frame_ms_;
  int first_key_frame_number_ = -1;
  int last_key_frame_number_ = 0;
  bool last_sent_was_key_ = false;
  bool last_was_asked_as_key_ = false;

  double frame_rate_ = 12;
  FrameLimiter limiter_;

  // The quality window, of at least a second and ten reported frames.
  std::optional<int64_t> window_start_ms_;
  int frames_in_window_ = 0;
  int good_in_window_ = 0;
  // The share of good frames in the last window. The frame rate is held unless this is 0. It begins as if all
  // had been good: a line that is too narrow for the first pictures may never fill a window, and more
  // pictures would only lengthen the queue.
  int good_percent_ = 100;

  int video_kbps_;   // of delta frames
  int target_kbps_;  // of the current frame
  int send_kbps_ = 128;
  std::optional<int> pending_send_kbps_;
  bool knows_line_ = false;  // from a network report
  bool careful_ = false;     // at half the rate and without parity, until the line may bear more
  int fec_level_ = 0;
  int saved_fec_level_ = 0;  // of delta frames
  int loss_class_ = 0;
  int loss_percent_ = 0;
  int round_trip_ms_ = 0;
};

}  // namespace VoctaRTC::vp8
