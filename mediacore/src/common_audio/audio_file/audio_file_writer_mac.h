#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <vector>

#include "common_audio/audio_file/audio_file_writer.h"

struct AACENCODER;

namespace VoctaRTC {

// Records AAC at medium quality, as a plain stream of frames (ADTS).
class AudioFileWriterMac : public AudioFileWriter {
 public:
  ~AudioFileWriterMac() override;

  bool AudioFileOpen(const char* path, unsigned sample_rate, unsigned channels) override;
  void AudioFileWrite(int16_t* samples) override;
  void AudioFileClose() override;

 private:
  struct CloseEncoder {
    void operator()(AACENCODER* encoder) const;
  };

  bool StartEncoder();
  // Hands samples to the encoder and writes what it has ready. Returns how many it took.
  int Encode(int16_t* samples, int count);
  // Writes what is left in the encoder.
  void Finish();

  FILE* file_ = nullptr;
  std::unique_ptr<AACENCODER, CloseEncoder> encoder_;
  std::vector<uint8_t> encoded_;
};

}  // namespace VoctaRTC
