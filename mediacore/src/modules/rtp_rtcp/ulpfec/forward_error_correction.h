#pragma once

#include <array>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <list>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/rtp_rtcp_defines.h"
#include "modules/rtp_rtcp/ulpfec/packet_masks.h"

namespace VoctaRTC {

// ULPFEC (RFC 5109): an FEC packet is the XOR of some media packets, and rebuilds one of them from the
// others. The caller serialises all calls.
class ForwardErrorCorrection {
 public:
  static constexpr int kMaxMediaPackets = internal::kMaxMediaPackets;

  // A whole RTP packet, or an FEC packet from its FEC header on.
  class Packet {
   public:
    // Makes a packet that the decoder's lists can share; the last Release deletes it. Others aren't counted.
    static boost::intrusive_ptr<Packet> Create() { return new Packet; }
    // Both return the new count.
    int32_t AddRef() const { return ++references_; }
    int32_t Release() const;

    std::span<const uint8_t> bytes() const { return std::span(data).first(length); }
    // Returns false when they don't fit.
    bool Append(std::span<const uint8_t> more);

    size_t length = 0;
    std::array<uint8_t, kIpPacketSize> data = {};

   private:
    friend void intrusive_ptr_add_ref(const Packet* packet) { packet->AddRef(); }
    friend void intrusive_ptr_release(const Packet* packet) { packet->Release(); }

    mutable int32_t references_ = 0;
  };
  using PacketRef = boost::intrusive_ptr<const Packet>;

  struct SortablePacket {
    static bool LessThan(const SortablePacket& first, const SortablePacket& second) {
      return static_cast<int16_t>(second.seq_num - first.seq_num) > 0;
    }

    uint16_t seq_num = 0;
    PacketRef packet = nullptr;
  };
  // A media packet has at least an RTP header.
  struct ReceivedPacket : SortablePacket {
    uint32_t ssrc = 0;  // of an FEC packet
    bool is_fec_packet = false;
  };
  struct RecoveredPacket : SortablePacket {
    bool rebuilt = false;
    bool delivered = false;
  };
  using ReceivedPacketList = std::vector<ReceivedPacket>;
  using RecoveredPacketList = std::list<RecoveredPacket>;  // the newest 48 media packets, in order

  static int GetNumberOfFecPackets(int media_packets, int protection_factor);
  // The most by which an FEC packet is longer than the payloads that it protects.
  static constexpr uint16_t PacketOverhead() { return 18; }

  explicit ForwardErrorCorrection(int32_t id) : id_(id), fec_packet_pool_(kMaxMediaPackets) {}

  // Fills the empty `fec_packets`, which are valid until the next call. Returns 0 or -1.
  int32_t GenerateFEC(std::span<const Packet> media, uint8_t protection_factor, int important_packets,
                      bool unequal_protection, FecMaskType mask_type, std::deque<const Packet*>* fec_packets);

  // Empties `received` into the caller's window, and adds what can be rebuilt. Returns 0.
  int32_t DecodeFEC(ReceivedPacketList* received, RecoveredPacketList* recovered);
  void ResetState(RecoveredPacketList* recovered);

 private:
  using ProtectedPacket = SortablePacket;  // without bytes while it is missing
  struct FecPacket : ReceivedPacket {
    std::vector<ProtectedPacket> covered_packets = {};
  };

  bool CanProtect(std::span<const Packet> media, int important_packets) const;
  void InsertMediaPacket(const RecoveredPacket& media, RecoveredPacketList& recovered);
  void InsertFecPacket(const ReceivedPacket& received, const RecoveredPacketList& recovered);
  void AttemptRecover(RecoveredPacketList& recovered);
  static PacketRef RecoverPacket(const FecPacket& fec, uint16_t seq_num);

  const int32_t id_;
  std::vector<Packet> fec_packet_pool_;
  std::list<FecPacket> received_fec_packets_;
};

}  // namespace VoctaRTC
