/*
 * Rebuilds a frame's excitation in place from its coded indices. StartState cuts the start state
 * out of the frame, VrtcIlbcfix_StateConstruct fills it, and Growth then widens the built stretch
 * block by block, predicting each from the samples next to it. Growth numbers the blocks in the
 * order of its calls, and that number selects their indices, so the order is part of the format.
 */
#include "codecs/ilbc/excitation.h"

#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

void VrtcIlbcfix_StateConstruct(const IlbcFrameParameters& parameters, const Filter& synthesis,
                                Samples state) {
  const int index = parameters.state_scale_index;
  // The table's steps are stored with fewer fraction bits as the index grows, so index 40 shifts
  // by 19, and adding 1 << 18 first rounds.
  const int shift = index < 37 ? 22 : index < 59 ? 19 : 17;
  for (size_t k = 0; k < state.size(); ++k) {
    // The levels are read last first, which builds the state reversed in time for the filter
    // below.
    const int level = VrtcIlbcfix_kStateSq3[parameters.state_levels[state.size() - 1 - k]];
    state[k] = static_cast<int16_t>((VrtcIlbcfix_kFrgQuantMod[index] * level + (1 << (shift - 1))) >> shift);
  }
  // Backwards in time, the all-pass undoes itself.
  DisperseState(synthesis, 0, state);
  std::ranges::reverse(state);
}

// The part of a frame that has been built, and the steps that add to it.
class Growth {
 public:
  Growth(const IlbcFrameParameters& parameters, Samples frame, Samples state, BlockSearch* search)
      : parameters_(parameters),
        frame_(frame),
        search_(search),
        begin_(static_cast<int>(state.data() - frame.data())),
        end_(begin_ + Length(state)) {}

  bool at_begin() const { return begin_ == 0; }
  bool at_end() const { return end_ == Length(frame_); }

  void Forward(int length) {
    CodebookMemory memory;
    const Samples known = built().last(std::min(end_ - begin_, kMemoryLength));
    // The known samples go to the memory's end, so that the newest stands right before the block.
    std::ranges::copy(known, memory.end() - known.size());
    Build(memory, end_ / kSubframeLength, frame_.subspan(end_, length));
    end_ += length;
  }

  void Backward(int length) {
    CodebookMemory memory;
    const Samples known = built().first(std::min(end_ - begin_, kMemoryLength));
    std::ranges::reverse_copy(known, memory.end() - known.size());
    // Moved before Build, so that the subframe number is that of the new block.
    begin_ -= length;
    const Samples samples = frame_.subspan(begin_, length);
    std::ranges::reverse(samples);
    Build(memory, begin_ / kSubframeLength, samples);
    std::ranges::reverse(samples);
  }

 private:
  Samples built() const { return frame_.subspan(begin_, end_ - begin_); }

  void Build(const CodebookMemory& memory, int subframe, Samples samples) {
    if (search_)
      search_->Choose({.number = blocks_, .subframe = subframe, .memory = memory, .samples = samples});
    const int first = blocks_++ * kStages;
    VrtcIlbcfix_CbConstruct(memory, &parameters_.codebook_indices[first], &parameters_.gain_indices[first],
                            samples);
  }

  const IlbcFrameParameters& parameters_;
  const Samples frame_;
  BlockSearch* const search_;
  int begin_;
  int end_;
  int blocks_ = 0;
};

}  // namespace

Samples StartState(const Mode& mode, const IlbcFrameParameters& parameters, Samples frame) {
  // Blocks count from 1: with 40-sample subframes, block 2 covers samples 40 to 119, and a state
  // of 57 takes 40 to 96 or 63 to 119.
  const Samples block = frame.subspan((parameters.start_block - 1) * kSubframeLength, kStartBlockLength);
  return parameters.state_at_start ? block.first(mode.state_samples) : block.last(mode.state_samples);
}

void DisperseState(const Filter& synthesis, int shift, Samples state) {
  Filter numerator;
  for (int k = 0; k <= kOrder; ++k) numerator[k] = static_cast<int16_t>(synthesis[kOrder - k] >> shift);
  WithMemory<2 * kMaxStateLength> input, output;
  const Samples filtered = output.first(2 * Length(state));
  std::ranges::copy(state, input.first(Length(state)).begin());
  VrtcSpl_FilterMAFastQ12(input.first(0).data(), filtered.data(), numerator.data(), kOrder + 1,
                          Length(filtered));
  AllPole(synthesis, filtered);
  // Adding the second half, where the filter rings out, to the first makes the filtering circular.
  for (size_t k = 0; k < state.size(); ++k) state[k] = spl::AddSat16(filtered[k], filtered[k + state.size()]);
}

void VrtcIlbcfix_DecodeResidual(const Mode& mode, const IlbcFrameParameters& parameters,
                                const Filters& synthesis, Samples frame, BlockSearch* search) {
  const Samples state = StartState(mode, parameters, frame);
  VrtcIlbcfix_StateConstruct(parameters, synthesis[parameters.start_block - 1], state);
  // At 20 ms with block 2 and the state at its start, this runs Forward(23), Forward(40) and
  // Backward(40), three blocks in all.
  Growth growth(parameters, frame, state, search);
  const int extension = kStartBlockLength - mode.state_samples;
  parameters.state_at_start ? growth.Forward(extension) : growth.Backward(extension);
  while (!growth.at_end()) growth.Forward(kSubframeLength);
  while (!growth.at_begin()) growth.Backward(kSubframeLength);
}

}  // namespace ilbc
