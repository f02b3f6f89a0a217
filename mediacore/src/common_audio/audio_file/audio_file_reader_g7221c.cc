#include "common_audio/audio_file/audio_file_reader_g7221c.h"

namespace VoctaRTC {

AudioFileReaderG7221c::AudioFileReaderG7221c(const G7221cCodec* codec) : codec_(codec) {}

AudioFileReaderG7221c::~AudioFileReaderG7221c() { AudioFileReaderG7221c::AudioFileClose(); }

bool AudioFileReaderG7221c::AudioFileOpen(const char* path) {
  AudioFileClose();
  if (codec_ == nullptr) return false;
  if (StartDecoder()) file_ = fopen(path, "rbe");
  if (file_ == nullptr) AudioFileClose();
  return file_ != nullptr;
}

bool AudioFileReaderG7221c::StartDecoder() {
  if (codec_->create_decoder(&decoder_) < 0) return false;
  frame_words_ = codec_->decoder_init(decoder_, bit_rate_);
  return frame_words_ > 0 && frame_words_ <= static_cast<int>(frame_.size());
}

bool AudioFileReaderG7221c::AudioFileRead(int16_t* samples, int& sample_count) {
  if (file_ == nullptr) return false;
  const auto words = static_cast<size_t>(frame_words_);
  if (fread(frame_.data(), sizeof(uint16_t), words, file_) < words) return false;
  sample_count = codec_->decode(decoder_, frame_.data(), frame_words_, samples);
  return true;
}

bool AudioFileReaderG7221c::AudioFileClose() {
  if (decoder_ != nullptr) codec_->free_decoder(decoder_);
  decoder_ = nullptr;
  if (file_ != nullptr) fclose(file_);
  file_ = nullptr;
  return true;
}

bool AudioFileReaderG7221c::AudioFileRewind() {
  if (file_ != nullptr) rewind(file_);
  return true;
}

}  // namespace VoctaRTC
