#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace VoctaRTC {

// Only a power of two is valid.
bool ValidAlignment(size_t alignment);

// Returns `value` rounded up to the alignment.
uintptr_t GetRightAlign(uintptr_t value, size_t alignment);
// Returns null for a null pointer or an invalid alignment.
void* GetRightAlign(const void* pointer, size_t alignment);

// Returns null for a size of 0, an invalid alignment or when memory is short. AlignedFree frees the memory.
void* AlignedMalloc(size_t size, size_t alignment);
void AlignedFree(void* memory);

// Owns an array of a plain type from AlignedMalloc.
struct AlignedDeleter {
  void operator()(void* memory) const { AlignedFree(memory); }
};
template <typename T>
using AlignedPtr = std::unique_ptr<T[], AlignedDeleter>;

template <typename T>
AlignedPtr<T> MakeAligned(size_t count, size_t alignment) {
  return AlignedPtr<T>(static_cast<T*>(AlignedMalloc(count * sizeof(T), alignment)));
}

}  // namespace VoctaRTC
