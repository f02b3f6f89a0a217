#pragma once

#include <cstdint>
#include <memory>

#include "common_audio/audio_file/audio_file_reader.h"

namespace VoctaRTC {

class PcmSource;

// Reads any audio file that the platform can decode, at the file's own rate and channel count.
class AudioFileReaderMac : public AudioFileReader {
 public:
  AudioFileReaderMac();
  ~AudioFileReaderMac() override;

  using AudioFileReader::AudioFileRead;

  bool AudioFileOpen(const char* path) override;
  // Without an open file this gives silence, and false.
  bool AudioFileRead(int16_t* samples) override;
  // Reads 10 ms of an open file that plays in a loop. Returns false where it has begun again.
  bool AudioFileReadLooped(int16_t* samples);
  bool AudioFileClose() override;
  bool AudioFileRewind() override;

  int AudioFileChannels() override { return channels_; }
  int AudioFileSampleRate() override { return sample_rate_; }
  int AudioFile10msSize() override { return size_10ms_; }
  int64_t AudioFileLengthMs() override { return length_ms_; }
  int64_t GetAudioFileCurrentPosition() override;
  void SetAudioFileCurrentPosition(int64_t frames) override;

 private:
  std::unique_ptr<PcmSource> source_;
  int channels_ = 0;
  int sample_rate_ = 0;
  int size_10ms_ = 0;
  int64_t length_ms_ = 0;
};

}  // namespace VoctaRTC
