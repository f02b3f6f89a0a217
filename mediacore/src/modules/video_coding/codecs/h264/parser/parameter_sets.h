#pragma once

#include <array>
#include <cstdint>

#include "modules/video_coding/codecs/h264/parser/nal_unit.h"

// What slice headers and the reference model need of the parameter sets. Fields have the standard's names.
namespace VoctaRTC {

inline constexpr uint32_t kSpsIds = 32;
inline constexpr uint32_t kPpsIds = 256;

struct SPS_264 {
  // Reads up to the VUI.
  ParseResult Parse(VLC_264& in);

  uint32_t MaxFrameNum() const { return 1u << log2_max_frame_num; }
  bool HasChromaPlanes() const { return chroma_format_idc != 0 && !separate_colour_plane_flag; }

  bool valid = false;
  uint8_t profile_idc = 0;
  uint8_t level_idc = 0;
  uint32_t seq_parameter_set_id = 0;
  uint32_t chroma_format_idc = 1;
  bool separate_colour_plane_flag = false;
  uint32_t bit_depth_luma = 8;
  uint32_t bit_depth_chroma = 8;
  uint32_t log2_max_frame_num = 4;
  uint32_t pic_order_cnt_type = 0;
  uint32_t log2_max_pic_order_cnt_lsb = 4;
  uint32_t num_ref_frames = 0;
  bool gaps_in_frame_num_value_allowed_flag = false;
  uint32_t width_in_mbs = 0;
  uint32_t height_in_map_units = 0;
  bool frame_mbs_only_flag = true;
  int32_t width = 0;  // cropped
  int32_t height = 0;
};

struct PPS_264 {
  // Reads up to redundant_pic_cnt_present_flag.
  ParseResult Parse(VLC_264& in);

  bool valid = false;
  uint32_t pic_parameter_set_id = 0;
  uint32_t seq_parameter_set_id = 0;
  bool entropy_coding_mode_flag = false;
  bool bottom_field_pic_order_in_frame_present_flag = false;
  uint32_t slice_group_change_rate = 0;  // 0: the slice groups, if any, don't change
  std::array<uint32_t, 2> num_ref_idx_default_active = {1, 1};
  bool weighted_pred_flag = false;
  uint32_t weighted_bipred_idc = 0;
  int32_t pic_init_qp = 26;
  bool deblocking_filter_control_present_flag = false;
  bool redundant_pic_cnt_present_flag = false;
};

struct ParameterSets {
  std::array<SPS_264, kSpsIds> sps;
  std::array<PPS_264, kPpsIds> pps;
};

}  // namespace VoctaRTC
