#include "modules/video_coding/media_optimization/fec_tables.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace VoctaRTC::media_optimization {
namespace {

using ByLoss = std::array<uint8_t, kMaxTableLoss + 1>;

// Counts through (1, 1), (1, 2), (2, 2), (1, 3) and so on.
constexpr int Configuration(int fec_packets, int source_packets) {
  return source_packets * (source_packets - 1) / 2 + fec_packets - 1;
}

auto MakeCodeRates() {
  std::array<ByLoss, kFecRateRows> table;
  for (int row = 0; row < kFecRateRows; ++row) {
    for (int loss = 0; loss <= kMaxTableLoss; ++loss) {
      table[row][loss] = std::min(127L, std::lround(2 * loss * std::sqrt(row / (kFecRateRows - 1.0))));
    }
  }
  return table;
}

// The source packets are dealt evenly over the parity packets. A lost one is repaired when the rest of its
// group and the group's parity arrive.
double Recovery(int fec_packets, int source_packets, int loss) {
  const int small_group = source_packets / fec_packets;
  const int in_large_groups = source_packets % fec_packets * (small_group + 1);
  const double arrives = 1 - loss / 255.0;
  return loss * std::pow(arrives, small_group) *
         (in_large_groups * arrives + source_packets - in_large_groups) / source_packets;
}

auto MakeRecoveries() {
  std::array<ByLoss, Configuration(kMaxFecBlockPackets, kMaxFecBlockPackets) + 1> table;
  for (int source = 1; source <= kMaxFecBlockPackets; ++source) {
    for (int fec = 1; fec <= source; ++fec) {
      double best = 0;  // keeps the row from falling
      for (int loss = 0; loss <= kMaxTableLoss; ++loss) {
        best = std::max(best, Recovery(fec, source, loss));
        table[Configuration(fec, source)][loss] = std::lround(best);
      }
    }
  }
  return table;
}

}  // namespace

uint8_t CodeRateXor(int rate_row, int loss) {
  static const auto kCodeRateXORTable = MakeCodeRates();
  return kCodeRateXORTable[rate_row][loss];
}

uint8_t AvgFecRecoveryXor(int fec_packets, int source_packets, int loss) {
  static const auto kAvgFECRecoveryXOR = MakeRecoveries();
  return kAvgFECRecoveryXOR[Configuration(fec_packets, source_packets)][loss];
}

}  // namespace VoctaRTC::media_optimization
