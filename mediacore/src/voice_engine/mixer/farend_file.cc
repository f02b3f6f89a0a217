#include "voice_engine/mixer/farend_file.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "common_audio/audio_util.h"
#include "common_audio/resampler/simple_resampler.h"
#include "system_wrappers/logging/trace.h"
#include "voice_engine/mixer/frame_mixing.h"

namespace VoctaRTC {

std::unique_ptr<AudioFileReaderMac> FarEndFile::Open(const char* path) {
  auto reader = std::make_unique<AudioFileReaderMac>();
  if (!reader->AudioFileOpen(path) || reader->AudioFileChannels() > 2) return nullptr;
  return reader;
}

void FarEndFile::Start(std::unique_ptr<AudioFileReaderMac> reader, AudioFileStateStruct state) {
  reader_ = std::move(reader);
  state_ = std::move(state);
  if (state_.position > 0) reader_->SetAudioFileCurrentPosition(state_.position);
  length_ms_ = static_cast<int>(reader_->AudioFileLengthMs());
  block_.resize(static_cast<size_t>(reader_->AudioFile10msSize()));
  is_playing_ = !state_.is_paused;
}

void FarEndFile::Stop() {
  reader_.reset();
  is_playing_ = false;
}

AudioFileStateStruct FarEndFile::state() const {
  AudioFileStateStruct state = state_;
  state.position = reader_ == nullptr ? 0 : reader_->GetAudioFileCurrentPosition();
  state.is_paused = !is_playing_;
  return state;
}

bool FarEndFile::TakeFinished() { return std::exchange(is_finished_, false); }

bool FarEndFile::Mix(FileMixMode mode, AudioFrame& frame, AudioProcessing& near_end) {
  if (!is_playing_) return false;
  ReadBlock();
  Convert(frame);
  is_sent_ = state_.send_to_far_end && Send(frame, near_end);

  const std::span<int16_t> mixed = Samples(frame);
  if (mode == kFileMixes) {
    SaturateAddS16(mixed.data(), converted_.data(), mixed.size());
  } else {
    std::copy_n(converted_.begin(), mixed.size(), mixed.begin());
  }
  if (is_last_block_) EndCycle();
  return true;
}

void FarEndFile::ReadBlock() {
  std::ranges::fill(block_, 0);  // the last block is shorter
  const bool is_last_cycle = state_.cycles != -1 && state_.cycles <= 1;
  is_last_block_ =
      !(is_last_cycle ? reader_->AudioFileRead(block_.data()) : reader_->AudioFileReadLooped(block_.data()));
  state_.played_ms += 10;
  if (state_.volume == 1) return;
  for (int16_t& sample : block_) {
    const float scaled = std::round(static_cast<float>(sample) * state_.volume);
    sample = static_cast<int16_t>(std::clamp(scaled, -32768.0f, 32767.0f));
  }
}

void FarEndFile::Convert(const AudioFrame& format) {
  const int channels = reader_->AudioFileChannels();
  const int result = Simple_Resampler::ProcessResample(
      block_.data(), static_cast<int>(block_.size()) / channels, static_cast<int8_t>(channels),
      reader_->AudioFileSampleRate(), converted_.data(), 0, static_cast<int8_t>(format.num_channels_),
      format.sample_rate_hz_, resampler_);
  if (result >= 0) return;
  Trace::Add(kTraceInfo, kTraceVoice, -1, "OutputMixer::MixAudioFileOnFarend(), resample error");
  std::ranges::fill(converted_, 0);
}

// What the near end can't take as it is mixed, it converts itself.
bool FarEndFile::Send(const AudioFrame& format, AudioProcessing& near_end) {
  const FileMixMode mode = state_.replace ? kFileReplaces : kFileMixes;
  if (format.sample_rate_hz_ == near_end.sample_rate_hz() &&
      format.num_channels_ == near_end.num_output_channels()) {
    return near_end.PushAudioPacket(converted_.data(), format.samples_per_channel_, format.num_channels_,
                                    format.sample_rate_hz_, mode) == 0;
  }
  const int channels = reader_->AudioFileChannels();
  return near_end.PushAudioPacket(block_.data(), static_cast<int>(block_.size()) / channels, channels,
                                  reader_->AudioFileSampleRate(), mode) == 0;
}

void FarEndFile::EndCycle() {
  if (state_.cycles != -1 && --state_.cycles <= 0) {
    Stop();
    is_finished_ = true;
    return;
  }
  state_.played_ms = 0;
}

}  // namespace VoctaRTC
