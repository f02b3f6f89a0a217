#include "modules/rtp_rtcp/packet_fec/packet_code.h"

#include <algorithm>
#include <cstring>

#include "modules/rtp_rtcp/packet_fec/galois_field.h"
#include "modules/rtp_rtcp/packet_fec/matrix_product.h"
#include "modules/rtp_rtcp/packet_fec/reed_solomon.h"

namespace VoctaRTC {
namespace {

// Something of each packet of a frame, without an allocation.
template <class T>
class PerPacket {
 public:
  void push_back(T value) { values_[size_++] = value; }
  std::span<const T> all() const { return {values_.data(), size_}; }
  int size() const { return static_cast<int>(size_); }

 private:
  std::array<T, kMaxEvpPackets> values_;
  size_t size_ = 0;
};

// The code is cyclic, so the parity may stand at the word's end, behind the zeros that shorten the code.
uint8_t PositionOf(const PacketBlock& block, int index) {
  return static_cast<uint8_t>(index < block.k ? index : kCodewordLength - block.k - block.m + index);
}

// Expresses m erased packets by the k others. With x for α^position and Λ(x) for the product of (x + x_e)
// over the erased positions, Forney's formula gives the weight of packet j in the erased packet e as
//   x_j Λ(x_j) / ((x_j + x_e) x_e Λ'(x_e)).
class ErasureSolver {
 public:
  explicit ErasureSolver(const PacketBlock& block) : block_(block) {}

  void AddKnown(int index) {
    known_.push_back(gf::Alpha_to[PositionOf(block_, index)]);
    inputs_.push_back(block_.body(index));
  }
  // Without an output, the packet isn't computed.
  void AddErased(int index, uint8_t* output) {
    const uint8_t x = gf::Alpha_to[PositionOf(block_, index)];
    erased_.push_back(x);
    if (!output) return;
    wanted_.push_back(x);
    outputs_.push_back(output);
  }
  int known_count() const { return known_.size(); }

  void Solve() const {
    PerPacket<unsigned> numerators;
    for (const uint8_t x : known_.all()) numerators.push_back(LogOfLocatorTerm(x));

    std::array<uint8_t, 127 * 128> weights;  // the largest k * m
    uint8_t* weight = weights.data();
    for (const uint8_t erased : wanted_.all()) {
      const unsigned scale = 2 * gf::kOrder - LogOfLocatorTerm(erased);
      for (int j = 0; j < known_.size(); ++j) {
        *weight++ = gf::Power(numerators.all()[j] + scale - gf::Index_of[known_.all()[j] ^ erased]);
      }
    }
    gf::Compute({weights.data(), inputs_.all(), outputs_.all(), block_.body_size});
  }

 private:
  // The logarithm of x Λ(x), or of x Λ'(x) at an erased position: the factor 0 has the logarithm 255, which
  // drops out.
  unsigned LogOfLocatorTerm(uint8_t x) const {
    unsigned log = gf::Index_of[x];
    for (const uint8_t erased : erased_.all()) log += gf::Index_of[x ^ erased];
    return log % gf::kOrder;
  }

  const PacketBlock& block_;
  PerPacket<uint8_t> known_;
  PerPacket<uint8_t> erased_;
  PerPacket<uint8_t> wanted_;
  PerPacket<const uint8_t*> inputs_;
  PerPacket<uint8_t*> outputs_;
};

void DecodeWordByWord(const PacketBlock& block, const std::bitset<kMaxEvpPackets>& received) {
  const int packets = block.k + block.m;
  PerPacket<uint8_t> erasures;
  for (int index = 0; index < packets; ++index) {
    if (!received[index]) erasures.push_back(PositionOf(block, index));
  }
  for (size_t offset = 0; offset < block.body_size; ++offset) {
    std::array<uint8_t, kCodewordLength> word = {};
    for (int index = 0; index < packets; ++index) {
      if (received[index]) word[PositionOf(block, index)] = block.body(index)[offset];
    }
    eras_dec_rs(word, erasures.all(), block.m);
    for (int index = 0; index < block.k; ++index) block.body(index)[offset] = word[index];
  }
}

}  // namespace

void FEC_encode(const PacketBlock& block) {
  ErasureSolver solver(block);
  for (int index = 0; index < block.k; ++index) solver.AddKnown(index);
  for (int index = block.k; index < block.k + block.m; ++index) solver.AddErased(index, block.body(index));
  solver.Solve();
}

void FEC_decode(const PacketBlock& block, const std::bitset<kMaxEvpPackets>& received, uint8_t* scratch) {
  // The first k packets decide; what they make of the others is compared with what came.
  const auto expected = [&](int index) { return scratch + (index - block.k) * block.body_size; };
  ErasureSolver solver(block);
  PerPacket<uint8_t> surplus;
  for (int index = 0; index < block.k + block.m; ++index) {
    if (!received[index]) {
      solver.AddErased(index, index < block.k ? block.body(index) : nullptr);
    } else if (solver.known_count() < block.k) {
      solver.AddKnown(index);
    } else {
      solver.AddErased(index, expected(index));
      surplus.push_back(static_cast<uint8_t>(index));
    }
  }
  solver.Solve();
  const auto agrees = [&](int index) {
    return std::memcmp(expected(index), block.body(index), block.body_size) == 0;
  };
  if (!std::ranges::all_of(surplus.all(), agrees)) DecodeWordByWord(block, received);
}

}  // namespace VoctaRTC
