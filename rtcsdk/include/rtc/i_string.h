#pragma once

#include <cstddef>
#include <memory>

namespace vocta::rtc {

// A text that the engine hands out.
class IString {
 public:
  virtual bool empty() const = 0;
  virtual const char* c_str() const = 0;
  virtual const char* data() const = 0;
  virtual size_t length() const = 0;
  virtual void release() = 0;

 protected:
  ~IString() = default;
};

struct Releaser {
  void operator()(auto* object) const { object->release(); }
};

// Owns an object that ends with `release`:
//
//   AutoPtr<IString> callId;
//   if (engine->getCallId(callId) == 0) std::puts(callId->c_str());
template <class T>
using AutoPtr = std::unique_ptr<T, Releaser>;

}  // namespace vocta::rtc
