#pragma once

#include <cstdint>

namespace VoctaRTC {

// The functions of the G.722.1 Annex C codec that the audio files use. Codecs are built on this module, so
// whoever opens such a file hands them over.
struct G7221cCodec {
  // All but `encode` and `decode` return 0 or more on success. Frames are 20 ms at 32 kHz, 640 samples.
  int (*create_encoder)(void** instance);
  int (*encoder_init)(void* instance, int bit_rate);
  // Collects samples. Returns the bytes written to `out` when they completed a frame, else 0.
  int (*encode)(void* instance, const int16_t* samples, int count, void* out);
  int (*free_encoder)(void* instance);

  int (*create_decoder)(void** instance);
  // Returns the size of a frame in 16-bit words.
  int (*decoder_init)(void* instance, int bit_rate);
  // Returns the number of samples decoded.
  int (*decode)(void* instance, const void* frame, int length, int16_t* out);
  int (*free_decoder)(void* instance);
};

}  // namespace VoctaRTC
