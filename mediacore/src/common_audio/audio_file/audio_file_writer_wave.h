#pragma once

#include <cstdint>
#include <cstdio>

#include "common_audio/audio_file/audio_file_writer.h"

namespace VoctaRTC {

// Records WAV. The sizes in the header are brought up to date while recording, so a file that was never
// closed can still be played up to the last update.
class AudioFileWriterWave : public AudioFileWriter {
 public:
  explicit AudioFileWriterWave(int header_update_interval_ms = 4000);
  ~AudioFileWriterWave() override;

  bool AudioFileOpen(const char* path, unsigned sample_rate, unsigned channels) override;
  void AudioFileWrite(int16_t* samples) override;
  void AudioFileClose() override;

 private:
  void UpdateHeader();

  FILE* file_ = nullptr;
  uint32_t header_size_ = 0;
  uint64_t samples_written_ = 0;
  int64_t last_header_update_ms_ = 0;
  const int header_update_interval_ms_;
};

}  // namespace VoctaRTC
