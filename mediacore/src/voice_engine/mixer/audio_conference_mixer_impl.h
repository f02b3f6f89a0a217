#pragma once

#include <array>
#include <list>
#include <memory>
#include <unordered_map>
#include <vector>

#include "modules/audio_device/audio_level.h"
#include "modules/audio_processing/gain_control/digital_agc.h"
#include "voice_engine/mixer/audio_conference_mixer.h"
#include "voice_engine/mixer/time_scheduler.h"

namespace VoctaRTC {

struct MixerParticipant {
  explicit MixerParticipant(uint32_t uid) : uid(uid) {}

  const uint32_t uid;
  AudioFrame frame;  // mixing changes it
  float background_noise = 1;
  bool has_new_frame = false;
  bool was_mixed = false;
  bool is_anonymous = false;
  uint64_t energy = 0;
  AudioLevel level;
  int volume = 0;
};

class AudioConferenceMixerImpl final : public AudioConferenceMixer {
 public:
  explicit AudioConferenceMixerImpl(int32_t id);

  int32_t ChangeUniqueId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;
  int32_t SetMixabilityStatus(uint32_t uid, bool mixable) override;
  bool MixabilityStatus(uint32_t uid) const override;
  int32_t SetAnonymousMixabilityStatus(uint32_t uid, bool anonymous) override;
  bool AnonymousMixabilityStatus(uint32_t uid) const override;
  int32_t SetMinimumMixingFrequency(int32_t frequency) override;
  void ReturnCurrentMixedFrame(AudioFrame& frame) const override { frame = mixed_frame_; }
  void UpdateParticipantList(uint32_t uid, const AudioFrame& frame, float background_noise) override;
  void ReduceParticipantList(uint32_t uid) override;
  const SpeakersReport& ReportActiveUserVolume() const override { return report_; }
  void SetVolumeReportOnOff(bool on) override { reports_volumes_ = on; }
  void SetVolumeSmoothFactor(int factor) override { smooth_factor_ = factor; }
  void SetReceivePSTNFlag(bool on) override;

 private:
  const MixerParticipant* Find(uint32_t uid) const;
  MixerParticipant& Add(uint32_t uid);

  // Counts the participants that are mixed, as far as the limiter is concerned.
  int NumMixedParticipants() const;
  int32_t MixingFrequency() const;

  // Chooses whom to mix, and fades those who come and go.
  void UpdateToMix();
  void SelectActive(MixerParticipant& participant);
  void SelectPassive();

  AudioFrame Mix(int32_t frequency);
  void MixFromList(AudioFrame& mix);
  void SetLimiterGain(int gain_db);
  void LimitMixedAudio(AudioFrame& mix);

  void MeasureVolumes();
  void ReportActiveUser();

  int32_t id_;
  // One for each channel, over the whole band: cut into bands, the sound would come later, with false tones.
  std::array<DigitalAgcState, 2> limiters_ = {DigitalAgcState(kAgcFixedDigital),
                                              DigitalAgcState(kAgcFixedDigital)};
  bool is_pstn_ = false;
  int32_t minimum_frequency_ = -1;
  TimeScheduler scheduler_{10};

  std::list<MixerParticipant> participants_;  // as they came
  std::unordered_map<uint32_t, std::list<MixerParticipant>::iterator> participant_of_;
  int num_anonymous_ = 0;

  // These belong to the mix that is being made.
  std::vector<MixerParticipant*> selected_;  // up to kMaxMixed
  std::vector<MixerParticipant*> passive_;
  std::vector<MixerParticipant*> extra_;  // those who fade out, and the anonymous

  uint32_t timestamp_ = 0;
  AudioFrame mixed_frame_;

  bool reports_volumes_ = false;
  int smooth_factor_ = 3;
  AudioLevel mixed_level_;
  SpeakersReport report_;
};

}  // namespace VoctaRTC
