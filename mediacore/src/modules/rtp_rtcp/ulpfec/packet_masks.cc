#include "modules/rtp_rtcp/ulpfec/packet_masks.h"

#include <algorithm>

#include "common_rtp/byte_order.h"

namespace VoctaRTC::internal {
namespace {

// Small groups whose masks are fixed, as they stand on the wire: the top bit is the first packet.
struct FixedMasks {
  FecMaskType type;
  int k;
  int m;
  uint8_t masks[4];
};
constexpr FixedMasks kFixedMasks[] = {
    {kFecMaskRandom, 2, 2, {0xc0, 0x80}},       {kFecMaskRandom, 3, 2, {0xc0, 0xa0}},
    {kFecMaskRandom, 3, 3, {0xc0, 0xa0, 0x60}}, {kFecMaskRandom, 4, 2, {0xc0, 0xb0}},
    {kFecMaskRandom, 4, 3, {0xc0, 0xb0, 0x60}}, {kFecMaskBursty, 2, 2, {0x80, 0xc0}},
    {kFecMaskBursty, 3, 3, {0x80, 0xc0, 0x60}}, {kFecMaskBursty, 4, 2, {0xa0, 0xd0}},
    {kFecMaskBursty, 4, 3, {0xc0, 0x60, 0x90}}, {kFecMaskBursty, 4, 4, {0x80, 0xc0, 0x60, 0x30}},
};

// Bursty: packet i is in mask i mod m, so any run of m losses falls into m masks.
//
// Random: the masks and one more place, which is no mask, form a ring. Packet i joins place i mod (m + 1)
// with the next one, in the second round with the next but one, and so on. Losses are rebuilt unless their
// joins close a loop, and until the pairs of places run out, that takes three.
constexpr PacketMasks ComputeMasks(FecMaskType type, int k, int m) {
  PacketMasks masks = {};
  for (int i = 0; i < k; ++i) {
    const int places = type == kFecMaskBursty ? m : m + 1;
    const int distance = type == kFecMaskBursty ? 0 : 1 + i / places % m;
    for (const int place : {i % places, (i + distance) % places}) {
      if (place < m) masks[place] |= uint64_t{1} << i;
    }
  }
  return masks;
}

// Puts the masks of a smaller set among those of the whole group. Both count from the same first packet.
void FitSubMask(const PacketMasks& sub_masks, int count, int first_row, PacketMasks& masks) {
  std::copy_n(sub_masks.begin(), count, masks.begin() + first_row);
}

}  // namespace

PacketMasks PacketMaskTable::Masks(int k, int m) const {
  for (const FixedMasks& fixed : kFixedMasks) {
    if (fixed.type != type_ || fixed.k != k || fixed.m != m) continue;
    PacketMasks masks = {};
    for (int row = 0; row < m; ++row) {
      for (int i = 0; i < k; ++i) masks[row] |= uint64_t{RtpUtility::BufferBit(&fixed.masks[row], i)} << i;
    }
    return masks;
  }
  return ComputeMasks(type_, k, m);
}

PacketMasks PacketMaskTable::UnequalMasks(int k, int m, int important_packets) const {
  const int dedicated = std::min(important_packets, m / 2);
  if (dedicated == 0) return Masks(k, m);
  PacketMasks masks = {};
  FitSubMask(Masks(important_packets, dedicated), dedicated, 0, masks);
  FitSubMask(Masks(k, m - dedicated), m - dedicated, dedicated, masks);
  return masks;
}

}  // namespace VoctaRTC::internal
