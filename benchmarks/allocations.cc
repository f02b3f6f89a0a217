/*
 * Replaces global new and delete with malloc and free that keep two tallies: an atomic count of
 * allocations for all threads, and per thread the usable size of its blocks.
 */
#include "benchmarks/allocations.h"

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <new>

namespace {

std::atomic<int64_t> count = 0;
thread_local int64_t bytes = 0;

}  // namespace

int64_t allocations::Count() { return count; }
int64_t allocations::BytesOfThisThread() { return bytes; }

void* operator new(size_t size) {
  void* memory = std::malloc(size);
  if (!memory) throw std::bad_alloc();
  ++count;
  bytes += static_cast<int64_t>(malloc_usable_size(memory));
  return memory;
}

void operator delete(void* memory) noexcept {
  // Asked before free, while the block still exists; null counts as 0 bytes.
  bytes -= static_cast<int64_t>(malloc_usable_size(memory));
  std::free(memory);
}

void operator delete(void* memory, size_t) noexcept { operator delete(memory); }
