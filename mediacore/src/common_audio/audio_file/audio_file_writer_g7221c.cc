#include "common_audio/audio_file/audio_file_writer_g7221c.h"

namespace VoctaRTC {

AudioFileWriterG7221c::AudioFileWriterG7221c(const G7221cCodec* codec) : codec_(codec) {}

AudioFileWriterG7221c::~AudioFileWriterG7221c() { AudioFileWriterG7221c::AudioFileClose(); }

bool AudioFileWriterG7221c::AudioFileOpen(const char* path, unsigned sample_rate, unsigned channels) {
  AudioFileClose();
  if (codec_ == nullptr) return false;
  file_ = fopen(path, "wbe");
  if (file_ == nullptr) return false;
  if (!StartEncoder()) {
    AudioFileClose();
    return false;
  }
  SetFormat(sample_rate, channels);
  encoded_size_ = 0;
  return true;
}

bool AudioFileWriterG7221c::StartEncoder() {
  return codec_->create_encoder(&encoder_) >= 0 && codec_->encoder_init(encoder_, bit_rate_) >= 0;
}

void AudioFileWriterG7221c::AudioFileWrite(int16_t* samples) {
  if (file_ == nullptr) return;
  encoded_size_ = codec_->encode(encoder_, samples, size_10ms_, encoded_.data());
  if (encoded_size_ > 0) fwrite(encoded_.data(), 1, encoded_size_, file_);
}

void AudioFileWriterG7221c::AudioFileClose() {
  if (encoder_ != nullptr) codec_->free_encoder(encoder_);
  encoder_ = nullptr;
  if (file_ != nullptr) fclose(file_);
  file_ = nullptr;
}

}  // namespace VoctaRTC
