#include "common_audio/audio_file/audio_file_reader_mac.h"

#include <algorithm>

#include "common_audio/audio_file/pcm_source.h"
#include "common_audio/audio_frame.h"

namespace VoctaRTC {

AudioFileReaderMac::AudioFileReaderMac() = default;
AudioFileReaderMac::~AudioFileReaderMac() = default;

bool AudioFileReaderMac::AudioFileOpen(const char* path) {
  source_ = PcmSource::Open(path);
  if (source_ == nullptr) return false;
  // The engine has no room for larger blocks, and none for empty ones.
  const int64_t block = int64_t{source_->channels()} * (source_->sample_rate() / 100);
  if (block < 1 || block > AudioFrame::kMaxSamples) {
    source_.reset();
    return false;
  }
  channels_ = source_->channels();
  sample_rate_ = source_->sample_rate();
  size_10ms_ = static_cast<int>(block);
  length_ms_ = source_->length() * 1000 / sample_rate_;
  return true;
}

bool AudioFileReaderMac::AudioFileRead(int16_t* samples) {
  if (source_ == nullptr) {
    std::fill_n(samples, size_10ms_, 0);
    return false;
  }
  const int frames = sample_rate_ / 100;
  return source_->Read(samples, frames) == frames;
}

bool AudioFileReaderMac::AudioFileReadLooped(int16_t* samples) {
  const int frames = sample_rate_ / 100;
  int read = source_->Read(samples, frames);
  const bool goes_on = read == frames;
  while (read < frames) {
    source_->Seek(0);
    const int more = source_->Read(samples + read * channels_, frames - read);
    if (more <= 0) break;  // the file is empty
    read += more;
  }
  return goes_on;
}

bool AudioFileReaderMac::AudioFileClose() {
  source_.reset();
  return true;
}

bool AudioFileReaderMac::AudioFileRewind() {
  SetAudioFileCurrentPosition(0);
  return true;
}

int64_t AudioFileReaderMac::GetAudioFileCurrentPosition() {
  return source_ == nullptr ? 0 : source_->position();
}

void AudioFileReaderMac::SetAudioFileCurrentPosition(int64_t frames) {
  if (source_ != nullptr) source_->Seek(frames);
}

}  // namespace VoctaRTC
