#include "system_wrappers/containers/aligned_malloc.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace VoctaRTC {

bool ValidAlignment(size_t alignment) { return std::has_single_bit(alignment); }

uintptr_t GetRightAlign(uintptr_t value, size_t alignment) {
  return (value + alignment - 1) & ~(alignment - 1);
}

void* GetRightAlign(const void* pointer, size_t alignment) {
  if (!pointer || !ValidAlignment(alignment)) return nullptr;
  return reinterpret_cast<void*>(GetRightAlign(reinterpret_cast<uintptr_t>(pointer), alignment));
}

void* AlignedMalloc(size_t size, size_t alignment) {
  if (size == 0 || !ValidAlignment(alignment)) return nullptr;
  void* memory = nullptr;
  if (posix_memalign(&memory, std::max(alignment, sizeof(void*)), size) != 0) return nullptr;
  return memory;
}

void AlignedFree(void* memory) { std::free(memory); }

}  // namespace VoctaRTC
