/*
 * Turns receivers' reports into the choice of sync and long-term pictures, and writes the marking
 * commands that keep the receivers' buffers in step with the sender's. Reports wait in feedback_
 * until BeginPicture applies them, which marks pictures as good and adapts the ring to the delay.
 * DecideP then settles cur_ref_long_term_max and b_make_ltr, which MarkP reads, so it has to run
 * first. The commands are only collected here: references_ itself changes when its Add runs them.
 */
#include "modules/video_coding/codecs/h264/core/long_term_control.h"

#include <algorithm>
#include <optional>

namespace VoctaRTC {
namespace {

// Indexed by the interval less one: intervals 1 and 2 give 8, 3 and 4 give 4, 5 and 6 give 2.
constexpr int32_t kLeastIndicesBySyncInterval[] = {8, 8, 4, 4, 2, 2};

struct DelayClass {
  int32_t max_delay;  // in pictures
  int32_t least_indices;
  int32_t spacing;
};
// The first class whose max_delay isn't exceeded applies, so a delay of 10 gives {24, 4, 2}.
// INT32_MAX in the last one makes sure that the search finds a class.
constexpr DelayClass kDelayClasses[] = {{8, 2, 1}, {24, 4, 2}, {INT32_MAX, 8, 4}};

bool IsGoodLongTerm(const ReferencePicture& picture) { return picture.is_long_term && picture.is_good; }

// Unmarks pictures that are gone already, too: a receiver that has lost frames holds stand-ins for them.
void UnmarkLatest(int32_t count, Marking& marking) {
  for (uint32_t difference = 0; difference < static_cast<uint32_t>(count); ++difference) {
    marking.push_back({.operation = MarkingOperation::kUnmarkShortTerm, .difference = difference});
  }
}

void Unmark(const ReferencePicture& held, const ReferencePicture& current, Marking& marking) {
  // With frame_num 10 now and 7 held, the difference is 2; ReferenceList gets 7 back as 10 - 1 -
  // 2.
  const uint32_t difference = current.frame_num - 1 - held.frame_num;
  marking.push_back({.operation = MarkingOperation::kUnmarkShortTerm, .difference = difference});
}

}  // namespace

void LongTermControl::SetSyncInterval(int32_t interval) {
  interval = std::clamp<int32_t>(interval, 1, std::size(kLeastIndicesBySyncInterval));
  // A full counter makes the next DecideP return true. The interval has to be clamped before, as
  // it indexes the table below.
  if (interval != settings_.sync_interval) settings_.sync_interval = sync_counter_ = interval;
  cur_ref_long_term_min = kLeastIndicesBySyncInterval[interval - 1];
}

void LongTermControl::AddFeedback(const PictureFeedback& feedback) {
  for (int32_t i = 0; i < feedback.count; ++i) {
    // With 30 entries waiting, four more go to slots 30, 31, 0 and 1, and the count stops at 32.
    const int32_t slot = (feedback_.count + i) % PictureFeedback::kCapacity;
    feedback_.numbers[slot] = feedback.numbers[i];
    feedback_.statuses[slot] = feedback.statuses[i];
  }
  feedback_.count = std::min(feedback_.count + feedback.count, PictureFeedback::kCapacity);
}

void LongTermControl::BeginPicture(int32_t number, bool intra) {
  // Only the first of a run of intra pictures moves the limit, so reports on it still count while
  // others follow. ApplyFeedback has to come after this, since it passes over numbers below the
  // limit.
  if (intra && !previous_was_intra_) {
    last_intra_number_ = number;
    for (ReferencePicture& picture : references_) picture.is_good = false;
  }
  previous_was_intra_ = intra;
  b_make_ltr = false;
  ApplyFeedback(number);
}

void LongTermControl::ApplyFeedback(int32_t current_number) {
  std::optional<int32_t> newest;
  for (int32_t i = 0; i < feedback_.count; ++i) {
    const int32_t number = feedback_.numbers[i];
    if (number < last_intra_number_) continue;
    // A report of a loss counts here too, as it tells the delay just as well.
    newest = std::max(newest.value_or(number), number);
    const Announcement& announcement = history_[number % history_.size()];
    // A slot is shared by numbers 100 apart, so the stored number has to match.
    if (announcement.number == number && number > last_reported_.number) last_reported_ = announcement;
    Confirm(number, feedback_.statuses[i] == 1);
  }
  feedback_.count = 0;
  if (newest && *newest < current_number) AdaptToDelay(current_number - *newest);
}

// Of the long-term pictures only the newest confirmed one stays good: the others' indices are free again.
void LongTermControl::Confirm(int32_t number, bool good) {
  ReferencePicture* picture =
      references_.Find([&](const ReferencePicture& held) { return held.number == number; });
  if (!picture) return;
  // Cleared first, so that the search for a rival can't return this very picture. Reports may come
  // out of order: a newer good long-term picture wins over this one.
  picture->is_good = false;
  ReferencePicture* rival = good && picture->is_long_term ? references_.Find(IsGoodLongTerm) : nullptr;
  if (rival && rival->number > number) return;
  if (rival) rival->is_good = false;
  picture->is_good = good;
}

void LongTermControl::AdaptToDelay(int32_t delay) {
  const DelayClass& found =
      *std::find_if(std::begin(kDelayClasses), std::end(kDelayClasses),
                    [&](const DelayClass& candidate) { return delay <= candidate.max_delay; });
  // The least size only grows here; SetSyncInterval alone brings it down again.
  cur_ref_long_term_min = std::max(cur_ref_long_term_min, found.least_indices);
  spacing_ = found.spacing;
  // Rounds down to 0 for short delays: then every picture is a long-term one.
  settings_.long_term_interval = spacing_ * cur_ref_long_term_min / (kMaxReferences - cur_ref_long_term_min);
}

bool LongTermControl::DecideP() {
  const bool sync = ++sync_counter_ >= settings_.sync_interval;
  if (sync) sync_counter_ = 0;

  const ReferencePicture* good = references_.Find(IsGoodLongTerm);
  // The limit must leave the good picture's index open: with the good one at index 5 and a least
  // size of 4, six indices stay in use.
  const int32_t index_count = std::max(good ? good->long_term_frame_idx + 1 : 0, cur_ref_long_term_min);
  if (index_count != cur_ref_long_term_max) long_term_counter_ = 0;
  cur_ref_long_term_max = index_count;

  // While the list isn't full, WantsLongTerm isn't called and its counter stands still.
  b_make_ltr = references_.full() && WantsLongTerm();
  // Makes the P picture after a long-term one a sync picture, even if this one was one too.
  if (b_make_ltr) sync_counter_ = settings_.sync_interval;
  return sync;
}

bool LongTermControl::WantsLongTerm() {
  // 64 bits, because the count is multiplied below and may run long without a reset.
  const int64_t count = long_term_counter_++;
  if (settings_.long_term_count < 2) return false;

  // While receivers still hold more long-term pictures than we need, the pictures are dealt out evenly over
  // the two kinds of places that they have.
  if (last_reported_.i_ltr_max > cur_ref_long_term_min) {
    // With a short-term share of 12 and a ring of 2, the whole is 14. The quotient stays the same
    // from count 0 to 1 and from 7 to 8, so those two of 14 pictures become long-term ones and the
    // other 12 don't.
    const int32_t short_term_share = (kMaxReferences - last_reported_.i_ltr_max) * spacing_;
    const int32_t whole = short_term_share + RingSizeBelow(last_reported_.i_ltr_max);
    return count * short_term_share / whole == (count + 1) * short_term_share / whole;
  }
  if (count < settings_.long_term_interval) return false;
  long_term_counter_ = 0;
  return true;
}

// Returns the least size, doubled as long as it stays below `count`.
int32_t LongTermControl::RingSizeBelow(int32_t count) const {
  // A least size of 2 and a count of 15 give 8. The result is below the count or is the least size
  // itself.
  int32_t size = cur_ref_long_term_min;
  while (2 * size < count) size *= 2;
  return size;
}

void LongTermControl::BeginIntraPeriod() {
  long_term_counter_ = 0;
  sync_counter_ = settings_.sync_interval;
}

void LongTermControl::MarkI(ReferencePicture& picture, Marking& marking) {
  const bool has_long_term = references_.Find([](const ReferencePicture& held) { return held.is_long_term; });
  if (settings_.long_term_count == 1 && has_long_term) return;
  cur_ref_long_term_max = settings_.long_term_count;
  // The limit comes first, since it opens the indices from which the last command takes one.
  AnnounceIndexCount(picture, marking);
  UnmarkLatest(kMaxReferences, marking);
  TakeLongTermIndex(cur_ref_long_term_max, marking);
}

void LongTermControl::MarkP(ReferencePicture& picture, Marking& marking) {
  if (settings_.long_term_count < 2) return;

  // Until the receivers confirm a picture that announced few long-term indices, they may hold more long-term
  // pictures than we do, and so have less room for short-term ones.
  const bool few_confirmed = references_.Find([&](const ReferencePicture& held) {
    // Pictures without an announcement have -1 and so don't count. An intra picture must have
    // announced one index fewer.
    return held.is_good && held.i_ltr_max > 0 && held.i_ltr_max + held.is_intra <= cur_ref_long_term_min;
  });
  if (!b_make_ltr && (few_confirmed || !references_.full())) return;
  const int32_t short_term_room =
      kMaxReferences - (few_confirmed ? cur_ref_long_term_min : last_reported_.i_ltr_max);
  // Short-term pictures are listed from the oldest on, so the first match is the oldest in the
  // room.
  const ReferencePicture* oldest_in_room = references_.Find([&](const ReferencePicture& held) {
    return !held.is_long_term && held.frame_num >= picture.frame_num - short_term_room;
  });

  if (!b_make_ltr) {
    if (!oldest_in_room) return;
    AnnounceIndexCount(picture, marking);
    // With room for 3 and frame_num 10, pictures 7 to 9 are in the room; without 7, the current
    // one fits in.
    Unmark(*oldest_in_room, picture, marking);
    return;
  }
  AnnounceIndexCount(picture, marking);
  if (oldest_in_room) {
    // Unmark only adds commands, so the list doesn't change under this loop.
    for (const ReferencePicture& held : references_) {
      if (!held.is_long_term && held.frame_num <= oldest_in_room->frame_num) Unmark(held, picture, marking);
    }
  } else {
    UnmarkLatest(cur_ref_long_term_max, marking);
  }
  // DecideP keeps cur_ref_long_term_max at or above the least size, so each index of this ring
  // lies below the announced limit.
  TakeLongTermIndex(RingSizeBelow(cur_ref_long_term_max), marking);
}

void LongTermControl::AnnounceIndexCount(ReferencePicture& picture, Marking& marking) {
  marking.push_back(
      {.operation = MarkingOperation::kLimitLongTerm, .index = static_cast<uint32_t>(cur_ref_long_term_max)});
  picture.i_ltr_max = cur_ref_long_term_max;
  history_[picture.number % history_.size()] = {picture.number, cur_ref_long_term_max};
}

// Passes over the index of the good picture.
void LongTermControl::TakeLongTermIndex(int32_t ring_size, Marking& marking) {
  const auto before = [&](int32_t index) { return (index + ring_size - 1) % ring_size; };
  // The ring may have shrunk since the last call, hence the remainder. With a ring of 4, next
  // index 0 and the good picture at 0, this takes 3 and leaves 2 for the next. One step is enough,
  // as Confirm lets only one long-term picture be good.
  int32_t index = next_index_ % ring_size;
  const ReferencePicture* good = references_.Find(IsGoodLongTerm);
  if (good && good->long_term_frame_idx == index) index = before(index);
  marking.push_back(
      {.operation = MarkingOperation::kCurrentToLongTerm, .index = static_cast<uint32_t>(index)});
  next_index_ = before(index);
}

}  // namespace VoctaRTC
