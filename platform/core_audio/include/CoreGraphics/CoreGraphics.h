#pragma once

#include <cstdint>

using CGKeyCode = uint16_t;
enum CGEventSourceStateID : int32_t { kCGEventSourceStateHIDSystemState = 1 };

// Whether the key is down. platform/simulated_audio.h presses keys.
bool CGEventSourceKeyState(CGEventSourceStateID state, CGKeyCode key);
