/*
 * Converts by shifts instead of copying memory, so the byte order is the same on any host: 0x1234
 * becomes 0x12, 0x34.
 */
#include "codecs/pcm16b/pcm16b.h"

int VoctaRtcPcm16b_Encode(const int16_t* samples, int16_t count, uint8_t* bytes) {
  for (int i = 0; i < count; ++i) {
    bytes[2 * i] = static_cast<uint8_t>(samples[i] >> 8);
    bytes[2 * i + 1] = static_cast<uint8_t>(samples[i]);
  }
  return static_cast<int16_t>(2 * count);
}

int VoctaRtcPcm16b_EncodeW16(const int16_t* samples, int16_t count, int16_t* words) {
  // The words are just storage for bytes; read as numbers, they depend on the host's byte order.
  return VoctaRtcPcm16b_Encode(samples, count, reinterpret_cast<uint8_t*>(words));
}

int VoctaRtcPcm16b_Decode(const uint8_t* bytes, int16_t length, int16_t* samples) {
  const int count = length / 2;
  // The cast restores the sign: 0xFF, 0xFE make 65534, which becomes -2.
  for (int i = 0; i < count; ++i) samples[i] = static_cast<int16_t>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
  return count;
}

int VoctaRtcPcm16b_DecodeW16(void* state, const uint8_t* payload, int16_t length, int16_t* samples,
                             int16_t* speech_type) {
  *speech_type = 1;
  return VoctaRtcPcm16b_Decode(payload, length, samples);
}
