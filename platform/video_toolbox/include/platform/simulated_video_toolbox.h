// How a test troubles and watches the hardware codecs. Callable from any thread.
#pragma once

#include <VideoToolbox/VideoToolbox.h>

#include <cstdint>
#include <vector>

namespace platform::video_toolbox {

// The next call that creates a session, sets a property, encodes or decodes returns this and does nothing.
void failNextCall(OSStatus status);

// Both are for the next frame that is given to an encoder.
void dropNextFrame();
void splitNextSample();  // its block buffer comes in two pieces

// The numbers that a property was last set to, in any session.
std::vector<int64_t> property(CFStringRef key);

// Counts the sessions of both kinds since the process began.
int sessionsCreated();

}  // namespace platform::video_toolbox
