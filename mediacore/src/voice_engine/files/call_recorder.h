#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "common_audio/audio_file/audio_file_writer.h"
#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Records the local voice, the remote ones or both together, at 32 kHz. The two sides come from different
// threads; what they bring waits until the playout thread writes it.
class CallRecorder {
 public:
  enum Track { kCall, kNearEnd, kFarEnd };

  // Writes AAC to a path that ends in "aac", else WAV. Returns 0 also when the track is being recorded
  // already, and -1 when the file can't be opened.
  int Start(Track track, const char* path);
  void Stop(Track track);

  void AddNearEnd(const AudioFrame& frame, bool includes_sent_file);
  // A file that is played and sent must not be in the call's recording twice.
  void AddFarEnd(const AudioFrame& frame, const AudioFrame& without_sent_file);
  // Lets a call without a local talker go on.
  void AddNearEndSilence();
  void Write();

 private:
  static constexpr int kSampleRateHz = 32000;
  static constexpr int kBlock = kSampleRateHz / 100;

  // What one side has brought.
  struct Side {
    void Add(const AudioFrame& frame);
    void Add(const int16_t* samples, int count);
    void AddSilence();
    // Whether this side is ahead by so much that the other side's device must be gone.
    bool IsAheadOf(const Side& other) const { return samples.held() > other.samples.held() + 15 * kBlock; }
    void KeepUpWith(const Side& other);
    bool Take(std::array<int16_t, kBlock>& block);
    bool HasBlock() const { return samples.dataAvailable(kBlock); }

    AudioFilePCMBuffer samples{20 * kBlock};
    PushResampler resampler;
  };

  bool Records(Track side) const { return writers_[kCall] != nullptr || writers_[side] != nullptr; }
  void WriteBlock(Track track, std::array<int16_t, kBlock>& block);

  CriticalSection lock_;
  std::array<std::unique_ptr<AudioFileWriter>, 3> writers_;
  Side near_end_;
  Side far_end_;
  bool near_end_includes_sent_file_ = false;
};

}  // namespace VoctaRTC
