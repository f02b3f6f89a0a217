#include "modules/rtp_rtcp/back_channel/messages.h"

#include <algorithm>

#include "common_rtp/byte_order.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using namespace RtpUtility;

// The byte before a group of values in a network report. Its low bit isn't looked at.
struct Tag {
  size_t offset;
  uint8_t written;
  const char* complaint;
};
constexpr Tag kPacketLossRate{2, 0x0b, "Should be kPacketLossRate here. Seems something is wrong."};
constexpr Tag kPacketLossBurst{5, 0x0d, "Should be kPacketLossBurst here. Seems something is wrong."};
constexpr Tag kBandwidthIndicate{9, 0x0e, "Should be kBandwidthIndicate here. Seems something is wrong."};
constexpr Tag kTags[] = {kPacketLossRate, kPacketLossBurst, kBandwidthIndicate};

constexpr double kQ15 = 32768;
constexpr uint32_t kSignBias = 0x80000000;

int32_t ReadBiased(const uint8_t* field) { return static_cast<int32_t>(BufferToUWord32(field) - kSignBias); }
void WriteBiased(uint8_t* field, int32_t value) {
  AssignUWord32ToBuffer(field, static_cast<uint32_t>(value) + kSignBias);
}

}  // namespace

bool BackChannelMessage::IsWhole() const {
  switch (kind()) {
    case kNetworkReportMessage:
      return payload.size() >= NetworkReport::kSize;
    case kGoodBadPictureMessage:
      return !payload.empty() && payload.size() >= length &&
             payload.size() >= PictureReport::kBitsOffset + (payload[0] + 7) / 8;
    case kReservedMessage9:
      return !payload.empty();
    default:
      return true;
  }
}

NetworkReport NetworkReport::Read(std::span<const uint8_t, kSize> payload) {
  for (const Tag& tag : kTags) {
    if ((payload[tag.offset] | 1) != (tag.written | 1)) {
      Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "%s", tag.complaint);
    }
  }
  const uint8_t* const bursts = &payload[kPacketLossBurst.offset + 1];
  const uint8_t* const indication = &payload[kBandwidthIndicate.offset + 1];
  return {.bandwidth_kbps = BufferToUWord16(payload.data()),
          .loss = BufferToUWord16(&payload[kPacketLossRate.offset + 1]) / kQ15,
          .bursts = {.longest = bursts[0], .most_frequent = bursts[1], .most_frequent_count = bursts[2]},
          .rate_deviation_percent = ReadBiased(indication),
          .delay_trend_ms = ReadBiased(indication + 4)};
}

std::array<uint8_t, NetworkReport::kSize> NetworkReport::Write() const {
  std::array<uint8_t, kSize> payload{};
  for (const Tag& tag : kTags) payload[tag.offset] = tag.written;
  AssignUWord16ToBuffer(payload.data(), bandwidth_kbps);
  if (loss >= 0 && loss <= 1) {
    AssignUWord16ToBuffer(&payload[kPacketLossRate.offset + 1], static_cast<uint16_t>(loss * kQ15));
  }
  std::ranges::copy(std::array{bursts.longest, bursts.most_frequent, bursts.most_frequent_count},
                    &payload[kPacketLossBurst.offset + 1]);
  uint8_t* const indication = &payload[kBandwidthIndicate.offset + 1];
  WriteBiased(indication, rate_deviation_percent);
  WriteBiased(indication + 4, delay_trend_ms);
  return payload;
}

uint32_t PictureReport::first_frame() const { return BufferToUWord32(&payload_[1]); }

bool PictureReport::IsGood(int index) const { return BufferBit(&payload_[kBitsOffset], index); }

int PictureReport::RedundantCount() const {
  const int bits = (length_ - static_cast<int>(kBitsOffset)) * 8;
  int distance = std::clamp(bits - count(), 0, kMaxRedundancyBits);
  while (distance > 0 && !WasGood(distance)) --distance;
  return distance;
}

}  // namespace VoctaRTC
