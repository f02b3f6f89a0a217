#include <algorithm>
#include <bit>
#include <map>
#include <mutex>
#include <string_view>

#include "platform/cf_object.h"

// Keeps its text in UTF-8. Bytes that are none stand for a character that can't be converted.
struct __CFString final : platform::CFObject {
  explicit __CFString(std::string text) : text(std::move(text)) {}
  bool equals(const CFObject& other) const override {
    const auto* string = dynamic_cast<const __CFString*>(&other);
    return string && string->text == text;
  }

  const std::string text;
};

namespace {

struct Character {
  size_t bytes;
  CFIndex units;
  bool valid;
};

Character firstCharacter(std::string_view text) {
  const size_t lead = std::countl_one(static_cast<uint8_t>(text[0]));
  if (lead == 0) return {1, 1, true};
  const auto continues = [](char byte) { return (byte & 0xC0) == 0x80; };
  if (lead == 1 || lead > 4 || lead > text.size() ||
      !std::ranges::all_of(text.substr(1, lead - 1), continues)) {
    return {1, 1, false};
  }
  return {lead, lead == 4 ? 2 : 1, true};
}

}  // namespace

CFStringRef CFStringMakeConstant(const char* text) {
  static std::mutex lock;
  static auto& constants = *new std::map<std::string, __CFString, std::less<>>;
  std::scoped_lock hold(lock);
  return &constants.try_emplace(text, text).first->second;
}

CFStringRef CFStringCreateWithCString(CFAllocatorRef, const char* text, CFStringEncoding) {
  return new __CFString(text);
}

CFIndex CFStringGetLength(CFStringRef string) {
  CFIndex length = 0;
  for (std::string_view rest = string->text; !rest.empty();) {
    const Character character = firstCharacter(rest);
    length += character.units;
    rest.remove_prefix(character.bytes);
  }
  return length;
}

CFIndex CFStringGetMaximumSizeForEncoding(CFIndex length, CFStringEncoding) { return 3 * length; }

CFIndex CFStringGetBytes(CFStringRef string, CFRange range, CFStringEncoding, UInt8, Boolean, UInt8* buffer,
                         CFIndex size, CFIndex* used) {
  CFIndex position = 0;
  CFIndex converted = 0;
  CFIndex written = 0;
  for (std::string_view rest = string->text; !rest.empty() && converted < range.length;) {
    const Character character = firstCharacter(rest);
    if (position >= range.location) {
      if (!character.valid || written + static_cast<CFIndex>(character.bytes) > size) break;
      std::copy_n(rest.begin(), character.bytes, buffer + written);
      written += character.bytes;
      converted += character.units;
    }
    position += character.units;
    rest.remove_prefix(character.bytes);
  }
  if (used) *used = written;
  return converted;
}

Boolean CFStringGetCString(CFStringRef string, char* buffer, CFIndex size, CFStringEncoding) {
  if (static_cast<CFIndex>(string->text.size()) >= size) return false;
  std::copy_n(string->text.c_str(), string->text.size() + 1, buffer);
  return true;
}

namespace platform {

Retained<CFStringRef> makeString(const std::string& text) {
  return Retained<CFStringRef>::adopt(new __CFString(text));
}

std::string textOf(CFStringRef string) { return string->text; }

}  // namespace platform
