#include "modules/rtp_rtcp/formats/h264_sps_parser.h"

#include <algorithm>
#include <vector>

#include "system_wrappers/containers/bit_buffer.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kProfilesWithChromaFormat[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134};

enum ChromaFormat : uint32_t { kMonochrome = 0, k420 = 1, k422 = 2, k444 = 3 };

std::vector<uint8_t> WithoutEmulationPrevention(std::span<const uint8_t> bytes) {
  std::vector<uint8_t> plain;
  plain.reserve(bytes.size());
  int zeros = 0;
  for (const uint8_t byte : bytes) {
    if (zeros < 2 || byte != 3) plain.push_back(byte);
    zeros = byte == 0 ? zeros + 1 : 0;
  }
  return plain;
}

// Past the end, every field reads as 0 and ok() turns false.
class FieldReader {
 public:
  explicit FieldReader(std::span<const uint8_t> bytes) : bits_(bytes) {}

  uint32_t Bits(size_t count) {
    uint32_t value;
    ok_ = ok_ && bits_.ReadBits(&value, count);
    return ok_ ? value : 0;
  }
  uint32_t Golomb() {
    uint32_t value;
    ok_ = ok_ && bits_.ReadExponentialGolomb(&value);
    return ok_ ? value : 0;
  }
  void SkipGolombs(uint32_t count) {
    for (; count > 0 && ok_; --count) Golomb();
  }
  bool ok() const { return ok_; }

 private:
  BitBuffer bits_;
  bool ok_ = true;
};

struct Format {
  uint32_t chroma = k420;
  bool separate_colour_planes = false;
  bool has_scaling_lists = false;
};

Format ReadFormat(FieldReader& reader) {
  const uint32_t profile = reader.Bits(8);
  reader.Bits(16);  // constraints, level
  reader.Golomb();  // seq_parameter_set_id
  Format format;
  if (std::ranges::count(kProfilesWithChromaFormat, profile) == 0) return format;
  format.chroma = reader.Golomb();
  format.separate_colour_planes = format.chroma == k444 && reader.Bits(1);
  reader.SkipGolombs(2);  // bit depths
  reader.Bits(1);         // qpprime_y_zero_transform_bypass_flag
  format.has_scaling_lists = reader.Bits(1) && reader.Bits(format.chroma == k444 ? 12 : 8);
  return format;
}

void SkipPictureOrder(FieldReader& reader) {
  reader.Golomb();  // log2_max_frame_num_minus4
  const uint32_t type = reader.Golomb();
  if (type == 0) reader.Golomb();  // log2_max_pic_order_cnt_lsb_minus4
  if (type != 1) return;
  reader.Bits(1);                       // delta_pic_order_always_zero_flag
  reader.SkipGolombs(2);                // offsets for non-reference pictures and fields
  reader.SkipGolombs(reader.Golomb());  // offsets of the cycle's reference frames
}

}  // namespace

bool H264SpsParser::Parse() {
  const std::vector<uint8_t> bytes = WithoutEmulationPrevention(sps_);
  FieldReader reader(bytes);
  const Format format = ReadFormat(reader);
  if (format.has_scaling_lists) {
    LogMessage(nullptr, 0, kLogWarning).stream() << "SPS contains scaling lists, which are unsupported.";
    return false;
  }
  SkipPictureOrder(reader);
  reader.Golomb();  // max_num_ref_frames
  reader.Bits(1);   // gaps_in_frame_num_value_allowed_flag
  const uint32_t macroblocks_across = reader.Golomb() + 1;
  const uint32_t map_units_down = reader.Golomb() + 1;
  const uint32_t fields = 2 - reader.Bits(1);
  reader.Bits(fields);  // mb_adaptive_frame_field_flag with two fields; direct_8x8_inference_flag
  uint32_t crop_across = 0;
  uint32_t crop_down = 0;
  if (reader.Bits(1)) {
    crop_across = reader.Golomb() + reader.Golomb();
    crop_down = reader.Golomb() + reader.Golomb();
  }
  if (!reader.ok()) return false;

  // Unlike the standard, this doesn't double the vertical cropping of interlaced colour pictures again.
  if (format.separate_colour_planes || format.chroma == kMonochrome) crop_down *= fields;
  if (format.chroma == k420 || format.chroma == k422) crop_across *= 2;
  if (format.chroma == k420) crop_down *= 2;
  width_ = static_cast<uint16_t>(16 * macroblocks_across - crop_across);
  height_ = static_cast<uint16_t>(16 * fields * map_units_down - crop_down);
  return true;
}

}  // namespace VoctaRTC
