// The runtime's own header, and the weak references that it lacks here.
#pragma once

#include_next <objc/runtime.h>

#ifdef __cplusplus
extern "C" {
#endif

// GNUstep has such functions of its own since version 1.31, which its classes call: in the library these have
// other names.

// The slot is nil at first, and is set to nil before its memory goes. It becomes nil by itself before the
// object's `dealloc` begins. Answers the object.
id objc_storeWeak(id* slot, id object) __asm__("platform_storeWeak");
// Answers the object, retained and autoreleased, or nil.
id objc_loadWeak(id* slot) __asm__("platform_loadWeak");

#ifdef __cplusplus
}
#endif
