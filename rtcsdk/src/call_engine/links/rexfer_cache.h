#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "protocol/link_packet.h"

// What was sent in the last seconds, for receivers that ask for it again. The caches stand in the outgoing
// filter chains and keep a copy of every packet that passes.
namespace vocta::rtc {

// The packets of one stream by their number. Memory of dropped packets is used again.
template <class P, class Seq>
class SentPackets {
 public:
  // How a cache ages, and when it last swept one of its streams.
  struct Ageing {
    uint64_t sweepPauseMs;
    uint64_t maxAgeMs;
    uint64_t lastSweepMs = 0;
  };

  void store(Seq seq, const P& packet, Ageing& ageing) {
    constexpr size_t kMaxPayloadSize = 1500;
    constexpr size_t kFullSize = 300;
    if (auto old = m_packets.find(seq); old != m_packets.end()) {
      drop(old);
    } else if (m_packets.size() >= kFullSize) {
      age(seq, packet.createTimeMs, ageing);
    }
    if (packet.payload.size() > kMaxPayloadSize) return;
    if (m_free.empty()) {
      m_packets.emplace(seq, packet);
      return;
    }
    auto node = std::move(m_free.back());
    m_free.pop_back();
    node.key() = seq;
    node.mapped() = packet;
    m_packets.insert(std::move(node));
  }

  const P* find(Seq seq) const {
    const auto packet = m_packets.find(seq);
    return packet == m_packets.end() ? nullptr : &packet->second;
  }

  // Adds copies of the packets that were made since then, by their number.
  void copySince(uint64_t timeMs, std::vector<P>& packets) const {
    for (const auto& [seq, packet] : m_packets) {
      if (packet.createTimeMs >= timeMs) packets.push_back(packet);
    }
  }

 private:
  using Packets = std::map<Seq, P>;

  auto drop(typename Packets::iterator packet) {
    const auto next = std::next(packet);
    m_free.push_back(m_packets.extract(packet));
    return next;
  }

  // A sweep drops all that is old. Right after one it would find nothing, so only the oldest packet makes
  // room: the next one behind the new number, as the numbers wrap.
  void age(Seq newest, uint64_t nowMs, Ageing& ageing) {
    if (ageing.lastSweepMs && nowMs - ageing.lastSweepMs <= ageing.sweepPauseMs) {
      const auto oldest = m_packets.upper_bound(newest);
      drop(oldest == m_packets.end() ? m_packets.begin() : oldest);
      return;
    }
    for (auto packet = m_packets.begin(); packet != m_packets.end();) {
      packet = nowMs - packet->second.createTimeMs >= ageing.maxAgeMs ? drop(packet) : std::next(packet);
    }
    ageing.lastSweepMs = nowMs;
  }

  Packets m_packets;
  std::vector<typename Packets::node_type> m_free;
};

// Keeps audio packets. Silence is not worth asking for again and isn't kept.
class RexferCache {
 public:
  int onAudioPacket(AudioLinkPacket& packet);
  const AudioLinkPacket* find(uint16_t seq) const { return m_packets.find(seq); }

 private:
  using Packets = SentPackets<AudioLinkPacket, uint16_t>;

  Packets m_packets;
  Packets::Ageing m_ageing{.sweepPauseMs = 1000, .maxAgeMs = 3000};
};

class VideoRexferCache {
 public:
  int onVideoPacket(VideoLinkPacket& packet);
  const VideoLinkPacket* find(uint8_t streamType, uint16_t seq) const;

 private:
  using Packets = SentPackets<VideoLinkPacket, uint16_t>;

  std::array<Packets, 2> m_streams;
  Packets::Ageing m_ageing{.sweepPauseMs = 1000, .maxAgeMs = 3000};
};

class StreamRexferCache {
 public:
  int onStreamPacket(StreamLinkPacket& packet);
  const StreamLinkPacket* find(uint16_t streamId, uint32_t seq) const;
  // Returns what was written since then, in the order of each stream.
  std::vector<StreamLinkPacket> writtenSince(uint64_t timeMs) const;

 private:
  using Packets = SentPackets<StreamLinkPacket, uint32_t>;

  std::map<uint16_t, Packets> m_streams;
  Packets::Ageing m_ageing{.sweepPauseMs = 999, .maxAgeMs = 6000};
};

}  // namespace vocta::rtc
