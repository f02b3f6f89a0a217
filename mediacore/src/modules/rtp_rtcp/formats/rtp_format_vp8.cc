#include "modules/rtp_rtcp/formats/rtp_format_vp8.h"

#include <algorithm>

#include "system_wrappers/containers/bit_buffer.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// The descriptor's first byte.
constexpr uint8_t kExtendedBit = 0x80;
constexpr uint8_t kNonReferenceBit = 0x20;
constexpr uint8_t kStartBit = 0x10;
constexpr uint8_t kPartitionMask = 0x0F;
constexpr int kMaxPartition = 8;
// Its second byte says which fields follow.
constexpr uint8_t kHasPictureId = 0x80;
constexpr uint8_t kHasTl0PicIdx = 0x40;
constexpr uint8_t kHasTemporalIdx = 0x20;
constexpr uint8_t kHasKeyIdx = 0x10;
// Within the fields.
constexpr uint8_t kLongPictureIdBit = 0x80;
constexpr uint8_t kLayerSyncBit = 0x20;
constexpr uint8_t kKeyIdxMask = 0x1F;

constexpr size_t kKeyFrameHeaderSize = 10;

bool ReadExtension(BitBuffer& reader, RTPVideoHeaderVP8& header) {
  uint8_t fields;
  uint8_t byte;
  if (!reader.ReadUInt8(&fields)) return false;
  if (fields & kHasPictureId) {
    uint32_t is_long;
    uint32_t id;
    if (!reader.ReadBits(&is_long, 1) || !reader.ReadBits(&id, is_long ? 15 : 7)) return false;
    header.picture_id = static_cast<int16_t>(id);
  }
  if (fields & kHasTl0PicIdx) {
    if (!reader.ReadUInt8(&byte)) return false;
    header.tl0_pic_idx = byte;
  }
  if (!(fields & (kHasTemporalIdx | kHasKeyIdx))) return true;
  if (!reader.ReadUInt8(&byte)) return false;
  if (fields & kHasTemporalIdx) {
    header.temporal_idx = byte >> 6;
    header.layer_sync = byte & kLayerSyncBit;
  }
  if (fields & kHasKeyIdx) header.key_idx = byte & kKeyIdxMask;
  return true;
}

uint16_t ReadDimension(const uint8_t* field) { return (field[1] << 8 | field[0]) & 0x3FFF; }

}  // namespace

RtpFormatVp8::RtpFormatVp8(std::span<const uint8_t> frame, const RTPVideoHeaderVP8& header,
                           int32_t max_payload_length)
    : rest_(frame) {
  Describe(header);
  room_ = max_payload_length - static_cast<int64_t>(descriptor_length_);
  if (room_ < 1) return;
  for (size_t bytes = frame.size(); bytes > 0; bytes -= FragmentSize(bytes)) ++packets_left_;
}

void RtpFormatVp8::Describe(const RTPVideoHeaderVP8& header) {
  uint8_t& fields = descriptor_[1];
  size_t length = 2;
  if (header.picture_id != kNoPictureId) {
    fields |= kHasPictureId;
    if (header.picture_id & 0x7F80) descriptor_[length++] = kLongPictureIdBit | header.picture_id >> 8;
    descriptor_[length++] = static_cast<uint8_t>(header.picture_id);
  }
  if (header.tl0_pic_idx != kNoTl0PicIdx) {
    fields |= kHasTl0PicIdx;
    descriptor_[length++] = static_cast<uint8_t>(header.tl0_pic_idx);
  }
  if (header.temporal_idx != kNoTemporalIdx) {
    fields |= kHasTemporalIdx;
    descriptor_[length] = header.temporal_idx << 6 | (header.layer_sync ? kLayerSyncBit : 0);
  }
  if (header.key_idx != kNoKeyIdx) {
    fields |= kHasKeyIdx;
    descriptor_[length] |= header.key_idx & kKeyIdxMask;
  }
  if (fields & (kHasTemporalIdx | kHasKeyIdx)) ++length;
  descriptor_[0] = kStartBit | (fields ? kExtendedBit : 0) | (header.non_reference ? kNonReferenceBit : 0);
  descriptor_length_ = fields ? length : 1;
}

// An exact multiple of the room gets one fragment more than it needs.
size_t RtpFormatVp8::FragmentSize(size_t remaining_bytes) const {
  const size_t fragments = remaining_bytes / room_ + 1;
  return (2 * remaining_bytes + fragments) / (2 * fragments);
}

int32_t RtpFormatVp8::NextPacket(uint8_t* buffer, Packet* packet) {
  if (packets_left_ == 0) return -1;
  const size_t size = FragmentSize(rest_.size());
  std::copy_n(rest_.data(), size, std::copy_n(descriptor_.data(), descriptor_length_, buffer));
  rest_ = rest_.subspan(size);
  descriptor_[0] &= ~kStartBit;
  --packets_left_;
  *packet = {.length = descriptor_length_ + size, .last = packets_left_ == 0, .remaining = packets_left_};
  return 0;
}

bool RtpUtility::RTPPayloadParser::Parse(RTPPayload& parsed) const {
  parsed = {.type = type_};
  BitBuffer reader(payload_);
  uint8_t first;
  if (type_ != kRtpVideoVp8 || !reader.ReadUInt8(&first)) return false;
  RTPVideoHeaderVP8& header = parsed.header;
  header.non_reference = first & kNonReferenceBit;
  header.beginning_of_partition = first & kStartBit;
  header.partition_id = first & kPartitionMask;
  if (header.partition_id > kMaxPartition) return false;
  if ((first & kExtendedBit) && !ReadExtension(reader, header)) return false;

  parsed.data = payload_.last(reader.RemainingBits() / 8);
  if (parsed.data.empty()) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "Error parsing VP8 payload descriptor; payload too short");
    return false;
  }
  parsed.key_frame = header.beginning_of_partition && header.partition_id == 0 && !(parsed.data[0] & 1);
  if (!parsed.key_frame) return true;
  if (parsed.data.size() < kKeyFrameHeaderSize) return false;
  parsed.width = ReadDimension(&parsed.data[6]);
  parsed.height = ReadDimension(&parsed.data[8]);
  return true;
}

}  // namespace VoctaRTC
