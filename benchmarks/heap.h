// What the heap holds. Not the resident memory: there, what earlier benchmarks have freed would hide a leak.
#pragma once

#include <malloc.h>

namespace heap {

// The bytes of all threads, with the blocks that are large enough to be mapped by themselves.
inline double Bytes() {
  const struct mallinfo2 heap = mallinfo2();
  return static_cast<double>(heap.uordblks + heap.hblkhd);
}
inline double Kilobytes() { return Bytes() / 1024; }
inline double Megabytes() { return Bytes() / 1e6; }

}  // namespace heap
