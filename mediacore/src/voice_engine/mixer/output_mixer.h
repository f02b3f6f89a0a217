#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "common_audio/audio_frame.h"

namespace VoctaRTC {

enum DtxModes : int32_t;
class AudioProcessing;
class ChENetEQ;
class Statistics;

// How the remote voices come together.
enum AudioMixMode : int32_t {
  kMixConference = 0,  // the loudest talkers
  kMixSum = 1,
  kMixBinaural = 2,  // placed left, right and in the middle
};

// The playout side of the voice engine: one jitter buffer and decoder for each remote user, their mix, and a
// file that plays along.
//
// Callable from any thread; one lock serialises all, callbacks included. Operations return 0, or -1 on
// failure, as for a user who sent nothing yet.
class OutputMixer {
 public:
  // All are lent.
  OutputMixer(int32_t instance_id, AudioProcessing& near_end, Statistics& engine);
  ~OutputMixer();

  // Null takes it away. Reports who speaks and how the voices arrive.
  void set_neteq_statistics(ChENetEQ* statistics);

  // A frame of a remote user. Returns 1 when it came too late.
  int PushPayload(uint32_t uid, std::span<const uint8_t> payload, int payload_type, uint32_t timestamp,
                  uint16_t sequence_number, uint8_t background_noise);
  // Writes 10 ms in the device's format.
  int PullMixedData(uint32_t samples_per_channel, uint8_t bytes_per_frame, uint8_t channels,
                    uint32_t sample_rate_hz, int16_t* samples, uint32_t& samples_written);
  // What the last PullMixedData mixed. For the thread that pulls.
  const AudioFrame& mixed_frame() const;

  void EnableStereoPlayout(bool enable);
  void SetAudioMixingMode(AudioMixMode mode);
  AudioMixMode GetAudioMixingMode() const;
  int SetPlayoutSignalMultiplier(int percent);
  int SetVolumeReportEnable(int interval_ms, int smoothing);
  int SetRecapFunctionEnable(int interval_ms);
  int StartRecapPlaying();
  int StopRecapPlaying();
  int SetBweEnable(bool enable);

  // For user 0: everyone, later ones too.
  int SetMaximumPlayoutDelay(uint32_t uid, int delay_ms);
  int SetMinimumPlayoutDelay(uint32_t uid, int delay_ms);
  int SetAudioRouting(int routing);
  int SetDtxMode(DtxModes mode);

  int SetExternalJitterInfo(uint32_t uid, int delay_ms, bool flagged);
  int SetInitialPlayoutDelay(uint32_t uid, int delay_ms);
  int SetOriginalPackSize(uint32_t uid, int samples, int frames, int interleave);
  int GetPlayoutTimestampNir(uint32_t uid, uint32_t& timestamp);
  int GetJitterBufferDelayMs(uint32_t uid, int& delay_ms);
  int GetLastReceivedTimestamp(uint32_t uid, uint32_t& timestamp);
  int GetLastReceivedTimeMs(uint32_t uid, int64_t& time_ms);
  int GetNTP(uint32_t uid, uint32_t& seconds, uint32_t& fraction);

  // Returns the file's length in ms. `cycles` -1 is for ever.
  int StartRenderFarendAudioFile(const char* path, int cycles, bool send, bool replace);
  int StopRenderFarendAudioFile();
  int PauseRenderFarendAudioFile(bool pause);
  int SetRenderFarendAudioFileMode(bool replace);
  int SetRenderFarendAudioFileVolume(int percent);
  int GetRenderFarendAudioFileLengthMs() const;
  int GetRenderFarendAudioFilePlayedMs() const;
  int StoreFarendAudioFileState();
  int RestoreFarendAudioFileState();
  // True once after the file's last cycle.
  bool AudioFileMixingFinished();

  // In what form the application's observer gets what is played: samples over all channels, modes 0 read, 1
  // write, 2 both.
  int SetFarendRawDataFormat(int sample_rate_hz, int channels, int mode);
  int SetFarendRawDataInterval(int samples);
};

}  // namespace VoctaRTC
