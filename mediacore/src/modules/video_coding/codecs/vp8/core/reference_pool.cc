/*
 * Decides for the feedback mode which earlier frame each frame predicts from and which buffer it
 * is written to, and lets buffers go when they are no longer needed. The encoder's side first
 * makes a plan, in Plan or Follow; Keep then records the frame, or Drop takes the plan back so
 * that its number is used again. The decoder's side looks up the reference in BeginFrame and
 * stores the picture in FinishFrame. A key frame empties either pool, already at planning or
 * header time.
 */
#include "modules/video_coding/codecs/vp8/core/reference_pool.h"

#include <algorithm>
#include <utility>

namespace VoctaRTC::vp8 {
namespace {

constexpr int kMaxDistance = 256;  // the header has 8 bits for it
constexpr int kLowStreamPatience = 8;
constexpr int kDecoderPatience = 3;

}  // namespace

// With all buffers held this would be one past the last index. Hold prevents that by letting a
// frame go whenever it has filled the pool.
int ReferencePool::FreeBuffer() const {
  return std::ranges::find(buffers_, false, &Buffer::held) - buffers_.begin();
}

int ReferencePool::Find(int frame_number) const {
  const auto found = std::ranges::find_if(
      buffers_, [&](const Buffer& buffer) { return buffer.held && buffer.frame_number == frame_number; });
  return found == buffers_.end() ? kNoBuffer : found - buffers_.begin();
}

void ReferencePool::StartOver(int key_frame_number) {
  std::ranges::fill(buffers_, Buffer());
  key_frame_number_ = key_frame_number;
}

void ReferencePool::Hold(int buffer, int frame_number, bool confirmed) {
  // Two buffers with the same number would make Find ambiguous.
  ReleaseIf([&](const Buffer& other) { return other.frame_number == frame_number; });
  buffers_[buffer] = {.held = true, .confirmed = confirmed, .frame_number = frame_number};
  if (!std::ranges::all_of(buffers_, &Buffer::held)) return;
  // False sorts before true, so the smallest pair is the oldest frame that isn't long-term: of 0,
  // 1, 2 and 64 after key frame 0, frame 1 goes. If all the others are long-term, the new frame
  // itself goes.
  const auto worth = [&](const Buffer& held) {
    return std::pair(IsLongTerm(held.frame_number), held.frame_number);
  };
  *std::ranges::min_element(buffers_, {}, worth) = {};
}

void ReferencePool::ReleaseLongTermFrames(const vp8_frame_numbers_t& numbers, int patience) {
  // With keep frame 0 and a patience of 3, frame 70 predicting from 66 lets long-term frame 64 go,
  // since 70 - 66 is 4. Frame 69 would not yet.
  const bool passed_over = numbers.frame_number - numbers.ref_frame_number > patience;
  ReleaseIf([&](const Buffer& buffer) {
    const int number = buffer.frame_number;
    const bool between = numbers.keep_frame_number < number && number < numbers.ref_frame_number;
    return IsLongTerm(number) && (number < numbers.keep_frame_number || (between && passed_over));
  });
}

FramePlan EncoderPool::Plan(const Request& request) {
  const int number = frame_number_ + 1;
  if (request.key_frame) return PlanKeyFrame(number);
  Confirm(request.good_frames);

  // The count can pass the loss class, so it is capped. At the cap a frame has to predict from a
  // confirmed one and the count restarts. A frame that is no reference doesn't restart it, so the
  // next one still has to.
  const int run = std::min(unconfirmed_in_a_row_, request.loss_class);
  const bool may_risk = run < request.loss_class;
  unconfirmed_in_a_row_ = may_risk || request.no_last_update ? run + 1 : 0;
  const int reference = request.no_last_update ? LastOrKeepFrame() : NewestBuffer(!may_risk);
  return PlanInterFrame(number, reference, request.no_last_update);
}

FramePlan EncoderPool::Follow(const vp8_frame_numbers_t& main, bool key_frame) {
  if (key_frame) return PlanKeyFrame(main.frame_number);
  // A low stream that began later has a newer key frame of its own, and lacks some of the main one's
  // references.
  keep_frame_number_ = std::max(keep_frame_number_, main.keep_frame_number);
  ReleaseIf([&](const Buffer& buffer) { return buffer.frame_number < keep_frame_number_; });
  ReleaseLongTermFrames({.frame_number = main.frame_number,
                         .ref_frame_number = main.ref_frame_number,
                         .keep_frame_number = keep_frame_number_},
                        kLowStreamPatience);
  const int reference = Find(main.ref_frame_number);
  return PlanInterFrame(main.frame_number, reference != kNoBuffer ? reference : LastOrKeepFrame(), false);
}

void EncoderPool::Keep(const FramePlan& plan) {
  frame_number_ = plan.numbers.frame_number;
  if (plan.frame_class == kNoReferenceFrame) return;
  last_reference_ = frame_number_;
  // A key frame counts as confirmed from the start, which gives later frames something to fall
  // back on before any report comes in.
  Hold(plan.new_buffer, frame_number_, plan.key());
}

void EncoderPool::Drop(const FramePlan& plan, int loss_class) {
  if (plan.frame_class != kNoReferenceFrame) last_reference_ = -1;
  // Undoes the count made by the plan: a step up is taken back, and a restart at 0 returns to the
  // loss class, so that the next try again uses a confirmed frame.
  unconfirmed_in_a_row_ = unconfirmed_in_a_row_ > 0 ? unconfirmed_in_a_row_ - 1 : loss_class;
}

void EncoderPool::Confirm(std::span<const uint32_t> good_frames) {
  int newest = 0;
  int newest_long_term = 0;
  for (const int number : good_frames) {
    const int buffer = Find(number);
    if (buffer == kNoBuffer) continue;
    buffers_[buffer].confirmed = true;
    newest = std::max(newest, number);
    if (IsLongTerm(number)) newest_long_term = std::max(newest_long_term, number);
  }
  keep_frame_number_ = std::max(keep_frame_number_, newest_long_term);
  ReleaseIf([&](const Buffer& buffer) {
    // Confirming 10 releases 1 to 9 but not key frame 0, which only a newer confirmed long-term
    // frame such as 64 replaces. With nothing newly confirmed both limits are 0 and nothing goes.
    const bool fallback = buffer.confirmed && IsLongTerm(buffer.frame_number);
    return buffer.frame_number < (fallback ? newest_long_term : newest);
  });
}

int EncoderPool::NewestBuffer(bool confirmed_only) const {
  int newest = -1;
  for (const Buffer& buffer : buffers_) {
    if (buffer.held && (buffer.confirmed || !confirmed_only)) newest = std::max(newest, buffer.frame_number);
  }
  return Find(newest);
}

int EncoderPool::LastOrKeepFrame() const {
  const int last = Find(last_reference_);
  return last != kNoBuffer ? last : Find(keep_frame_number_);
}

FramePlan EncoderPool::PlanKeyFrame(int number) {
  StartOver(number);
  keep_frame_number_ = number;
  unconfirmed_in_a_row_ = 0;
  return {.numbers = {.frame_number = number, .ref_frame_number = number, .keep_frame_number = number},
          .new_buffer = FreeBuffer()};
}

FramePlan EncoderPool::PlanInterFrame(int number, int ref_buffer, bool no_last_update) {
  if (ref_buffer == kNoBuffer) return PlanKeyFrame(number);
  const Buffer& reference = buffers_[ref_buffer];
  // The older of reference and keep frame counts. With keep frame 0, frame 256 can still be an
  // inter frame, and 257 becomes a key frame.
  if (number - std::min(reference.frame_number, keep_frame_number_) > kMaxDistance)
    return PlanKeyFrame(number);

  const FrameClass as_reference = reference.confirmed ? kFromConfirmedFrame : kFromUnconfirmedFrame;
  return {.frame_class = no_last_update ? kNoReferenceFrame : as_reference,
          .numbers = {.frame_number = number,
                      .ref_frame_number = reference.frame_number,
                      .keep_frame_number = keep_frame_number_},
          .new_buffer = FreeBuffer(),
          .ref_buffer = ref_buffer};
}

int DecoderPool::BeginFrame(const vp8_frame_numbers_t& numbers, bool key_frame) {
  if (key_frame) StartOver(numbers.frame_number);
  return Find(numbers.ref_frame_number);
}

void DecoderPool::FinishFrame(const vp8_frame_numbers_t& numbers, int buffer, bool is_reference) {
  ReleaseLongTermFrames(numbers, kDecoderPatience);
  if (is_reference) Hold(buffer, numbers.frame_number, false);
}

}  // namespace VoctaRTC::vp8
