#pragma once

#include <cstdint>
#include <memory>

#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "common_audio/audio_file/audio_file_reader_g7221c.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_device/audio_level.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "voice_engine/files/intro_recorder.h"
#include "voice_engine/files/looping_file.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

// Takes the place of the call while the devices are tested: measures or records the microphone, plays a file.
class ChEBaseTestImpl final : public AudioTransport {
 public:
  explicit ChEBaseTestImpl(SharedData& shared) : shared_(shared) {}

  // Reports the microphone's level, to the engine's ChENetEQ.
  void StartLevelReport(int interval_ms);
  void StopLevelReport();

  // Returns 1 when the file can't be opened.
  int OpenPlayoutFile(const char* path);
  void ClosePlayoutFile();
  // Plays a G.722.1 Annex C recording. Returns 10036 without a name, -1 when it can't be read.
  int StartMeetingDecode(const char* path, int bit_rate);
  void StopMeetingDecode();

  int StartRecordIntro(const char* path);
  int StopRecordIntro();

  int32_t RecordedDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                  uint8_t channels, uint32_t sample_rate_hz, uint32_t total_delay_ms,
                                  int32_t clock_drift, uint32_t current_mic_level, bool key_pressed,
                                  uint32_t& new_mic_level) override;
  int32_t NeedMorePlayData(uint32_t frames, uint8_t bytes_per_frame, uint8_t channels,
                           uint32_t sample_rate_hz, int16_t* samples, uint32_t& frames_written) override;
  int32_t LoopbackDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                  uint8_t channels, uint32_t sample_rate_hz) override {
    return -1;
  }

 private:
  static constexpr int kDecodedFrame = 640;

  void MeasureLevel(const AudioFrame& frame);
  bool ReadFile(uint8_t channels, uint32_t sample_rate_hz, int16_t* samples);
  bool Decode(uint8_t channels, uint32_t sample_rate_hz, int16_t* samples);

  SharedData& shared_;

  CriticalSection lock_;
  AudioLevel level_;
  int smoothed_level_ = 0;
  bool reports_ = false;
  int report_interval_ = 0;  // in blocks
  int blocks_since_report_ = 0;

  std::unique_ptr<LoopingFile> file_;
  std::unique_ptr<AudioFileReaderG7221c> decoder_;
  AudioFilePCMBuffer decoded_{2 * kDecodedFrame};
  PushResampler decoded_resampler_;
  IntroRecorder intro_{shared_.intro_codec};
};

}  // namespace VoctaRTC
