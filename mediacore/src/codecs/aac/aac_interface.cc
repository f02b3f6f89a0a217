#include "codecs/aac/aac_interface.h"

#include <fdk-aac/aacdecoder_lib.h>
#include <fdk-aac/aacenc_lib.h>

#include <algorithm>
#include <memory>

struct AacEncInst {
  ~AacEncInst() { aacEncClose(&encoder); }

  HANDLE_AACENCODER encoder = nullptr;
  int32_t bit_rate = 0;
};

struct AacDecInst {
  ~AacDecInst() { aacDecoder_Close(decoder); }

  HANDLE_AACDECODER decoder = nullptr;
};

int VoctaRtcFDKAAC_CreateEncoder(AacEncInst** instance, int32_t bit_rate) {
  *instance = nullptr;
  auto created = std::make_unique<AacEncInst>();
  if (aacEncOpen(&created->encoder, 0, 0) != AACENC_OK) return -1;
  created->bit_rate = bit_rate;
  *instance = created.release();
  return 0;
}

int VoctaRtcFDKAAC_EncoderInit(AacEncInst* instance, int32_t object_type, int32_t sample_rate,
                               int16_t channels, bool adts) {
  constexpr UINT kConstantBitRate = 0;
  const struct {
    AACENC_PARAM parameter;
    int value;
  } settings[] = {
      {AACENC_AOT, object_type},
      {AACENC_BITRATEMODE, kConstantBitRate},
      {AACENC_GRANULE_LENGTH, VoctaRtcFDKAAC_kFrameSamples},
      {AACENC_BITRATE, instance->bit_rate},
      {AACENC_SAMPLERATE, sample_rate},
      {AACENC_CHANNELMODE, channels},  // one and two channels have their number as mode
      {AACENC_TRANSMUX, adts ? TT_MP4_ADTS : TT_MP4_RAW},
  };
  const bool accepted = std::ranges::all_of(settings, [&](const auto& setting) {
    return aacEncoder_SetParam(instance->encoder, setting.parameter, static_cast<UINT>(setting.value)) ==
           AACENC_OK;
  });
  return accepted && aacEncEncode(instance->encoder, nullptr, nullptr, nullptr, nullptr) == AACENC_OK ? 0
                                                                                                      : -1;
}

int VoctaRtcFDKAAC_FreeEncoder(AacEncInst* instance) {
  delete instance;
  return 0;
}

int VoctaRtcFDKAAC_Encode(AacEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                          uint8_t* payload) {
  void* in = const_cast<int16_t*>(samples);
  INT in_id = IN_AUDIO_DATA, in_bytes = count * 2, in_element = 2;
  const AACENC_BufDesc in_description = {1, &in, &in_id, &in_bytes, &in_element};
  void* out = payload;
  INT out_id = OUT_BITSTREAM_DATA, out_bytes = capacity, out_element = 1;
  const AACENC_BufDesc out_description = {1, &out, &out_id, &out_bytes, &out_element};
  const AACENC_InArgs arguments = {.numInSamples = count, .numAncBytes = 0};
  AACENC_OutArgs result = {};
  if (aacEncEncode(instance->encoder, &in_description, &out_description, &arguments, &result) != AACENC_OK) {
    return -1;
  }
  return result.numOutBytes;
}

int VoctaRtcFDKAAC_CreateDecoder(AacDecInst** instance, bool adts) {
  *instance = nullptr;
  auto created = std::make_unique<AacDecInst>();
  created->decoder = aacDecoder_Open(adts ? TT_MP4_ADTS : TT_MP4_RAW, 1);
  if (created->decoder == nullptr) return -1;
  *instance = created.release();
  return 0;
}

int VoctaRtcFDKAAC_DecoderInit(AacDecInst* instance, int16_t channels) {
  constexpr int kFillWithNoise = 1;
  const struct {
    AACDEC_PARAM parameter;
    int value;
  } settings[] = {
      {AAC_PCM_MAX_OUTPUT_CHANNELS, channels},
      {AAC_PCM_MIN_OUTPUT_CHANNELS, channels},
      // What the library would do by itself makes all sound later: by a frame, to conceal a lost one from
      // both sides, and by 15 ms, to soften peaks.
      {AAC_CONCEAL_METHOD, kFillWithNoise},
      {AAC_PCM_LIMITER_ENABLE, 0},
  };
  const bool accepted = std::ranges::all_of(settings, [&](const auto& setting) {
    return aacDecoder_SetParam(instance->decoder, setting.parameter, setting.value) == AAC_DEC_OK;
  });
  return accepted ? 0 : -1;
}

int VoctaRtcFDKAAC_FreeDecoder(AacDecInst* instance) {
  delete instance;
  return 0;
}

int VoctaRtcFDKAAC_Decode(AacDecInst* instance, const uint8_t* payload, int32_t length, int32_t capacity,
                          int16_t* samples, int16_t* speech_type) {
  *speech_type = 0;
  // A payload is one frame: what an earlier damaged one left behind would only delay it.
  aacDecoder_SetParam(instance->decoder, AAC_TPDEC_CLEAR_BUFFER, 1);
  auto* buffer = const_cast<UCHAR*>(payload);
  UINT left = static_cast<UINT>(length);
  const UINT bytes = left;
  aacDecoder_Fill(instance->decoder, &buffer, &bytes, &left);
  AAC_DECODER_ERROR result = aacDecoder_DecodeFrame(instance->decoder, samples, capacity, 0);
  if (!IS_OUTPUT_VALID(result)) {
    result = aacDecoder_DecodeFrame(instance->decoder, samples, capacity, AACDEC_CONCEAL);
  }
  if (!IS_OUTPUT_VALID(result)) return 0;
  return aacDecoder_GetStreamInfo(instance->decoder)->frameSize;
}

int VoctaRtcFDKAAC_SampleRate(const AacDecInst* instance) {
  return aacDecoder_GetStreamInfo(instance->decoder)->sampleRate;
}

int VoctaRtcFDKAAC_DecoderDelay(const AacDecInst* instance) {
  return static_cast<int>(aacDecoder_GetStreamInfo(instance->decoder)->outputDelay);
}
