// The runtime doesn't tell when an object ends. So the classes of weakly held objects get a `release` that
// counts down under the lock under which the slots are read.
#import <Foundation/Foundation.h>
#include <objc/runtime.h>

#include <bit>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

namespace {

using Release = void (*)(id, SEL);

struct Table {
  std::recursive_mutex lock;  // a class's own `release` runs under it, and may release others
  std::unordered_map<id, std::unordered_set<id*>> slots;
  std::unordered_map<Class, Release> originals;
};

// Never destroyed: objects may be released until the process ends.
Table& table() {
  static Table& table = *new Table;
  return table;
}

// The object's highest class below the root, where the `release` of every subclass arrives. The root only for
// its own instances.
Class familyOf(id object) {
  Class family = object_getClass(object);
  while (class_getSuperclass(class_getSuperclass(family))) family = class_getSuperclass(family);
  return family;
}

void clearSlots(id object) {
  const auto entry = table().slots.extract(object);
  if (!entry) return;
  for (id* slot : entry.mapped()) *slot = nil;
}

// The root has a function of its own, since a family's original may lead to it.
template <bool kIsRoot>
void releaseWatched(id object, SEL selector) {
  std::unique_lock hold(table().lock);
  const Class family = familyOf(object);
  const Class parent = class_getSuperclass(family);
  const Release original = table().originals.at(kIsRoot && parent ? parent : family);
  if ([object retainCount] == 1) {
    clearSlots(object);
    hold.unlock();
  }
  original(object, selector);
}

void watchReleases(Class family) {
  if (table().originals.contains(family)) return;
  const Method method = class_getInstanceMethod(family, @selector(release));
  table().originals[family] = std::bit_cast<Release>(method_getImplementation(method));
  const auto watched =
      std::bit_cast<IMP, Release>(class_getSuperclass(family) ? releaseWatched<false> : releaseWatched<true>);
  if (!class_addMethod(family, @selector(release), watched, method_getTypeEncoding(method)))
    method_setImplementation(method, watched);
}

}  // namespace

id objc_storeWeak(id* slot, id object) {
  std::scoped_lock hold(table().lock);
  if (*slot) table().slots[*slot].erase(slot);
  if (object) {
    watchReleases(familyOf(object));
    table().slots[object].insert(slot);
  }
  *slot = object;
  return object;
}

id objc_loadWeak(id* slot) {
  std::unique_lock hold(table().lock);
  const id object = [*slot retain];
  hold.unlock();
  return [object autorelease];
}
