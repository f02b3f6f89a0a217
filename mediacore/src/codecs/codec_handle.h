#pragma once

#include <memory>

// A codec's instance, freed by the codec's own function.
template <auto kFree>
struct FreeCodec {
  void operator()(auto* instance) const { kFree(instance); }
};
template <typename Instance, auto kFree>
using CodecHandle = std::unique_ptr<Instance, FreeCodec<kFree>>;

// Lets a function that writes a pointer to its instance fill a handle: Create(Out(handle)).
template <typename Handle>
class Out {
 public:
  explicit Out(Handle& handle) : handle_(handle) {}
  ~Out() { handle_.reset(instance_); }
  Out(const Out&) = delete;
  Out& operator=(const Out&) = delete;
  operator typename Handle::pointer *() { return &instance_; }

 private:
  Handle& handle_;
  typename Handle::pointer instance_ = nullptr;
};
