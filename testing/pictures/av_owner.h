#pragma once

#include <memory>

namespace pictures {

// Owns an object of libav*, whose freeing functions take the pointer's address.
template <typename T>
struct AvReleaser {
  void operator()(T* object) const { release(&object); }
  void (*release)(T**);
};

template <typename T>
using AvOwner = std::unique_ptr<T, AvReleaser<T>>;

template <typename T>
AvOwner<T> Own(T* object, void (*release)(T**)) {
  return AvOwner<T>(object, {release});
}

}  // namespace pictures
