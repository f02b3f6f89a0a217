/*
 * Settles for a picture whether the encoder is held back, makes a key frame or makes a delta
 * frame, and at what rates. Prepare first moves the receivers' reports into link_ and then derives
 * the action and the rates from it. OnEncoded notes what the encoder really made, and the next
 * Prepare builds on that. main_rate_ changes with the kind of picture, while link_.video_rate
 * keeps the value to return to. Finish ends the round by passing on a send rate, if one was set,
 * and dropping the confirmed frames.
 */
#include "modules/video_coding/codecs/h264/h264_feedback_steering.h"

#include <algorithm>

#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/h264/stream_settings.h"
#include "profile/device_profile.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kHdPixels = 1280 * 720;
constexpr int32_t kHdStartRate = 400;
constexpr int32_t kHdKeyFrameWaitMs = 450;
constexpr int32_t kConnectedKeyFrameWaitMs = 2000;
constexpr int64_t kPauseForKeyFrameMs = 5000;

// How carefully a stream begins.
struct Caution {
  int32_t start_rate;
  int32_t key_frame_rate_cap;
  int32_t key_frame_wait_ms;
};
constexpr Caution kUsualCaution = {200, 128, 320};
constexpr Caution kTovuCaution = {150, 80, 500};
constexpr Caution kTovu2GCaution = {80, 40, 1000};

bool IsTovuApp() { return vocta::profile::get(vocta::profile::kTovuApp); }

const Caution& CurrentCaution() {
  if (!IsTovuApp()) return kUsualCaution;
  return gLocalNetworkType == kNetwork2G || gRemoteNetworkType == kNetwork2G ? kTovu2GCaution : kTovuCaution;
}

}  // namespace

void H264FeedbackSteering::Start(const VideoCodec& codec, int32_t low_stream_max_rate,
                                 int32_t low_stream_rate) {
  // The good frames carry picture numbers of the old stream, so they go too. codec_pixels_ must be
  // set ahead of ForceQuickEncKeyFrame, which picks the wait by it.
  link_ = {};
  receivers_.ClearGoodFrames();
  codec_pixels_ = codec.width * codec.height;
  max_frame_rate_ = codec.max_framerate;
  main_rate_ = kUsualCaution.start_rate;
  low_max_rate_ = low_stream_max_rate;
  low_rate_ = low_stream_rate;
  ForceQuickEncKeyFrame(true);
}

void H264FeedbackSteering::EnsureStartRate(int32_t pixels) {
  // Zero means that neither a report nor an earlier call has set a rate since Start. 1280x720
  // begins at 400 and smaller pictures at 200, but under kTovuApp the size doesn't count: 150, or
  // 80 with 2G at either end.
  if (link_.video_rate != 0) return;
  const Caution& caution = CurrentCaution();
  if (IsTovuApp()) key_frame_wait_ms_ = caution.key_frame_wait_ms;
  link_.video_rate = send_rate_ = pixels >= kHdPixels && !IsTovuApp() ? kHdStartRate : caution.start_rate;
}

void H264FeedbackSteering::ForceQuickEncKeyFrame(bool on) {
  quick_key_frame_ = on;
  key_frame_wait_ms_ = codec_pixels_ >= kHdPixels ? kHdKeyFrameWaitMs : CurrentCaution().key_frame_wait_ms;
  // With -1, OnEncoded notes the next key frame as the first of this attempt to connect.
  first_key_frame_ = -1;
  link_.connected = false;
}

void H264FeedbackSteering::SetSendFecLevel(uint32_t level) {
  receivers_.SetFecCfgLevel(level);
  // The video gets `level` of `level + 1` parts: a send rate of 400 at level 3 leaves 300. In 64
  // bits neither the product nor the sum overflows.
  if (level > 0) main_rate_ = int64_t{send_rate_} * level / (int64_t{level} + 1);
}

bool H264FeedbackSteering::Prepare(AvcEncoder* encoder, bool key_frame_requested, int32_t encoded_pixels,
                                   int64_t now_ms) {
  send_rate_to_tell_.reset();
  // The restart needs a connected link. Repeated at each picture, it would keep forgetting the
  // first key frame, with which confirmations are compared.
  if (receivers_.CheckBcmActiveStatus(now_ms, link_.connected) == 0 && link_.connected)
    ForceQuickEncKeyFrame(true);

  const ReceiverFeedback::PictureReports reports = receivers_.TakePictureReports();
  link_.frames_in_window += reports.frames;
  link_.good_in_window += reports.good_frames;
  link_.round_trip_ms = reports.round_trip_ms.value_or(link_.round_trip_ms);
  // `|=` calls TakeIntraRequest even if a key frame is due already, so the receivers' request is
  // used up and the time of the check is noted.
  key_frame_requested |= TakeIntraRequest(now_ms);
  // The new rate must be in before UpdateExpectedFrameRate spreads it over the macroblocks.
  TakeBandwidth(reports.delay_spike);
  UpdateGoodPercent(now_ms);
  UpdateExpectedFrameRate(encoded_pixels);

  const Action action = ChooseAction(encoder, key_frame_requested, now_ms);
  if (action == Action::kHoldBack) return false;
  ChooseRates(action == Action::kKeyFrame);
  SendReports(encoder);
  if (action == Action::kKeyFrame) AVCEncoder_SetParameters(encoder, kAvcRequestKeyFrame, 0);
  return true;
}

bool H264FeedbackSteering::TakeIntraRequest(int64_t now_ms) {
  const int64_t pause_ms = now_ms - last_intra_check_ms_.value_or(now_ms);
  last_intra_check_ms_ = now_ms;
  int32_t request = receivers_.TakeIntraRequest(link_.expected_frame_rate);
  // With no receivers and more than five seconds since the last check, the stream has to connect
  // anew. The very first check counts as no pause.
  if (receivers_.empty() && pause_ms > kPauseForKeyFrameMs) request = kIntraRequestByTimeout;
  if (request == kNoIntraRequest) return false;

  Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "H264 Encoder : Intra request is received from remote");
  if (request == kIntraRequestByTimeout) ForceQuickEncKeyFrame(true);
  return true;
}

void H264FeedbackSteering::TakeBandwidth(bool delay_spike) {
  const auto bandwidth = receivers_.TakeBandwidth(codec_pixels_, delay_spike);
  if (!bandwidth) return;
  link_.loss_class = bandwidth->loss_class;
  link_.loss_percent = bandwidth->loss_percent;
  // ChooseRates copies saved_fec_level back for a delta frame, so a new level set in one place
  // alone would be lost.
  link_.fec_level = link_.saved_fec_level = bandwidth->fec_level;
  send_rate_to_tell_ = send_rate_ = bandwidth->send_rate;
  main_rate_ = bandwidth->video_rate;
  if (BcManager::GetDualStreamEnabled()) {
    low_rate_ = std::min<int32_t>(main_rate_ * kLowStreamShare, low_max_rate_);
    main_rate_ -= low_rate_;
  }
  link_.video_rate = main_rate_;
}

void H264FeedbackSteering::UpdateGoodPercent(int64_t now_ms) {
  if (!link_.window_start_ms) link_.window_start_ms = now_ms;
  // Both limits must be met, which also keeps the divisor at ten or more. 12 good frames of 15
  // give 80 percent.
  if (now_ms - *link_.window_start_ms < 1000 || link_.frames_in_window < 10) return;
  link_.good_percent = link_.good_in_window * 100 / link_.frames_in_window;
  link_.frames_in_window = link_.good_in_window = 0;
  link_.window_start_ms = now_ms;
}

// It decides how many bad pictures in a row call for a key frame.
void H264FeedbackSteering::UpdateExpectedFrameRate(int32_t encoded_pixels) {
  // Without a percentage above zero the last value stays, which is 8 at first.
  if (link_.good_percent == 0) return;
  const int32_t macroblocks = std::max(encoded_pixels >> 8, 1);
  // 18 bits up to a round trip of 99 ms, one more for each further 50 ms, and 28 from 550 ms on.
  const int32_t bits_per_macroblock = 18 + std::clamp((link_.round_trip_ms - 50) / 50, 0, 10);
  // All frames good gives 800 / 100 = 8, half of them good 800 / 83 = 9.
  const int64_t by_losses = 800 / (link_.good_percent * 34 / 100 + 66);
  // 640x360 has 900 macroblocks, so 200 kbit/s at a short round trip gives 200000 / 16200 = 12
  // pictures a second.
  const int64_t by_rate = main_rate_ * int64_t{1000} / (bits_per_macroblock * macroblocks);
  link_.expected_frame_rate = std::min<double>(std::max(by_losses, by_rate), max_frame_rate_);
}

H264FeedbackSteering::Action H264FeedbackSteering::ChooseAction(AvcEncoder* encoder, bool key_frame,
                                                                int64_t now_ms) {
  const int32_t last_frame = AVCEncoder_GetParameters(encoder, kAvcPictureNumber);
  if (LastPictureWasIntra(encoder)) {
    last_key_frame_ = last_frame;
    // The key frame just made answers the request, so two don't follow each other for its sake.
    key_frame = false;
  }
  // This stands ahead of the wait, so a forced key frame is tried at once. The flag stays until
  // OnEncoded sees an intra picture, so a try that gave none is repeated.
  if (quick_key_frame_) return Action::kKeyFrame;
  if (!link_.connected) {
    // A confirmation counts for one picture only, also if another key frame is due just then.
    if (!receivers_.ConfirmsConnection(first_key_frame_, last_key_frame_, last_frame)) {
      // With a wait of 320 ms and a key frame at 1000, pictures are held back up to 1319, and the
      // one at 1320 becomes a key frame.
      const bool waits = last_key_frame_ms_ && now_ms - *last_key_frame_ms_ < key_frame_wait_ms_;
      return waits ? Action::kHoldBack : Action::kKeyFrame;
    }
    link_.connected = true;
    Trace::Add(kTraceInfo, kTraceVideo, -1, "H264Encoder : Connection Success");
  }
  if (key_frame) return Action::kKeyFrame;
  return receivers_.HoldsPictureBack() ? Action::kHoldBack : Action::kDeltaFrame;
}

void H264FeedbackSteering::ChooseRates(bool key_frame) {
  if (key_frame) {
    link_.saved_fec_level = link_.fec_level;
    link_.fec_level = 1;
    main_rate_ = std::min(main_rate_, CurrentCaution().key_frame_rate_cap);
    send_rate_to_tell_ = 0;
  } else {
    link_.fec_level = link_.saved_fec_level;
    main_rate_ = link_.video_rate;
    send_rate_to_tell_ = send_rate_;
  }
}

void H264FeedbackSteering::SendReports(AvcEncoder* encoder) const {
  PictureFeedback feedback;
  for (uint32_t frame : receivers_.good_frames()) {
    feedback.numbers[feedback.count] = frame;
    feedback.statuses[feedback.count++] = 1;
  }
  AVCEncoder_SetParameters(encoder, kAvcSetSyncInterval, link_.loss_class + 1);
  AVCEncoder_SetParameters(encoder, kAvcSetFeedback, 0, &feedback);
}

void H264FeedbackSteering::OnEncoded(AvcEncoder* encoder, int64_t now_ms) {
  const int32_t frame = AVCEncoder_GetParameters(encoder, kAvcPictureNumber);
  if (LastPictureWasIntra(encoder)) {
    last_key_frame_ms_ = now_ms;
    if (first_key_frame_ == -1) first_key_frame_ = frame;
    quick_key_frame_ = false;
  }
  // The stream falls back to unconnected when the encoder has no good reference left. Unlike
  // ForceQuickEncKeyFrame this forces no key frame at once: the wait still counts from the last
  // one.
  link_.connected = link_.connected && AVCEncoder_GetParameters(encoder, kAvcHasGoodReference);
  if (link_.connected) key_frame_wait_ms_ = kConnectedKeyFrameWaitMs;
  receivers_.UpdateInfoAfterEncodeAFrame(frame);
}

void H264FeedbackSteering::Finish() {
  receivers_.ClearGoodFrames();
  // This tests for presence, not for zero: a key frame tells the transport 0, while a picture held
  // back without a new bandwidth report tells it nothing.
  if (send_rate_to_tell_) BcManager::Instance()->SetTargetSendRate(*send_rate_to_tell_);
}

}  // namespace VoctaRTC
