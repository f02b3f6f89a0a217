#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// What a video receiver tells the sender. A datagram is the marker, a type, the payload's length
// (little-endian) and the payload, in which everything is big-endian.
namespace VoctaRTC {

enum MessageTypes : uint8_t {
  kIntraRequestMessage = 3,
  kNetworkReportMessage = 4,
  kGoodBadPictureMessage = 8,
  // Peers may send these; nothing depends on them.
  kReservedMessage9 = 9,
  kReservedMessage10 = 10,
  kReservedMessage12 = 12,
  kReservedMessage13 = 13,
};

struct BackChannelMessage {
  static constexpr uint16_t kMarker = 0xAAAA;
  static constexpr uint8_t kFlag = 0x80;  // in `type`; set in network reports
  static constexpr size_t kHeaderSize = 5;

  static BackChannelMessage Of(uint8_t type, std::span<const uint8_t> payload = {}) {
    return {.type = type, .length = static_cast<uint16_t>(payload.size()), .payload = payload};
  }

  MessageTypes kind() const { return static_cast<MessageTypes>(type & ~kFlag); }
  // Whether all bytes came that a reader of this kind looks at.
  bool IsWhole() const;

  uint16_t marker = kMarker;
  uint8_t type = 0;
  uint16_t length = 0;                    // as the header says
  std::span<const uint8_t> payload = {};  // as it came; lent
};

// Tells the sender how its stream arrives.
struct NetworkReport {
  static constexpr size_t kSize = 18;

  struct Bursts {
    uint8_t longest = 0;  // in packets
    uint8_t most_frequent = 0;
    uint8_t most_frequent_count = 0;
  };

  // A wrong tag is complained about in the log, and the value behind it read all the same.
  static NetworkReport Read(std::span<const uint8_t, kSize> payload);
  std::array<uint8_t, kSize> Write() const;

  uint16_t bandwidth_kbps = 0;
  double loss = 0;  // before FEC, 0 to 1
  Bursts bursts = {};
  int32_t rate_deviation_percent = 0;
  int32_t delay_trend_ms = 0;  // negative when the one-way delay has grown
};

// Which frames were decoded: a count, the first frame's number, a bit for each frame, and then redundancy
// bits that repeat the frames before the first one, going backwards.
class PictureReport {
 public:
  static constexpr size_t kBitsOffset = 5;
  static constexpr int kMaxRedundancyBits = 32;

  // The message has to be whole, and to outlive this view.
  explicit PictureReport(const BackChannelMessage& message)
      : payload_(message.payload), length_(message.length) {}

  int count() const { return payload_[0]; }
  uint32_t first_frame() const;
  // Whether the frame first_frame() + index was decoded.
  bool IsGood(int index) const;

  // Returns how many earlier frames are repeated, up to the last good one: the zeros behind it can't be told
  // from padding.
  int RedundantCount() const;
  // Whether the frame first_frame() - distance was decoded, for a distance of 1 to RedundantCount().
  bool WasGood(int distance) const { return IsGood(count() + distance - 1); }

 private:
  std::span<const uint8_t> payload_;
  int length_;
};

// How both ends follow a loss rate: quickly upwards, slowly downwards.
inline double SmoothLoss(double smoothed, double loss) {
  return loss >= smoothed ? (3 * loss + 5 * smoothed) / 8 : (loss + 7 * smoothed) / 8;
}

}  // namespace VoctaRTC
