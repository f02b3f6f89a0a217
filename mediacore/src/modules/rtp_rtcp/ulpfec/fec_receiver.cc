/*
 * Splits RED packets into media and ULPFEC packets and hands received and rebuilt media to a
 * callback. AddReceivedRedPacket just queues what it finds; ProcessReceivedFec delivers the queued
 * media, runs the decoder over the whole batch and then delivers what was rebuilt. One lock guards
 * the queue, the decoder and the window of recovered packets, and it is released around each
 * callback.
 */
#include "modules/rtp_rtcp/ulpfec/fec_receiver.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "modules/rtp_rtcp/ulpfec/forward_error_correction.h"
#include "modules/rtp_rtcp/ulpfec/red_format.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using Packet = ForwardErrorCorrection::Packet;
using RecoveredPacket = ForwardErrorCorrection::RecoveredPacket;

class FecReceiverImpl final : public FecReceiver {
 public:
  FecReceiverImpl(int32_t id, RtpData& callback) : id_(id), callback_(callback), fec_(id) {}

  int32_t AddReceivedRedPacket(const RTPHeader& header, std::span<const uint8_t> packet,
                               uint8_t ulpfec_payload_type) override;
  int32_t ProcessReceivedFec() override;

 private:
  bool AddMedia(const RTPHeader& header, std::span<const uint8_t> packet, std::span<const uint8_t> block);
  bool AddFec(const RTPHeader& header, std::span<const uint8_t> block);
  bool DeliverRebuilt(std::unique_lock<std::mutex>& hold);
  bool Deliver(const Packet& packet, std::unique_lock<std::mutex>& hold);

  const int32_t id_;
  RtpData& callback_;
  std::mutex lock_;
  ForwardErrorCorrection fec_;
  ForwardErrorCorrection::ReceivedPacketList received_packets_;
  // Holds received media as well as rebuilt; the delivered flag tells which packets the callback
  // still has to get.
  ForwardErrorCorrection::RecoveredPacketList recovered_packets_;
};

int32_t FecReceiverImpl::AddReceivedRedPacket(const RTPHeader& header, std::span<const uint8_t> packet,
                                              uint8_t ulpfec_payload_type) {
  if (header.header_length < kRtpHeaderSize || packet.size() < header.header_length + Red::kHeaderSize) {
    return -1;
  }
  const std::span<const uint8_t> red = packet.subspan(header.header_length);
  std::span<const uint8_t> blocks = red.subspan(Red::kHeaderSize);
  size_t first_length = 0;
  if (red[0] & Red::kMoreBlocksBit) {
    if (red.size() < Red::kTwoBlocksHeaderSize) return -1;
    // The 24 bits hold the timestamp offset above the first block's length. An offset other than 0
    // is refused, because AddMedia gives the block the packet's own header, timestamp included.
    const uint32_t offset_and_length = RtpUtility::BufferToUWord24(&red[1]);
    if (offset_and_length >> Red::kLengthBits != 0) {
      Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "Corrupt payload found in %s", __func__);
      return -1;
    }
    first_length = offset_and_length;
    blocks = red.subspan(Red::kTwoBlocksHeaderSize);
    // The second block must be the last. A first block that fills all the space is accepted and
    // leaves an empty FEC block.
    if (red[4] & Red::kMoreBlocksBit || first_length > blocks.size()) return -1;
  }

  std::scoped_lock hold(lock_);
  bool fits;
  // Of two blocks, the first is taken as media and the second as ULPFEC. Otherwise the type in the
  // first RED byte decides.
  if (first_length > 0) {
    // If the FEC block doesn't fit, the media is already queued despite the -1.
    fits =
        AddMedia(header, packet, blocks.first(first_length)) && AddFec(header, blocks.subspan(first_length));
  } else if ((red[0] & kRtpPayloadTypeMask) == ulpfec_payload_type) {
    fits = AddFec(header, blocks);
  } else {
    fits = AddMedia(header, packet, blocks);
  }
  return fits ? 0 : -1;
}

bool FecReceiverImpl::AddMedia(const RTPHeader& header, std::span<const uint8_t> packet,
                               std::span<const uint8_t> block) {
  const auto media = Packet::Create();
  if (!media->Append(packet.first(header.header_length)) || !media->Append(block)) return false;
  // The copied header still has the RED payload type; the media's own type stands in the first RED
  // byte.
  RtpUtility::SetPayloadType(media->data.data(), packet[header.header_length]);
  received_packets_.push_back({{header.sequence_number, media}});
  return true;
}

bool FecReceiverImpl::AddFec(const RTPHeader& header, std::span<const uint8_t> block) {
  if (block.empty()) return true;
  const auto fec = Packet::Create();
  if (!fec->Append(block)) return false;
  // The SSRC is kept because RecoverPacket needs it for the rebuilt header.
  received_packets_.push_back({{header.sequence_number, fec}, header.ssrc, /*is_fec_packet=*/true});
  return true;
}

int32_t FecReceiverImpl::ProcessReceivedFec() {
  std::unique_lock hold(lock_);
  // The packets are taken out first: neither a callback that comes back in nor a refusal may have a packet
  // delivered again.
  auto received = std::exchange(received_packets_, {});
  bool accepted = true;
  for (const auto& packet : received) {
    // A refusal doesn't stop this loop, but it puts off the rebuilt packets until a later call.
    if (!packet.is_fec_packet) accepted &= Deliver(*packet.packet, hold);
  }
  fec_.DecodeFEC(&received, &recovered_packets_);
  return accepted && DeliverRebuilt(hold) ? 0 : -1;
}

// The window may change during each delivery.
bool FecReceiverImpl::DeliverRebuilt(std::unique_lock<std::mutex>& hold) {
  while (true) {
    const auto next = std::ranges::find(recovered_packets_, false, &RecoveredPacket::delivered);
    if (next == recovered_packets_.end()) return true;
    // Marked before the callback, so that a nested call doesn't deliver it too. A refusal takes
    // the mark back if the packet is still in the window.
    next->delivered = true;
    const ForwardErrorCorrection::PacketRef packet = next->packet;
    if (Deliver(*packet, hold)) continue;
    const auto refused = std::ranges::find(recovered_packets_, packet, &RecoveredPacket::packet);
    if (refused != recovered_packets_.end()) refused->delivered = false;
    return false;
  }
}

// The caller holds a reference to the packet; counts change only under the lock.
bool FecReceiverImpl::Deliver(const Packet& packet, std::unique_lock<std::mutex>& hold) {
  hold.unlock();
  const bool accepted = callback_.OnRecoveredPacket(packet.bytes());
  hold.lock();
  return accepted;
}

}  // namespace

std::unique_ptr<FecReceiver> FecReceiver::Create(int32_t id, RtpData* callback) {
  return std::make_unique<FecReceiverImpl>(id, *callback);
}

}  // namespace VoctaRTC
