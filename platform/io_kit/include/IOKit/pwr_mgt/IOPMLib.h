// Power assertions. They keep nothing awake here; platform/living_objects.h counts them.
#pragma once

#include <CoreFoundation/CoreFoundation.h>

typedef int IOReturn;
enum { kIOReturnSuccess = 0, kIOReturnBadArgument = -1 };

typedef uint32_t IOPMAssertionID;
typedef uint32_t IOPMAssertionLevel;
// No assertion ever gets ID 0 at first: they count up from 1.
enum { kIOPMNullAssertionID = 0, kIOPMAssertionLevelOn = 255 };

// Type, level and reason are ignored, and creation reports success.
CF_EXPORT IOReturn IOPMAssertionCreateWithName(CFStringRef type, IOPMAssertionLevel level, CFStringRef reason,
                                               IOPMAssertionID* assertion);
// Releasing an ID a second time, or an unknown one, gives kIOReturnBadArgument.
CF_EXPORT IOReturn IOPMAssertionRelease(IOPMAssertionID assertion);
