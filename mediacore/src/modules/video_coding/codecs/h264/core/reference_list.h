#pragma once

#include <cstdint>
#include <vector>

#include "modules/video_coding/codecs/h264/parser/marking.h"

namespace VoctaRTC {

struct ReferencePicture {
  int32_t number = 0;     // in the order of input; what receivers report
  int32_t frame_num = 0;  // counts references only, and doesn't wrap here
  bool is_intra = false;
  bool is_long_term = false;
  int32_t long_term_frame_idx = 0;
  bool is_good = false;    // the receivers have it
  int32_t i_ltr_max = -1;  // the count of long-term indices that its marking announced
};

// The encoder's model of the pictures that a decoder holds: long-term ones by their index, then short-term
// ones from the oldest on.
class ReferenceList {
 public:
  explicit ReferenceList(int32_t capacity) : capacity_(capacity) {}

  // Enters a coded picture as a decoder does, after the commands of its slice header.
  void Add(ReferencePicture picture, const Marking& marking);
  void Clear() { pictures_.clear(); }

  // Returns the first picture of which `condition` holds, or null.
  ReferencePicture* Find(auto condition) {
    for (ReferencePicture& picture : pictures_) {
      if (condition(picture)) return &picture;
    }
    return nullptr;
  }
  // Returns the newest picture, or the newest good one; null when there is none.
  const ReferencePicture* Nearest(bool only_good) const;

  bool empty() const { return pictures_.empty(); }
  bool full() const { return std::ssize(pictures_) >= capacity_; }
  auto begin() { return pictures_.begin(); }
  auto end() { return pictures_.end(); }

 private:
  void x264_adaptive_memory_management(const MarkingCommand& command, ReferencePicture& current);
  void RemoveLongTerm(uint32_t index);
  void Insert(const ReferencePicture& picture);

  const int32_t capacity_;
  std::vector<ReferencePicture> pictures_;
};

}  // namespace VoctaRTC
