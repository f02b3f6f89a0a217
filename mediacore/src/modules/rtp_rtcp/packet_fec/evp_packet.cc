#include "modules/rtp_rtcp/packet_fec/evp_packet.h"

#include "common_rtp/byte_order.h"
#include "common_rtp/rtp_records.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

using namespace RtpUtility;

uint8_t RecvPacketInfo::StreamPayloadType() const {
  switch (payload_type & ~3) {
    case kEvpVp8PayloadType:
    case kVp8StreamPayloadType:
      return kVp8StreamPayloadType;
    case kEvpH264PayloadType:
    case kH264StreamPayloadType & ~3:
      return kH264StreamPayloadType;
    default:
      return payload_type;
  }
}

bool FEC_RTP_get_info(std::span<const uint8_t> packet, RecvPacketInfo* info) {
  if (!packet.data()) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "%s", "FEC_RTP_get_info's src is NULL!!!, Somehing is wrong!");
  }
  if (packet.size() < kEvpHeaderSize) return false;
  *info = {.ssrc = BufferToUWord32(&packet[8]),
           .frame_number = BufferToUWord32(&packet[12]),
           .k = packet[16],
           .m = packet[17],
           .index = packet[18],
           .seq = BufferToUWord16(&packet[2]),
           .timestamp = BufferToUWord32(&packet[4]),
           .payload_type = static_cast<uint8_t>(packet[1] & kRtpPayloadTypeMask),
           .marker_bit = (packet[1] & kRtpMarkerBit) != 0};
  return true;
}

void WriteEvpHeader(const RecvPacketInfo& info, uint8_t* packet) {
  packet[0] = kRtpVersion2;
  packet[1] = info.payload_type | (info.marker_bit ? kRtpMarkerBit : 0);
  AssignUWord16ToBuffer(packet + 2, info.seq);
  AssignUWord32ToBuffer(packet + 4, info.timestamp);
  AssignUWord32ToBuffer(packet + 8, info.ssrc);
  AssignUWord32ToBuffer(packet + 12, info.frame_number);
  packet[16] = static_cast<uint8_t>(info.k);
  packet[17] = static_cast<uint8_t>(info.m);
  packet[18] = static_cast<uint8_t>(info.index);
  packet[19] = 0;
}

}  // namespace VoctaRTC
