/*
 * Keeps a status for each packet position in a window and turns it into loss rates and burst
 * lengths. update_stat_info marks arrivals, OnFrameTaken marks the gaps of a decodable frame as
 * rebuilt and notes where the window ended, and Measure counts up to such an end. A restart only
 * sets a flag; the next packet then moves the base of the window to the start of its frame.
 */
#include "modules/rtp_rtcp/packet_fec/packet_window.h"

#include <algorithm>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr int kWrap = 65536;

class BurstHistogram {
 public:
  void Add(int length) {
    // Measure adds a burst at each received packet, so a length of 0 is common and means that
    // nothing was missing.
    if (length == 0 || bursts_ == kMaxBursts) return;
    ++bursts_;
    length = std::min(length, kMaxLength);
    ++counts_[length];
    longest_ = std::max(longest_, length);
  }

  // Of lengths that are equally frequent, the longest counts. The report has a byte for each value.
  NetworkReport::Bursts Summary() const {
    // Without any burst, longest_ is 0 and counts_[0] is never raised, so all three values are 0.
    int most_frequent = longest_;
    for (int length = longest_; length > 0; --length) {
      if (counts_[length] > counts_[most_frequent]) most_frequent = length;
    }
    return {.longest = static_cast<uint8_t>(longest_),
            .most_frequent = static_cast<uint8_t>(most_frequent),
            .most_frequent_count = static_cast<uint8_t>(counts_[most_frequent])};
  }

 private:
  static constexpr int kMaxBursts = 1024;
  static constexpr int kMaxLength = 1023;

  std::array<uint16_t, kMaxLength + 1> counts_ = {};
  int bursts_ = 0;
  int longest_ = 0;
};

}  // namespace

int PacketWindow::FirstOfFrame(const RecvPacketInfo& packet) const {
  // With seq 2 and index 5 the frame began before the wrap, at 2 + 65536 - 5 = 65533. With a base
  // of 65000, seq 10 lies far behind it and counts as 65546.
  const bool wrapped = packet.seq < packet.index || window_base_ - packet.seq > kWrap / 2;
  return packet.seq + (wrapped ? kWrap : 0) - packet.index;
}

void PacketWindow::update_stat_info(const RecvPacketInfo& packet) {
  int first = FirstOfFrame(packet);
  if (window_reset_) {
    Rebase(packet);
    // Rebase may have moved the base back by 65536, so the position from before no longer fits.
    first = window_base_;
  }
  ++received_count_;
  window_end_ = std::max(window_end_, first + packet.k + packet.m);
  if (Holds(first + packet.index)) {
    packet_status_[first + packet.index - window_base_] = kReceived;
  } else {
    // A packet outside the window can't be marked, so the window begins again with the next
    // packet.
    window_reset_ = true;
  }
}

// What has already come of the packet's frame stays known.
void PacketWindow::Rebase(const RecvPacketInfo& packet) {
  const int first = FirstOfFrame(packet);
  const int packets = packet.k + packet.m;
  int kept = 0;
  if (packets < kMaxEvpPackets && Holds(first) && Holds(first + packets - 1)) {
    kept = packets;
    // The source is never before the target because first is at least the old base, so copying
    // upwards in place overwrites nothing unread. The base may change only afterwards.
    for (int i = 0; i < kept; ++i) packet_status_[i] = packet_status_[first - window_base_ + i];
  }
  std::fill(packet_status_.begin() + kept, packet_status_.end(), kMissing);
  window_base_ = first > kWrap ? first - kWrap : first;
  window_end_ = window_base_ + packets;
  received_count_ = 0;
  window_reset_ = false;
}

void PacketWindow::OnFrameTaken(const RecvPacketInfo& packet) {
  end_at_previous_output_ = end_at_output_;
  end_at_output_ = window_end_;
  // The ends above are noted in any case, but without parity nothing can have been rebuilt.
  if (packet.m == 0 || window_reset_) return;
  const int first = FirstOfFrame(packet);
  for (int position = first; position < first + packet.k + packet.m; ++position) {
    if (!Holds(position)) continue;
    Status& status = packet_status_[position - window_base_];
    if (status == kMissing) status = kRebuilt;
  }
}

PacketWindow::Loss PacketWindow::Measure(uint16_t highest_sequence_number) const {
  const int end = end_at_output_ < highest_sequence_number ? end_at_output_ : end_at_previous_output_;
  int size = std::clamp(std::min(end, window_end_) - window_base_, 0, kSize);
  // No frame was taken since the window began. Missing packets behind the last received one may
  // still be on the way and don't count.
  if (end_at_output_ <= window_base_) {
    size = std::clamp(window_end_ - window_base_, 0, kSize);
    while (size > 0 && packet_status_[size - 1] != kReceived) --size;
  }
  BurstHistogram histogram;
  int lost = 0;
  int lost_after_fec = 0;
  int burst = 0;
  for (const Status status : std::span(packet_status_).first(size)) {
    if (status == kReceived) {
      histogram.Add(std::exchange(burst, 0));
      continue;
    }
    ++burst;
    ++lost;
    // A rebuilt packet is lost before the correction but not after it. With 90 received, 8 rebuilt
    // and 2 missing, the rates are 0.1 and 0.02.
    if (status == kMissing) ++lost_after_fec;
  }
  // A burst that reaches the end of the range has no received packet to close it.
  histogram.Add(burst);
  // At least 1, so that an empty window gives a loss of 0 and no division by zero.
  const auto total = static_cast<double>(std::max<int64_t>(lost + received_count_, 1));
  return {.before_fec = lost / total, .after_fec = lost_after_fec / total, .bursts = histogram.Summary()};
}

}  // namespace VoctaRTC
