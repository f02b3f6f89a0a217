/*
 * Multiplies a matrix of weights by rows of bytes in GF(256), with table lookups for the two
 * halves of each byte. The plain kernel works byte by byte; the others share ComputeRows and
 * differ in their vector type and shuffle instruction. A vector kernel passes lengths below its
 * vector size on to the next narrower one, down to the plain kernel. Compute picks the last kernel
 * that MatrixKernels lists.
 */
#include "modules/rtp_rtcp/packet_fec/matrix_product.h"

#include <algorithm>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include "modules/rtp_rtcp/packet_fec/galois_field.h"
#include "system_wrappers/cpu_info.h"

namespace VoctaRTC::gf {
namespace {

// A weight times a byte is low[its low nibble] ^ high[its high nibble].
struct alignas(32) Nibbles {
  // The alignment lets the vector code read both halves as aligned vectors of 16 bytes.
  uint8_t low[16];
  uint8_t high[16];
};

// Two lookups are enough because multiplication distributes over XOR. For 2 * 0x93, low[3] is 0x06
// and high[9] is 0x3d, which gives 0x3b.
constexpr std::array<Nibbles, 256> kProducts = [] {
  std::array<Nibbles, 256> products = {};
  for (int weight = 0; weight < 256; ++weight) {
    for (int nibble = 0; nibble < 16; ++nibble) {
      products[weight].low[nibble] = Multiply(weight, nibble);
      products[weight].high[nibble] = Multiply(weight, nibble << 4);
    }
  }
  return products;
}();

void ComputePlain(const MatrixProduct& product) {
  const uint8_t* weight = product.weights;
  for (uint8_t* const output : product.outputs) {
    // The sum is built up in the output itself, so it has to start at zero; an input that
    // overlapped it would be lost here.
    std::fill_n(output, product.length, 0);
    for (const uint8_t* const input : product.inputs) {
      // The weights are read straight through, so the outputs must be the outer loop and the
      // inputs the inner one.
      const Nibbles& times = kProducts[*weight++];
      for (size_t i = 0; i < product.length; ++i) {
        output[i] ^= times.low[input[i] & 15] ^ times.high[input[i] >> 4];
      }
    }
  }
}

#if defined(__x86_64__)

// AddLookedUp adds table[index] to each byte of the sum. Vectors are passed by reference because the callers
// have the instruction set only once they are inlined.
struct Ssse3 {
  using Bytes = uint8_t __attribute__((vector_size(16)));
  // The shuffle uses the low four bits of an index but gives 0 where its top bit is set, so
  // indices have to be below 16.
  [[gnu::target("ssse3")]] static void AddLookedUp(Bytes& sum, const __m128i& table, const Bytes& index) {
    sum ^= Bytes(_mm_shuffle_epi8(table, __m128i(index)));
  }
};
struct Avx2 {
  using Bytes = uint8_t __attribute__((vector_size(32)));
  [[gnu::target("avx2")]] static void AddLookedUp(Bytes& sum, const __m128i& table, const Bytes& index) {
    // This shuffle looks up within each half of 16 bytes, so both halves need a copy of the table.
    sum ^= Bytes(_mm256_shuffle_epi8(_mm256_broadcastsi128_si256(table), __m256i(index)));
  }
};
struct Avx512 {
  using Bytes = uint8_t __attribute__((vector_size(64)));
  [[gnu::target("avx512bw")]] static void AddLookedUp(Bytes& sum, const __m128i& table, const Bytes& index) {
    sum ^= Bytes(_mm512_shuffle_epi8(_mm512_broadcast_i32x4(table), __m512i(index)));
  }
};

// Computes the outputs from `row` on, kRows of them for each pass over the inputs, and then the rest.
template <class Lanes, size_t kRows = 6>
[[gnu::always_inline]] inline void ComputeRows(const MatrixProduct& product, size_t row = 0) {
  using Bytes = typename Lanes::Bytes;
  const size_t columns = product.inputs.size();
  // Eleven outputs are done as 6 + 5, eight as 6 + 2. Below six rows, each group size is used at
  // most once.
  for (; row + kRows <= product.outputs.size(); row += kRows) {
    const uint8_t* const weights = product.weights + row * columns;
    // With 70 bytes and vectors of 32, the offsets are 0, 32 and 38. Bytes 38 to 63 are computed
    // twice with the same result, since sums are stored, not added. A length below the vector size
    // would make the subtraction wrap, so the callers rule it out.
    for (size_t next = 0; next < product.length; next += sizeof(Bytes)) {
      // The last vector overlaps the one before it.
      const size_t offset = std::min(next, product.length - sizeof(Bytes));
      Bytes sums[kRows] = {};
      for (size_t column = 0; column < columns; ++column) {
        Bytes input;
        // The bodies may start at any address, which memcpy allows.
        std::memcpy(&input, product.inputs[column] + offset, sizeof(input));
#pragma unroll
        for (size_t i = 0; i < kRows; ++i) {
          const Nibbles& times = kProducts[weights[i * columns + column]];
          Lanes::AddLookedUp(sums[i], reinterpret_cast<const __m128i&>(times.low), input & 15);
          // The shift acts on each unsigned byte alone, so no bits come in from its neighbour and
          // no mask is needed.
          Lanes::AddLookedUp(sums[i], reinterpret_cast<const __m128i&>(times.high), input >> 4);
        }
      }
#pragma unroll
      for (size_t i = 0; i < kRows; ++i) {
        std::memcpy(product.outputs[row + i] + offset, &sums[i], sizeof(Bytes));
      }
    }
  }
  // The group size shrinks at compile time down to 1, which leaves no row over.
  if constexpr (kRows > 1) ComputeRows<Lanes, kRows - 1>(product, row);
}

[[gnu::target("ssse3")]] void ComputeSsse3(const MatrixProduct& product) {
  product.length < sizeof(Ssse3::Bytes) ? ComputePlain(product) : ComputeRows<Ssse3>(product);
}
[[gnu::target("avx2")]] void ComputeAvx2(const MatrixProduct& product) {
  product.length < sizeof(Avx2::Bytes) ? ComputeSsse3(product) : ComputeRows<Avx2>(product);
}
// A length of 20 goes on to ComputeAvx2 and from there to ComputeSsse3, which covers it at offsets
// 0 and 4.
[[gnu::target("avx512bw")]] void ComputeAvx512(const MatrixProduct& product) {
  product.length < sizeof(Avx512::Bytes) ? ComputeAvx2(product) : ComputeRows<Avx512>(product);
}

#endif

}  // namespace

std::vector<MatrixKernel> MatrixKernels() {
  // The plain kernel is always in the list, so Compute can take the last entry without a check.
  std::vector<MatrixKernel> kernels = {ComputePlain};
#if defined(__x86_64__)
  if (!Vrtc_GetCPUInfo(kSse3)) return kernels;
  if (__builtin_cpu_supports("ssse3")) kernels.push_back(ComputeSsse3);
  if (__builtin_cpu_supports("avx2")) kernels.push_back(ComputeAvx2);
  if (__builtin_cpu_supports("avx512bw")) kernels.push_back(ComputeAvx512);
#endif
  return kernels;
}

void Compute(const MatrixProduct& product) {
  // The processor is asked once, at the first call; the language makes this initialization safe
  // between threads.
  static const MatrixKernel fastest = MatrixKernels().back();
  fastest(product);
}

}  // namespace VoctaRTC::gf
