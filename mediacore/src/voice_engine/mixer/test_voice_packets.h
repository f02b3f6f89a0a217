// Remote users for the mixer's tests, and someone who hears of them.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "voice_engine/shared/voice_callbacks.h"

namespace VoctaRTC {

enum L16PayloadType : uint8_t { kL16At8kHz = 107, kL16At16kHz = 108, kL16At32kHz = 109 };

inline std::vector<uint8_t> L16(std::span<const int16_t> samples) {
  std::vector<uint8_t> payload;
  for (const int16_t sample : samples) {
    payload.push_back(static_cast<uint8_t>(sample >> 8));
    payload.push_back(static_cast<uint8_t>(sample));
  }
  return payload;
}

class RecordingNetEQ final : public ChENetEQ {
 public:
  int GetJitterStatistics(uint32_t uid, const JitterStatistics& statistics) override {
    reports.emplace_back(uid, statistics);
    return 0;
  }
  int GetJitterStatisticsByPkt(uint32_t uid, const int64_t* times, const uint16_t* sequences) override {
    ++pulls;
    return 0;
  }
  int GetRecapStatistics(const uint8_t* available, int length) override {
    ++recaps;
    return 0;
  }
  int GetSpeakersReport(std::span<const SpeakerVolume> speakers, int total_volume) override {
    ++speaker_reports;
    for (const SpeakerVolume& speaker : speakers) volumes[speaker.uid].push_back(speaker.volume);
    return 0;
  }

  std::vector<std::pair<uint32_t, JitterStatistics>> reports;
  int pulls = 0;
  int recaps = 0;
  int speaker_reports = 0;
  std::map<int32_t, std::vector<int32_t>> volumes;  // by uid
};

}  // namespace VoctaRTC
