#pragma once

#include <cstdint>
#include <cstring>

// The body of a codec's Version call: 0, or -1 if the text and its terminating zero don't fit.
inline int CopyCodecVersion(const char* text, char* version, int16_t capacity) {
  const size_t size = strlen(text) + 1;
  if (capacity < static_cast<int>(size)) return -1;
  memcpy(version, text, size);
  return 0;
}
