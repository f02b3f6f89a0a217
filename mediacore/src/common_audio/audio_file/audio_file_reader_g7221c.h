#pragma once

#include <array>
#include <cstdint>
#include <cstdio>

#include "common_audio/audio_file/audio_file_reader.h"
#include "common_audio/audio_file/g7221c_codec.h"

namespace VoctaRTC {

// Reads plain G.722.1 Annex C frames, one at a time.
class AudioFileReaderG7221c : public AudioFileReader {
 public:
  // Without a codec no file opens.
  explicit AudioFileReaderG7221c(const G7221cCodec* codec);
  ~AudioFileReaderG7221c() override;

  bool AudioFileOpen(const char* path) override;
  bool AudioFileRead(int16_t* samples) override { return false; }
  bool AudioFileRead(int16_t* samples, int& sample_count) override;
  bool AudioFileClose() override;
  bool AudioFileRewind() override;

  int AudioFileChannels() override { return 1; }
  int AudioFileSampleRate() override { return 32000; }
  int AudioFile10msSize() override { return 320; }
  int64_t AudioFileLengthMs() override { return -1; }
  int64_t GetAudioFileCurrentPosition() override { return -1; }
  void SetAudioFileCurrentPosition(int64_t frames) override {}

  void SetFileDecodeRate(int bit_rate) override { bit_rate_ = bit_rate; }

 private:
  bool StartDecoder();

  const G7221cCodec* const codec_;
  FILE* file_ = nullptr;
  void* decoder_ = nullptr;
  int bit_rate_ = 48000;
  int frame_words_ = 0;
  std::array<uint16_t, 60> frame_ = {};
};

}  // namespace VoctaRTC
