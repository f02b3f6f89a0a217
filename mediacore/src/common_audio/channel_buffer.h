#pragma once

#include <cstddef>
#include <vector>

namespace VoctaRTC {

// Planar samples of several channels, each cut into equal frequency bands, in one zeroed block. Channel c
// starts at c * num_frames, its band b at b * num_frames_per_band after that.
template <typename T>
class ChannelBuffer {
 public:
  ChannelBuffer(size_t num_frames, size_t num_channels, size_t num_bands = 1)
      : num_frames_(num_frames),
        num_frames_per_band_(num_frames / num_bands),
        num_channels_(num_channels),
        num_bands_(num_bands),
        data_(num_frames * num_channels),
        channels_(num_channels * num_bands),
        bands_(num_channels * num_bands) {
    for (size_t channel = 0; channel < num_channels; ++channel) {
      for (size_t band = 0; band < num_bands; ++band) {
        T* start = data_.data() + channel * num_frames + band * num_frames_per_band_;
        channels_[band * num_channels + channel] = start;
        bands_[channel * num_bands + band] = start;
      }
    }
  }
  ChannelBuffer(const ChannelBuffer&) = delete;
  ChannelBuffer& operator=(const ChannelBuffer&) = delete;

  T* data() { return data_.data(); }
  const T* data() const { return data_.data(); }

  // channels(band)[channel]: the same band of every channel. Band 0 of an unsplit buffer is the whole
  // channel.
  T* const* channels(size_t band = 0) { return &channels_[band * num_channels_]; }
  const T* const* channels(size_t band = 0) const { return &channels_[band * num_channels_]; }

  // bands(channel)[band]: all bands of one channel.
  T* const* bands(size_t channel) { return &bands_[channel * num_bands_]; }
  const T* const* bands(size_t channel) const { return &bands_[channel * num_bands_]; }

  size_t num_frames() const { return num_frames_; }
  size_t num_frames_per_band() const { return num_frames_per_band_; }
  size_t num_channels() const { return num_channels_; }
  size_t num_bands() const { return num_bands_; }
  size_t size() const { return data_.size(); }

 private:
  const size_t num_frames_;
  const size_t num_frames_per_band_;
  const size_t num_channels_;
  const size_t num_bands_;
  std::vector<T> data_;
  std::vector<T*> channels_;
  std::vector<T*> bands_;
};

}  // namespace VoctaRTC
