#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/acm_resampler.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "modules/audio_coding/receiver/call_statistics.h"
#include "modules/audio_coding/receiver/initial_delay_manager.h"
#include "modules/audio_coding/receiver/nack.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {
class AudioDecoder;
}

namespace VoctaRTC::acm2 {

class AcmBwe;

// The receiving half of the audio coding module: knows the registered codecs, feeds the jitter buffer and
// turns what comes out of it into frames of the wanted rate.
class AcmReceiver {
 public:
  explicit AcmReceiver(const AudioCodingModule::Config& config);
  ~AcmReceiver();

  void set_id(int32_t id);

  // ---- Codecs, by their id in the table

  // Without a decoder of the caller's own, the jitter buffer creates one.
  int32_t AddCodec(int32_t codec_id, uint8_t payload_type, int32_t channels, AudioDecoder* decoder = nullptr);
  int32_t RemoveCodec(uint8_t payload_type);
  int32_t RemoveAllCodecs();
  int32_t PayloadType2CodecIndex(uint8_t payload_type) const;
  int32_t DecoderByPayloadType(uint8_t payload_type, CodecInst* codec) const;
  int32_t RedPayloadType() const;
  // Both belong to the last packet that held sound, and are -1 before the first one. Comfort noise doesn't
  // count.
  int32_t last_audio_codec_id() const;
  int32_t last_audio_payload_type() const;
  int32_t LastAudioCodec(CodecInst* codec) const;

  // ---- Sound

  // Returns 1 for a payload that came too late.
  int32_t InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload);
  int32_t GetAudio(int32_t desired_hz, AudioFrame* frame);
  int32_t current_sample_rate_hz() const;
  bool GetPlayoutTimestamp(uint32_t* timestamp) const;
  void FlushBuffers();

  // ---- Settings

  int32_t SetMinimumDelay(int32_t ms);
  int32_t SetMaximumDelay(int32_t ms);
  int32_t SetInitialDelay(int32_t ms);
  void ResetInitialDelay();
  int32_t SetAudioRouting(int32_t routing);
  int32_t SetExternalJitterInfo(int32_t jitter_ms, bool flagged);
  int32_t LeastRequiredDelayMs() const;
  void SetPlayoutMode(AudioPlayoutMode mode);
  AudioPlayoutMode PlayoutMode() const;
  void EnableVad();
  void DisableVad();
  void EnableBwe(bool enable) { bwe_enabled_ = enable; }

  int32_t EnableNack(size_t max_list_size);
  void DisableNack();
  std::vector<uint16_t> GetNackList(int32_t round_trip_ms) const;

  // ---- Reports

  void NetworkStatistics(ACMNetworkStatistics* statistics);
  void GetDecodingCallStatistics(AudioDecodingCallStats* statistics) const;

  // Gives access to what concerns the jitter buffer alone.
  NetEq& neteq() { return *neteq_; }

 private:
  struct Decoder {
    uint8_t payload_type;
    int32_t channels;
  };

  int32_t RtpHeaderToCodecIndex(uint8_t payload_type, std::span<const uint8_t> payload) const;
  CodecInst CodecOf(int32_t codec_id) const;
  void Forget(int32_t codec_id);
  uint32_t NowInTimestamp(int32_t timestamp_rate) const;
  void InsertStreamOfSyncPackets(InitialDelayManager::SyncStream stream);

  bool GetSilence(int32_t desired_hz, AudioFrame* frame);
  int32_t Deliver(std::span<const int16_t> samples, int32_t channels, int32_t desired_hz, AudioFrame* frame);
  void SetAudioFrameActivityAndType(NetEqOutputType type, AudioFrame* frame) const;

  mutable CriticalSection lock_;  // taken before the jitter buffer's own
  int32_t id_;
  Clock& clock_;
  int32_t last_audio_codec_id_ = -1;
  AudioFrame::VADActivity previous_audio_activity_ = AudioFrame::kVadPassive;
  int32_t current_sample_rate_hz_;
  ACMResampler resampler_;
  const std::unique_ptr<AcmBwe> bwe_;
  std::atomic<bool> bwe_enabled_ = false;
  std::array<int16_t, AudioFrame::kMaxSamples> audio_buffer_;  // what was decoded
  std::unique_ptr<Nack> nack_;                                 // null while it's off
  CallStatistics call_statistics_;
  const std::unique_ptr<NetEq> neteq_;
  std::array<std::optional<Decoder>, ACMCodecDB::kNumCodecs> decoders_;
  bool vad_enabled_ = true;
  std::optional<InitialDelayManager> initial_delay_;  // keeps sound and picture together
};

}  // namespace VoctaRTC::acm2
