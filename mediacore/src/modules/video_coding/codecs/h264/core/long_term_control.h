#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "modules/video_coding/codecs/h264/core/reference_list.h"

namespace VoctaRTC {

struct LongTermSettings {
  int32_t sync_interval = 5;        // "syncinterval": P pictures from one sync picture to the next
  int32_t long_term_count = 15;     // "bcmltnum": the long-term indices that an I picture opens
  int32_t long_term_interval = 64;  // "bcmltinterval": P pictures between long-term ones, at first
};

// What receivers have said of up to 32 pictures.
struct PictureFeedback {
  static constexpr int32_t kCapacity = 32;

  int32_t count = 0;
  std::array<int32_t, kCapacity> numbers{};
  std::array<int32_t, kCapacity> statuses{};  // 1: decoded well
};

// Lets a stream survive loss without key frames. A P picture predicts from the one before it, except for a
// sync picture, which predicts from the nearest that the receivers have confirmed. To have such a picture at
// hand when its confirmation comes, pictures are kept as long-term references, in a ring of indices that
// grows with the delay of the reports.
//
// For each picture: BeginPicture; for a P picture that isn't dropped DecideP; then MarkI or MarkP.
class LongTermControl {
 public:
  LongTermControl(const LongTermSettings& settings, ReferenceList& references)
      : settings_(settings), references_(references) {}

  // The interval is 1 to 6. A change makes the next P picture a sync picture. Also resets the ring's least
  // size.
  void SetSyncInterval(int32_t interval);
  // The feedback waits for the next picture. Beyond 32 entries, the first are overwritten.
  void AddFeedback(const PictureFeedback& feedback);

  // The first intra picture after others makes all earlier confirmations void.
  void BeginPicture(int32_t number, bool intra);
  // Returns whether the picture is a sync picture.
  bool DecideP();
  // Called for an IDR picture too, whose marking isn't written.
  void BeginIntraPeriod();
  void MarkI(ReferencePicture& picture, Marking& marking);
  void MarkP(ReferencePicture& picture, Marking& marking);

 private:
  // A picture whose marking set the count of long-term indices.
  struct Announcement {
    int32_t number = 0;
    int32_t i_ltr_max = 0;
  };

  void ApplyFeedback(int32_t current_number);
  void Confirm(int32_t number, bool good);
  void AdaptToDelay(int32_t delay);
  bool WantsLongTerm();
  int32_t RingSizeBelow(int32_t count) const;
  void AnnounceIndexCount(ReferencePicture& picture, Marking& marking);
  void TakeLongTermIndex(int32_t ring_size, Marking& marking);

  LongTermSettings settings_;
  ReferenceList& references_;
  PictureFeedback feedback_;

  bool previous_was_intra_ = false;
  int32_t last_intra_number_ = 0;
  int32_t sync_counter_ = 0;
  int32_t long_term_counter_ = 0;  // P pictures since the last long-term one
  bool b_make_ltr = false;

  int32_t cur_ref_long_term_max = 0;  // long-term indices in use
  int32_t cur_ref_long_term_min = 1;
  int32_t spacing_ = 0;
  int32_t next_index_ = 0;  // counts down

  std::array<Announcement, 100> history_;  // by number
  Announcement last_reported_;             // the newest that the receivers are known to have seen
};

}  // namespace VoctaRTC
