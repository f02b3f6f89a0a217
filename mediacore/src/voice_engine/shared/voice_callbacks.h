#pragma once

#include <cstdint>
#include <span>

#include "mediacore/i_audio_engine.h"
#include "modules/audio_device/audio_device_module.h"

// What the voice engine tells its user.

namespace VoctaRTC {

// Takes each voice packet on its way to the network. Called on the capture thread.
class ChETransport {
 public:
  enum SpeechFlag : int16_t {
    kSilence = 0,
    kSpeech = 1,
    kSilenceMarker = 2,  // the first silent packet after speech
  };

  virtual ~ChETransport() = default;
  // `payload_type` has bit 7 set for the second encoder. `timestamp` is that of the packet's first frame, in
  // samples. Returns a negative value on failure.
  virtual int SendPacket(const void* packet, uint16_t length, uint32_t payload_type, SpeechFlag speech,
                         uint32_t timestamp) = 0;
};

// Hears how the remote voices arrive, and who speaks. Called on the audio threads, some calls with the output
// mixer's lock held: return quickly and don't call the engine.
class ChENetEQ {
 public:
  // What the SDK gets, and behind it what stays in the media engine.
  struct JitterStatistics : vocta::media::JitterStatistics {
    uint32_t mean_buffer_ms = 0;
    uint16_t packet_loss_percent = 0;
    uint16_t expand_rate = 0;  // as the coding module reports it
    uint16_t preemptive_percent = 0;
    uint16_t accelerate_percent = 0;
    uint32_t mean_waiting_ms = 0;
    uint32_t median_waiting_ms = 0;
    uint32_t min_waiting_ms = 0;
    uint32_t max_waiting_ms = 0;
    uint64_t period_counters[2] = {};  // begin at 0 with each report; the player counts nothing in them
  };
  using SpeakerVolume = vocta::media::SpeakerVolume;

  virtual ~ChENetEQ() = default;
  virtual int GetJitterStatistics(uint32_t uid, const JitterStatistics& statistics) = 0;
  // Gets two times of the last pull, in ms, and one sequence number.
  virtual int GetJitterStatisticsByPkt(uint32_t uid, const int64_t* times, const uint16_t* sequences) = 0;
  // Gets one byte for each frame that could be repeated, 1 when it's there for all users.
  virtual int GetRecapStatistics(const uint8_t* available, int length) = 0;
  // User 0 is the local one.
  virtual int GetSpeakersReport(std::span<const SpeakerVolume> speakers, int total_volume) = 0;
};

// Hears what happens to the engine and its devices. Called on the engine's threads, which it must not make
// wait for the engine: it may change settings, but not start or stop anything.
class AudioEngineObserver {
 public:
  virtual ~AudioEngineObserver() = default;
  virtual void OnEvent(int code) = 0;
  virtual void OnError(int code) = 0;
  virtual void OnWarning(int code) = 0;
  virtual void OnDeviceStateChange(const char* device_id, int device_type, int state) = 0;
  virtual void OnCallInterrupted(bool interrupted) = 0;
  virtual void OnStatus(int kind, int code) = 0;
  // Where the loudspeaker's signal comes out has changed.
  virtual void OnSourceChange(RoutingMode mode) = 0;
};

}  // namespace VoctaRTC
