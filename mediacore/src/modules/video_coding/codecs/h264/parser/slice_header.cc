/*
 * Reads an H.264 slice header field by field. No field has a fixed place, so Parse and its helpers
 * must run in bitstream order on one shared reader, and even unused fields are read to get past
 * them. Most read errors are left to the reader's state, which Parse checks before it trusts the
 * parameter sets and again at the end.
 */
#include "modules/video_coding/codecs/h264/parser/slice_header.h"

#include <bit>

namespace VoctaRTC {
namespace {

constexpr size_t kMaxListCommands = 16;
constexpr size_t kMaxMarkingCommands = 66;

}  // namespace

ParseResult Slice_264::Parse(const NALU_264& unit, const ParameterSets& sets) {
  VLC_264 in(unit.rbsp);
  is_idr = unit.nal_unit_type == kNalIdrSlice;
  is_reference = unit.nal_ref_idc != 0;
  in.ue();  // first_mb_in_slice
  type = static_cast<SliceType>(in.ue(9) % 5);
  if (type == SliceType::kSp || type == SliceType::kSi) return ParseResult::kOutOfScope;

  // The PPS goes first because it names the SPS. Both are copied, so the slice keeps its own sets
  // when the shared ones change.
  if (const PPS_264& named = sets.pps[in.ue(kPpsIds - 1)]; named.valid) pps = named;
  if (const SPS_264& named = sets.sps[pps.seq_parameter_set_id]; named.valid) sps = named;
  if (!in.ok() || !pps.valid || !sps.valid) return ParseResult::kMalformed;
  // These streams carry fields that the steps below don't read, or leave gaps in frame_num on
  // purpose, which PictureBuffer would take for losses.
  if (!sps.frame_mbs_only_flag || sps.pic_order_cnt_type == 1 || sps.gaps_in_frame_num_value_allowed_flag) {
    return ParseResult::kOutOfScope;
  }

  ParsePictureIdentity(in);
  if (type == SliceType::kB) in.flag();  // direct_spatial_mv_pred_flag
  // When the reader has already failed, the count means nothing, so parsing runs on and ends as
  // kMalformed.
  if (!HasOneActiveReference(in) && in.ok()) return ParseResult::kOutOfScope;
  ParseListCommands(in);
  if (type == SliceType::kP ? pps.weighted_pred_flag
                            : type == SliceType::kB && pps.weighted_bipred_idc == 1) {
    SkipWeights(in);
  }
  ParseMarking(in);
  ParseCodingTools(in);
  return in.ok() ? ParseResult::kOk : ParseResult::kMalformed;
}

void Slice_264::ParsePictureIdentity(VLC_264& in) {
  if (sps.separate_colour_plane_flag) in.u(2);  // colour_plane_id
  frame_num = in.u(sps.log2_max_frame_num);
  if (is_idr) in.ue();  // idr_pic_id
  if (sps.pic_order_cnt_type == 0) {
    pic_order_cnt_lsb = in.u(sps.log2_max_pic_order_cnt_lsb);
    if (pps.bottom_field_pic_order_in_frame_present_flag) in.se();  // delta_pic_order_cnt_bottom
  }
  if (pps.redundant_pic_cnt_present_flag) in.ue();  // redundant_pic_cnt
}

bool Slice_264::HasOneActiveReference(VLC_264& in) const {
  const bool overridden = ListCount() > 0 && in.flag();
  for (size_t list = 0; list < ListCount(); ++list) {
    if ((overridden ? 1 + in.ue(31) : pps.num_ref_idx_default_active[list]) > 1) return false;
  }
  return true;
}

void Slice_264::ParseListCommands(VLC_264& in) {
  // Goes through both lists, even those the slice type lacks, to clear commands left from the
  // slice parsed before.
  for (size_t list = 0; list < list_commands.size(); ++list) {
    list_commands[list].clear();
    if (list >= ListCount() || !in.flag()) continue;
    while (in.ok()) {
      const auto kind = static_cast<ListCommand::Kind>(in.ue(ListCommand::kEnd));
      if (kind == ListCommand::kEnd) break;
      list_commands[list].push_back({kind, in.ue()});
      // The 17th command fails the reader, which also ends the loop.
      if (list_commands[list].size() > kMaxListCommands) in.Fail();
    }
  }
}

void Slice_264::SkipWeights(VLC_264& in) const {
  // One round per list is enough, since HasOneActiveReference has ruled out more entries. Luma has
  // a weight and an offset, and the two chroma planes have four values together.
  const auto skip_if_present = [&](int values) {
    for (int i = in.flag() ? values : 0; i > 0; --i) in.se();
  };
  in.ue();                             // luma_log2_weight_denom
  if (sps.HasChromaPlanes()) in.ue();  // chroma_log2_weight_denom
  for (size_t list = 0; list < ListCount(); ++list) {
    skip_if_present(2);
    if (sps.HasChromaPlanes()) skip_if_present(4);
  }
}

void Slice_264::ParseMarking(VLC_264& in) {
  using Op = MarkingOperation;
  marking.clear();
  long_term_reference_flag = adaptive_ref_pic_marking_mode_flag = false;
  if (!is_reference) return;
  // An IDR picture has no commands, only the choice to become a long-term picture.
  if (is_idr) {
    in.flag();  // no_output_of_prior_pics_flag
    long_term_reference_flag = in.flag();
    return;
  }

  adaptive_ref_pic_marking_mode_flag = in.flag();
  while (adaptive_ref_pic_marking_mode_flag) {
    const auto operation =
        static_cast<MarkingOperation>(in.ue(static_cast<uint32_t>(Op::kCurrentToLongTerm)));
    if (operation == Op::kEnd) break;
    MarkingCommand& command = marking.emplace_back(MarkingCommand{operation});
    // kShortTermToLongTerm takes both values, the difference before the index.
    if (operation == Op::kUnmarkShortTerm || operation == Op::kShortTermToLongTerm)
      command.difference = in.ue();
    if (operation != Op::kUnmarkShortTerm && operation != Op::kUnmarkAll) command.index = in.ue();
    if (marking.size() > kMaxMarkingCommands) in.Fail();
  }
}

void Slice_264::ParseCodingTools(VLC_264& in) {
  if (pps.entropy_coding_mode_flag && type != SliceType::kI) in.ue();  // cabac_init_idc
  qp = pps.pic_init_qp + in.se(-128, 127);
  // The two offsets follow only when the filter isn't switched off by the value 1.
  if (pps.deblocking_filter_control_present_flag && in.ue() != 1) {  // disable_deblocking_filter_idc
    in.se();                                                         // slice_alpha_c0_offset_div2
    in.se();                                                         // slice_beta_offset_div2
  }
  if (const uint32_t rate = pps.slice_group_change_rate) {
    // The field's width depends on the picture size, rounded up to whole cycles. With 396 map
    // units and a rate of 100 that makes 4 cycles, and so 3 bits.
    const uint32_t cycles = (sps.width_in_mbs * sps.height_in_map_units + rate - 1) / rate;
    in.u(std::bit_width(cycles));  // slice_group_change_cycle
  }
}

}  // namespace VoctaRTC
