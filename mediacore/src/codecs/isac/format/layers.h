// What follows the lower band in a packet. Each layer begins with its length, that byte included, and is
// either filler or an upper band: a stream, filler that begins with its own count, and the CRC of both.
#pragma once

#include <cstdint>
#include <span>

// CRC-32 with the polynomial 0x04C11DB7, most significant bit first. Returns 0, or -1 for null data.
int16_t VrtcIsac_GetCrc(const uint8_t* data, int16_t length, uint32_t* crc);

namespace isac {

inline constexpr int kLayerOverhead = 5;  // the length and the CRC

// Whether these bytes are at most ten whole layers.
bool AreLayers(std::span<const uint8_t> bytes);

// Whether a stream of that length takes all these bytes, or all before filler that begins with its count.
bool EndsWithFiller(std::span<const uint8_t> bytes, int stream_length);

// Stream and filler of the first of whole layers; empty if that one isn't an upper band.
std::span<const uint8_t> UpperBandOf(std::span<const uint8_t> layers);

// Writes the length and the CRC around `content_bytes` that stand at layer[1]. Returns the layer's length.
int SealUpperBand(uint8_t* layer, int content_bytes);

}  // namespace isac
