#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "common_audio/audio_file/audio_file_reader_mac.h"
#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_processing/audio_processing.h"

namespace VoctaRTC {

// A file that plays along, and where it is.
struct AudioFileStateStruct {
  std::string name = {};
  int64_t position = 0;  // 0 when there's nothing to go on with
  bool send_to_far_end = false;
  bool replace = false;
  int32_t cycles = 0;  // -1 is for ever
  int32_t played_ms = 0;
  bool is_paused = false;
  float volume = 1;
};

// An audio file that is heard together with the remote voices, and can be sent with the microphone's sound.
// Not thread-safe.
class FarEndFile {
 public:
  // Returns null when the file can't be played.
  static std::unique_ptr<AudioFileReaderMac> Open(const char* path);

  // Plays from the state's position on.
  void Start(std::unique_ptr<AudioFileReaderMac> reader, AudioFileStateStruct state);
  void Stop();
  void Pause(bool pause) { is_playing_ = reader_ != nullptr && !pause; }

  void set_replace(bool replace) { state_.replace = replace; }
  void set_volume(float volume) { state_.volume = volume; }
  int length_ms() const { return length_ms_; }
  int played_ms() const { return state_.played_ms; }
  AudioFileStateStruct state() const;

  // Adds the next 10 ms to the frame, or puts them in its place. Returns false when nothing plays.
  bool Mix(FileMixMode mode, AudioFrame& frame, AudioProcessing& near_end);
  // Whether the near end got what was mixed last.
  bool is_sent() const { return is_sent_; }
  // Returns true once after the last cycle.
  bool TakeFinished();

 private:
  void ReadBlock();
  void Convert(const AudioFrame& format);
  bool Send(const AudioFrame& format, AudioProcessing& near_end);
  void EndCycle();

  std::unique_ptr<AudioFileReaderMac> reader_;
  AudioFileStateStruct state_;
  int length_ms_ = 0;
  bool is_playing_ = false;
  bool is_sent_ = false;
  bool is_finished_ = false;

  PushResampler resampler_;
  std::vector<int16_t> block_;  // as in the file
  bool is_last_block_ = false;
  std::vector<int16_t> converted_ = std::vector<int16_t>(AudioFrame::kMaxSamples);
};

}  // namespace VoctaRTC
