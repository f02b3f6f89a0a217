#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace VoctaRTC {

// A power of two.
bool ValidAlignment(size_t alignment);

// `value` rounded up to the alignment.
uintptr_t GetRightAlign(uintptr_t value, size_t alignment);
// Null for a null pointer or an invalid alignment.
void* GetRightAlign(const void* pointer, size_t alignment);

// Null for no size, an invalid alignment or when memory is short. End it with AlignedFree.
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
