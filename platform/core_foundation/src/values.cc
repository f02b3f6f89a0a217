#include <algorithm>
#include <cstring>
#include <limits>
#include <vector>

#include "platform/cf_object.h"

using platform::CFObject;
using platform::Retained;

struct __CFNumber final : CFObject {
  explicit __CFNumber(long double value) : value(value) {}
  bool equals(const CFObject& other) const override {
    const auto* number = dynamic_cast<const __CFNumber*>(&other);
    return number && number->value == value;
  }

  const long double value;  // holds any of the types exactly
};

struct __CFBoolean final : CFObject {};

struct __CFData final : CFObject {
  std::vector<UInt8> bytes;
};

struct __CFArray final : CFObject {
  std::vector<const void*> values;
  std::vector<Retained<>> references;  // to the values, where they are objects
};

struct __CFDictionary final : CFObject {
  struct Entry {
    Retained<> key;
    Retained<> value;
  };
  std::vector<Entry> entries;
};

namespace {

template <typename T>
T load(const void* source) {
  T value;
  std::memcpy(&value, source, sizeof value);
  return value;
}

template <typename T>
bool store(long double value, void* destination) {
  using Limits = std::numeric_limits<T>;
  const auto converted = static_cast<T>(std::clamp<long double>(value, Limits::lowest(), Limits::max()));
  std::memcpy(destination, &converted, sizeof converted);
  return converted == value;
}

}  // namespace

const CFBooleanRef kCFBooleanTrue = new __CFBoolean;
const CFBooleanRef kCFBooleanFalse = new __CFBoolean;
const CFArrayCallBacks kCFTypeArrayCallBacks = {};
const CFDictionaryKeyCallBacks kCFTypeDictionaryKeyCallBacks = {};
const CFDictionaryValueCallBacks kCFTypeDictionaryValueCallBacks = {};

CFNumberRef CFNumberCreate(CFAllocatorRef, CFNumberType type, const void* value) {
  if (type == kCFNumberDoubleType) return new __CFNumber(load<double>(value));
  return new __CFNumber(type == kCFNumberSInt64Type ? load<int64_t>(value) : load<int32_t>(value));
}

Boolean CFNumberGetValue(CFNumberRef number, CFNumberType type, void* value) {
  if (type == kCFNumberDoubleType) return store<double>(number->value, value);
  return type == kCFNumberSInt64Type ? store<int64_t>(number->value, value)
                                     : store<int32_t>(number->value, value);
}

CFDataRef CFDataCreate(CFAllocatorRef, const UInt8* bytes, CFIndex length) {
  auto* data = new __CFData;
  data->bytes.assign(bytes, bytes + length);
  return data;
}

const UInt8* CFDataGetBytePtr(CFDataRef data) { return data->bytes.data(); }
CFIndex CFDataGetLength(CFDataRef data) { return std::ssize(data->bytes); }

CFArrayRef CFArrayCreate(CFAllocatorRef, const void** values, CFIndex count,
                         const CFArrayCallBacks* callBacks) {
  auto* array = new __CFArray;
  array->values.assign(values, values + count);
  if (callBacks) array->references = std::vector<Retained<>>(values, values + count);
  return array;
}

CFIndex CFArrayGetCount(CFArrayRef array) { return std::ssize(array->values); }
const void* CFArrayGetValueAtIndex(CFArrayRef array, CFIndex index) { return array->values.at(index); }

CFDictionaryRef CFDictionaryCreate(CFAllocatorRef, const void** keys, const void** values, CFIndex count,
                                   const CFDictionaryKeyCallBacks*, const CFDictionaryValueCallBacks*) {
  auto* dictionary = new __CFDictionary;
  for (CFIndex i = 0; i < count; ++i) CFDictionarySetValue(dictionary, keys[i], values[i]);
  return dictionary;
}

const void* CFDictionaryGetValue(CFDictionaryRef dictionary, const void* key) {
  for (const auto& entry : dictionary->entries) {
    if (CFEqual(entry.key.get(), key)) return entry.value.get();
  }
  return nullptr;
}

Boolean CFDictionaryContainsKey(CFDictionaryRef dictionary, const void* key) {
  return CFDictionaryGetValue(dictionary, key) != nullptr;
}

void CFDictionarySetValue(CFMutableDictionaryRef dictionary, const void* key, const void* value) {
  const __CFDictionary::Entry entry = {Retained(key), Retained(value)};
  std::erase_if(dictionary->entries, [&](const auto& old) { return CFEqual(old.key.get(), key); });
  dictionary->entries.push_back(entry);
}

namespace platform {

Retained<CFNumberRef> makeNumber(int64_t value) {
  return Retained<CFNumberRef>::adopt(new __CFNumber(value));
}

Retained<CFArrayRef> makeArray(const std::vector<Retained<>>& values) {
  auto* array = new __CFArray;
  array->references = values;
  for (const Retained<>& value : values) array->values.push_back(value.get());
  return Retained<CFArrayRef>::adopt(array);
}

Retained<CFDictionaryRef> makeDictionary(std::initializer_list<std::pair<CFStringRef, Retained<>>> entries) {
  auto* dictionary = new __CFDictionary;
  for (const auto& [key, value] : entries) CFDictionarySetValue(dictionary, key, value.get());
  return Retained<CFDictionaryRef>::adopt(dictionary);
}

std::optional<int64_t> numberIn(CFDictionaryRef dictionary, CFStringRef key) {
  const auto* value =
      static_cast<const CFObject*>(dictionary ? CFDictionaryGetValue(dictionary, key) : nullptr);
  const auto* number = dynamic_cast<const __CFNumber*>(value);
  return number ? std::optional(static_cast<int64_t>(number->value)) : std::nullopt;
}

}  // namespace platform
