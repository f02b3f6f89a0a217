#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace VoctaRTC::acm2 {

// Knows the packets that are missing, and which of them would still be in time for playout if they were sent
// again.
class Nack {
 public:
  static constexpr size_t kNackListSizeLimit = 500;

  struct Element {
    uint16_t sequence_number;
    int32_t time_to_play_ms;
    uint32_t estimated_timestamp;
    bool missing;  // rather than late
  };

  // A packet is missing, not only late, once one that is this much newer has come.
  static std::unique_ptr<Nack> Create(int32_t threshold_packets);

  void UpdateSampleRate(int32_t hz);
  void UpdateLastReceivedPacket(uint16_t sequence_number, uint32_t timestamp);
  // To be called once for each 10 ms that are played.
  void UpdateLastDecodedPacket(uint16_t sequence_number, uint32_t timestamp);
  void Reset();

  // `size` is 1 to kNackListSizeLimit. Returns 0 or -1.
  int32_t SetMaxNackListSize(size_t size);

  // Returns the packets to ask for, oldest first.
  std::vector<uint16_t> GetNackList(int32_t round_trip_ms) const;
  // Returns all packets that haven't come, oldest first.
  const std::vector<Element>& GetNackList() const { return elements_; }

 private:
  struct PacketTime {
    uint16_t sequence_number;
    uint32_t timestamp;
  };

  explicit Nack(int32_t threshold_packets) : threshold_packets_(static_cast<uint16_t>(threshold_packets)) {}

  bool IsMissing(uint16_t sequence_number, uint16_t last_received) const;
  int32_t TimeToPlay(uint32_t timestamp) const;
  void AddMissing(PacketTime received, uint32_t samples_per_packet);
  void LimitNackListSize();

  const uint16_t threshold_packets_;
  size_t max_list_size_ = kNackListSizeLimit;
  int32_t sample_rate_khz_ = 48;
  std::optional<PacketTime> last_received_;
  PacketTime last_decoded_ = {};
  bool any_decoded_ = false;
  std::vector<Element> elements_;  // in modular order
};

}  // namespace VoctaRTC::acm2
