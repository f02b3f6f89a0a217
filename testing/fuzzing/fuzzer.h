// A fuzzer defines the two functions below. Its program runs in two ways:
// - with `--fixed=N` it gets the real inputs and then N mangled ones, the same in every run: the tests do
// that;
// - otherwise it searches at random, starting from the real inputs: `make fuzz` does that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

using FuzzInput = std::vector<uint8_t>;

// A few sound inputs, made by the code that writes the format.
std::vector<FuzzInput> RealInputs();

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);
