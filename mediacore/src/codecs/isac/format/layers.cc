/*
 * Checks, opens and closes layers. AreLayers walks the length bytes and has to come first, since
 * UpperBandOf relies on the first length lying within the bytes. SealUpperBand and UpperBandOf
 * both take the CRC through CrcBytes, over the content without the length byte, so that they
 * agree.
 */
#include "codecs/isac/format/layers.h"

#include <algorithm>
#include <array>

namespace {

constexpr int kMaxLayers = 10;

constexpr auto kCrcTable = [] {
  std::array<uint32_t, 256> table;
  for (uint32_t byte = 0; byte < table.size(); ++byte) {
    uint32_t value = byte << 24;
    // For entry 1, seven shifts bring its bit to the top; the eighth drops it and leaves
    // 0x04C11DB7.
    for (int bit = 0; bit < 8; ++bit) value = value << 1 ^ (value >> 31 ? 0x04C11DB7 : 0);
    table[byte] = value;
  }
  return table;
}();

std::array<uint8_t, 4> CrcBytes(const uint8_t* data, int length) {
  uint32_t crc = 0;
  VrtcIsac_GetCrc(data, static_cast<int16_t>(length), &crc);
  return {uint8_t(crc >> 24), uint8_t(crc >> 16), uint8_t(crc >> 8), uint8_t(crc)};
}

}  // namespace

int16_t VrtcIsac_GetCrc(const uint8_t* data, int16_t length, uint32_t* crc) {
  if (data == nullptr) return -1;
  uint32_t state = 0xFFFFFFFF;
  for (int i = 0; i < length; ++i) state = state << 8 ^ kCrcTable[data[i] ^ state >> 24];
  *crc = ~state;
  return 0;
}

namespace isac {

bool AreLayers(std::span<const uint8_t> bytes) {
  for (int layers = 0; !bytes.empty(); ++layers) {
    // A length of 0 would never advance, and one beyond the rest would cut outside the bytes.
    if (layers == kMaxLayers || bytes[0] == 0 || bytes[0] > bytes.size()) return false;
    bytes = bytes.subspan(bytes[0]);
  }
  return true;
}

bool EndsWithFiller(std::span<const uint8_t> bytes, int stream_length) {
  const auto filler = std::ssize(bytes) - stream_length;
  // With 14 bytes and a stream of 10, bytes[10] must be 4. A negated error as the length gives
  // false.
  return stream_length >= 0 && (filler == 0 || (filler > 0 && bytes[stream_length] == filler));
}

std::span<const uint8_t> UpperBandOf(std::span<const uint8_t> layers) {
  // A length byte of 9 means 4 content bytes at 1 to 4 and the CRC at 5 to 8.
  const int content_bytes = layers.empty() ? 0 : layers[0] - kLayerOverhead;
  if (content_bytes <= 0) return {};
  if (!std::ranges::equal(CrcBytes(&layers[1], content_bytes), layers.subspan(1 + content_bytes, 4)))
    return {};
  return layers.subspan(1, content_bytes);
}

int SealUpperBand(uint8_t* layer, int content_bytes) {
  // The length has one byte, so content_bytes may be 250 at most.
  layer[0] = static_cast<uint8_t>(content_bytes + kLayerOverhead);
  std::ranges::copy(CrcBytes(layer + 1, content_bytes), layer + 1 + content_bytes);
  return layer[0];
}

}  // namespace isac
