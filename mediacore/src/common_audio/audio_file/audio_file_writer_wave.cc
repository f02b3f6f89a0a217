#include "common_audio/audio_file/audio_file_writer_wave.h"

#include <algorithm>
#include <limits>

#include "common_audio/audio_file/simple_wave_write.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

AudioFileWriterWave::AudioFileWriterWave(int header_update_interval_ms)
    : header_update_interval_ms_(header_update_interval_ms) {}

AudioFileWriterWave::~AudioFileWriterWave() { AudioFileWriterWave::AudioFileClose(); }

bool AudioFileWriterWave::AudioFileOpen(const char* path, unsigned sample_rate, unsigned channels) {
  AudioFileClose();
  file_ = fopen(path, "wbe");
  if (file_ == nullptr) return false;
  SimpleWaveWrite::WriteWavHeader(file_, &header_size_, sample_rate, channels);
  SetFormat(sample_rate, channels);
  last_header_update_ms_ = 0;
  return true;
}

void AudioFileWriterWave::AudioFileWrite(int16_t* samples) {
  if (file_ == nullptr) return;
  samples_written_ += fwrite(samples, sizeof(int16_t), size_10ms_, file_);
  const int64_t now_ms = TickTime::Milliseconds();
  if (now_ms - last_header_update_ms_ <= header_update_interval_ms_) return;
  last_header_update_ms_ = now_ms;
  UpdateHeader();
}

void AudioFileWriterWave::AudioFileClose() {
  if (file_ == nullptr) return;
  UpdateHeader();
  fclose(file_);
  file_ = nullptr;
  header_size_ = 0;
  samples_written_ = 0;
}

void AudioFileWriterWave::UpdateHeader() {
  // The format's sizes end at 4 GiB. Players then take what is there.
  constexpr uint64_t kMaxSize = std::numeric_limits<uint32_t>::max();
  const uint64_t data_bytes = samples_written_ * sizeof(int16_t);
  const auto data_size = static_cast<uint32_t>(std::min(data_bytes, kMaxSize));
  const auto riff_size = static_cast<uint32_t>(std::min(data_bytes + header_size_ - 8, kMaxSize));

  fseek(file_, header_size_ - 4, SEEK_SET);
  fwrite(&data_size, sizeof(data_size), 1, file_);
  fseek(file_, 4, SEEK_SET);
  fwrite(&riff_size, sizeof(riff_size), 1, file_);
  fseek(file_, 0, SEEK_END);
}

}  // namespace VoctaRTC
