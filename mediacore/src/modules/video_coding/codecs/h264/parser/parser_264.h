#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common_rtp/rtp_records.h"
#include "modules/video_coding/codecs/h264/parser/picture_buffer.h"
#include "modules/video_coding/codecs/h264/parser/reference_sei.h"

namespace VoctaRTC {

// Follows an Annex B stream, one access unit after the other, with a model of the decoder's reference
// pictures, and tells whether a picture will come out right after whatever was lost before it. It reads
// parameter sets, slice headers and our reference SEI, never picture data.
//
// Fields, picture order type 1, SP and SI slices, allowed gaps in frame_num and several active references are
// out of its scope: such an access unit counts as decodable and leaves the model alone.
class Parser_264 {
 public:
  // `frame_id` is the sender's number of this picture. With `tentative`, an undecodable one leaves the model
  // as it was, and may be offered again later.
  bool IsDecodable(std::span<const uint8_t> access_unit, uint32_t frame_id, bool tentative);

  // For a sender: puts the access unit into `out`, behind a reference SEI if it predicts from others. Returns
  // the length.
  uint32_t AddRefSEI(std::vector<uint8_t>* out, std::span<const uint8_t> access_unit, uint32_t frame_id);

  // What follows is about the last access unit.
  // The QP of its last slice; -1 when it was undecodable.
  int32_t GetQp() const { return qp_; }
  // One fragment for each unit, from its header on.
  const RTPFragmentationHeader& nal_units() const { return nal_units_; }
  // The last slice, as far as it was read.
  const Slice_264& slice() const { return slice_; }
  bool out_of_scope() const { return result_ == ParseResult::kOutOfScope; }

  // The decoder didn't take it after all. May only follow a tentative IsDecodable.
  void Revert();
  // The decoder found it damaged: so is all that predicts from it.
  void MarkDamaged();
  // The decoder has given up the pictures before it.
  void MarkEarlierDamaged() { buffer_.MarkEarlierDamaged(); }
  void MarkAllDamaged();

 private:
  ParseResult parse_head(std::span<const uint8_t> access_unit);
  ParseResult Interpret();
  bool Track(uint32_t frame_id, SEI_264* references);
  bool reorder_Ref(int64_t poc, SEI_264* references) const;

  ParameterSets sets_;
  PictureBuffer buffer_;
  PictureBuffer saved_buffer_;

  NALU_264 unit_;
  Slice_264 slice_;
  SEI_264 sei_;
  RTPFragmentationHeader nal_units_;
  ParseResult result_ = ParseResult::kOk;
  bool tracked_ = false;  // it has entered the model
  int32_t qp_ = -1;
};

}  // namespace VoctaRTC
