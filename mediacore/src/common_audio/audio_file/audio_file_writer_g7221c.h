#pragma once

#include <array>
#include <cstdint>
#include <cstdio>

#include "common_audio/audio_file/audio_file_writer.h"
#include "common_audio/audio_file/g7221c_codec.h"

namespace VoctaRTC {

// Records plain G.722.1 Annex C frames, without any header.
class AudioFileWriterG7221c : public AudioFileWriter {
 public:
  // Without a codec no file opens.
  explicit AudioFileWriterG7221c(const G7221cCodec* codec);
  ~AudioFileWriterG7221c() override;

  bool AudioFileOpen(const char* path, unsigned sample_rate, unsigned channels) override;
  void AudioFileWrite(int16_t* samples) override;
  void AudioFileClose() override;

  void SetFileEncodeRate(int bit_rate) override { bit_rate_ = bit_rate; }
  void* GetEncodedPointer() override { return encoded_.data(); }
  int GetEncodedSize() override { return encoded_size_; }

 private:
  bool StartEncoder();

  const G7221cCodec* const codec_;
  FILE* file_ = nullptr;
  void* encoder_ = nullptr;
  int bit_rate_ = 48000;
  std::array<uint8_t, 120> encoded_ = {};
  int encoded_size_ = 0;
};

}  // namespace VoctaRTC
