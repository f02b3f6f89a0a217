#pragma once

#include <dispatch/dispatch.h>

#include <bit>
#include <concepts>

#include "objc/kit_private.h"

namespace vocta::rtc {

// Takes one event to the application: to a block or to the delegate, through the main queue or at once. Who
// gets it is decided now. A task that waits holds its receiver and its objects.
class Delivery {
 public:
  explicit Delivery(VoctaRtcEngineKit* kit) : m_kit(kit), m_state(*[kit kitState]) {}

  VoctaRtcEngineKit* kit() const { return m_kit; }

  // Returns false when no block is set.
  template <class Block>
  bool toBlock(BlockSlot<Block> KitBlocks::*slot, auto... values) const {
    const OwnedBlock<Block> block = (m_state.blocks.*slot).load();
    if (!block.get()) return false;
    run([block, ... held = hold(values)] { block.get()(plain(held)...); });
    return true;
  }

  // The values follow the kit, in the selector's order.
  void toDelegate(SEL selector, auto... values) const {
    const id delegate = m_state.delegate.get();
    if (![delegate respondsToSelector:selector]) return;
    run([selector, delegate = hold(delegate), kit = hold(m_kit), ... held = hold(values)] {
      send(delegate.get(), selector, kit.get(), plain(held)...);
    });
  }

  // For an event that gives the block and the delegate's method the same values.
  void toBlockOrDelegate(auto slot, SEL selector, auto... values) const {
    if (!toBlock(slot, values...)) toDelegate(selector, values...);
  }

  // Always goes through the main queue, to whoever is the delegate by then.
  void toLaterDelegate(SEL selector, auto... values) const {
    if (!delegateResponds(selector)) return;
    queue([selector, kit = hold(m_kit), ... held = hold(values)] {
      const id delegate = kit.get().voctaRtcEngineDelegate;
      if ([delegate respondsToSelector:selector]) send(delegate, selector, kit.get(), plain(held)...);
    });
  }

  bool delegateResponds(SEL selector) const { return [m_state.delegate.get() respondsToSelector:selector]; }

 private:
  // These turn the engine's values into the types of the delegate's methods.
  static NSInteger hold(std::signed_integral auto number) { return number; }
  static NSUInteger hold(std::unsigned_integral auto number) { return number; }
  static BOOL hold(bool flag) { return flag; }
  static CGSize hold(CGSize size) { return size; }
  template <class Object>
  static Strong<Object*> hold(Object* object) {
    return object;
  }

  template <class Object>
  static Object plain(const Strong<Object>& object) {
    return object.get();
  }
  template <class Value>
  static Value plain(const Value& value) {
    return value;
  }

  template <class... Values>
  static void send(id receiver, SEL selector, Values... values) {
    const IMP method = class_getMethodImplementation(object_getClass(receiver), selector);
    std::bit_cast<void (*)(id, SEL, Values...)>(method)(receiver, selector, values...);
  }

  template <class Task>
  static void queue(Task task) {
    dispatch_async(dispatch_get_main_queue(), ^{
      task();
    });
  }

  template <class Task>
  void run(Task task) const {
    m_state.isDispatchedMainQueue ? queue(std::move(task)) : task();
  }

  VoctaRtcEngineKit* const m_kit;
  const KitState& m_state;
};

}  // namespace vocta::rtc
