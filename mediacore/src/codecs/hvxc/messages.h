// Warnings and errors. They go to the trace: a peer can cause some with every payload, and the application's
// standard error isn't ours to fill.
#pragma once

#include <cstddef>
#include <memory>
#include <new>

namespace hvxc {

// The name that each message begins with; it must stay valid.
void CommonProgName(const char* name);

[[gnu::format(printf, 1, 2)]] void CommonWarning(const char* format, ...);

// Returns `code` for the caller to fail with: the process goes on.
[[gnu::format(printf, 2, 3)]] int CommonExit(int code, const char* format, ...);

// Replaces the block by a new one of zeros. Returns null if there is no memory.
template <typename T>
T* CommonFreeAlloc(std::unique_ptr<T[]>& block, size_t count) {
  block.reset(new (std::nothrow) T[count]());
  return block.get();
}

}  // namespace hvxc
