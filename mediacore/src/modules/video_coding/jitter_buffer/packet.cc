/*
 * Sorts a received payload by the part of a NAL unit or VP8 frame it holds, and writes out the
 * bytes it adds to the frame's buffer. UnpackedSize and Unpack walk the same pieces through
 * ForEachPiece, one adding up and the other copying, so the size is just what gets written. Unpack
 * may only follow an UnpackedSize that gave a value, as it doesn't report malformed lengths.
 */
#include "modules/video_coding/jitter_buffer/packet.h"

#include <algorithm>

namespace VoctaRTC {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint8_t kStartCode[] = {0, 0, 0, 1};

VCMNaluCompleteness Completeness(bool first, bool last) {
  if (first) return last ? kNaluComplete : kNaluStart;
  return last ? kNaluEnd : kNaluIncomplete;
}

// Hands `take` the pieces that make up the unpacked packet. Returns false when an aggregation packet is
// malformed.
template <typename Take>
bool ForEachPiece(const VCMPacket& packet, Take take) {
  const auto take_unit = [&](Bytes unit) {
    if (packet.insert_start_code) take(kStartCode);
    take(unit);
  };
  if (!packet.IsPackedH264() || packet.video.codec_header.h264.packetization_type != kH264StapA) {
    take_unit(packet.payload);
    return true;
  }
  // The first byte belongs to the aggregation packet itself and is not copied, but it must be
  // there.
  if (packet.payload.empty()) return false;
  // Each unit is preceded by its length in two bytes, high byte first. A payload of 1 + (2 + 3) +
  // (2 + 2) = 10 bytes gives units of 3 and 2 bytes, which take 4 + 3 + 4 + 2 = 13 bytes with
  // start codes.
  for (Bytes rest = packet.payload.subspan(1); !rest.empty();) {
    if (rest.size() < 2) return false;
    const size_t length = rest[0] << 8 | rest[1];
    if (length > rest.size() - 2) return false;
    take_unit(rest.subspan(2, length));
    rest = rest.subspan(2 + length);
  }
  return true;
}

}  // namespace

VCMPacket::VCMPacket(std::span<const uint8_t> payload, const VrtcRTPHeader& rtp)
    : payload(payload),
      payload_type(rtp.header.payload_type),
      timestamp(rtp.header.timestamp),
      ntp_time_ms(rtp.ntp_time_ms),
      sequence_number(rtp.header.sequence_number),
      marker_bit(rtp.header.marker_bit),
      frame_type(rtp.frame_type),
      is_first_packet(rtp.video.is_first_packet),
      video(rtp.video),
      rotation(rtp.header.extension.rotation),
      source_version(rtp.source_version) {
  if (video.codec == kRtpVideoVp8) {
    codec = kVideoCodecVP8;
    completeness = Completeness(is_first_packet, marker_bit);
  } else if (video.codec == kRtpVideoH264) {
    codec = kVideoCodecH264;
    if (IsPackedH264()) {
      insert_start_code = is_first_packet;
      completeness = Completeness(is_first_packet, marker_bit);
    } else if (!video.codec_header.h264.single_nalu) {
      // A first packet that also carries the marker counts as kNaluStart here. With single_nalu
      // set, the default kNaluComplete stays.
      completeness = Completeness(is_first_packet, marker_bit && !is_first_packet);
    }
  }
}

std::optional<size_t> VCMPacket::UnpackedSize() const {
  size_t size = 0;
  if (!ForEachPiece(*this, [&](Bytes piece) { size += piece.size(); })) return std::nullopt;
  return size;
}

void VCMPacket::Unpack(uint8_t* destination) const {
  ForEachPiece(*this, [&](Bytes piece) { destination = std::ranges::copy(piece, destination).out; });
}

}  // namespace VoctaRTC
