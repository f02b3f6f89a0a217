// For the frameworks in this folder: how they make types that CFRetain and CFRelease count.
#pragma once

#include <CoreFoundation/CoreFoundation.h>

#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace platform {

// The first base of every such type. An object begins with one reference.
class CFObject {
 public:
  CFObject() = default;
  CFObject(const CFObject&) = delete;
  virtual ~CFObject() = default;

  void retain() const { ++m_references; }
  void release() const {
    if (--m_references == 0) delete this;
  }
  virtual bool equals(const CFObject& other) const { return this == &other; }

 private:
  mutable std::atomic<int> m_references = 1;
};

// One reference to an object, or none. `Ref` is a pointer type such as CFStringRef.
template <typename Ref = CFTypeRef>
class Retained {
 public:
  Retained() = default;
  explicit Retained(Ref object) : m_object(object) {
    if (object) CFRetain(object);
  }
  // Takes over the reference that a Create function has returned.
  static Retained adopt(Ref object) {
    Retained result;
    result.m_object = object;
    return result;
  }
  template <typename Other>
  Retained(const Retained<Other>& other) : Retained(other.get()) {}
  Retained(const Retained& other) : Retained(other.m_object) {}
  Retained& operator=(Retained other) {
    std::swap(m_object, other.m_object);
    return *this;
  }
  ~Retained() {
    if (m_object) CFRelease(m_object);
  }

  Ref get() const { return m_object; }
  // Hands the reference to the caller.
  Ref leak() { return std::exchange(m_object, nullptr); }

 private:
  Ref m_object = nullptr;
};

Retained<CFStringRef> makeString(const std::string& text);
Retained<CFNumberRef> makeNumber(int64_t value);
Retained<CFArrayRef> makeArray(const std::vector<Retained<>>& values);
Retained<CFDictionaryRef> makeDictionary(std::initializer_list<std::pair<CFStringRef, Retained<>>> entries);

std::string textOf(CFStringRef string);
// Returns nothing when the dictionary is null or has no number under the key.
std::optional<int64_t> numberIn(CFDictionaryRef dictionary, CFStringRef key);

}  // namespace platform
