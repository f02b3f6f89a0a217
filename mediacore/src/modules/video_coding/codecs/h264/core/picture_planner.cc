/*
 * Completes one x264 plan per picture, in input order: the type first, then a possible drop, the
 * reference and the marking. The reference list always shows the state before the current picture,
 * because a kept picture waits in previous_ with its commands in marking_ until the next call. For
 * kUsageFeedback, LongTermControl chooses sync pictures and writes the marking; other usages send
 * no commands.
 */
#include "modules/video_coding/codecs/h264/core/picture_planner.h"

#include <utility>

namespace VoctaRTC {
namespace {

constexpr double kLowVbvRatio = 0.2;

void MakeKeyFrame(int type, x264_plan_t& plan) {
  plan.i_type = type;
  plan.b_keyframe = true;
}

bool HasReferenceSei(int32_t usage) {
  return usage == kUsageFeedback || usage == kUsageLowStream || usage == kUsageSmallP ||
         usage == kUsageBroadcast;
}

}  // namespace

PicturePlanner::PicturePlanner(const AvcParameters& parameters, FrameRateControl& frame_rate)
    : parameters_(parameters),
      frame_rate_(frame_rate),
      references_(parameters.x264.i_frame_reference),
      long_term_(parameters.bcm, references_) {}

void PicturePlanner::Plan(x264_plan_t& plan) {
  // Has to come first: the type, the reference and the list of held pictures all depend on it.
  EnterPreviousPicture();
  ChooseType(plan);
  plan.b_skip_all = plan.i_type == X264_TYPE_P && DecideDrop(plan.f_vbv_ratio);
  const bool sync = parameters_.usage == kUsageFeedback && FollowFeedback(plan);

  if (plan.i_type == X264_TYPE_P) {
    PlanP(sync, plan);
  } else {
    plan.b_skip_all = false;
    consecutive_drops_ = 0;
  }
  // Before the held pictures are copied, so that an IDR picture lists none and gets frame_num 0.
  if (plan.i_type == X264_TYPE_IDR) BeginIdr(plan);

  for (const ReferencePicture& picture : references_) plan.held[plan.i_held++] = picture.number;
  plan.i_frame_num = frame_num;
  plan.b_restart_rate_control =
      parameters_.config.restart_rate_control == 1 && parameters_.config.connected == 0;
  // A disposable picture never joins the list, so the next picture has the same frame_num.
  if (plan.b_disposable) return;
  Mark(plan);
  ++frame_num;
}

void PicturePlanner::EnterPreviousPicture() {
  if (previous_) references_.Add(*previous_, marking_);
  previous_.reset();
  marking_.clear();
}

void PicturePlanner::ChooseType(x264_plan_t& plan) {
  const bool avoids_idr = parameters_.usage == kUsageFeedback || parameters_.usage == kUsageLowStream;
  // The exchange comes first in the condition, so a request is used up whatever type x264 had
  // begun with.
  if (std::exchange(key_frame_request, false) || (avoids_idr && plan.i_type == X264_TYPE_IDR)) {
    MakeKeyFrame(X264_TYPE_I, plan);
  } else if (plan.i_type == X264_TYPE_P && references_.empty()) {
    MakeKeyFrame(X264_TYPE_IDR, plan);
  }
}

bool PicturePlanner::DecideDrop(double vbv_ratio) {
  const int32_t max_drops = parameters_.config.max_consecutive_drops;
  if (max_drops == 0) return false;
  // A requested drop leaves consecutive_drops_ alone and isn't counted toward the frame rate.
  if (drop_by_request) return drop_request;
  // With at most 2 drops and a buffer that stays low, two pictures are dropped, one is coded, and
  // so on.
  if (vbv_ratio >= kLowVbvRatio || consecutive_drops_ >= max_drops) {
    consecutive_drops_ = 0;
    return false;
  }
  ++consecutive_drops_;
  frame_rate_.CountDrop();
  return true;
}

// Returns whether it's a sync picture. Without a confirmed reference it becomes an I picture.
bool PicturePlanner::FollowFeedback(x264_plan_t& plan) {
  long_term_.BeginPicture(plan.i_picture, plan.i_type != X264_TYPE_P);
  if (plan.i_type == X264_TYPE_P) {
    // A dropped picture doesn't move the counters in DecideP, so a sync picture that is due isn't
    // lost.
    const bool sync = !plan.b_skip_all && long_term_.DecideP();
    if (HasGoodReference()) return sync;
    MakeKeyFrame(X264_TYPE_I, plan);
  }
  long_term_.BeginIntraPeriod();
  return false;
}

void PicturePlanner::BeginIdr(x264_plan_t& plan) {
  references_.Clear();
  frame_num = 0;
  last_idr_number_ = plan.i_picture;
  plan.b_long_term =
      parameters_.usage == kUsageFeedback || (parameters_.usage == kUsageSmallP && parameters_.numsmallp > 0);
}

void PicturePlanner::PlanP(bool sync, x264_plan_t& plan) {
  const ReferencePicture* reference = references_.Nearest(/*only_good=*/sync);
  plan.b_no_weights = sync;
  plan.b_disposable = plan.b_skip_all;
  if (parameters_.usage == kUsageSmallP) {
    const int32_t period = parameters_.numsmallp + 1;
    // With numsmallp 3 and an IDR picture at 0, pictures 4 and 8 are kept and predict from the
    // first in the list, the long-term IDR picture; those between are disposable. With numsmallp
    // 0, every P picture is disposable.
    plan.b_disposable |= period == 1 || (plan.i_picture - last_idr_number_) % period != 0;
    if (plan.i_picture % period == 0) reference = &*references_.begin();
  }

  // Never null: ChooseType leaves no P picture with an empty list, and FollowFeedback lets a sync
  // picture through only with a good reference.
  plan.i_predict_from = reference->number;
  plan.i_long_term_idx = reference->is_long_term ? reference->long_term_frame_idx : -1;
  if (!HasReferenceSei(parameters_.usage)) return;
  plan.i_sei_type = kReferenceSeiType;
  // The lowest byte comes first: 300 gives 44, 1, 0, 0.
  for (int shift = 0; shift < 32; shift += 8) plan.sei[plan.i_sei_size++] = reference->number >> shift;
}

void PicturePlanner::Mark(x264_plan_t& plan) {
  // An IDR picture counts as good at once, so P pictures can follow it before any report.
  ReferencePicture picture = {.number = plan.i_picture,
                              .frame_num = frame_num,
                              .is_intra = plan.i_type != X264_TYPE_P,
                              .is_long_term = plan.b_long_term != 0,
                              .is_good = plan.i_type == X264_TYPE_IDR};
  if (parameters_.usage == kUsageFeedback) {
    if (plan.i_type == X264_TYPE_I) long_term_.MarkI(picture, marking_);
    if (plan.i_type == X264_TYPE_P) long_term_.MarkP(picture, marking_);
  }
  // x264 gets the same commands that Add later runs on the list, which keeps the two in step.
  for (const MarkingCommand& command : marking_) {
    const bool names_short_term = command.operation == MarkingOperation::kUnmarkShortTerm;
    plan.marking[plan.i_marking++] = {
        static_cast<int>(command.operation),
        static_cast<int>(names_short_term ? command.difference : command.index)};
  }
  if (plan.b_can_be_kept) previous_ = picture;
}

}  // namespace VoctaRTC
