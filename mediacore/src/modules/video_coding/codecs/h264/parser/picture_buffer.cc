/*
 * Follows which H.264 reference pictures a decoder holds, working from slice headers alone. For
 * each access unit Begin comes first: it reckons the picture order, checks the slice against the
 * state and fills gaps in frame_num. FirstReference then searches what is held, before update_DPB
 * carries out the marking and appends the picture. The order matters, because Begin moves the
 * picture order state forward and compares with what the previous update_DPB left behind.
 */
#include "modules/video_coding/codecs/h264/parser/picture_buffer.h"

#include <algorithm>
#include <tuple>

namespace VoctaRTC {
namespace {

// A short-term picture's frame_num as seen from the current slice: negative before a wrap.
int64_t PicNum(const Picture_264& picture, const Slice_264& slice) {
  const int64_t frame_num = picture.frame_num;
  // With a MaxFrameNum of 16 and a slice at 2, a held 15 becomes -1 and so sorts as older than 0,
  // 1 and 2.
  return frame_num > slice.frame_num ? frame_num - slice.sps.MaxFrameNum() : frame_num;
}

// A stream that declares no reference frames still gets a window of one.
size_t WindowSize(const Slice_264& slice) { return std::max(slice.sps.num_ref_frames, 1u); }

}  // namespace

// The pointer goes into pictures_, so it holds only until that vector next changes.
const Picture_264* PictureBuffer::Find(auto condition) const {
  const auto found = std::find_if(pictures_.begin(), pictures_.end(), condition);
  return found == pictures_.end() ? nullptr : &*found;
}

bool PictureBuffer::Begin(const Slice_264& slice, Picture_264* picture) {
  picture->frame_num = slice.frame_num;
  picture->poc = NextPoc(slice);
  return check_DPB(slice);
}

int64_t PictureBuffer::NextPoc(const Slice_264& slice) {
  // The reset must come before either way of counting, as both start from order_.
  if (slice.is_idr || order_restarts_) order_ = {.prev_frame_num = 0};
  if (slice.sps.pic_order_cnt_type == 0) {
    const int64_t lsb = slice.pic_order_cnt_lsb;
    const int64_t range = int64_t{1} << slice.sps.log2_max_pic_order_cnt_lsb;
    int64_t msb = order_.prev_msb;
    // The low bits wrap, and a jump of half the range or more shows it. With a range of 16, going
    // from 14 to 2 adds 16 to the high part, while going from 1 to 15 is a step back and takes 16
    // off.
    if (order_.prev_lsb - lsb >= range / 2) msb += range;
    if (lsb - order_.prev_lsb > range / 2) msb -= range;
    // Only reference pictures move the base, so losing a non-reference picture can't disturb later
    // orders.
    if (slice.is_reference) std::tie(order_.prev_msb, order_.prev_lsb) = std::pair(msb, lsb);
    return msb + lsb;
  }
  // Here the order follows decoding order, and a falling frame_num means one more wrap. With an
  // offset of 16 and a frame_num of 3, a reference picture gets 38 and a non-reference one 37,
  // just ahead of it.
  if (order_.prev_frame_num > int64_t{slice.frame_num})
    order_.prev_frame_num_offset += slice.sps.MaxFrameNum();
  order_.prev_frame_num = slice.frame_num;
  return slice.is_idr ? 0 : 2 * (order_.prev_frame_num_offset + slice.frame_num) - !slice.is_reference;
}

bool PictureBuffer::check_DPB(const Slice_264& slice) {
  if (slice.sps.width != width_ || slice.sps.height != height_) {
    if (slice.type != SliceType::kI) return false;
    reinit_Parser();
  }
  if (slice.is_idr) {
    reinit_Parser();
    return true;
  }
  // A frame_num equal to the last reference's is refused. FillGap would take it for a gap of
  // almost a whole cycle.
  return int64_t{slice.frame_num} != prev_ref_frame_num_ && FillGap(slice);
}

void PictureBuffer::reinit_Parser() {
  pictures_.clear();
  prev_ref_frame_num_ = -1;
  width_ = height_ = 0;
  order_ = {};
  order_restarts_ = false;
}

// Of a long gap only the end counts: the earlier stand-ins would slide out again.
bool PictureBuffer::FillGap(const Slice_264& slice) {
  // MaxFrameNum is a power of two, so the mask does the modulo, for negative differences too. From
  // 14 to 2 with a maximum of 16, (2 - 14 - 1) & 15 gives 3 missing pictures: 15, 0 and 1.
  const uint32_t mask = slice.sps.MaxFrameNum() - 1;
  const int32_t missing = (slice.frame_num - prev_ref_frame_num_ - 1) & mask;
  const auto latest = std::max_element(pictures_.begin(), pictures_.end(), [](const auto& a, const auto& b) {
    return a.frame_num < b.frame_num;
  });
  const int64_t first_poc = latest == pictures_.end() ? 0 : latest->poc + 2;

  for (int32_t i = std::max(missing - kMaxReferences, 0); i < missing; ++i) {
    SlideWindow(WindowSize(slice));
    const int32_t frame_num = (prev_ref_frame_num_ + 1 + i) & mask;
    if (!Store({.frame_num = frame_num, .poc = first_poc + 2 * i})) return false;
  }
  // Several non-reference pictures may share this frame_num. Moving the mark up to just before it
  // keeps the next of them from filling the same gap again.
  if (missing > 0) prev_ref_frame_num_ = (slice.frame_num - 1) & mask;
  return true;
}

PictureBuffer::List PictureBuffer::DefaultList(const Slice_264& slice, int64_t poc, size_t list) const {
  // Sorts by group first, then by distance, with long-term pictures last. P slices take the
  // highest PicNum first. For B slices at order 8 with 4, 6 and 12 held, list 0 is 6, 4, 12 and
  // list 1 is 12, 6, 4.
  const auto rank = [&](const Picture_264* picture) -> std::pair<int, int64_t> {
    if (picture->long_term) return {2, picture->long_term_frame_idx};
    if (slice.type == SliceType::kP) return {0, -PicNum(*picture, slice)};
    const bool on_far_side = list == 0 ? picture->poc > poc : picture->poc <= poc;
    return {on_far_side, std::abs(picture->poc - poc)};
  };
  List pictures;
  pictures.reserve(pictures_.size());
  for (const Picture_264& picture : pictures_) pictures.push_back(&picture);
  std::sort(pictures.begin(), pictures.end(), [&](auto* a, auto* b) { return rank(a) < rank(b); });
  // When all pictures lie on one side, both lists come out the same, and list 1 then swaps its
  // first two entries. The inner call asks for list 0, so the recursion stops there.
  if (list == 1 && pictures.size() > 1 && pictures == DefaultList(slice, poc, 0))
    std::swap(pictures[0], pictures[1]);
  return pictures;
}

const Picture_264* PictureBuffer::FirstReference(const Slice_264& slice, int64_t poc, size_t list) const {
  if (pictures_.empty()) return nullptr;
  const Picture_264* first = nullptr;
  uint32_t predicted = slice.frame_num;
  // The first command decides the result, but the rest are still walked through, so that any
  // missing picture gives null.
  for (const ListCommand& command : slice.list_commands[list]) {
    if (command.kind == ListCommand::kAdd) predicted += command.value + 1;
    // This may wrap below zero, which does no harm as 2^32 is a multiple of MaxFrameNum. With a
    // maximum of 16, frame_num 1 less 3 ends up as 14.
    if (command.kind == ListCommand::kSubtract) predicted -= command.value + 1;
    const Picture_264* named = Find([&](const Picture_264& picture) {
      if (command.kind == ListCommand::kLongTerm)
        return picture.long_term && picture.long_term_frame_idx == command.value;
      return !picture.long_term && picture.frame_num == int64_t{predicted % slice.sps.MaxFrameNum()};
    });
    if (!named) return nullptr;
    if (!first) first = named;
  }
  return first ? first : DefaultList(slice, poc, list).front();
}

bool PictureBuffer::update_DPB(const Slice_264& slice, Picture_264 picture) {
  width_ = slice.sps.width;
  height_ = slice.sps.height;
  // This comes before the early return, so after a non-reference picture no held picture counts as
  // current.
  for (Picture_264& held : pictures_) held.current = false;
  if (!slice.is_reference) return true;

  picture.current = true;
  picture.long_term = slice.long_term_reference_flag;
  order_restarts_ = false;
  if (!slice.adaptive_ref_pic_marking_mode_flag) SlideWindow(WindowSize(slice));
  // The commands run in stream order while the new picture is still outside pictures_, which is
  // why Apply gets it separately.
  for (const MarkingCommand& command : slice.marking) Apply(command, slice, picture);
  prev_ref_frame_num_ = picture.frame_num;
  return Store(picture);
}

void PictureBuffer::Apply(const MarkingCommand& command, const Slice_264& slice, Picture_264& current) {
  const auto is_named = [&](const Picture_264& picture) {
    // The difference is stored less one: at frame_num 7, a difference of 1 names picture 5.
    return !picture.long_term && PicNum(picture, slice) == int64_t{slice.frame_num} - 1 - command.difference;
  };
  const auto has_index = [&](const Picture_264& picture) {
    return picture.long_term && picture.long_term_frame_idx == command.index;
  };
  const auto make_long_term = [&](Picture_264& picture) {
    picture.long_term = true;
    picture.long_term_frame_idx = command.index;
  };

  switch (command.operation) {
    case MarkingOperation::kUnmarkShortTerm:
      std::erase_if(pictures_, is_named);
      break;
    case MarkingOperation::kUnmarkLongTerm:
      std::erase_if(pictures_, has_index);
      break;
    case MarkingOperation::kShortTermToLongTerm:
      // The index is freed first, so two pictures never share it.
      std::erase_if(pictures_, has_index);
      for (Picture_264& picture : pictures_) {
        if (is_named(picture)) make_long_term(picture);
      }
      break;
    case MarkingOperation::kLimitLongTerm:
      std::erase_if(pictures_, [&](const Picture_264& picture) {
        // The index is one above the highest allowed: 1 keeps only index 0, and 0 drops every
        // long-term picture.
        return picture.long_term && picture.long_term_frame_idx >= command.index;
      });
      break;
    case MarkingOperation::kUnmarkAll:
      order_restarts_ = true;
      break;
    case MarkingOperation::kCurrentToLongTerm:
      std::erase_if(pictures_, has_index);
      make_long_term(current);
      break;
    case MarkingOperation::kEnd:
      break;
  }
}

// Makes room for one more, if there is a short-term picture to give up.
void PictureBuffer::SlideWindow(size_t capacity) {
  if (pictures_.size() < capacity) return;
  const auto oldest =
      std::find_if(pictures_.begin(), pictures_.end(), [](const auto& held) { return !held.long_term; });
  if (oldest != pictures_.end()) pictures_.erase(oldest);
}

bool PictureBuffer::Store(const Picture_264& picture) {
  // Dropping one picture is enough, since the count never passes kMaxReferences. If all are
  // long-term, nothing goes and the new picture is refused.
  SlideWindow(kMaxReferences);
  if (pictures_.size() == kMaxReferences) return false;
  pictures_.push_back(picture);
  return true;
}

void PictureBuffer::MarkCurrentDamaged() {
  // Damage is never undone here: the flag can only turn false. After a non-reference picture this
  // changes nothing.
  for (Picture_264& picture : pictures_) picture.decodable &= !picture.current;
}

void PictureBuffer::MarkEarlierDamaged() {
  for (Picture_264& picture : pictures_) picture.decodable &= picture.current;
}

}  // namespace VoctaRTC
