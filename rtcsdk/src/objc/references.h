// Owners of Objective-C objects and blocks. References are counted by hand, and a block keeps alive only what
// it captures through one of these.
#pragma once

#include <Block.h>
#import <Foundation/Foundation.h>
#include <objc/runtime.h>

#include <memory>
#include <mutex>
#include <utility>

namespace vocta::rtc {

// Holds a reference of its own to an object, or nil. `Object` is the pointer's type.
template <class Object>
class Strong {
 public:
  Strong(Object object = nil) : m_object(object) { [m_object retain]; }
  Strong(const Strong& other) : Strong(other.m_object) {}
  Strong(Strong&& other) noexcept : m_object(std::exchange(other.m_object, nil)) {}
  Strong& operator=(Strong other) noexcept {
    std::swap(m_object, other.m_object);
    return *this;
  }
  ~Strong() { [m_object release]; }

  Object get() const { return m_object; }
  operator Object() const { return m_object; }

 private:
  Object m_object;
};

// Holds nil from the moment that the object's last reference goes. For any thread.
template <class Object>
class Weak {
 public:
  explicit Weak(Object object = nil) { set(object); }
  Weak(const Weak&) = delete;
  Weak& operator=(const Weak&) = delete;
  ~Weak() { set(nil); }

  void set(Object object) { objc_storeWeak(&m_slot, object); }
  // The autorelease pool holds the object that this returns.
  Object get() const { return objc_loadWeak(&m_slot); }

 private:
  mutable id m_slot = nil;
};

// Holds a copy of a block, or none. Not every runtime takes a block for an object.
template <class Block>
class OwnedBlock {
 public:
  OwnedBlock(Block block = nil) {
    if (block) m_copy.reset(static_cast<void*>(Block_copy(block)), _Block_release);
  }

  Block get() const { return (Block)m_copy.get(); }

 private:
  std::shared_ptr<void> m_copy;
};

// An owner that one thread may replace while another takes a copy.
template <class Owner>
class Guarded {
 public:
  Owner load() const {
    std::lock_guard lock(m_lock);
    return m_owner;
  }
  // The old owner ends outside the lock, since that may run the application's code.
  void store(Owner owner) {
    std::lock_guard lock(m_lock);
    std::swap(m_owner, owner);
  }

 private:
  mutable std::mutex m_lock;
  Owner m_owner;
};

template <class Block>
using BlockSlot = Guarded<OwnedBlock<Block>>;

}  // namespace vocta::rtc
