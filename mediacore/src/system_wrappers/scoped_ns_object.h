// Objective-C++ only.
#pragma once

#import <Foundation/Foundation.h>

#include <utility>

namespace VoctaRTC {

// One reference to an Objective-C object, or nil. A block that captures it keeps the object alive too.
template <typename T>
class ScopedNSObject {
 public:
  ScopedNSObject() = default;
  // Takes over the reference from alloc, new or retain.
  explicit ScopedNSObject(T* object) : object_(object) {}
  ScopedNSObject(const ScopedNSObject& other) : object_([other.object_ retain]) {}
  ScopedNSObject& operator=(ScopedNSObject other) {
    std::swap(object_, other.object_);
    return *this;
  }
  ~ScopedNSObject() {
    @autoreleasepool {
      [object_ release];
    }
  }

  T* get() const { return object_; }

 private:
  T* object_ = nil;
};

// Takes a reference of its own.
template <typename T>
ScopedNSObject<T> Retain(T* object) {
  return ScopedNSObject<T>([object retain]);
}

}  // namespace VoctaRTC
