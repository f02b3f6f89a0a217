/*
 * Turns the sender's noise descriptions into sound: UpdateParameters selects the decoder of a
 * payload type and feeds it the packet, and Generate draws samples from whichever decoder is
 * active by then. While none is active, Generate fails with kUnknownPayloadType.
 */
#include "modules/audio_coding/neteq/operations/comfort_noise.h"

#include "codecs/cng/vrtc_cng.h"
#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"

namespace VoctaRTC {

ComfortNoise::ComfortNoise(int sample_rate_hz, DecoderDatabase& decoders, SyncBuffer& sync_buffer)
    : sample_rate_hz_(sample_rate_hz), decoders_(decoders), sync_buffer_(sync_buffer) {}

void ComfortNoise::Reset() {
  first_call_ = true;
  internal_error_code_ = 0;
}

ComfortNoise::Result ComfortNoise::UpdateParameters(Packet packet) {
  AudioDecoder* decoder = decoders_.GetDecoder(packet.payload_type);
  if (decoder == nullptr || decoder->CngState() == nullptr) return kUnknownPayloadType;
  // Comes before the packet is parsed, so the decoder stays selected even if parsing fails.
  decoders_.SetActiveCngDecoder(packet.payload_type);
  const auto length = static_cast<int16_t>(packet.payload.size());
  if (VrtcCng_UpdateSid(decoder->CngState(), packet.payload.data(), length) < 0) {
    internal_error_code_ = VrtcCng_GetErrorCodeDec(decoder->CngState());
    return kInternalError;
  }
  return kOk;
}

ComfortNoise::Result ComfortNoise::Generate(size_t length, AudioMultiVector* output) {
  if (output->Channels() != 1) return kMultiChannelNotSupported;
  AudioDecoder* decoder = decoders_.GetActiveCngDecoder();
  if (decoder == nullptr || decoder->CngState() == nullptr) return kUnknownPayloadType;

  // Only the first block asks for extra samples: they blend into the end of the sync buffer and
  // then leave the output, so that `length` remain.
  const size_t overlap = first_call_ ? DspHelper::OverlapLength(sample_rate_hz_) : 0;
  const size_t needed = length + overlap;
  output->AssertSize(needed);
  int16_t* noise = (*output)[0].Samples().data();
  if (VrtcCng_Generate(decoder->CngState(), noise, static_cast<int16_t>(needed), first_call_) < 0) {
    // Silence takes the place of the noise. first_call_ stays as it was, so a failed first block
    // is tried again as a first block.
    output->Zeros(length);
    internal_error_code_ = VrtcCng_GetErrorCodeDec(decoder->CngState());
    return kInternalError;
  }
  DspHelper::BlendOverlap(sync_buffer_[0].Samples().last(overlap), noise);
  output->PopFront(overlap);
  first_call_ = false;
  return kOk;
}

}  // namespace VoctaRTC
