#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>

#include "modules/rtp_rtcp/packet_fec/evp_packet.h"

// The Reed-Solomon code across the packets of a frame: the bytes at one offset of all bodies are a codeword.
namespace VoctaRTC {

// k data bodies, followed by m parity bodies; at most 255 in all.
struct PacketBlock {
  uint8_t* body(int index) const { return first_body + index * stride; }

  uint8_t* first_body;
  size_t stride;
  size_t body_size;
  int k;
  int m;
};

// Writes the parity bodies.
void FEC_encode(const PacketBlock& block);

// Writes the missing data bodies from at least k received ones. Where more were received and they disagree,
// wrong bytes are corrected as far as the code can. `scratch` has room for m bodies.
void FEC_decode(const PacketBlock& block, const std::bitset<kMaxEvpPackets>& received, uint8_t* scratch);

}  // namespace VoctaRTC
