/*
 * Codes a frame's pulses in blocks of 16. Each block's magnitudes are halved until their sums fit
 * the tables; then come, for the whole frame, a rate level, the block sums, the way each sum
 * splits down to single pulses, the bits lost in halving and last the signs. The decoder takes
 * these groups in the same order, since splits need the sums, and signs need to know which
 * magnitudes aren't 0.
 */
#include "codecs/oqta/format/pulses.h"

#include <array>
#include <cstdlib>

#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int kMaxBlocks = kMaxFrameLength / kShellBlock;
// Takes the largest pulses (64 in every place) below the limits.
constexpr int kMaxShifts = 6;

// A sum of 3 can have 0 to 3 on its left, so its row has 4 symbols and 5 limits.
struct ShellTable {
  const uint16_t* starts;
  Cdf OfSum(int sum) const { return {starts + shell_row_offset(sum), static_cast<size_t>(sum) + 2}; }
};
// How a block of 2, 4, 8 and 16 splits.
constexpr ShellTable kShellTables[] = {
    {OQTA_shell_code_table0}, {OQTA_shell_code_table1}, {OQTA_shell_code_table2}, {OQTA_shell_code_table3}};

// Sums of neighbours: level 0 has the 16 magnitudes, level 4 the block's sum.
struct Block {
  std::array<std::array<int16_t, kShellBlock>, 5> sums{};
  int shifts = 0;

  int sum() const { return sums[4][0]; }

  // Stops at the first sum over its limit and leaves the levels above unfinished, so the block is
  // usable only after a call that returns true.
  bool FitsAfterSumming() {
    for (int level = 0; level < 4; ++level) {
      for (int i = 0; i < kShellBlock >> (level + 1); ++i) {
        const int sum = sums[level][2 * i] + sums[level][2 * i + 1];
        if (sum > OQTA_max_pulses_table[level]) return false;
        sums[level + 1][i] = static_cast<int16_t>(sum);
      }
    }
    return true;
  }
};

void OQTA_shell_encoder(RangeCoder& coder, const Block& block) {
  // Goes from the top down, so that the decoder knows a sum before it is split. Only the left part
  // is coded: 5 with 2 on the left leaves 3.
  for (int level = 3; level >= 0; --level) {
    for (int i = 0; i < kShellBlock >> (level + 1); ++i) {
      const int sum = block.sums[level + 1][i];
      if (sum > 0) OQTA_range_encoder(coder, block.sums[level][2 * i], kShellTables[level].OfSum(sum));
    }
  }
}

void OQTA_shell_decoder(RangeCoder& coder, Block& block) {
  for (int level = 3; level >= 0; --level) {
    for (int i = 0; i < kShellBlock >> (level + 1); ++i) {
      const int sum = block.sums[level + 1][i];
      const int left = sum > 0 ? OQTA_range_decoder(coder, kShellTables[level].OfSum(sum)) : 0;
      block.sums[level][2 * i] = static_cast<int16_t>(left);
      block.sums[level][2 * i + 1] = static_cast<int16_t>(sum - left);
    }
  }
}

std::array<uint16_t, 3> SignCdf(int signal_type, int offset_type, int rate_level) {
  return {0, OQTA_sign_CDF[kRateLevels * (2 * signal_type + offset_type) + rate_level], 65535};
}

void OQTA_encode_signs(RangeCoder& coder, std::span<const int8_t> pulses, Cdf cdf) {
  for (const int pulse : pulses) {
    if (pulse != 0) OQTA_range_encoder(coder, pulse > 0, cdf);
  }
}

void OQTA_decode_signs(RangeCoder& coder, std::span<int16_t> pulses, Cdf cdf) {
  for (int16_t& pulse : pulses) {
    if (pulse != 0 && OQTA_range_decoder(coder, cdf) == 0) pulse = static_cast<int16_t>(-pulse);
  }
}

int CheapestRateLevel(std::span<const Block> blocks, int signal_type) {
  int cheapest = 0;
  int lowest_bits = 0;
  for (int level = 0; level < kRateLevels; ++level) {
    int bits = OQTA_rate_levels_BITS_Q6[signal_type][level];
    for (const Block& block : blocks) {
      // A shifted block is charged for its first escape alone; what follows uses the kRateLevels
      // table and costs the same at each level.
      bits += OQTA_pulses_per_block_BITS_Q6[level][block.shifts ? kPulsesEscape : block.sum()];
    }
    if (level == 0 || bits < lowest_bits) {
      cheapest = level;
      lowest_bits = bits;
    }
  }
  return cheapest;
}

}  // namespace

void OQTA_encode_pulses(RangeCoder& coder, int signal_type, int offset_type, std::span<const int8_t> pulses) {
  std::array<Block, kMaxBlocks> storage;
  const std::span<Block> blocks(storage.data(), pulses.size() / kShellBlock);
  for (size_t b = 0; b < blocks.size(); ++b) {
    Block& block = blocks[b];
    for (int i = 0; i < kShellBlock; ++i) {
      block.sums[0][i] = static_cast<int16_t>(std::abs(pulses[b * kShellBlock + i]));
    }
    // Ends at the latest when all magnitudes are 0. After two shifts, 13 is coded as 3 here and
    // its low bits 0 and 1 further down.
    while (!block.FitsAfterSumming()) {
      for (int16_t& magnitude : block.sums[0]) magnitude >>= 1;
      ++block.shifts;
    }
  }

  const int rate_level = CheapestRateLevel(blocks, signal_type);
  OQTA_range_encoder(coder, rate_level, OQTA_rate_levels_CDF[signal_type]);
  for (const Block& block : blocks) {
    // Two shifts give an escape from the rate level's table, another from the kRateLevels table
    // and then the sum from that one.
    int level = rate_level;
    for (int i = 0; i < block.shifts; ++i) {
      OQTA_range_encoder(coder, kPulsesEscape, OQTA_pulses_per_block_CDF[level]);
      level = kRateLevels;
    }
    OQTA_range_encoder(coder, block.sum(), OQTA_pulses_per_block_CDF[level]);
  }
  for (const Block& block : blocks) {
    if (block.sum() > 0) OQTA_shell_encoder(coder, block);
  }
  for (size_t b = 0; b < blocks.size(); ++b) {
    if (blocks[b].shifts == 0) continue;
    // All 16 pulses send their bits, zeros too: a magnitude of 1 halved to 0 looks the same to the
    // decoder.
    for (const int pulse : pulses.subspan(b * kShellBlock, kShellBlock)) {
      for (int bit = blocks[b].shifts - 1; bit >= 0; --bit) {
        OQTA_range_encoder(coder, std::abs(pulse) >> bit & 1, OQTA_lsb_CDF);
      }
    }
  }
  OQTA_encode_signs(coder, pulses, SignCdf(signal_type, offset_type, rate_level));
}

void OQTA_decode_pulses(RangeCoder& coder, int signal_type, int offset_type, std::span<int16_t> pulses) {
  std::array<Block, kMaxBlocks> storage;
  const std::span<Block> blocks(storage.data(), pulses.size() / kShellBlock);
  const int rate_level = OQTA_range_decoder(coder, OQTA_rate_levels_CDF[signal_type]);
  for (Block& block : blocks) {
    int level = rate_level;
    int sum = OQTA_range_decoder(coder, OQTA_pulses_per_block_CDF[level]);
    // The bound keeps a damaged stream from shifting on and on; an escape still left after it
    // marks an error, and the block's sum becomes 0.
    while (sum == kPulsesEscape && block.shifts < kMaxShifts) {
      ++block.shifts;
      level = kRateLevels;
      sum = OQTA_range_decoder(coder, OQTA_pulses_per_block_CDF[level]);
    }
    if (sum == kPulsesEscape) {
      if (!coder.error) coder.error = kSymbolOutOfRange;
      sum = 0;
    }
    block.sums[4][0] = static_cast<int16_t>(sum);
  }
  for (Block& block : blocks) {
    if (block.sum() > 0) OQTA_shell_decoder(coder, block);
  }
  for (size_t b = 0; b < blocks.size(); ++b) {
    for (int i = 0; i < kShellBlock; ++i) {
      int magnitude = blocks[b].sums[0][i];
      for (int bit = 0; bit < blocks[b].shifts; ++bit) {
        // Undoes the halving from the top bit down: 3 with the bits 0 and 1 goes to 6 and then 13.
        magnitude = 2 * magnitude + OQTA_range_decoder(coder, OQTA_lsb_CDF);
      }
      pulses[b * kShellBlock + i] = static_cast<int16_t>(magnitude);
    }
  }
  // Magnitudes must be complete by now, since just those above 0 have a sign.
  OQTA_decode_signs(coder, pulses, SignCdf(signal_type, offset_type, rate_level));
}

}  // namespace oqta
