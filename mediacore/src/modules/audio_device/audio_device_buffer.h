#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "modules/audio_device/audio_device_module.h"
#include "system_wrappers/file_wrapper.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Where a device's threads and the AudioTransport meet. The capture thread stores a block and delivers it;
// the render thread requests one and takes it. Operations return 0, or -1 on failure.
//
// One lock guards the formats and the files, the other the transport, during its calls too: those never
// overlap.
class AudioDeviceBuffer final {
 public:
  static constexpr uint32_t kMaxBufferSizeBytes = 3840;  // 10 ms of stereo at 96 kHz

  ~AudioDeviceBuffer();

  void SetId(int32_t id);
  int32_t RegisterAudioCallback(AudioTransport* transport);

  int32_t InitPlayout();
  int32_t InitRecording();
  int32_t SetRecordingSampleRate(uint32_t sample_rate_hz);
  int32_t SetPlayoutSampleRate(uint32_t sample_rate_hz);
  uint32_t RecordingSampleRate() const;
  uint32_t PlayoutSampleRate() const;
  int32_t SetRecordingChannels(uint8_t channels);
  int32_t SetPlayoutChannels(uint8_t channels);
  uint8_t RecordingChannels() const;
  uint8_t PlayoutChannels() const;
  // Chooses which side of a stereo recording is delivered, as mono. Fails for a mono one.
  int32_t SetRecordingChannel(AudioDeviceModule::ChannelType channel);
  int32_t RecordingChannel(AudioDeviceModule::ChannelType& channel) const;

  // For the capture thread. What is set goes with the next delivery.
  int32_t SetRecordedBuffer(const int16_t* samples, uint32_t frames);
  void SetCurrentMicLevel(uint32_t level) { current_mic_level_ = level; }
  void SetTypingStatus(bool key_pressed) { key_pressed_ = key_pressed; }
  void SetVQEData(int playout_delay_ms, int recording_delay_ms, int clock_drift);
  int32_t DeliverRecordedData();
  // The level that the transport asked for with the last block; 0 is none.
  uint32_t NewMicLevel() const { return new_mic_level_; }

  // For the render thread. Returns the frames that the transport wrote.
  int32_t RequestPlayoutData(uint32_t frames);
  // Copies the requested block, filled up with silence, and returns its frames.
  int32_t GetPlayoutData(int16_t* samples);

  // These append blocks to a file, as bare 16-bit samples.
  int32_t StartInputFileRecording(const char* path);
  int32_t StopInputFileRecording();
  int32_t StartOutputFileRecording(const char* path);
  int32_t StopOutputFileRecording();

  uint32_t GetRecordCount() const { return delivered_recordings_; }
  uint32_t GetPlayoutCount() const { return delivered_playouts_; }

 private:
  struct Format {
    uint32_t sample_rate_hz = 0;
    uint8_t channels = 0;

    uint8_t BytesPerFrame() const { return sizeof(int16_t) * channels; }
  };
  // Keeps the format that it was made in: a change meets the next block.
  struct Block {
    Format format;
    uint32_t frames = 0;
    int16_t samples[kMaxBufferSizeBytes / sizeof(int16_t)] = {};

    uint32_t Bytes() const { return frames * format.BytesPerFrame(); }
  };

  static bool Fits(uint32_t frames, Format format);
  void TraceCall(const char* name, int value) const;

  std::atomic<int32_t> id_ = -1;
  mutable CriticalSection lock_;
  Format recording_;
  Format playout_;
  AudioDeviceModule::ChannelType recording_channel_ = AudioDeviceModule::kChannelBoth;
  const std::unique_ptr<FileWrapper> input_file_ = FileWrapper::Create();
  const std::unique_ptr<FileWrapper> output_file_ = FileWrapper::Create();

  CriticalSection callback_lock_;
  AudioTransport* transport_ = nullptr;

  // The capture thread's own.
  Block recorded_;
  uint32_t current_mic_level_ = 0;
  uint32_t new_mic_level_ = 0;
  bool key_pressed_ = false;
  int playout_delay_ms_ = 0;
  int recording_delay_ms_ = 0;
  int clock_drift_ = 0;
  int blocks_until_delay_warning_ = 0;

  // The render thread's own.
  Block played_;

  std::atomic<uint32_t> delivered_recordings_ = 0;
  std::atomic<uint32_t> delivered_playouts_ = 0;
};

}  // namespace VoctaRTC
