#include "voice_engine/interfaces/che_base_test_impl.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "common_audio/resampler/simple_resampler.h"
#include "voice_engine/capture_path.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kTestUser = 0xFFFFFFFF;

AudioFrame MakeFrame(const int16_t* samples, uint32_t frames, uint8_t channels, uint32_t sample_rate_hz) {
  AudioFrame frame;
  frame.samples_per_channel_ = static_cast<int32_t>(frames);
  frame.sample_rate_hz_ = static_cast<int32_t>(sample_rate_hz);
  frame.num_channels_ = channels;
  std::copy_n(samples, std::min<size_t>(size_t{frames} * channels, AudioFrame::kMaxSamples), frame.data_);
  return frame;
}

// Such a recording is in a format that nothing here decodes.
bool IsAmr(const char* path) {
  constexpr char kMagic[] = "#!AMR";
  char start[sizeof(kMagic)] = {};
  FILE* const file = std::fopen(path, "rbe");
  if (file == nullptr) return false;
  std::fread(start, 1, sizeof(kMagic) - 1, file);
  std::fclose(file);
  return std::strcmp(start, kMagic) == 0;
}

}  // namespace

void ChEBaseTestImpl::StartLevelReport(int interval_ms) {
  std::scoped_lock hold(lock_);
  report_interval_ = interval_ms / 10;
  reports_ = true;
}

void ChEBaseTestImpl::StopLevelReport() {
  std::scoped_lock hold(lock_);
  reports_ = false;
}

int32_t ChEBaseTestImpl::RecordedDataIsAvailable(const int16_t* samples, uint32_t frames,
                                                 uint8_t bytes_per_frame, uint8_t channels,
                                                 uint32_t sample_rate_hz, uint32_t total_delay_ms,
                                                 int32_t clock_drift, uint32_t current_mic_level,
                                                 bool key_pressed, uint32_t& new_mic_level) {
  const AudioFrame frame = MakeFrame(samples, frames, channels, sample_rate_hz);
  std::scoped_lock hold(lock_);
  if (intro_.is_active()) return intro_.Add(frame) ? 0 : -1;
  MeasureLevel(frame);
  return 0;
}

void ChEBaseTestImpl::MeasureLevel(const AudioFrame& frame) {
  level_.ComputeLevel(frame);
  smoothed_level_ = SmoothVolume(smoothed_level_, level_.Level());
  if (blocks_since_report_ < report_interval_) {
    ++blocks_since_report_;
    return;
  }
  blocks_since_report_ = 0;
  if (!reports_) return;
  if (auto neteq = shared_.neteq.Hold()) {
    const ChENetEQ::SpeakerVolume local{.uid = static_cast<int32_t>(kTestUser), .volume = smoothed_level_};
    neteq->GetSpeakersReport({&local, 1}, smoothed_level_);
  }
}

int ChEBaseTestImpl::OpenPlayoutFile(const char* path) {
  std::unique_ptr<LoopingFile> file = path != nullptr ? LoopingFile::Open(path) : nullptr;
  std::scoped_lock hold(lock_);
  decoder_.reset();
  file_ = std::move(file);
  return file_ != nullptr ? 0 : 1;
}

void ChEBaseTestImpl::ClosePlayoutFile() {
  std::scoped_lock hold(lock_);
  file_.reset();
}

int ChEBaseTestImpl::StartMeetingDecode(const char* path, int bit_rate) {
  if (path == nullptr) return kNoFileName;
  if (IsAmr(path)) return -1;
  auto decoder = std::make_unique<AudioFileReaderG7221c>(shared_.intro_codec);
  decoder->SetFileDecodeRate(bit_rate);
  if (!decoder->AudioFileOpen(path)) return -1;
  std::scoped_lock hold(lock_);
  file_.reset();
  decoder_ = std::move(decoder);
  decoded_.Reset();
  return 0;
}

void ChEBaseTestImpl::StopMeetingDecode() {
  std::scoped_lock hold(lock_);
  decoder_.reset();
}

int ChEBaseTestImpl::StartRecordIntro(const char* path) {
  std::scoped_lock hold(lock_);
  if (intro_.Start(path) != 0) return -1;
  AudioProcessing& processing = *shared_.near_end;
  processing.noise_suppression2().Enable(true);
  processing.gain_control().Enable(true);
  processing.exception_detection().Enable(false);
  processing.gain_control().set_mode(kAgcAdaptiveAnalog);
  return 0;
}

int ChEBaseTestImpl::StopRecordIntro() {
  std::scoped_lock hold(lock_);
  intro_.Stop();
  return 0;
}

int32_t ChEBaseTestImpl::NeedMorePlayData(uint32_t frames, uint8_t bytes_per_frame, uint8_t channels,
                                          uint32_t sample_rate_hz, int16_t* samples,
                                          uint32_t& frames_written) {
  std::scoped_lock hold(lock_);
  int16_t block[AudioFrame::kMaxSamples] = {};
  const bool has_sound = ReadFile(channels, sample_rate_hz, block) || Decode(channels, sample_rate_hz, block);
  if (!has_sound) std::fill(std::begin(block), std::end(block), 0);
  std::copy_n(block, std::min<size_t>(size_t{frames} * channels, AudioFrame::kMaxSamples), samples);
  frames_written = frames;
  return 0;
}

bool ChEBaseTestImpl::ReadFile(uint8_t channels, uint32_t sample_rate_hz, int16_t* samples) {
  return file_ != nullptr && file_->Read(static_cast<int>(sample_rate_hz), channels, samples);
}

bool ChEBaseTestImpl::Decode(uint8_t channels, uint32_t sample_rate_hz, int16_t* samples) {
  if (decoder_ == nullptr) return false;
  const int block_size = decoder_->AudioFile10msSize();
  int16_t block[kDecodedFrame];
  while (!decoded_.dataAvailable(block_size)) {
    int count = 0;
    if (!decoder_->AudioFileRead(block, count) || count < 0) {
      decoder_.reset();
      return false;
    }
    decoded_.Push(block, count);
  }
  decoded_.Pop(block, block_size);
  return Simple_Resampler::ProcessResample(block, block_size, 1, decoder_->AudioFileSampleRate(), samples, 0,
                                           static_cast<int8_t>(channels), static_cast<int>(sample_rate_hz),
                                           decoded_resampler_) > 0;
}

}  // namespace VoctaRTC
