#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/buffers/packet_buffer.h"
#include "modules/audio_coding/neteq/recap_interface.h"
#include "modules/audio_coding/receiver/recap_acceleration.h"

namespace VoctaRTC {

// Keeps the packets of the last seconds, with decoders of its own. A replay begins with a tone and ends when
// it has caught up with the live sound.
class Recap : public IRecap {
 public:
  static std::unique_ptr<IRecap> Create(int sample_rate_hz, int packet_capacity, int length_seconds,
                                        const DecoderDatabase& decoders);

  Recap(int sample_rate_hz, int packet_capacity, int length_seconds, const DecoderDatabase& decoders);

  void SetSampleRateAndChannels(int sample_rate_hz, int channels) override;
  void RegisterPayloadType(NetEqDecoder codec, uint8_t payload_type) override;
  void RemovePayloadType(uint8_t payload_type) override;
  // Sets the length of one packet of the stream.
  void SetDecoderFrameLength(int samples) override;
  void SetNetEqPlayTimeStamp(uint32_t timestamp) override { play_timestamp_ = timestamp; }

  int InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                   uint32_t receive_timestamp) override;
  int GetAudio(std::span<int16_t> output, int* samples_per_channel, int* num_channels) override;

  int StartRecap() override;
  int StopRecap(bool flush) override;
  int FullRecapArray(uint8_t* available) override;

 private:
  static constexpr size_t kMaxPacketSamples = 5760 * 2;  // 120 ms at 48 kHz in stereo

  void Flush();
  bool IsInWindow(uint32_t timestamp) const;
  size_t SlotCount() const;
  // Returns mono sound, or nothing after a failure.
  std::optional<std::span<const int16_t>> Decode(const Packet& packet);
  void AddTone(std::span<int16_t> output);

  const int length_seconds_;
  int sample_rate_hz_;
  int channels_ = 1;
  DecoderDatabase decoders_;
  PacketBuffer packets_;
  RecapAcceleration acceleration_;

  std::optional<uint32_t> newest_timestamp_;
  uint32_t play_timestamp_ = 0;  // of the live sound
  int frame_length_;
  std::vector<std::optional<uint32_t>> slots_;  // the timestamps that are there, by frame

  bool playing_ = false;
  int tone_position_ = 0;
  std::array<int16_t, kMaxPacketSamples> decoded_;
  std::vector<int16_t> ready_;  // to be played
};

}  // namespace VoctaRTC
