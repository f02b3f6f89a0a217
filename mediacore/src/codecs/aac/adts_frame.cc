#include "codecs/aac/adts_frame.h"

#include <algorithm>

#include "codecs/aac/aac_interface.h"

namespace {

// The standard's number for a sample rate.
int RateIndex(int hz) {
  switch (hz) {
    case 48000:
      return 3;
    case 44100:
      return 4;
    case 22050:
      return 7;
    case 16000:
      return 8;
    default:
      return 5;  // 32 kHz
  }
}

// Makes a header in MPEG-2's form.
std::array<uint8_t, VoctaRtcFDKAAC_kHeaderBytes> Header(int hz, size_t channels, size_t length) {
  constexpr int kProfile = 1;
  const auto byte = [](size_t value) { return static_cast<uint8_t>(value); };
  return {0xFF,
          0xF9,
          byte(kProfile << 6 | RateIndex(hz) << 2 | channels >> 2),
          byte((channels << 6) + (length >> 11)),
          byte(length >> 3),
          byte((length & 7) << 5 | 0x1F),
          0xFC};
}

}  // namespace

AdtsFrame::AdtsFrame(std::span<const uint8_t> raw, int sample_rate, size_t channels) {
  const size_t length = raw.size() + VoctaRtcFDKAAC_kHeaderBytes;
  if (length > bytes_.size()) return;
  length_ = length;
  std::ranges::copy(raw, std::ranges::copy(Header(sample_rate, channels, length), bytes_.begin()).out);
}
