#pragma once

#include <cstdint>

// What XOR parity costs and achieves. Losses, protection factors and recoveries are in 1/255. The tables are
// computed when first used.
namespace VoctaRTC::media_optimization {

inline constexpr int kFecRateRows = 50;
inline constexpr int kMaxTableLoss = 128;
inline constexpr int kMaxFecBlockPackets = 24;

// The share of parity packets for a delta frame, by the row of its size and the loss.
uint8_t CodeRateXor(int rate_row, int loss);

// How much of `loss` the parity repairs on average; 1 <= fec_packets <= source_packets <= 24.
uint8_t AvgFecRecoveryXor(int fec_packets, int source_packets, int loss);

}  // namespace VoctaRTC::media_optimization
