#pragma once

#include <cstdint>

namespace VoctaRTC {

// Reads an audio file as 16-bit samples, channels interleaved.
class AudioFileReader {
 public:
  virtual ~AudioFileReader() = default;

  virtual bool AudioFileOpen(const char* path) = 0;
  // Reads 10 ms. Returns false at the end of the file, where `samples` gets what is left.
  virtual bool AudioFileRead(int16_t* samples) = 0;
  // Reads one codec frame, in formats that are read by frames.
  virtual bool AudioFileRead(int16_t* samples, int& sample_count) { return false; }
  virtual bool AudioFileClose() = 0;
  virtual bool AudioFileRewind() = 0;

  virtual int AudioFileChannels() = 0;
  virtual int AudioFileSampleRate() = 0;
  // Samples of 10 ms, all channels together.
  virtual int AudioFile10msSize() = 0;
  // Returns -1 when the length isn't known.
  virtual int64_t AudioFileLengthMs() = 0;

  // Counts in samples per channel, and returns -1 when the position isn't known.
  virtual int64_t GetAudioFileCurrentPosition() = 0;
  virtual void SetAudioFileCurrentPosition(int64_t frames) = 0;

  // Takes effect when the next file is opened.
  virtual void SetFileDecodeRate(int bit_rate) {}
};

}  // namespace VoctaRTC
