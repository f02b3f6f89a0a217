#pragma once

#include <cstddef>

// Knows "hw.model" alone, which platform/simulated_audio.h sets.
int sysctlbyname(const char* name, void* value, size_t* size, void* new_value, size_t new_size);
