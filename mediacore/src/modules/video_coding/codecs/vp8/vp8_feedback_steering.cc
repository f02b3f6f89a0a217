/*
 * Steers VP8 coding by receiver feedback, picture by picture. Prepare first takes in the reports,
 * then holds the picture back or has it coded as a key frame or delta frame, and sets rate and FEC
 * level to match. OnCoded records what became of the picture, and PublishSendRate passes on a
 * pending send rate. What OnCoded stores (frame rate, key frame number and time) feeds the next
 * Prepare, so the calls have to keep that order. During the handshake, key frames are repeated
 * after a wait until Connect finds one confirmed.
 */
#include "modules/video_coding/codecs/vp8/vp8_feedback_steering.h"

#include <algorithm>
#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::vp8 {
namespace {

constexpr int kMaxKeyFrameKbps = 128;
constexpr int kKeyFrameFecLevel = 1;  // as much parity as data
constexpr double kMainStreamShare = 0.85;
constexpr int kMinFramesInWindow = 10;
constexpr int64_t kWindowMs = 1000;

}  // namespace

VP8FeedbackSteering::VP8FeedbackSteering(ReceiverFeedback& receivers, const VideoCodec& codec)
    : receivers_(receivers),
      initial_pixels_(codec.width * codec.height),
      max_frame_rate_(codec.max_framerate),
      video_kbps_(codec.start_bitrate),
      target_kbps_(codec.start_bitrate) {
  receivers_.ClearGoodFrames();
  Disconnect(true, initial_pixels_);
}

// Leaves the rates, the FEC level and the time of the last key frame alone, so without
// `quick_key_frame` the wait still counts from that key frame. With -1 here, the next key frame
// that is coded becomes the first of the range that Connect asks about; 0 would pass for a real
// frame number.
void VP8FeedbackSteering::Disconnect(bool quick_key_frame, int pixels) {
  connected_ = false;
  quick_key_frame_ = quick_key_frame;
  key_frame_wait_ms_ = pixels >= 1280 * 720 ? 450 : 320;
  first_key_frame_number_ = -1;
}

void VP8FeedbackSteering::ApplyFecLevel(int level) {
  // Level n stands for n parts of data to one of parity: of 128 kbit/s, level 1 leaves 64 for
  // video and level 3 leaves 96. The product is formed in 64 bits so that it can't overflow. Level
  // 0 keeps the video rate as it is.
  if (level > 0) video_kbps_ = int64_t{send_kbps_} * level / (level + int64_t{1});
}

std::optional<VP8FeedbackSteering::Decision> VP8FeedbackSteering::Prepare(const EncoderPool& pool,
                                                                          bool key_frame_requested,
                                                                          int pixels, int64_t now_ms) {
  if (!std::exchange(has_begun_, true)) return std::nullopt;
  // Has to come before the frame rate check, which depends on the quality window and is overruled
  // by an intra request. A lost key frame found here stays noted in quick_key_frame_ even if this
  // picture is then held back.
  const bool intra_request = TakeReports(pixels, now_ms);
  const bool too_soon =
      (ComesTooSoon(now_ms) || receivers_.HoldsPictureBack()) && !key_frame_requested && !intra_request;
  if (too_soon || pool.frame_number() == INT32_MAX) return std::nullopt;

  // A request that comes right after a key frame has crossed it on the way.
  bool key_frame = key_frame_requested || quick_key_frame_ || (intra_request && !last_sent_was_key_);
  // A confirmation counts for one picture only, also if another key frame is due just then.
  if (!connected_ && !key_frame && !Connect(pool.frame_number())) {
    // With the 450 ms of a 1280x720 picture and a key frame coded at 1000, an unconfirmed stream
    // holds back a picture at 1449 and codes the one at 1450 as a key frame.
    if (last_key_frame_ms_ && now_ms - *last_key_frame_ms_ < key_frame_wait_ms_) return std::nullopt;
    key_frame = true;
  }
  ChooseRates(key_frame);
  limiter_.update_frame_time(now_ms, frame_rate_);

  // The low stream has every second frame, so the others can't be references.
  const bool after_key_frame = std::exchange(last_was_asked_as_key_, key_frame);
  // Two frames after the kept one the distance is even, so unless a key frame is involved the
  // picture is outside the low stream and must not update the last reference.
  const bool in_low_stream =
      key_frame || after_key_frame || (pool.frame_number() - pool.keep_frame_number()) % 2 != 0;
  return Decision{.key_frame = key_frame,
                  .steering = {.loss_class = loss_class_,
                               .good_frames = receivers_.good_frames(),
                               .no_last_update = BcManager::GetDualStreamEnabled() && !in_low_stream,
                               .target_kbps = target_kbps_,
                               .frame_rate = frame_rate_,
                               .handshake = !connected_}};
}

// Returns true when a receiver needs a key frame.
bool VP8FeedbackSteering::TakeReports(int pixels, int64_t now_ms) {
  const int32_t reporting = receivers_.CheckBcmActiveStatus(now_ms, connected_);
  const ReceiverFeedback::PictureReports reports = receivers_.TakePictureReports();
  round_trip_ms_ = reports.round_trip_ms.value_or(round_trip_ms_);

  const int32_t request = receivers_.TakeIntraRequest(frame_rate_);
  if (request != kNoIntraRequest) {
    Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "VP8 Encoder : Intra request is received from remote");
  }
  // A timeout leads to a key frame even right after another one, where a plain request is ignored,
  // because quick_key_frame_ is set again.
  if (request == kIntraRequestByTimeout) Disconnect(true, pixels);
  if (receivers_.AreFar()) careful_ = false;
  TakeBandwidth(reports.delay_spike);
  UpdateQualityWindow(reports, now_ms);
  // Without the last key frame nothing that followed it can be decoded, and the receiver asks for another
  // only after 2 s. In a group, one bad line would then give all of them little but key frames.
  const uint32_t key_frame = last_key_frame_number_;
  // One unsigned comparison checks both ends of the reported range. For key frame 20, a report of
  // 5 frames from 18 gives 2 < 5; a report from 21 wraps to a huge number and fails.
  const bool reported = key_frame - reports.first_frame < static_cast<uint32_t>(reports.frames);
  const std::span<const uint32_t> good = receivers_.good_frames();
  // Reads the last entry as the newest good frame: if it lies before the key frame, the key frame
  // isn't among the good ones.
  const bool lost = reported && (good.empty() || good.back() < key_frame);
  if (connected_ && reporting == 1 && lost) quick_key_frame_ = true;
  return request != kNoIntraRequest;
}

void VP8FeedbackSteering::TakeBandwidth(bool delay_spike) {
  const auto bandwidth = receivers_.TakeBandwidth(initial_pixels_, delay_spike);
  if (!bandwidth) return;
  knows_line_ = true;
  careful_ = false;
  loss_class_ = bandwidth->loss_class;
  loss_percent_ = bandwidth->loss_percent;
  fec_level_ = saved_fec_level_ = bandwidth->fec_level;
  // Set here as well as in ChooseRates, so that a new send rate reaches the transport even when
  // this picture is held back.
  pending_send_kbps_ = send_kbps_ = bandwidth->send_rate;
  // The share applies to the video rate and not to the send rate; the result is cut to whole
  // kbit/s, so 101 becomes 85.
  target_kbps_ = video_kbps_ =
      bandwidth->video_rate * (BcManager::GetDualStreamEnabled() ? kMainStreamShare : 1);
}

void VP8FeedbackSteering::UpdateQualityWindow(const ReceiverFeedback::PictureReports& reports,
                                              int64_t now_ms) {
  frames_in_window_ += reports.frames;
  good_in_window_ += reports.good_frames;
  if (!window_start_ms_) window_start_ms_ = now_ms;
  if (frames_in_window_ < kMinFramesInWindow || now_ms - *window_start_ms_ < kWindowMs) return;
  // Whole percents, rounded down: 9 good of 12 give 75, but 1 of 150 gives 0 and lifts the frame
  // rate limit just as none would.
  good_percent_ = 100 * good_in_window_ / frames_in_window_;
  frames_in_window_ = good_in_window_ = 0;
  window_start_ms_ = now_ms;
}

bool VP8FeedbackSteering::ComesTooSoon(int64_t now_ms) {
  if (good_percent_ == 0) return false;
  // OnCoded stores the encoder's adapted rate, which is capped here before the limiter and the
  // decision use it.
  frame_rate_ = std::min<double>(frame_rate_, max_frame_rate_);
  return limiter_.limit_frames(now_ms, frame_rate_);
}

// Asks with the whole range of key frames since the handshake began, so an answer to an earlier
// one connects too. It then counts as a sign of a poor line, unless a network report has already
// described the line.
bool VP8FeedbackSteering::Connect(int frame_number) {
  connected_ = receivers_.ConfirmsConnection(first_key_frame_number_, last_key_frame_number_, frame_number);
  if (!connected_) return false;
  // The answer to an earlier key frame: the way is far, or too narrow for the whole rate and as much parity,
  // which would stop the pictures for 3 s.
  careful_ |= !knows_line_ && !receivers_.Confirms(last_key_frame_number_);
  Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "VP8Encoder : Connection Success");
  return true;
}

// The cap for key frames changes target_kbps_ alone; video_kbps_ keeps the rate to return to. At
// 300 kbit/s a key frame gets 128 and the next delta frame 300 again, or 150 without parity while
// careful_ is set.
void VP8FeedbackSteering::ChooseRates(bool key_frame) {
  if (key_frame) {
    saved_fec_level_ = fec_level_;
    fec_level_ = kKeyFrameFecLevel;
    target_kbps_ = std::min(target_kbps_, kMaxKeyFrameKbps);
  } else {
    fec_level_ = careful_ ? 0 : saved_fec_level_;
    target_kbps_ = careful_ ? video_kbps_ / 2 : video_kbps_;
  }
  // A pending 0 is still news, since PublishSendRate tests whether there is a value and not
  // whether it is non-zero.
  pending_send_kbps_ = key_frame ? 0 : send_kbps_;
}

void VP8FeedbackSteering::OnCoded(const EncoderCore::Frame* frame, int64_t now_ms) {
  receivers_.ClearGoodFrames();
  if (!frame) return;
  frame_rate_ = frame->adaptation.frame_rate;
  // A dropped key frame leaves quick_key_frame_ and the key frame's number and time untouched, so
  // a quick key frame is still due with the next picture.
  if (frame->dropped > 0) return;

  const int number = frame->plan.numbers.frame_number;
  receivers_.UpdateInfoAfterEncodeAFrame(number);
  last_sent_was_key_ = frame->key;
  if (!frame->key) return;
  quick_key_frame_ = false;
  last_key_frame_ms_ = now_ms;
  last_key_frame_number_ = number;
  if (first_key_frame_number_ < 0) first_key_frame_number_ = number;
}

void VP8FeedbackSteering::PublishSendRate() {
  if (pending_send_kbps_) BcManager::Instance()->SetTargetSendRate(*pending_send_kbps_);
  pending_send_kbps_.reset();
}

}  // namespace VoctaRTC::vp8
