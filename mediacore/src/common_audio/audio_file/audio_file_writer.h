#pragma once

#include <cstdint>

namespace VoctaRTC {

// Writes 16-bit samples, channels interleaved, to an audio file.
class AudioFileWriter {
 public:
  virtual ~AudioFileWriter() = default;

  virtual bool AudioFileOpen(const char* path, unsigned sample_rate, unsigned channels) = 0;
  // Writes 10 ms.
  virtual void AudioFileWrite(int16_t* samples) = 0;
  virtual void AudioFileClose() = 0;

  virtual void AudioFileChannels(int channels) { channels_ = channels; }
  virtual void AudioFileSampleRate(int sample_rate) { sample_rate_ = sample_rate; }
  virtual void AudioFile10msSize(int size) { size_10ms_ = size; }

  // Takes effect when the next file is opened.
  virtual void SetFileEncodeRate(int bit_rate) {}
  // What the last write added to the file, in formats that are written by codec frames.
  virtual void* GetEncodedPointer() { return nullptr; }
  virtual int GetEncodedSize() { return 0; }

 protected:
  void SetFormat(unsigned sample_rate, unsigned channels) {
    sample_rate_ = static_cast<int>(sample_rate);
    channels_ = static_cast<int>(channels);
    size_10ms_ = static_cast<int>(channels * (sample_rate / 100));
  }

  int channels_ = 0;
  int sample_rate_ = 0;
  int size_10ms_ = 0;  // samples of 10 ms, all channels together
};

}  // namespace VoctaRTC
