#include "modules/video_coding/jitter_buffer/frame_buffer.h"

#include <algorithm>

namespace VoctaRTC {
namespace {

constexpr size_t kGrowthBytes = 30000;

}  // namespace

void VCMFrameBuffer::Reset() {
  VCMEncodedFrame::Reset();
  session_.Reset();
  state_ = kStateEmpty;
  counted_ = false;
  nack_count_ = 0;
  latest_packet_ms_ = -1;
}

VCMFrameBufferEnum VCMFrameBuffer::InsertPacket(const VCMPacket& packet, int64_t now_ms,
                                                const DecodePolicy& policy) {
  if (image_.timestamp != 0 && image_.timestamp != packet.timestamp) return kTimeStampError;
  const std::optional<size_t> size = packet.UnpackedSize();
  if (!size || Length() + *size > kMaxBytes) return kSizeError;

  if (!packet.payload.empty()) payload_type_ = packet.payload_type;
  if (state_ == kStateEmpty) {
    stream_ = packet.stream();
    image_.timestamp = packet.timestamp;
    image_.ntp_time_ms = packet.ntp_time_ms;
    image_.rotation = packet.rotation * 90;
    if (packet.frame_type != kFrameEmpty) state_ = kStateIncomplete;
  }
  VerifyAndAllocate(std::min(((Length() + *size) / kGrowthBytes + 1) * kGrowthBytes, kMaxBytes));
  if (packet.video.width > 0 && packet.video.height > 0) {
    image_.encoded_width = packet.video.width;
    image_.encoded_height = packet.video.height;
  }
  if (packet.frame_type != kFrameEmpty) CopyCodecSpecific(packet.video);

  switch (session_.InsertPacket(packet, buffer_.data(), policy)) {
    case VCMSessionInfo::kBadSize:
      return kSizeError;
    case VCMSessionInfo::kDuplicate:
      return kDuplicatePacket;
    case VCMSessionInfo::kOutsideFrame:
      return kOutOfBoundsPacket;
  }
  image_.length = session_.SessionLength();
  latest_packet_ms_ = now_ms;
  if (!session_.complete() && !session_.decodable()) return kIncomplete;
  state_ = session_.complete() ? kStateComplete : kStateDecodable;
  return session_.complete() ? kCompleteSession : kDecodableSession;
}

void VCMFrameBuffer::PrepareForDecode(bool missing_frame) {
  image_.length -= session_.MakeDecodable(buffer_.data());
  image_.frame_type = ConvertFrameType(session_.frame_type());
  image_.complete_frame = session_.complete();
  missing_frame_ = missing_frame;
}

}  // namespace VoctaRTC
