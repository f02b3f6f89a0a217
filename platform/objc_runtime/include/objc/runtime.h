// The runtime's own header, and the weak references that it lacks here.
#pragma once

#include_next <objc/runtime.h>

#ifdef __cplusplus
extern "C" {
#endif

// The slot is nil at first, and is set to nil before its memory goes. It becomes nil by itself before the
// object's `dealloc` begins. Answers the object.
id objc_storeWeak(id* slot, id object);
// Answers the object, retained and autoreleased, or nil.
id objc_loadWeak(id* slot);

#ifdef __cplusplus
}
#endif
