#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <span>

#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_device/audio_level.h"
#include "modules/audio_processing/audio_processing.h"
#include "modules/audio_processing/stages/universal_gain_processor.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "voice_engine/mixer/audio_conference_mixer.h"
#include "voice_engine/mixer/audio_player.h"
#include "voice_engine/mixer/binaural_mixer.h"
#include "voice_engine/mixer/farend_file.h"
#include "voice_engine/mixer/raw_audio_handler.h"

namespace VoctaRTC {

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

  // Takes a frame of a remote user. Returns 1 when it came too late.
  int PushPayload(uint32_t uid, std::span<const uint8_t> payload, int payload_type, uint32_t timestamp,
                  uint16_t sequence_number, uint8_t background_noise);
  // Writes 10 ms in the device's format.
  int PullMixedData(uint32_t samples_per_channel, uint8_t bytes_per_frame, uint8_t channels,
                    uint32_t sample_rate_hz, int16_t* samples, uint32_t& samples_written);
  // Measures the level of the last mix.
  int DoOperationsOnCombinedSignal() {
    output_level_.ComputeLevel(mixed_frame_);
    return 0;
  }
  const AudioLevel& output_level() const { return output_level_; }
  // What the last PullMixedData mixed. For the thread that pulls.
  const AudioFrame& mixed_frame() const { return mixed_frame_; }
  // The same without a file that is sent. Where the application changes the mix, the file can't be taken out.
  const AudioFrame& mix_without_sent_file() const {
    return has_sent_file_ ? mix_without_sent_file_ : mixed_frame_;
  }

  void EnableStereoPlayout(bool enable);
  void SetAudioMixingMode(AudioMixMode mode);
  AudioMixMode GetAudioMixingMode() const;
  int SetPlayoutSignalMultiplier(int percent);
  // Speakers are reported in the conference mode only.
  int SetVolumeReportEnable(int interval_ms, int smoothing);
  int SetRecapFunctionEnable(int interval_ms);
  int StartRecapPlaying();
  int StopRecapPlaying();
  int SetBweEnable(bool enable);

  // User 0 stands for everyone, later ones too.
  int SetMaximumPlayoutDelay(uint32_t uid, int delay_ms);
  int SetMinimumPlayoutDelay(uint32_t uid, int delay_ms);
  int SetAudioRouting(int routing);
  int SetDtxMode(DtxModes mode);

  int SetExternalJitterInfo(uint32_t uid, int delay_ms, bool flagged);
  int SetInitialPlayoutDelay(uint32_t uid, int delay_ms);
  int SetOriginalPackSize(uint32_t uid, int samples, int frames, int interleave);
  int GetPlayoutTimestampNir(uint32_t uid, uint32_t& timestamp);
  int GetJitterBufferDelayMs(uint32_t uid, int& delay_ms);
  int GetCodecDelayMs(uint32_t uid, int& delay_ms);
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
  // Returns true once after the file's last cycle.
  bool AudioFileMixingFinished();

  // In what form the application's observer gets what is played: samples over all channels, modes 0 read, 1
  // write, 2 both.
  int SetFarendRawDataFormat(int sample_rate_hz, int channels, int mode);
  int SetFarendRawDataInterval(int samples);

 private:
  using Observer = vocta::media::IAudioFrameObserver;

  // Something that happens at an interval, counted in mixes.
  class Interval {
   public:
    void Set(int interval_ms);
    bool is_on() const { return length_ > 0; }
    bool Passes();

   private:
    int length_ = 0;
    int mixes_ = 0;
  };

  // What a user starts with.
  struct PlayerSettings {
    int maximum_delay_ms = 0;
    int minimum_delay_ms = 0;
    int routing = 1;
    DtxModes dtx_mode = kDtxMode0;
  };

  // Returns -1 for a user who isn't there.
  template <class Operation>
  int ForPlayer(uint32_t uid, Operation operation);
  template <class Operation>
  int ForAllPlayers(Operation operation);

  AudioPlayer& AddPlayer(uint32_t uid);
  template <class Condition>
  void RemovePlayers(Condition condition);

  // The steps of a mix. Each leaves its result in mixed_frame_.
  void MixPlayers();
  void MixConference(int sample_rate_hz);
  void MixSum(int sample_rate_hz);
  void MixBinaural(int sample_rate_hz);
  void MixWithoutPlayers();
  void MixFile(FileMixMode mode);
  int MixingRate() const;
  // Returns pull_frame_.
  AudioFrame& Pull(uint32_t uid, AudioPlayer& player, int sample_rate_hz);

  void ReportRecap();
  void ReportSpeakers();
  void ExchangeWithObserver(Observer& observer);
  void APMAnalyzeReverseStream();
  void ShowToNearEnd();

  const int32_t instance_id_;
  AudioProcessing& near_end_;
  Statistics& engine_;

  mutable CriticalSection lock_;
  ChENetEQ* neteq_ = nullptr;
  std::map<uint32_t, AudioPlayer> players_;
  PlayerSettings settings_;

  std::atomic<AudioMixMode> mode_ = kMixConference;
  const std::unique_ptr<AudioConferenceMixer> conference_;
  BinauralMixer binaural_;
  FarEndFile file_;
  UniversalGainProcessor gain_;
  RawAudioHandler raw_audio_;
  Interval recap_interval_;
  Interval speakers_interval_;
  std::map<int32_t, int64_t> last_heard_ms_;  // of those whose volume was reported, by uid

  AudioFrame pull_frame_;
  AudioFrame mixed_frame_;
  bool has_sent_file_ = false;
  AudioFrame mix_without_sent_file_;
  AudioLevel output_level_;
  PushResampler output_resampler_;
  PushResampler reverse_resampler_;
};

}  // namespace VoctaRTC
