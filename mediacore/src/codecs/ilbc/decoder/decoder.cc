/*
 * Decodes a frame into speech, after InitDecode has set up the record. The `speech` buffer first
 * holds the excitation, decoded or concealed, which is then enhanced if that is on, and at last
 * filtered into speech in place. The record carries the excitation, filters, lag and history on to
 * the next frame, so each step must read the old values before they are replaced.
 */
#include "codecs/ilbc/decoder/decoder.h"

#include "codecs/ilbc/bitstream.h"
#include "codecs/ilbc/decoder/concealment.h"
#include "codecs/ilbc/decoder/enhancer.h"
#include "codecs/ilbc/decoder/synthesis.h"
#include "codecs/ilbc/excitation.h"
#include "codecs/ilbc/lsf.h"
#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

bool ReadFrame(const Mode& mode, std::span<const uint8_t> frame, IlbcFrameParameters& parameters) {
  // The test for an empty frame must come first, because unpacking reads the last byte.
  if (frame.empty() || VrtcIlbcfix_UnpackBits(mode, frame, parameters)) return false;
  VrtcIlbcfix_IndexConvDec(parameters);
  // At 20 ms the extension has fewer vectors than its bits can number.
  const int extension_vectors = 2 * Section(kStartBlockLength - mode.state_samples).section_size();
  return parameters.start_block >= 1 && parameters.start_block < mode.subframes &&
         *std::ranges::max_element(std::span(parameters.codebook_indices).first(kStages)) < extension_vectors;
}

// Enhances the excitation, and returns the filters that go with it, which lag as it does.
Filters Enhance(IlbcDecoderRecord& record, const Filters& filters, Samples excitation) {
  // The filters from before the gap don't belong to what now fills it. This must precede the
  // enhancer, which runs the synthesis with them when it restarts.
  if (record.enhancer_history == History::kConcealedOutside) record.prev_synthesis_filters.fill(filters[0]);
  record.concealment_lag = VrtcIlbcfix_EnhancerInterface(record, excitation);
  const int late = EnhancerDelay(record) / kSubframeLength;
  Filters delayed{};
  for (int s = 0; s < record.subframes; ++s) {
    // With a delay of 80 samples and four subframes, the result is the last two filters of the
    // previous frame, then the first two of this one.
    delayed[s] = s < late ? record.prev_synthesis_filters[record.subframes - late + s] : filters[s - late];
  }
  return delayed;
}

int PlainLag(const Mode& mode, ConstSamples excitation) {
  constexpr int kFirstLag = 20;
  // The longest lag must fit into the block: 60 samples and a lag of 99 need 159 of 160, and in
  // the longer mode 80 and 119 need 199 of 240.
  return mode.frame_ms == 20 ? VrtcIlbcfix_XcorrCoef(excitation, 60, kFirstLag, 80)
                             : VrtcIlbcfix_XcorrCoef(excitation, 80, kFirstLag, 100);
}

}  // namespace

int VrtcIlbcfix_InitDecode(IlbcDecoderRecord& record, int frame_ms, bool enhancer_on) {
  const Mode* const mode = FindMode(frame_ms);
  if (!mode) return -1;
  VrtcSpl_Init();  // a record in the caller's memory hasn't been through Create
  // Replaces the whole record, so the fields below can only be set after it.
  record = {*mode};
  record.prev_lsf_quantised = std::to_array(VrtcIlbcfix_kLsfMean);
  record.prev_synthesis_filters.fill(kUnitFilter);
  // Periods are kept in quarter samples, so this is a lag of one subframe.
  record.enhancer_periods.fill(4 * kSubframeLength);
  record.enhancer_on = enhancer_on;
  return record.block_samples;
}

void VrtcIlbcfix_DecodeImpl(IlbcDecoderRecord& record, std::span<const uint8_t> frame, Samples speech) {
  IlbcFrameParameters parameters;
  const bool lost = !ReadFrame(record, frame, parameters);
  Filters filters;
  if (lost) {
    filters.fill(record.last_filter);
  } else {
    filters = VrtcIlbcfix_DecoderInterpolateLsp(record, parameters.lsf_indices, record.prev_lsf_quantised);
    VrtcIlbcfix_DecodeResidual(record, parameters, filters, speech);
  }
  // Before the enhancer, so that a loss continues from the plain excitation, and before the lag is
  // renewed, since a loss needs the one from the previous frame.
  VrtcIlbcfix_DoThePlc(record, lost, speech, filters[record.subframes - 1]);

  if (!record.enhancer_on) record.concealment_lag = PlainLag(record, speech);
  const Filters synthesis = record.enhancer_on ? Enhance(record, filters, speech) : filters;
  Synthesise(record, std::span(synthesis).first(record.subframes), speech);
  // Saved without the delay, and only now, because Enhance still needed those of the previous
  // frame.
  record.prev_synthesis_filters = filters;
  record.enhancer_history = lost ? History::kConcealed : History::kDecoded;
}

}  // namespace ilbc
