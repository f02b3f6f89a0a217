// Counts what goes through `new`. It replaces the operator, so only the benchmarks that ask link it.
#pragma once

#include <cstdint>

namespace allocations {

// Counts the allocations of all threads since the program began.
int64_t Count();

// What the calling thread has taken, less what it has given back.
int64_t BytesOfThisThread();

}  // namespace allocations
