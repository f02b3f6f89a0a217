#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common_audio/audio_frame.h"
#include "mediacore/i_audio_engine.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

// Who spoke, and how loud: volumes go from 0 to 252.
struct SpeakersReport {
  std::vector<vocta::media::SpeakerVolume> speakers;
  int total_volume = 0;
};

// Mixes a conference, 10 ms at a time: hand it each user's frame, then Process. It mixes the three loudest of
// those who speak, fades them in and out, and turns down the noisy ones. A single user passes unchanged.
//
// Not thread-safe. Operations return 0, or -1 on failure.
class AudioConferenceMixer : public Module {
 public:
  static constexpr int kMaxMixed = 3;

  static std::unique_ptr<AudioConferenceMixer> Create(int32_t id);

  // A new user joins the conference. `background_noise` is above 0; twice as much is twice as loud.
  virtual void UpdateParticipantList(uint32_t uid, const AudioFrame& frame, float background_noise) = 0;
  virtual void ReduceParticipantList(uint32_t uid) = 0;

  // Fails when the highest rate of the frames isn't 8000, 16000, 32000 or 48000 Hz. The previous mix stays
  // then.
  int32_t Process() override = 0;
  virtual void ReturnCurrentMixedFrame(AudioFrame& frame) const = 0;

  // Lets a user join before the first frame, or leave. Fails when nothing changes.
  virtual int32_t SetMixabilityStatus(uint32_t uid, bool mixable) = 0;
  virtual bool MixabilityStatus(uint32_t uid) const = 0;
  // Anonymous users are always mixed, beside the three. They aren't reported.
  virtual int32_t SetAnonymousMixabilityStatus(uint32_t uid, bool anonymous) = 0;
  virtual bool AnonymousMixabilityStatus(uint32_t uid) const = 0;
  // The frequency is in Hz; -1 is none.
  virtual int32_t SetMinimumMixingFrequency(int32_t frequency) = 0;

  virtual void SetVolumeReportOnOff(bool on) = 0;
  // How much of ten a new volume counts against the ones before.
  virtual void SetVolumeSmoothFactor(int factor) = 0;
  // Tells who spoke in the last mix.
  virtual const SpeakersReport& ReportActiveUserVolume() const = 0;

  // For callers on the telephone network, who are quieter: raises the level.
  virtual void SetReceivePSTNFlag(bool on) = 0;
};

}  // namespace VoctaRTC
