#include "common_audio/audio_file/audio_file_writer_mac.h"

#include <fdk-aac/aacenc_lib.h>

#include <algorithm>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr UINT kMediumQuality = 3;
constexpr UINT kAdts = 2;
constexpr UINT kWavChannelOrder = 1;

// One call of the encoder, whose buffers are described by lists of one.
AACENC_ERROR CallEncoder(AACENCODER* encoder, int16_t* samples, int count, std::vector<uint8_t>& encoded,
                         AACENC_OutArgs& result) {
  void* in = samples;
  INT in_id = IN_AUDIO_DATA, in_bytes = std::max(count, 0) * static_cast<INT>(sizeof(int16_t));
  INT in_element = sizeof(int16_t);
  const AACENC_BufDesc in_description = {1, &in, &in_id, &in_bytes, &in_element};

  void* out = encoded.data();
  INT out_id = OUT_BITSTREAM_DATA, out_bytes = static_cast<INT>(encoded.size()), out_element = 1;
  const AACENC_BufDesc out_description = {1, &out, &out_id, &out_bytes, &out_element};

  const AACENC_InArgs arguments = {.numInSamples = count, .numAncBytes = 0};
  return aacEncEncode(encoder, &in_description, &out_description, &arguments, &result);
}

}  // namespace

void AudioFileWriterMac::CloseEncoder::operator()(AACENCODER* encoder) const { aacEncClose(&encoder); }

AudioFileWriterMac::~AudioFileWriterMac() { AudioFileWriterMac::AudioFileClose(); }

bool AudioFileWriterMac::AudioFileOpen(const char* path, unsigned sample_rate, unsigned channels) {
  AudioFileClose();
  SetFormat(sample_rate, channels);
  if (!StartEncoder()) return false;
  file_ = fopen(path, "wbe");
  if (file_ == nullptr) encoder_.reset();
  return file_ != nullptr;
}

bool AudioFileWriterMac::StartEncoder() {
  AACENCODER* encoder = nullptr;
  if (aacEncOpen(&encoder, 0, channels_) != AACENC_OK) return false;
  encoder_.reset(encoder);

  const struct {
    AACENC_PARAM parameter;
    UINT value;
  } settings[] = {
      {AACENC_AOT, AOT_AAC_LC},
      {AACENC_SAMPLERATE, static_cast<UINT>(sample_rate_)},
      {AACENC_CHANNELMODE, static_cast<UINT>(channels_)},  // one and two channels have their number as mode
      {AACENC_CHANNELORDER, kWavChannelOrder},
      {AACENC_BITRATEMODE, kMediumQuality},
      {AACENC_TRANSMUX, kAdts},
  };
  const bool accepted = std::ranges::all_of(settings, [&](const auto& setting) {
    return aacEncoder_SetParam(encoder, setting.parameter, setting.value) == AACENC_OK;
  });
  AACENC_InfoStruct info = {};
  if (!accepted || aacEncEncode(encoder, nullptr, nullptr, nullptr, nullptr) != AACENC_OK ||
      aacEncInfo(encoder, &info) != AACENC_OK) {
    encoder_.reset();
    return false;
  }
  encoded_.resize(info.maxOutBufBytes);
  return true;
}

void AudioFileWriterMac::AudioFileWrite(int16_t* samples) {
  if (file_ == nullptr) return;
  for (int rest = size_10ms_, taken; rest > 0; rest -= taken, samples += taken) {
    taken = Encode(samples, rest);
    if (taken <= 0) return;
  }
}

int AudioFileWriterMac::Encode(int16_t* samples, int count) {
  AACENC_OutArgs result = {};
  if (CallEncoder(encoder_.get(), samples, count, encoded_, result) != AACENC_OK) {
    Trace::Add(kTraceError, kTraceVoice, 0, "error description : %s", "the AAC encoder failed");
    return 0;
  }
  fwrite(encoded_.data(), 1, result.numOutBytes, file_);
  return result.numInSamples;
}

void AudioFileWriterMac::Finish() {
  constexpr int kNoMoreSamples = -1;
  AACENC_OutArgs result = {};
  while (CallEncoder(encoder_.get(), nullptr, kNoMoreSamples, encoded_, result) == AACENC_OK) {
    fwrite(encoded_.data(), 1, result.numOutBytes, file_);
  }
}

void AudioFileWriterMac::AudioFileClose() {
  if (file_ == nullptr) return;
  Finish();
  fclose(file_);
  file_ = nullptr;
  encoder_.reset();
}

}  // namespace VoctaRTC
