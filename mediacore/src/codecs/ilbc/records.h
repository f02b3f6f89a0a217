// The instances and the contents of a frame. Inside the codec the sound has half the level of its input.
#pragma once

#include <array>
#include <cstdint>

namespace ilbc {

constexpr int kOrder = 10;
constexpr int kSubframeLength = 40;
constexpr int kMaxSubframes = 6;
constexpr int kMaxFrameLength = kMaxSubframes * kSubframeLength;
constexpr int kStartBlockLength = 2 * kSubframeLength;  // the start state and its extension
constexpr int kMaxStateLength = 58;
constexpr int kLsfSplits = 3;
constexpr int kMaxLsfSets = 2;
constexpr int kStages = 3;     // of the adaptive codebook
constexpr int kMaxBlocks = 5;  // coded with it: the extension, then the other subframes
constexpr int kEnhancerBlockLength = 80;
constexpr int kEnhancerBlocks = 8;
constexpr int kEnhancerLength = kEnhancerBlocks * kEnhancerBlockLength;

using Lsf = std::array<int16_t, kOrder>;            // radians in Q13; as cosines, Q15
using LsfSets = std::array<Lsf, kMaxLsfSets>;       // the first lsf_sets count
using Filter = std::array<int16_t, kOrder + 1>;     // A(z) in Q12
using Filters = std::array<Filter, kMaxSubframes>;  // one for each subframe
using FilterMemory = std::array<int16_t, kOrder>;   // the newest sample last
using FrameSamples = std::array<int16_t, kMaxFrameLength>;

constexpr Filter kUnitFilter = {4096};

struct Mode {
  int16_t frame_ms;
  int16_t block_samples;
  int16_t subframes;
  int16_t cb_subblocks;
  int16_t frame_bytes;
  int16_t frame_words;
  int16_t lsf_sets;
  int16_t state_samples;
};
constexpr Mode kModes[] = {{20, 160, 4, 2, 38, 19, 1, 57}, {30, 240, 6, 4, 50, 25, 2, 58}};

// Returns null for another length than 20 or 30 ms.
constexpr const Mode* FindMode(int frame_ms) {
  for (const Mode& mode : kModes) {
    if (mode.frame_ms == frame_ms) return &mode;
  }
  return nullptr;
}

struct HighPassMemory {
  std::array<int16_t, 2> hp_x{};  // the newest first
  std::array<int16_t, 4> hp_y{};  // likewise, each as its upper 16 bits and the 15 below
};

struct IlbcEncoderRecord : Mode {
  FilterMemory analysis_memory{};
  Lsf prev_lsf{};
  Lsf prev_lsf_quantised{};
  std::array<int16_t, 60 + kMaxFrameLength> analysis_buffer{};
  HighPassMemory high_pass{};
};

// What became of the frame before.
enum class History : int32_t { kDecoded, kConcealed, kConcealedOutside };

struct IlbcDecoderRecord : Mode {
  FilterMemory synthesis_memory{};
  Lsf prev_lsf_quantised{};
  int32_t concealment_lag = 20;
  int32_t lost_count = 0;  // frames in a row
  History enhancer_history = History::kDecoded;
  int16_t periodicity = 0;  // squared, Q15; found when the loss began, as the next three
  int16_t plc_scale = 0;
  int16_t prev_frame_lost = 0;
  int16_t lag_in_loss = 120;
  Filter last_filter = kUnitFilter;
  FrameSamples last_excitation{};
  int16_t noise_seed = 777;
  Filters prev_synthesis_filters{};
  HighPassMemory high_pass{};
  int32_t enhancer_on = 0;
  std::array<int16_t, kEnhancerLength + 3> enhancer_buffer{};  // the last three stay zero, for a filter
  std::array<int16_t, kEnhancerBlocks> enhancer_periods{};     // Q2
};

struct IlbcFrameParameters {
  std::array<int16_t, kMaxLsfSets * kLsfSplits> lsf_indices{};
  std::array<int16_t, kMaxBlocks * kStages> codebook_indices{};
  std::array<int16_t, kMaxBlocks * kStages> gain_indices{};
  int16_t state_scale_index = 0;
  int16_t state_at_start = 0;  // 1: the extension follows the state; 0: it comes before
  std::array<int16_t, kMaxStateLength> state_levels{};
  int16_t start_block = 0;  // its first subframe, counted from 1

  bool operator==(const IlbcFrameParameters&) const = default;
};

}  // namespace ilbc
