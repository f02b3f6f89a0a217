#pragma once

#include <array>
#include <cstdint>

#include "common_rtp/rtp_records.h"

namespace VoctaRTC::internal {

inline constexpr int kMaxMediaPackets = 48;

// For each FEC packet, the media packets that it protects: bit i stands for packet i.
using PacketMasks = std::array<uint64_t, kMaxMediaPackets>;

// Receivers read the mask from each FEC packet, so the choice matters only for what can be rebuilt.
class PacketMaskTable {
 public:
  // Groups of more than 12 packets get the random type.
  PacketMaskTable(FecMaskType type, int media_packets) : type_(media_packets <= 12 ? type : kFecMaskRandom) {}

  // The masks of m FEC packets for k media packets, where 1 <= m <= k.
  PacketMasks Masks(int k, int m) const;
  // Up to half of the masks cover only the first packets; the others cover all.
  PacketMasks UnequalMasks(int k, int m, int important_packets) const;

 private:
  const FecMaskType type_;
};

}  // namespace VoctaRTC::internal
