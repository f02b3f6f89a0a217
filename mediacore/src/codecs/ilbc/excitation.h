// A frame's excitation grows from its start state: first over the rest of the start block, then forwards to
// the frame's end, then backwards to its beginning. The encoder builds it with the same routines as the
// decoder, so that their codebooks are the same.
#pragma once

#include "codecs/ilbc/codebook.h"

namespace ilbc {

// Where the start state lies in the frame.
Samples StartState(const Mode& mode, const IlbcFrameParameters& parameters, Samples frame);

// Circular all-pass filtering in place, which spreads a pitch pulse over the state. The numerator is shifted
// right by `shift`.
void DisperseState(const Filter& synthesis, int shift, Samples state);

// One vector of the adaptive codebook. Where it is built backwards, both its memory and its samples are
// reversed.
struct Block {
  int number;  // 0 is the extension of the start state
  int subframe;
  const CodebookMemory& memory;
  ConstSamples samples;  // what the frame holds there before it is built
};

// Lets an encoder choose a block's indices just before they are used.
class BlockSearch {
 public:
  virtual void Choose(const Block& block) = 0;

 protected:
  ~BlockSearch() = default;
};

// Replaces `frame` by the excitation of the parameters.
void VrtcIlbcfix_DecodeResidual(const Mode& mode, const IlbcFrameParameters& parameters,
                                const Filters& synthesis, Samples frame, BlockSearch* search = nullptr);

}  // namespace ilbc
