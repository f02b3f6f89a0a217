/*
 * Replays marking commands on a list of held pictures, so that the sender knows what a decoder
 * still has. Add runs the commands, inserts the picture and then makes room, in that order. Insert
 * puts long-term pictures first by index and appends short-term ones, so the first short-term
 * picture is the oldest.
 */
#include "modules/video_coding/codecs/h264/core/reference_list.h"

#include <algorithm>

namespace VoctaRTC {

void ReferenceList::Add(ReferencePicture picture, const Marking& marking) {
  // Works on Add's own copy of the picture, which a command may turn into a long-term one before
  // it's inserted.
  for (const MarkingCommand& command : marking) x264_adaptive_memory_management(command, picture);
  Insert(picture);
  if (std::ssize(pictures_) <= capacity_) return;
  const auto oldest =
      std::find_if(begin(), end(), [](const ReferencePicture& held) { return !held.is_long_term; });
  if (oldest != end()) pictures_.erase(oldest);
}

// Compares numbers, since the list isn't in input order. The pointer holds only until the list
// changes.
const ReferencePicture* ReferenceList::Nearest(bool only_good) const {
  const ReferencePicture* nearest = nullptr;
  for (const ReferencePicture& picture : pictures_) {
    if ((picture.is_good || !only_good) && (!nearest || picture.number > nearest->number)) nearest = &picture;
  }
  return nearest;
}

void ReferenceList::x264_adaptive_memory_management(const MarkingCommand& command,
                                                    ReferencePicture& current) {
  const auto is_named = [&](const ReferencePicture& picture) {
    // In 64 bits a difference beyond the start goes negative and names nothing: frame_num 3 and
    // difference 5 give -3.
    return !picture.is_long_term && picture.frame_num == int64_t{current.frame_num} - 1 - command.difference;
  };
  const auto make_long_term = [&](ReferencePicture& picture) {
    picture.is_long_term = true;
    picture.long_term_frame_idx = command.index;
  };

  switch (command.operation) {
    case MarkingOperation::kUnmarkShortTerm:
      std::erase_if(pictures_, is_named);
      break;
    case MarkingOperation::kUnmarkLongTerm:
      RemoveLongTerm(command.index);
      break;
    case MarkingOperation::kShortTermToLongTerm:
      // Frees the index before the search, as erasing would invalidate the iterator found.
      RemoveLongTerm(command.index);
      if (const auto named = std::find_if(begin(), end(), is_named); named != end()) {
        make_long_term(*named);
        std::rotate(begin(), named, named + 1);
      }
      break;
    case MarkingOperation::kLimitLongTerm:
      // The index is a count here: 4 keeps indices 0 to 3.
      for (uint32_t index = command.index; index < kMaxReferences; ++index) RemoveLongTerm(index);
      break;
    case MarkingOperation::kUnmarkAll:
      Clear();
      current.frame_num = 0;
      break;
    case MarkingOperation::kCurrentToLongTerm:
      // No two pictures may share an index, so the earlier holder goes first.
      RemoveLongTerm(command.index);
      make_long_term(current);
      break;
    case MarkingOperation::kEnd:
      break;
  }
}

void ReferenceList::RemoveLongTerm(uint32_t index) {
  std::erase_if(pictures_, [&](const ReferencePicture& picture) {
    return picture.is_long_term && picture.long_term_frame_idx == int64_t{index};
  });
}

void ReferenceList::Insert(const ReferencePicture& picture) {
  // Index 2 goes between 0 and 3. For a short-term picture nothing matches, so it goes to the end.
  const auto place = std::find_if(begin(), end(), [&](const ReferencePicture& held) {
    return picture.is_long_term &&
           (!held.is_long_term || held.long_term_frame_idx > picture.long_term_frame_idx);
  });
  pictures_.insert(place, picture);
}

}  // namespace VoctaRTC
