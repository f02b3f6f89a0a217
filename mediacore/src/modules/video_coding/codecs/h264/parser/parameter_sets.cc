/*
 * Reads the two kinds of parameter sets, field by field in the order of the bitstream. Fields that
 * nobody needs are still read, because the place of each field depends on the lengths of those
 * before it. Limits are passed along with the reads, and the reader remembers a failure, so Parse
 * checks once at its end and sets `valid` by it.
 */
#include "modules/video_coding/codecs/h264/parser/parameter_sets.h"

#include <algorithm>
#include <bit>

#include "modules/video_coding/codecs/h264/parser/marking.h"

namespace VoctaRTC {
namespace {

constexpr uint8_t kBasicProfiles[] = {66, 77, 88};
constexpr uint8_t kHighProfiles[] = {100, 110, 122, 244, 44};
// Far beyond any level, and small enough for the arithmetic.
constexpr uint32_t kMaxSideInMbs = 4096;

template <size_t N>
bool Contains(const uint8_t (&profiles)[N], uint8_t profile) {
  return std::count(profiles, profiles + N, profile);
}

// Each delta changes the scale modulo 256. A scale of 0 ends the list early, with no more deltas
// in the stream: a first delta of -8 does so at once, as the scale starts at 8.
void SkipScalingList(VLC_264& in, int size) {
  for (int i = 0, scale = 8; i < size && scale != 0; ++i) scale = (scale + in.se(-128, 127) + 256) % 256;
}

// Only the high profiles carry these fields. For the others the defaults stand: 4:2:0 with 8 bits.
void ParseSampleFormat(VLC_264& in, SPS_264& sps) {
  sps.chroma_format_idc = in.ue(3);
  if (sps.chroma_format_idc == 3) sps.separate_colour_plane_flag = in.flag();
  sps.bit_depth_luma = 8 + in.ue(8);
  sps.bit_depth_chroma = 8 + in.ue(8);
  in.flag();  // qpprime_y_zero_transform_bypass_flag
  if (!in.flag()) return;
  for (int list = 0; list < (sps.chroma_format_idc == 3 ? 12 : 8); ++list) {
    // The first six lists are for 4x4 blocks, the others for 8x8 blocks.
    if (in.flag()) SkipScalingList(in, list < 6 ? 16 : 64);
  }
}

void ParsePictureOrder(VLC_264& in, SPS_264& sps) {
  sps.pic_order_cnt_type = in.ue(2);
  if (sps.pic_order_cnt_type == 0) sps.log2_max_pic_order_cnt_lsb = 4 + in.ue(12);
  // Type 2 has no fields of its own, and only type 1 goes on from here.
  if (sps.pic_order_cnt_type != 1) return;
  in.flag();  // delta_pic_order_always_zero_flag
  in.se();    // offset_for_non_ref_pic
  in.se();    // offset_for_top_to_bottom_field
  for (uint32_t offsets = in.ue(255); offsets > 0; --offsets) in.se();
}

// 1920x1080 is coded as 120 by 68 macroblocks, which makes 1920x1088. Cropping 4 units of 2 rows
// at the bottom gives 1080.
void ParseSize(VLC_264& in, SPS_264& sps) {
  sps.width_in_mbs = 1 + in.ue(kMaxSideInMbs);
  sps.height_in_map_units = 1 + in.ue(kMaxSideInMbs);
  sps.frame_mbs_only_flag = in.flag();
  if (!sps.frame_mbs_only_flag) in.flag();  // mb_adaptive_frame_field_flag
  in.flag();                                // direct_8x8_inference_flag
  sps.width = 16 * sps.width_in_mbs;
  // Where fields are possible, a map unit covers two rows of macroblocks in the frame.
  sps.height = 16 * sps.height_in_map_units * (2 - sps.frame_mbs_only_flag);
  if (!in.flag()) return;
  // Cropped on the left, the right, the top, the bottom.
  for (int32_t* side : {&sps.width, &sps.width, &sps.height, &sps.height})
    *side -= 2 * in.ue(16 * kMaxSideInMbs);
}

void ParseSliceGroups(VLC_264& in, uint32_t groups, PPS_264& pps) {
  // Type 1 has nothing more to read, as its pattern follows from the number of groups.
  switch (in.ue(6)) {
    case 0:  // run lengths
      for (uint32_t i = 0; i < groups; ++i) in.ue();
      break;
    case 2:  // corners of rectangles
      for (uint32_t i = 0; i < 2 * (groups - 1); ++i) in.ue();
      break;
    case 3:
    case 4:
    case 5:
      in.flag();  // slice_group_change_direction_flag
      pps.slice_group_change_rate = 1 + in.ue(kMaxSideInMbs * kMaxSideInMbs);
      break;
    case 6:  // each map unit's group
      // The count comes from the stream and can reach 2^32, hence the 64 bits and the look at ok()
      // in each round. A group's number takes as many bits as the highest one: 2 bits for 3
      // groups.
      for (uint64_t units = uint64_t{1} + in.ue(); units > 0 && in.ok(); --units)
        in.u(std::bit_width(groups - 1));
      break;
  }
}

}  // namespace

ParseResult SPS_264::Parse(VLC_264& in) {
  profile_idc = in.u(8);
  in.u(8);  // constraint flags
  level_idc = in.u(8);
  // The limits on the ids keep them inside the tables of ParameterSets, which are indexed by them.
  seq_parameter_set_id = in.ue(kSpsIds - 1);
  if (Contains(kHighProfiles, profile_idc)) {
    ParseSampleFormat(in, *this);
  } else if (!Contains(kBasicProfiles, profile_idc)) {
    // The profile decides whether the sample format follows, so with an unknown one the place of
    // the next field is unknown too.
    return ParseResult::kMalformed;
  }
  log2_max_frame_num = 4 + in.ue(12);
  ParsePictureOrder(in, *this);
  num_ref_frames = in.ue(kMaxReferences);
  gaps_in_frame_num_value_allowed_flag = in.flag();
  ParseSize(in, *this);
  in.flag();  // vui_parameters_present_flag

  valid = in.ok();
  return valid ? ParseResult::kOk : ParseResult::kMalformed;
}

ParseResult PPS_264::Parse(VLC_264& in) {
  // The SPS is only named here, not looked up, so a PPS can be read before its SPS has come.
  pic_parameter_set_id = in.ue(kPpsIds - 1);
  seq_parameter_set_id = in.ue(kSpsIds - 1);
  entropy_coding_mode_flag = in.flag();
  bottom_field_pic_order_in_frame_present_flag = in.flag();
  if (const uint32_t groups = 1 + in.ue(7); groups > 1) ParseSliceGroups(in, groups, *this);
  for (uint32_t& count : num_ref_idx_default_active) count = 1 + in.ue(31);
  weighted_pred_flag = in.flag();
  weighted_bipred_idc = in.u(2);
  pic_init_qp = 26 + in.se(-128, 127);
  in.se();  // pic_init_qs_minus26
  in.se();  // chroma_qp_index_offset
  deblocking_filter_control_present_flag = in.flag();
  in.flag();  // constrained_intra_pred_flag
  redundant_pic_cnt_present_flag = in.flag();
  valid = in.ok();
  return valid ? ParseResult::kOk : ParseResult::kMalformed;
}

}  // namespace VoctaRTC
