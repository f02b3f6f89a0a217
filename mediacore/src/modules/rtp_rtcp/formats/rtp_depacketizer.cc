#include "modules/rtp_rtcp/formats/rtp_depacketizer.h"

#include "common_rtp/byte_order.h"
#include "modules/rtp_rtcp/formats/h264_sps_parser.h"

namespace VoctaRTC {
namespace {

enum NaluType : uint8_t { kIdr = 5, kSps = 7, kPps = 8, kStapA = 24, kFuA = 28 };
constexpr uint8_t kTypeMask = 0x1F;
constexpr uint8_t kFuStartBit = 0x80;
constexpr size_t kFuHeaderSize = 2;
constexpr size_t kUnitLengthSize = 2;

bool IsRunOfUnits(std::span<const uint8_t> units) {
  size_t offset = 0;
  while (offset + kUnitLengthSize <= units.size()) {
    offset += kUnitLengthSize + RtpUtility::BufferToUWord16(&units[offset]);
  }
  return offset == units.size();
}

class RtpDepacketizerH264 final : public RtpDepacketizer {
 public:
  bool Parse(ParsedPayload* parsed, std::span<const uint8_t> payload) const override {
    if (payload.empty()) return false;
    parsed->payload = payload;
    parsed->video = {.is_first_packet = true, .codec = kRtpVideoH264};
    switch (payload[0] & kTypeMask) {
      case kFuA:
        return ParseFragment(*parsed, payload);
      case kStapA:
        if (payload.size() <= 1 + kUnitLengthSize || !IsRunOfUnits(payload.subspan(1))) return false;
        parsed->video.codec_header.h264.packetization_type = kH264StapA;
        DescribeUnit(*parsed, payload.subspan(1 + kUnitLengthSize));
        return true;
      default:
        DescribeUnit(*parsed, payload);
        return true;
    }
  }

 private:
  static bool ParseFragment(ParsedPayload& parsed, std::span<const uint8_t> payload) {
    if (payload.size() < kFuHeaderSize) return false;
    const uint8_t type = payload[1] & kTypeMask;
    parsed.frame_type = type == kIdr ? kVideoFrameKey : kVideoFrameDelta;
    parsed.video.is_first_packet = payload[1] & kFuStartBit;
    parsed.video.codec_header.h264 = {.nalu_type = type, .packetization_type = kH264FuA};
    parsed.payload = payload.subspan(kFuHeaderSize);
    if (parsed.video.is_first_packet) {
      // The unit gets its own header back.
      parsed.rewritten.assign(payload.begin() + 1, payload.end());
      parsed.rewritten[0] = (payload[0] & ~kTypeMask) | type;
      parsed.payload = parsed.rewritten;
    }
    return true;
  }

  static void DescribeUnit(ParsedPayload& parsed, std::span<const uint8_t> unit) {
    const uint8_t type = unit[0] & kTypeMask;
    parsed.frame_type = type >= kIdr && type <= kPps ? kVideoFrameKey : kVideoFrameDelta;
    parsed.video.codec_header.h264.nalu_type = type;
    if (H264SpsParser sps(unit.subspan(1)); type == kSps && sps.Parse()) {
      parsed.video.width = sps.width();
      parsed.video.height = sps.height();
    }
  }
};

}  // namespace

std::unique_ptr<RtpDepacketizer> RtpDepacketizer::Create(RtpVideoCodecTypes type) {
  return type == kRtpVideoH264 ? std::make_unique<RtpDepacketizerH264>() : nullptr;
}

}  // namespace VoctaRTC
