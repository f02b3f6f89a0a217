#pragma once

#include "codecs/hvxc/dimensions.h"
#include "codecs/hvxc/lsp.h"
#include "codecs/hvxc/params.h"

namespace hvxc {

// What a block is synthesised from.
struct DecodedFrame {
  Lsp lsp{};
  int vuv = kUnvoiced;
  float lag = kUnvoicedLag;
  Harmonics harmonics{};  // zeros in an unvoiced frame
  Frame noise{};          // the excitation of an unvoiced frame, else zeros

  bool voiced() const { return vuv != kUnvoiced; }
};

// Looks a frame's indices up in the codebooks.
class ParameterDecoder {
 public:
  // `enhanced` also takes the layer that 4 kbit/s adds.
  DecodedFrame Decode(const HvxcParams& params, bool enhanced);

 private:
  // Decodes everything but the noise.
  DecodedFrame IPC_DecParams1st(const HvxcParams& params, bool enhanced);
  Harmonics harm_sew_dec(const HvxcParams& params, bool enhanced);

  Lsp base_lsp_ = FlatLsp();  // of the frame before
  float envelope_rms_ = 0;    // likewise
};

}  // namespace hvxc
