#pragma once

#include <cstdint>
#include <vector>

#include "modules/video_coding/codecs/h264/parser/slice_header.h"

namespace VoctaRTC {

struct Picture_264 {
  static constexpr uint32_t kNoFrameId = -3;

  bool decodable = false;
  bool long_term = false;
  uint32_t long_term_frame_idx = 0;
  int32_t frame_num = 0;
  int64_t poc = 0;
  uint32_t frame_id = kNoFrameId;  // the caller's number
  bool current = false;            // of the latest access unit
};

// The reference pictures that a decoder holds after the access units so far, and whether it got each of them
// right. A copy is a whole snapshot.
class PictureBuffer {
 public:
  // Starts an access unit, and enters stand-ins for reference pictures that were lost before it. Returns
  // false when the unit can't belong to the stream so far: then the other steps are left out.
  bool Begin(const Slice_264& slice, Picture_264* picture);
  // Returns the first entry of reference list 0 or 1, or null when there is none or a command names a missing
  // picture.
  const Picture_264* FirstReference(const Slice_264& slice, int64_t poc, size_t list) const;
  // Carries out the marking and keeps the picture, if it's a reference. Returns false when there is no room.
  bool update_DPB(const Slice_264& slice, Picture_264 picture);

  // These take what only the decoder can know.
  void MarkCurrentDamaged();
  void MarkEarlierDamaged();

 private:
  using List = std::vector<const Picture_264*>;

  // What the picture order of the next picture is reckoned from.
  struct Order {
    int64_t prev_msb = 0;
    int64_t prev_lsb = 0;
    int64_t prev_frame_num_offset = 0;
    int32_t prev_frame_num = -1;
  };

  int64_t NextPoc(const Slice_264& slice);
  bool check_DPB(const Slice_264& slice);
  void reinit_Parser();
  bool FillGap(const Slice_264& slice);
  List DefaultList(const Slice_264& slice, int64_t poc, size_t list) const;
  const Picture_264* Find(auto condition) const;
  void Apply(const MarkingCommand& command, const Slice_264& slice, Picture_264& current);
  void SlideWindow(size_t capacity);
  bool Store(const Picture_264& picture);

  std::vector<Picture_264> pictures_;  // the short-term ones among them in decoding order
  int32_t prev_ref_frame_num_ = -1;
  int32_t width_ = 0;
  int32_t height_ = 0;
  Order order_;
  bool order_restarts_ = false;  // the last marking had kUnmarkAll
};

}  // namespace VoctaRTC
