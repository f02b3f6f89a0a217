// ISA-L, whose field is ours, as the judge of the packet FEC's parity and its peer in the benchmark.
#pragma once

#include <isa-l/erasure_code.h>

#include <cstdint>
#include <vector>

namespace VoctaRTC::test {

class IsalEncoder {
 public:
  // Column i of the matrix is x^(m+i) modulo the generator.
  IsalEncoder(int k, int m) : k_(k), m_(m), matrix_(k * m), tables_(32 * k * m) {
    std::vector<uint8_t> generator = {1};
    for (uint8_t root = 2; std::ssize(generator) <= m; root = gf_mul(root, 2)) {
      generator.insert(generator.begin(), 0);
      for (size_t i = 0; i + 1 < generator.size(); ++i) generator[i] ^= gf_mul(generator[i + 1], root);
    }
    std::vector<uint8_t> remainder(generator.begin(), generator.end() - 1);
    for (int column = 0; column < k; ++column) {
      const uint8_t top = remainder.back();
      for (int row = m - 1; row >= 0; --row) {
        matrix_[row * k + column] = remainder[row];
        remainder[row] = (row > 0 ? remainder[row - 1] : 0) ^ gf_mul(top, generator[row]);
      }
    }
  }

  // `bodies` holds k data bodies, and behind them the m that are written.
  void Encode(uint8_t** bodies, int length) {
    ec_init_tables(k_, m_, matrix_.data(), tables_.data());
    ec_encode_data(length, k_, m_, tables_.data(), bodies, bodies + k_);
  }

 private:
  const int k_;
  const int m_;
  std::vector<uint8_t> matrix_;
  std::vector<uint8_t> tables_;
};

}  // namespace VoctaRTC::test
