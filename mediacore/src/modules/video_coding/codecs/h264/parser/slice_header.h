#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "modules/video_coding/codecs/h264/parser/marking.h"
#include "modules/video_coding/codecs/h264/parser/parameter_sets.h"

namespace VoctaRTC {

enum class SliceType : uint32_t { kP = 0, kB = 1, kI = 2, kSp = 3, kSi = 4 };

// Moves one picture to the next place of a reference list.
struct ListCommand {
  enum Kind : uint32_t { kSubtract = 0, kAdd = 1, kLongTerm = 2, kEnd = 3 };

  Kind kind;
  uint32_t value;  // abs_diff_pic_num_minus1 or long_term_pic_num

  bool operator==(const ListCommand&) const = default;
};

// A slice header of a progressive stream with one active reference in each list. Fields have the standard's
// names.
struct Slice_264 {
  // Where a parameter set is unknown, that of the slice parsed before is kept.
  ParseResult Parse(const NALU_264& unit, const ParameterSets& sets);

  // Reference lists: none for I, one for P, two for B.
  size_t ListCount() const { return type == SliceType::kB ? 2 : type == SliceType::kP; }

  SPS_264 sps;
  PPS_264 pps;
  bool is_idr = false;
  bool is_reference = false;
  SliceType type = SliceType::kI;
  uint32_t frame_num = 0;
  uint32_t pic_order_cnt_lsb = 0;
  std::array<std::vector<ListCommand>, 2> list_commands;
  bool long_term_reference_flag = false;
  bool adaptive_ref_pic_marking_mode_flag = false;
  Marking marking;
  int32_t qp = 0;

 private:
  void ParsePictureIdentity(VLC_264& in);
  bool HasOneActiveReference(VLC_264& in) const;
  void ParseListCommands(VLC_264& in);
  void SkipWeights(VLC_264& in) const;
  void ParseMarking(VLC_264& in);
  void ParseCodingTools(VLC_264& in);
};

}  // namespace VoctaRTC
