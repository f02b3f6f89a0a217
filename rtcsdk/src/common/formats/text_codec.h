#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace vocta::commons {

struct ZBase64 {
  // Makes standard Base64, with a line end after every 76 characters of whole groups.
  static std::string Encode(const void* bytes, size_t length);
};

}  // namespace vocta::commons

namespace vocta::rtc {

// CityHash 1.1 with 64 bits and one seed. Servers compare the result.
uint64_t CityHash64WithSeed(const char* bytes, size_t length, uint64_t seed);

}  // namespace vocta::rtc
