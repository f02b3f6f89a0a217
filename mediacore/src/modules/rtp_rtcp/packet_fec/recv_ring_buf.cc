/*
 * Gathers the k data and m parity bodies of one frame in a single block of memory and rebuilds
 * lost data in place. Begin sizes the block, Add fills it until k bodies complete the frame, and
 * DecodeAFrame runs FEC_decode unless only data came. Each index has to be added just once, as the
 * count does not check for repeats.
 */
#include "modules/rtp_rtcp/packet_fec/recv_ring_buf.h"

#include <cstring>

#include "modules/rtp_rtcp/packet_fec/packet_code.h"

namespace VoctaRTC {

void RecvRingBuf::Begin(const RecvPacketInfo& first_packet, size_t body_size, bool key_frame,
                        bool low_stream) {
  // Saved first, as the reset below would free it.
  std::vector<uint8_t> memory = std::move(bodies_);
  *this = {};
  // Behind the bodies lies the room that decoding needs. The steps let frames of a similar size share it.
  constexpr size_t kStep = 16384;
  // Room for k + m bodies and m more for decoding; a need of 20000 bytes allocates 32768.
  const size_t needed = (first_packet.k + 2 * first_packet.m) * body_size;
  bodies_ = memory.size() >= needed ? std::move(memory) : std::vector<uint8_t>((needed / kStep + 1) * kStep);
  first_packet_ = first_packet;
  body_size_ = body_size;
  key_frame_ = key_frame;
  low_stream_ = low_stream;
}

void RecvRingBuf::Add(int index, std::span<const uint8_t> body, int64_t now_ms) {
  if (body.size() == body_size_) {
    std::memcpy(&bodies_[index * body_size_], body.data(), body_size_);
  } else {
    equal_lengths_ = false;
  }
  received_[index] = true;
  if (index >= first_packet_.k) data_only_ = false;
  if (++count_ == first_packet_.k) complete_time_ = now_ms;
}

std::span<const uint8_t> RecvRingBuf::DecodeAFrame() {
  if (!equal_lengths_) return {};
  const PacketBlock block{.first_body = bodies_.data(),
                          .stride = body_size_,
                          .body_size = body_size_,
                          .k = first_packet_.k,
                          .m = first_packet_.m};
  if (!data_only_) FEC_decode(block, received_, block.body(block.k + block.m));
  return std::span(bodies_).first(block.k * body_size_);
}

}  // namespace VoctaRTC
