#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "common_audio/audio_frame.h"

namespace VoctaRTC {

// 10 ms of sound as the stages work on it: channel by channel, and above 16 kHz cut into bands of 8 kHz.
class AudioBuffer {
 public:
  static constexpr int kMaxFrameLength = 480;
  static constexpr int kBandLength = 160;

  using Samples = std::span<int16_t>;

  AudioBuffer(int max_num_channels, int samples_per_channel);

  // The frame must be of the buffer's length. A mono frame isn't copied: it is worked on in place, and must
  // live as long as its samples are used.
  void DeinterleaveFrom(AudioFrame& frame);
  void InterleaveTo(AudioFrame& frame, bool data_changed);

  // All average the first two channels.
  void Mix(int num_mixed_channels);
  void CopyAndMix();
  void CopyAndMixLowPass();
  // The only channel's samples, or a fresh mix of both.
  Samples MonoData();
  Samples MonoLowPassData();

  void CopyLowPassToReference();
  void SetHighPassToZero();

  Samples data(int channel);
  // Without bands, the whole channel.
  Samples low_pass_split_data(int channel) { return has_bands() ? Band(channel, 0) : data(channel); }
  // Without bands this is empty.
  Samples high_pass_split_data(int channel) { return has_bands() ? Band(channel, 1) : Samples(); }
  // The band above 16 kHz. Without bands, the whole channel.
  Samples extra_pass_split_data(int channel) { return has_bands() ? Band(channel, 2) : data(channel); }
  Samples mixed_data() { return Samples(mixed_).first(frame_length_); }
  Samples mixed_low_pass_data() { return Samples(mixed_low_band_).first(band_length_); }
  // This is empty until CopyLowPassToReference has been called for this frame.
  Samples low_pass_reference(int channel);

  // The memory of the two-band split.
  int32_t* analysis_filter_state1(int channel) { return channels_[channel].analysis_state[0]; }
  int32_t* analysis_filter_state2(int channel) { return channels_[channel].analysis_state[1]; }
  int32_t* synthesis_filter_state1(int channel) { return channels_[channel].synthesis_state[0]; }
  int32_t* synthesis_filter_state2(int channel) { return channels_[channel].synthesis_state[1]; }

  void set_activity(AudioFrame::VADActivity activity) { activity_ = activity; }
  AudioFrame::VADActivity activity() const { return activity_; }
  bool is_muted() const { return muted_; }
  int num_channels() const { return num_channels_; }
  int samples_per_channel() const { return frame_length_; }
  int samples_per_split_channel() const { return band_length_; }

 private:
  struct Channel {
    std::array<int16_t, kMaxFrameLength> samples;
    std::array<int16_t, kBandLength> bands[3];
    std::array<int16_t, kBandLength> reference;
    int32_t analysis_state[2][6];
    int32_t synthesis_state[2][6];
  };

  bool has_bands() const { return frame_length_ > kBandLength; }
  // A mono frame stands for every channel, here as in `data`.
  Samples Band(int channel, int band) { return channels_[mono_frame_ != nullptr ? 0 : channel].bands[band]; }

  const int frame_length_;
  const int band_length_;
  std::vector<Channel> channels_;
  std::array<int16_t, kMaxFrameLength> mixed_ = {};
  std::array<int16_t, kBandLength> mixed_low_band_ = {};

  int num_channels_ = 0;
  int16_t* mono_frame_ = nullptr;
  bool has_reference_ = false;
  bool muted_ = false;
  AudioFrame::VADActivity activity_ = AudioFrame::kVadUnknown;
};

}  // namespace VoctaRTC
