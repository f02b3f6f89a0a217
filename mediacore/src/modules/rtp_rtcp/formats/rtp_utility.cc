#include "modules/rtp_rtcp/formats/rtp_utility.h"

#include <algorithm>
#include <cctype>

#include "system_wrappers/clock.h"

namespace VoctaRTC::RtpUtility {

bool RTPHeaderParser::HasVersion2(size_t min_size) const {
  return packet_.size() >= min_size && (packet_[0] & kRtpVersionMask) == kRtpVersion2;
}

bool RTPHeaderParser::RTCP() const {
  if (!HasVersion2(4)) return false;
  const uint8_t type = packet_[1];
  return type == 192 || type == 195 || (type >= 200 && type <= 207);
}

bool RTPHeaderParser::ParseRtcp(RTPHeader* header) const {
  if (!HasVersion2(8)) return false;
  header->payload_type = packet_[1];
  header->header_length = 4 + 4 * BufferToUWord16(&packet_[2]);
  header->ssrc = BufferToUWord32(&packet_[4]);
  return true;
}

bool RTPHeaderParser::Parse(RTPHeader& header, const RtpHeaderExtensionMap* map) const {
  if (!HasVersion2(kRtpHeaderSize)) return false;
  const uint8_t csrc_count = packet_[0] & 15;
  size_t length = kRtpHeaderSize + 4 * csrc_count;
  if (length > packet_.size()) return false;

  header.marker_bit = packet_[1] & kRtpMarkerBit;
  header.payload_type = packet_[1] & kRtpPayloadTypeMask;
  header.sequence_number = BufferToUWord16(&packet_[kSequenceNumberOffset]);
  header.timestamp = BufferToUWord32(&packet_[kTimestampOffset]);
  header.ssrc = BufferToUWord32(&packet_[kSsrcOffset]);
  header.csrc_count = csrc_count;
  for (int i = 0; i < csrc_count; ++i) header.csrcs[i] = BufferToUWord32(&packet_[kRtpHeaderSize + 4 * i]);
  header.padding_length = packet_[0] & kRtpPaddingBit ? packet_.back() : 0;
  header.extension = {.rotation = header.extension.rotation};

  if (packet_[0] & kRtpExtensionBit) {
    const std::span<const uint8_t> block = packet_.subspan(length);
    if (block.size() < kExtensionBlockHeaderSize) return false;
    const size_t element_bytes = 4 * BufferToUWord16(&block[2]);
    length += kExtensionBlockHeaderSize + element_bytes;
    if (length > std::min<size_t>(packet_.size(), UINT16_MAX)) return false;
    if (map && BufferToUWord16(block.data()) == kOneByteExtensionProfile) {
      map->ReadElements(block.subspan(kExtensionBlockHeaderSize, element_bytes), &header.extension);
    }
  }
  header.header_length = static_cast<uint16_t>(length);
  return length + header.padding_length <= packet_.size();
}

size_t WriteRtpHeader(const RTPHeader& header, uint8_t* packet) {
  packet[0] = kRtpVersion2 | header.csrc_count;
  packet[1] = header.marker_bit ? kRtpMarkerBit : 0;
  SetPayloadType(packet, header.payload_type);
  AssignUWord16ToBuffer(packet + kSequenceNumberOffset, header.sequence_number);
  AssignUWord32ToBuffer(packet + kTimestampOffset, header.timestamp);
  AssignUWord32ToBuffer(packet + kSsrcOffset, header.ssrc);
  for (int i = 0; i < header.csrc_count; ++i) {
    AssignUWord32ToBuffer(packet + kRtpHeaderSize + 4 * i, header.csrcs[i]);
  }
  return kRtpHeaderSize + 4 * header.csrc_count;
}

bool StringCompare(std::string_view a, std::string_view b, size_t length) {
  return std::ranges::equal(a.substr(0, length), b.substr(0, length), [](unsigned char x, unsigned char y) {
    return std::tolower(x) == std::tolower(y);
  });
}

uint32_t ConvertNTPTimeToRTP(uint32_t seconds, uint32_t fraction, uint32_t frequency) {
  const float ticks = static_cast<float>(frequency) * (static_cast<float>(fraction) / 0x1p32f);
  return seconds * frequency + static_cast<uint32_t>(static_cast<uint64_t>(ticks));
}

uint32_t GetCurrentRTP(Clock* clock, uint32_t frequency) {
  uint32_t seconds;
  uint32_t fraction;
  (clock ? clock : Clock::GetRealTimeClock())->CurrentNtp(seconds, fraction);
  return ConvertNTPTimeToRTP(seconds, fraction, frequency);
}

}  // namespace VoctaRTC::RtpUtility
