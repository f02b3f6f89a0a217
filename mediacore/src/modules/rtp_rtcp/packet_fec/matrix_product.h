#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace VoctaRTC::gf {

// Each output is a weighted sum of the inputs, byte by byte. No output overlaps an input.
struct MatrixProduct {
  const uint8_t* weights;  // a row for each output, with a weight for each input
  std::span<const uint8_t* const> inputs;
  std::span<uint8_t* const> outputs;
  size_t length;  // of each input and output
};

using MatrixKernel = void (*)(const MatrixProduct& product);

// Lists all kernels that this processor can run: the plain one first, the fastest last.
std::vector<MatrixKernel> MatrixKernels();

// Computes with the fastest kernel.
void Compute(const MatrixProduct& product);

}  // namespace VoctaRTC::gf
