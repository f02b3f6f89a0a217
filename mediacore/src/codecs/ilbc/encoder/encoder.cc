/*
 * Encodes a frame by running the decoder's excitation routine inside the encoder. The high-passed
 * speech gives the filters, and these give the residual, whose start state is coded first.
 * DecodeResidual then rebuilds the excitation and is handed a search that chooses each block's
 * indices, so the search works from decoded samples rather than the original residual.
 */
#include "codecs/ilbc/encoder/encoder.h"

#include "codecs/ilbc/bitstream.h"
#include "codecs/ilbc/encoder/codebook_search.h"
#include "codecs/ilbc/encoder/state_search.h"
#include "codecs/ilbc/high_pass.h"
#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

class Search final : public BlockSearch {
 public:
  Search(const Filters& weighting, IlbcFrameParameters& parameters)
      : weighting_(weighting), parameters_(parameters) {}
  void Choose(const Block& block) override {
    VrtcIlbcfix_CbSearch(block, weighting_[block.subframe], parameters_);
  }

 private:
  const Filters& weighting_;
  IlbcFrameParameters& parameters_;
};

}  // namespace

int VrtcIlbcfix_InitEncode(IlbcEncoderRecord& record, int frame_ms) {
  const Mode* const mode = FindMode(frame_ms);
  if (!mode) return -1;
  VrtcSpl_Init();  // a record in the caller's memory hasn't been through Create
  record = {*mode};
  // This must follow the reset above, which would wipe it. The first frame interpolates from these
  // means.
  record.prev_lsf = record.prev_lsf_quantised = std::to_array(VrtcIlbcfix_kLsfMean);
  return record.frame_bytes;
}

FrameSamples VrtcIlbcfix_EncodeImpl(IlbcEncoderRecord& record, ConstSamples speech,
                                    std::span<uint8_t> frame) {
  WithMemory<kMaxFrameLength> input;
  std::ranges::copy(speech, std::ranges::copy(record.analysis_memory, input.all.begin()).out);
  const Samples filtered = input.first(record.block_samples);
  VrtcIlbcfix_HpInput(filtered, record.high_pass);
  // Saved after the high-pass, since the next frame puts these samples before its own without
  // filtering them again.
  std::ranges::copy(filtered.last(kOrder), record.analysis_memory.begin());

  IlbcFrameParameters parameters;
  const EncoderFilters filters = VrtcIlbcfix_LpcEncode(filtered, record, parameters);
  FrameSamples excitation{};
  const Samples residual = std::span(excitation).first(record.block_samples);
  for (int s = 0; s < record.subframes; ++s) {
    // The filter reads kOrder samples before its input; for the first subframe those come from the
    // previous frame.
    VrtcSpl_FilterMAFastQ12(&filtered[s * kSubframeLength], &residual[s * kSubframeLength],
                            filters.synthesis[s].data(), kOrder + 1, kSubframeLength);
  }

  // The order matters: the start block and the state's position must be set before the state is
  // cut out and coded, and its levels before decoding.
  PlaceStartState(record, residual, parameters);
  VrtcIlbcfix_StateSearch(StartState(record, parameters, residual), filters, parameters);
  Search search(filters.weighting, parameters);
  VrtcIlbcfix_DecodeResidual(record, parameters, filters.synthesis, residual, &search);

  VrtcIlbcfix_IndexConvEnc(parameters);
  VrtcIlbcfix_PackBits(record, parameters, frame);
  return excitation;
}

}  // namespace ilbc
