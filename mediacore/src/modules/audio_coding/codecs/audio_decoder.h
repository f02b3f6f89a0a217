#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "modules/audio_coding/codecs/neteq_decoder.h"

struct CngDecoderInst;

namespace VoctaRTC {

// Decodes the payloads of one stream for the jitter buffer. Used by one thread at a time.
class AudioDecoder {
 public:
  enum SpeechType : int32_t { kSpeechTypeSpeech = 1, kSpeechTypeComfortNoise = 2 };
  static constexpr int kDurationUnknown = -2;

  virtual ~AudioDecoder() = default;

  // Returns the samples written, all channels together, or a negative value: the payload is refused, or its
  // sound doesn't fit into `decoded`. The speech type is written in any case.
  virtual int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) = 0;
  // Does the same for the copy of an earlier frame that a payload carries.
  virtual int DecodeRedundant(std::span<const uint8_t> payload, std::span<int16_t> decoded,
                              SpeechType* type) {
    return Decode(payload, decoded, type);
  }

  virtual bool HasDecodePlc() const { return false; }
  // Conceals lost frames. Returns the samples written or -1.
  virtual int DecodePlc(int frames, std::span<int16_t> decoded) { return -1; }

  // Starts a new stream. Returns 0 or a negative value.
  virtual int Init() = 0;
  // Tells of a packet's arrival. Returns 0 or -1.
  virtual int IncomingPacket(std::span<const uint8_t> payload, uint16_t sequence_number,
                             uint32_t rtp_timestamp, uint32_t arrival_timestamp) {
    return 0;
  }
  virtual int ErrorCode() { return 0; }

  // Samples of each channel that a payload, or the redundant frame in it, decodes into; kDurationUnknown when
  // only decoding can tell.
  virtual int PacketDuration(std::span<const uint8_t> payload) { return kDurationUnknown; }
  virtual int PacketDurationRedundant(std::span<const uint8_t> payload) const { return kDurationUnknown; }
  virtual bool PacketHasFec(std::span<const uint8_t> payload) const { return false; }

  // For codecs whose frames are longer than a packet's duration: what was decoded beyond it gathers, and is
  // fetched one packet's worth at a time. Returns the samples written.
  virtual bool ExtraCacheDataAvailable() { return false; }
  virtual int GetExtraCacheDataPointer(std::span<int16_t> samples) { return 0; }
  // Makes up for what a frame that was lost would have left there.
  virtual void FillExtraCache() {}

  // Returns how late encoder and decoder make what was decoded last; 0 where that isn't worth a mention.
  virtual int CodingDelayMs() const { return 0; }

  // The state of the comfort-noise decoder, for the jitter buffer's generator; null for all others.
  virtual CngDecoderInst* CngState() { return nullptr; }

  NetEqDecoder codec_type() const { return codec_type_; }
  size_t channels() const { return channels_; }

  // Makes a decoder for the kind, or returns null when there is none. If its codec can't be created, it
  // refuses every payload.
  static std::unique_ptr<AudioDecoder> CreateAudioDecoder(NetEqDecoder kind);
  static bool CodecSupported(NetEqDecoder kind);
  // The rate at which the decoded sound is played, or -1.
  static int CodecSampleRateHz(NetEqDecoder kind);
  // What codecs report as the kind of sound.
  static SpeechType ConvertSpeechType(int16_t type);

 protected:
  explicit AudioDecoder(NetEqDecoder kind, size_t channels = 1) : codec_type_(kind), channels_(channels) {}

 private:
  const NetEqDecoder codec_type_;
  const size_t channels_;
};

}  // namespace VoctaRTC
