/*
 * Makes another stream from what an encoder kept of its last packet, if wanted with a weaker
 * signal. The symbols for pitch and shape are written again as they are, and new gain symbols are
 * found just when the scale asks for them, while the spectrum is coded afresh. The stored data is
 * read only, so several streams can be made from one packet.
 */
#include "codecs/isac/float/encoder/stored_encoding.h"

#include "codecs/isac/format/frame_clock.h"

using namespace isac;

namespace {

// Both ends are excluded, so a scale of 0 leaves the signal as it is and does not silence it.
bool Weakens(float scale) { return scale > 0 && scale < 1; }

// Takes the spectrum by value, as it scales it in place. The pitch gain is 0 because the upper
// band has no pitch analysis.
int FinishUpperBand(Spectrum spectrum, float scale, int bandwidth_khz, IsacBitStream& stream) {
  if (Weakens(scale)) spectrum.Map([=](int16_t value) { return value * scale + 0.5f; });
  const int status = VrtcIsac_EncodeSpec(spectrum, 0, UpperBand(bandwidth_khz), stream);
  return status < 0 ? status : VrtcIsac_EncTerminate(stream);
}

}  // namespace

int VrtcIsac_EncodeStoredDataLb(const IsacStoredEncoding& stored, IsacBitStream& stream, int bandwidth_index,
                                float scale) {
  if (bandwidth_index < 0 || bandwidth_index >= kBandwidthIndices) return -kBandwidthIndexOutOfRange;
  // `startSlot` is an index, so one more is the number of frames held. This refuses a store that
  // has had no packet yet, or a long packet that is still without its second frame.
  if (!IsWholePacket(stored.frameSamples, stored.startSlot + 1)) return -kDisallowedFrameLength;
  int status = WriteHeader({stored.frameSamples, static_cast<int16_t>(bandwidth_index)}, stream);
  for (int i = 0; status >= 0 && i <= stored.startSlot; ++i) {
    // A copy, to be weakened without changing what is stored.
    IsacStoredEncoding::Slot slot = stored.slots[i];
    if (Weakens(scale)) {
      for (double& gain : slot.gains) gain *= scale;
      // Gains and spectrum may already have been weakened to fit the limit, and this scale comes
      // on top of that. The symbols must be found anew to match.
      slot.symbols.gains = VrtcIsac_TranscodeLPCCoef(slot.gains);
      slot.spectrum.Map([=](int16_t value) { return value * scale; });
    }
    WriteFrameSymbols(slot.symbols, stream);
    // Worked out again from the symbol, since the slot does not keep the pitch gains themselves.
    const int pitch_gain = AveragePitchGain(PitchGainsOf(slot.symbols.pitch_gain));
    status = VrtcIsac_EncodeSpec(slot.spectrum, pitch_gain, Band::kLower, stream);
  }
  return status < 0 ? status : VrtcIsac_EncTerminate(stream);
}

int VrtcIsac_EncodeStoredDataUb(const IsacStoredEncodingUb& stored, IsacBitStream& stream, int jitter_bit,
                                float scale, int bandwidth_khz, bool redundant) {
  VrtcIsac_ResetBitstream(stream);
  int status = VrtcIsac_EncodeJitterInfo(jitter_bit, stream);
  if (status >= 0) status = VrtcIsac_EncodeBandwidth(bandwidth_khz, stream);
  if (status < 0) return status;
  // The symbols of one bandwidth may lie outside the alphabets of the other.
  if (bandwidth_khz != stored.bandwidthKHz) return -kDisallowedBandwidth;

  const UpperBandTables& tables = UpperBandTablesFor(bandwidth_khz);
  WriteUpperShape(stored.shape, tables, stream);
  for (int set = 0; set < tables.gain_sets; ++set) {
    if (Weakens(scale)) {
      UpperGains gains = stored.gains[set];
      for (double& gain : gains) gain *= scale;
      VrtcIsac_StoreLpcGainUb(gains, stream);
    } else {
      WriteUpperGains(stored.gainSymbols[set], stream);
    }
  }
  // At a scale of 0.8 a redundant layer has its gains times 0.8 but its spectrum times 0.4.
  const float spectrum_scale = (Weakens(scale) ? scale : 1) * (redundant ? kRedundantScaleUb : 1);
  return FinishUpperBand(stored.spectrum, spectrum_scale, bandwidth_khz, stream);
}

int VrtcIsac_GetRedPayloadUb(const IsacStoredEncodingUb& stored, IsacBitStream& stream, int bandwidth_khz) {
  if (bandwidth_khz != stored.bandwidthKHz) return -kDisallowedBandwidth;
  // The state of the coder after the gains and before the spectrum, so all that precedes the
  // spectrum is the same as in the packet sent.
  stream = stored.beforeSpectrum;
  return FinishUpperBand(stored.spectrum, kRedundantScaleUb, bandwidth_khz, stream);
}
