/*
 * Judges access units by a model of the reference pictures. Both entry points, IsDecodable for
 * receivers and AddRefSEI for senders, run parse_head, which takes in parameter sets, slices and
 * SEI, and then Track, which enters the picture into the buffer. Parameter sets last from one
 * access unit to the next, while the slice, the SEI and the list of units are about the latest
 * one. Revert and MarkDamaged rely on the result and `tracked_` that this latest one left behind.
 */
#include "modules/video_coding/codecs/h264/parser/parser_264.h"

namespace VoctaRTC {
namespace {

// Parses into a fresh set, so a malformed one leaves the table's entry as it was, and fields that
// are absent get their defaults.
template <typename Set, size_t N>
ParseResult ParseInto(std::array<Set, N>& table, uint32_t Set::*id, const NALU_264& unit) {
  VLC_264 in(unit.rbsp);
  Set set;
  const ParseResult result = set.Parse(in);
  if (result == ParseResult::kOk) table[set.*id] = set;
  return result;
}

}  // namespace

bool Parser_264::IsDecodable(std::span<const uint8_t> access_unit, uint32_t frame_id, bool tentative) {
  result_ = parse_head(access_unit);
  if (out_of_scope()) return true;
  qp_ = -1;
  if (result_ != ParseResult::kOk) return false;

  // The copy has to come before Track, which enters undecodable pictures as well.
  if (tentative) saved_buffer_ = buffer_;
  SEI_264 references;
  if (Track(frame_id, &references)) {
    qp_ = slice_.qp;
    return true;
  }
  if (tentative) Revert();
  return false;
}

void Parser_264::Revert() {
  // Without a good parse no copy was made for this access unit, and saved_buffer_ may be from a
  // much earlier one.
  if (result_ == ParseResult::kOk) buffer_ = saved_buffer_;
  tracked_ = false;
}

uint32_t Parser_264::AddRefSEI(std::vector<uint8_t>* out, std::span<const uint8_t> access_unit,
                               uint32_t frame_id) {
  // `access_unit` must not point into `out`, which is emptied before the bytes are copied.
  out->clear();
  result_ = parse_head(access_unit);
  SEI_264 references;
  if (result_ == ParseResult::kOk) {
    if (Track(frame_id, &references) && slice_.type != SliceType::kI) references.generate_SEI(out);
    qp_ = slice_.qp;
  }

  // The SEI goes in front, so all fragments move back by its length. One of 13 bytes becomes a
  // fragment at offset 4 with length 9, as fragments leave out the start code.
  if (const uint32_t sei_length = out->size()) {
    auto& fragments = nal_units_.fragments;
    for (auto& fragment : fragments) fragment.offset += sei_length;
    const uint32_t offset = kStartCode.size();
    fragments.insert(fragments.begin(), {.offset = offset, .length = sei_length - offset});
  }
  out->insert(out->end(), access_unit.begin(), access_unit.end());
  return out->size();
}

void Parser_264::MarkDamaged() {
  if (tracked_) buffer_.MarkCurrentDamaged();
}

void Parser_264::MarkAllDamaged() {
  buffer_.MarkEarlierDamaged();
  buffer_.MarkCurrentDamaged();
}

// The list of units is whole even when the stream is out of scope: a sender makes its packets by it.
ParseResult Parser_264::parse_head(std::span<const uint8_t> access_unit) {
  nal_units_.fragments.clear();
  slice_.sps.valid = slice_.pps.valid = false;
  sei_ = {};
  tracked_ = false;

  ParseResult result = ParseResult::kOk;
  for (auto rest = access_unit; !rest.empty() && result != ParseResult::kMalformed;) {
    const auto unit = TakeNalUnit(rest);
    // An empty unit fails here too, so bytes without a start code end the loop.
    if (!unit_.Read(unit)) return ParseResult::kMalformed;
    nal_units_.fragments.push_back({.offset = static_cast<uint32_t>(unit.data() - access_unit.data()),
                                    .length = static_cast<uint32_t>(unit.size())});
    if (result == ParseResult::kOk) result = Interpret();
  }
  // The flag was cleared above. Parameter sets that come without a slice are stored, yet the
  // access unit counts as malformed.
  const bool has_slice = slice_.sps.valid;
  return result == ParseResult::kOk && !has_slice ? ParseResult::kMalformed : result;
}

ParseResult Parser_264::Interpret() {
  switch (unit_.nal_unit_type) {
    case kNalSlice:
    case kNalIdrSlice:
      return slice_.Parse(unit_, sets_);
    case kNalSps:
      return ParseInto(sets_.sps, &SPS_264::seq_parameter_set_id, unit_);
    case kNalPps:
      return ParseInto(sets_.pps, &PPS_264::pic_parameter_set_id, unit_);
    case kNalSei:
      sei_.InterpretSEI(unit_.rbsp);
      break;
  }
  return ParseResult::kOk;
}

// Enters the picture, decodable or not, and returns which.
bool Parser_264::Track(uint32_t frame_id, SEI_264* references) {
  Picture_264 picture = {.frame_id = frame_id};
  // Begin comes first, because reorder_Ref needs the picture order count that it fills in.
  // update_DPB comes last, because its marking may remove the very picture that this one predicts
  // from.
  if (!buffer_.Begin(slice_, &picture)) return false;
  picture.decodable = reorder_Ref(picture.poc, references);
  tracked_ = true;
  return buffer_.update_DPB(slice_, picture) && picture.decodable;
}

// Whether the references are there, decodable, and those that the sender names.
bool Parser_264::reorder_Ref(int64_t poc, SEI_264* references) const {
  if (slice_.type == SliceType::kI) return true;
  for (size_t list = 0; list < slice_.ListCount(); ++list) {
    const Picture_264* reference = buffer_.FirstReference(slice_, poc, list);
    if (!reference || !reference->decodable) return false;
    references->frame_ids[list] = reference->frame_id;
  }
  // frame_num repeats after MaxFrameNum pictures, so a long loss can go unseen by it; the sender's
  // numbers reveal it. A list that the SEI doesn't name isn't compared.
  for (size_t list = 0; list < sei_.frame_ids.size(); ++list) {
    if (sei_.frame_ids[list] && sei_.frame_ids[list] != references->frame_ids[list]) return false;
  }
  return true;
}

}  // namespace VoctaRTC
