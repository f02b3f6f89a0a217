#pragma once

#include <cstdint>
#include <optional>

#include "modules/video_coding/codecs/h264/core/avc_parameters.h"
#include "modules/video_coding/codecs/h264/core/frame_rate_control.h"
#include "modules/video_coding/codecs/h264/core/long_term_control.h"
#include "modules/video_coding/codecs/h264/core/reference_list.h"

namespace VoctaRTC {

// Decides for each picture, by the rules of the stream's usage, what x264 then carries out: its type, whether
// it's dropped, what it predicts from and which pictures are kept. It needs no encoder.
class PicturePlanner {
 public:
  // Both must outlive it, and `parameters` be validated.
  PicturePlanner(const AvcParameters& parameters, FrameRateControl& frame_rate);

  // Completes what x264 has begun.
  void Plan(x264_plan_t& plan);

  LongTermControl& long_term() { return long_term_; }
  // Whether the last planned picture has a good one among its references.
  bool HasGoodReference() const { return references_.Nearest(/*only_good=*/true); }

  bool key_frame_request = false;  // until the next picture
  bool drop_by_request = false;    // `drop_request` decides, not the buffer
  bool drop_request = false;
  int32_t frame_num = 0;  // of the next picture

 private:
  void EnterPreviousPicture();
  void ChooseType(x264_plan_t& plan);
  bool DecideDrop(double vbv_ratio);
  bool FollowFeedback(x264_plan_t& plan);
  void BeginIdr(x264_plan_t& plan);
  void PlanP(bool sync, x264_plan_t& plan);
  void Mark(x264_plan_t& plan);

  const AvcParameters& parameters_;
  FrameRateControl& frame_rate_;
  ReferenceList references_;
  LongTermControl long_term_;

  // The last planned picture, if it's a reference: it joins the list when the next one begins.
  std::optional<ReferencePicture> previous_;
  Marking marking_;
  int32_t last_idr_number_ = 0;
  int32_t consecutive_drops_ = 0;
};

}  // namespace VoctaRTC
