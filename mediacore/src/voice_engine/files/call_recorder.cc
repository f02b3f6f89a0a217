#include "voice_engine/files/call_recorder.h"

#include <algorithm>
#include <mutex>

#include "common_audio/audio_file/audio_file_utility.h"
#include "common_audio/audio_file/audio_file_writer_mac.h"
#include "common_audio/audio_file/audio_file_writer_wave.h"
#include "common_audio/audio_util.h"
#include "common_audio/resampler/simple_resampler.h"

namespace VoctaRTC {
namespace {

std::unique_ptr<AudioFileWriter> CreateWriter(const char* path) {
  if (AudioFileUtility::CheckFileExtension(path, "aac")) return std::make_unique<AudioFileWriterMac>();
  return std::make_unique<AudioFileWriterWave>();
}

}  // namespace

int CallRecorder::Start(Track track, const char* path) {
  if (path == nullptr) return -1;
  std::scoped_lock hold(lock_);
  if (writers_[track] != nullptr) return 0;
  std::unique_ptr<AudioFileWriter> writer = CreateWriter(path);
  if (!writer->AudioFileOpen(AudioFileUtility::ToLowerFileExtension(path).c_str(), kSampleRateHz, 1))
    return -1;
  // What an earlier recording left is of another time.
  if (!Records(kNearEnd)) near_end_.samples.Reset();
  if (!Records(kFarEnd)) far_end_.samples.Reset();
  writers_[track] = std::move(writer);
  return 0;
}

void CallRecorder::Stop(Track track) {
  std::scoped_lock hold(lock_);
  if (writers_[track] == nullptr) return;
  writers_[track]->AudioFileClose();
  writers_[track].reset();
}

void CallRecorder::AddNearEnd(const AudioFrame& frame, bool includes_sent_file) {
  std::scoped_lock hold(lock_);
  near_end_includes_sent_file_ = includes_sent_file;
  if (Records(kNearEnd)) near_end_.Add(frame);
  // Without a loudspeaker nobody else writes.
  if (near_end_.IsAheadOf(far_end_)) Write();
}

void CallRecorder::AddFarEnd(const AudioFrame& frame, const AudioFrame& without_sent_file) {
  std::scoped_lock hold(lock_);
  const bool is_recorded_already = writers_[kCall] != nullptr && near_end_includes_sent_file_;
  if (Records(kFarEnd)) far_end_.Add(is_recorded_already ? without_sent_file : frame);
}

void CallRecorder::AddNearEndSilence() {
  std::scoped_lock hold(lock_);
  near_end_includes_sent_file_ = false;
  if (writers_[kCall] != nullptr) near_end_.AddSilence();
}

void CallRecorder::Write() {
  std::scoped_lock hold(lock_);
  std::array<int16_t, kBlock> near;
  std::array<int16_t, kBlock> far;
  if (writers_[kCall] != nullptr) {
    if (far_end_.IsAheadOf(near_end_)) near_end_includes_sent_file_ = false;
    near_end_.KeepUpWith(far_end_);
    far_end_.KeepUpWith(near_end_);
  }
  // In a recorded call the sides advance together.
  const auto is_due = [&] {
    return writers_[kCall] != nullptr ? near_end_.HasBlock() && far_end_.HasBlock()
                                      : near_end_.HasBlock() || far_end_.HasBlock();
  };
  while (is_due()) {
    if (near_end_.Take(near)) WriteBlock(kNearEnd, near);
    if (far_end_.Take(far)) WriteBlock(kFarEnd, far);
    if (writers_[kCall] == nullptr) continue;
    SaturateAddS16(near.data(), far.data(), kBlock);
    WriteBlock(kCall, near);
  }
}

void CallRecorder::WriteBlock(Track track, std::array<int16_t, kBlock>& block) {
  if (writers_[track] != nullptr) writers_[track]->AudioFileWrite(block.data());
}

void CallRecorder::Side::Add(const AudioFrame& frame) {
  int16_t converted[AudioFrame::kMaxSamples];
  const int count = Simple_Resampler::ProcessResample(
      frame.data_, frame.samples_per_channel_, static_cast<int8_t>(frame.num_channels_),
      frame.samples_per_channel_ * 100, converted, kBlock, 1, kSampleRateHz, resampler);
  if (count > 0) Add(converted, count);
}

void CallRecorder::Side::Add(const int16_t* block, int count) {
  // The other side has stopped: the recording loses this, and doesn't grow.
  if (samples.held() >= 20 * kBlock) samples.Reset();
  samples.Push(block, count);
}

void CallRecorder::Side::AddSilence() {
  constexpr int16_t kSilence[kBlock] = {};
  Add(kSilence, kBlock);
}

void CallRecorder::Side::KeepUpWith(const Side& other) {
  while (other.IsAheadOf(*this)) AddSilence();
}

bool CallRecorder::Side::Take(std::array<int16_t, kBlock>& block) {
  if (!HasBlock()) return false;
  samples.Pop(block.data(), kBlock);
  return true;
}

}  // namespace VoctaRTC
