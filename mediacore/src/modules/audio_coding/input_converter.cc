/*
 * Mixes captured frames down to mono and resamples them where the codec needs it. Two running
 * timestamps, one at the captured rate and one at the codec's, tell where the next frame is
 * expected to begin, so each frame must pass through Convert once and in order.
 */
#include "modules/audio_coding/input_converter.h"

#include <array>

#include "common_audio/audio_frame_operations.h"

namespace VoctaRTC::acm2 {

const AudioFrame* InputConverter::Convert(const AudioFrame& frame, int32_t codec_hz, bool to_mono) {
  // Must come first: it compares the frame with the expected timestamp, which the next line moves
  // on to the frame's end.
  FollowTimestamp(frame, codec_hz);
  expected_in_ts_ += static_cast<uint32_t>(frame.samples_per_channel_);
  const bool down_mix = to_mono && frame.num_channels_ == 2;
  const bool resample = frame.sample_rate_hz_ != codec_hz;
  if (!down_mix && !resample) {
    expected_codec_ts_ += static_cast<uint32_t>(frame.samples_per_channel_);
    return &frame;
  }

  const int16_t* samples = frame.data_;
  std::array<int16_t, kMaxSamplesPerChannel> mono;
  converted_.num_channels_ = frame.num_channels_;
  if (down_mix) {
    // Mixing goes to a buffer of its own, because the resampler writes into converted_.
    AudioFrameOperations::StereoToMono(frame.data_, frame.samples_per_channel_, mono.data());
    samples = mono.data();
    converted_.num_channels_ = 1;
  }
  const auto length = static_cast<size_t>(frame.samples_per_channel_ * converted_.num_channels_);
  converted_.samples_per_channel_ = resampler_.Resample10Msec(
      {samples, length}, frame.sample_rate_hz_, codec_hz, converted_.num_channels_, converted_.data_);
  if (converted_.samples_per_channel_ < 0) return nullptr;
  converted_.sample_rate_hz_ = codec_hz;
  converted_.timestamp_ = expected_codec_ts_;
  // Counts in the codec's samples: 160 captured at 16 kHz move it by 480 for 48 kHz.
  expected_codec_ts_ += static_cast<uint32_t>(converted_.samples_per_channel_);
  return &converted_;
}

// A jump in the captured timestamps is passed on only to codecs whose rate isn't below the captured one.
void InputConverter::FollowTimestamp(const AudioFrame& frame, int32_t codec_hz) {
  if (!started_) {
    started_ = true;
    expected_codec_ts_ = frame.timestamp_;
  } else {
    const auto ratio = static_cast<uint32_t>(codec_hz / frame.sample_rate_hz_);
    // A gap of 320 samples at 16 kHz becomes 960 at 48 kHz. The unsigned difference stays right
    // when timestamps wrap around.
    expected_codec_ts_ += (frame.timestamp_ - expected_in_ts_) * ratio;
  }
  expected_in_ts_ = frame.timestamp_;
}

}  // namespace VoctaRTC::acm2
