#pragma once

#include <cstddef>

#include "modules/audio_coding/neteq/buffers/packet.h"

namespace VoctaRTC {

class AudioMultiVector;
class DecoderDatabase;
class SyncBuffer;

// Plays the comfort noise that the sender describes (RFC 3389).
class ComfortNoise {
 public:
  enum Result : int { kOk = 0, kUnknownPayloadType = 1, kInternalError = 2, kMultiChannelNotSupported = 3 };

  ComfortNoise(int sample_rate_hz, DecoderDatabase& decoders, SyncBuffer& sync_buffer);

  // The next block starts a new period of noise.
  void Reset();
  Result UpdateParameters(Packet packet);
  // Writes `length` samples into an empty output. The first block of a period also blends into what the sync
  // buffer ends with.
  Result Generate(size_t length, AudioMultiVector* output);
  // The comfort-noise decoder's own code of the last kInternalError.
  int internal_error_code() const { return internal_error_code_; }

 private:
  const int sample_rate_hz_;
  DecoderDatabase& decoders_;
  SyncBuffer& sync_buffer_;
  bool first_call_ = true;
  int internal_error_code_ = 0;
};

}  // namespace VoctaRTC
