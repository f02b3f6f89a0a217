#pragma once

#include <cstddef>
#include <memory>

namespace vocta::media::util {

// A text that the media engine returns.
// Without a new interface version only operations are added, at the end.
class IString {
 public:
  virtual bool empty() const = 0;
  virtual const char* c_str() const = 0;
  virtual const char* data() const = 0;
  virtual size_t length() const = 0;
  // Deletes the text.
  virtual void release() = 0;

 protected:
  ~IString() = default;
};

struct Releaser {
  void operator()(auto* object) const { object->release(); }
};

// Owns an object that ends with `release`.
template <class T>
using AutoPtr = std::unique_ptr<T, Releaser>;

}  // namespace vocta::media::util
