#pragma once

#include <cstdint>
#include <memory>

namespace VoctaRTC {

// An open audio file as a row of frames, each with one 16-bit sample for every channel.
class PcmSource {
 public:
  // Reads 16-bit WAV itself and leaves all else to the platform's decoders. Returns null when the file can't
  // be read.
  static std::unique_ptr<PcmSource> Open(const char* path);

  virtual ~PcmSource() = default;

  // Returns how many frames it read: fewer than asked for only at the end.
  virtual int Read(int16_t* samples, int frames) = 0;
  virtual void Seek(int64_t frame) = 0;
  virtual int64_t position() const = 0;

  int channels() const { return channels_; }
  int sample_rate() const { return sample_rate_; }
  int64_t length() const { return length_; }

 protected:
  int channels_ = 0;
  int sample_rate_ = 0;
  int64_t length_ = 0;  // in frames
};

// Each returns null when the file isn't of its kind.
std::unique_ptr<PcmSource> OpenWav(const char* path);
std::unique_ptr<PcmSource> OpenWithDecoder(const char* path);

}  // namespace VoctaRTC
