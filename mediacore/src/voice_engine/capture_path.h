#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_device/audio_level.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "voice_engine/files/call_recorder.h"
#include "voice_engine/files/looping_file.h"
#include "voice_engine/mixer/raw_audio_handler.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

// The microphone's level as the gain control knows it, 0 to 255, and as the device does.
class MicrophoneGain {
 public:
  // Returns the device's level on the gain control's scale; 0 when the gain control doesn't steer it.
  int FromDevice(uint32_t device_level, uint32_t device_maximum, bool steered);
  // Takes what the gain control made of it. Returns the level that the device must get, 0 for no change.
  uint32_t ToDevice(int level);

 private:
  uint32_t maximum_ = 0;
  uint32_t current_ = 0;
  uint32_t previous_device_level_ = 0;
  int given_ = 0;
  int previous_level_ = 0;
};

// 10 ms from the microphone.
struct CapturedBlock {
  const int16_t* samples;
  int samples_per_channel;
  int channels;
  int sample_rate_hz;
  int delay_ms;  // of playout and capture together
  int clock_drift;
  uint32_t microphone_level;
};

// Follows the level of an AudioLevel, 0 to 9, on a scale that ends at 249.
constexpr int SmoothVolume(int volume, int level) { return (volume * 7 + level * 84) / 10; }

// Makes of each captured block what the codec gets: processed, shown to the application, recorded, encoded.
// `Process` belongs to the capture thread; settings may come from any.
class CapturePath {
 public:
  CapturePath(SharedData& shared, CallRecorder& recorder);

  // Returns the level that the microphone must get, 0 for no change.
  uint32_t Process(const CapturedBlock& block);

  // See ChEBase.
  int StartFileAsInput(const char* path);
  void ReStartFileAsInput();
  void SetRawDataFormat(int sample_rate_hz, int channels, RawAudioUseMode mode);
  void SetRawDataInterval(int samples);

  // The interval is in blocks; -1 is off.
  void SetVolumeReportInterval(int blocks) { report_interval_ = blocks; }
  void SetMuted(bool muted);
  void ClearLevel() { level_.Clear(); }

 private:
  void MeasureVolume();
  void ReportVolume(int volume);
  void TakeBlock(const CapturedBlock& block);
  bool ConvertToCodec();
  uint32_t ProcessNearEnd(const CapturedBlock& block);
  // Returns false when the application's format can't be served: the block is lost.
  bool ExchangeWithApplication();
  void ReplaceByFile();
  void EncodeAndSend();

  void WatchHowling();
  void StoreProcessingEvents();
  void CheckCapture();

  SharedData& shared_;
  CallRecorder& recorder_;

  AudioFrame frame_;
  // Whether the frame is what the processing made of it, which adds a file that is played and sent. The
  // application or an input file may have replaced that.
  bool holds_processed_sound_ = false;
  PushResampler resampler_;
  MicrophoneGain gain_;
  AudioLevel level_;
  int smoothed_level_ = 0;
  std::atomic<int> report_interval_ = -1;
  int report_count_ = 0;
  uint32_t send_timestamp_ = 0;

  CriticalSection volume_lock_;
  int reported_volume_ = 0;
  bool muted_ = false;
  CriticalSection file_lock_;
  std::unique_ptr<LoopingFile> file_;
  CriticalSection raw_audio_lock_;
  RawAudioHandler raw_audio_;

  int howling_state_ = 0;
  int blocks_ = 0;
  int64_t last_check_ms_;
  int last_check_blocks_ = 0;
  int processing_ms_ = 0;
};

}  // namespace VoctaRTC
