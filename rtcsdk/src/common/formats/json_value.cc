#include "rtc/json_value.h"

#include <cjson/cJSON.h>

#include <cmath>
#include <cstdio>
#include <memory>
#include <utility>

namespace vocta::rtc {
namespace {

constexpr size_t kMaxFileSize = 65535;

int typeOf(const cJSON* node) { return node->type & 0xFF; }

// Converts through 64 bits, so that negative numbers wrap as they do in C; a number that doesn't fit there
// becomes 0.
uint32_t toUInt(double value) {
  return std::abs(value) < 0x1p63 ? static_cast<uint32_t>(static_cast<int64_t>(value)) : 0;
}

// Takes `node` over and puts it in place of the member of that name, or adds it.
void putMember(cJSON* object, const char* name, cJSON* node) {
  const bool done = node && (cJSON_GetObjectItem(object, name) ? cJSON_ReplaceItemInObject(object, name, node)
                                                               : cJSON_AddItemToObject(object, name, node));
  if (!done) cJSON_Delete(node);
}

void mergeNodes(cJSON* target, cJSON* source) {
  if (typeOf(target) != typeOf(source)) return;
  for (cJSON *child = source->child, *next; child; child = next) {
    next = child->next;
    cJSON* present = child->string ? cJSON_GetObjectItem(target, child->string) : nullptr;
    if (present && typeOf(present) == typeOf(child) && present->child && child->child) {
      mergeNodes(present, child);
      continue;
    }
    cJSON_DetachItemViaPointer(source, child);
    if (present) {
      cJSON_ReplaceItemViaPointer(target, present, child);
    } else {
      cJSON_AddItemToArray(target, child);  // under the name that it has
    }
  }
}

}  // namespace

JsonValue::JsonValue(JsonValue&& other) noexcept
    : m_node(std::exchange(other.m_node, nullptr)), m_owned(std::exchange(other.m_owned, false)) {}

JsonValue& JsonValue::operator=(const JsonValue& other) {
  if (this != &other) adopt(other.duplicateNode());
  return *this;
}

JsonValue& JsonValue::operator=(JsonValue&& other) noexcept {
  if (this != &other) {
    adopt(std::exchange(other.m_node, nullptr));
    m_owned = std::exchange(other.m_owned, false);
  }
  return *this;
}

void JsonValue::adopt(cJSON* node) {
  if (m_owned) cJSON_Delete(m_node);
  m_node = node;
  m_owned = true;
}

cJSON* JsonValue::release() {
  return std::exchange(m_owned, false) ? std::exchange(m_node, nullptr) : nullptr;
}

cJSON* JsonValue::duplicateNode() const { return cJSON_Duplicate(m_node, true); }

void JsonValue::parse(const char* text) { adopt(text ? cJSON_Parse(text) : nullptr); }

bool JsonValue::loadFile(const char* path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "rbe"), std::fclose);
  if (!file) return false;
  std::string text(kMaxFileSize, '\0');
  text.resize(std::fread(text.data(), 1, text.size(), file.get()));
  parse(text);
  return isValid();
}

std::string JsonValue::toString(bool formatted) const {
  if (!m_node) return {};
  const std::unique_ptr<char, void (*)(void*)> text(
      formatted ? cJSON_Print(m_node) : cJSON_PrintUnformatted(m_node), cJSON_free);
  return text ? text.get() : "";
}

bool JsonValue::isObject() const { return cJSON_IsObject(m_node); }
bool JsonValue::isArray() const { return cJSON_IsArray(m_node); }
bool JsonValue::isString() const { return cJSON_IsString(m_node); }
bool JsonValue::isNumber() const { return cJSON_IsNumber(m_node); }
bool JsonValue::isBool() const { return cJSON_IsBool(m_node); }

cJSON* JsonValue::getItem(const char* name) const {
  return name && *name ? cJSON_GetObjectItem(m_node, name) : nullptr;
}

bool JsonValue::hasBool(const char* name) const { return cJSON_IsBool(getItem(name)); }
int JsonValue::size() const { return cJSON_GetArraySize(m_node); }
const char* JsonValue::key() const { return m_node ? m_node->string : nullptr; }

JsonValue JsonValue::getObject(const char* name) const {
  cJSON* item = getItem(name);
  return {cJSON_IsObject(item) ? item : nullptr, false};
}

JsonValue JsonValue::getArray(const char* name) const {
  cJSON* item = getItem(name);
  return {cJSON_IsArray(item) ? item : nullptr, false};
}

JsonValue JsonValue::getArrayAt(int index) const {
  cJSON* item = cJSON_GetArrayItem(m_node, index);
  return cJSON_IsArray(item) ? JsonValue(item, false) : JsonValue();
}

JsonValue JsonValue::firstChild() const { return {m_node ? m_node->child : nullptr, false}; }
JsonValue JsonValue::nextSibling() const { return {m_node ? m_node->next : nullptr, false}; }

int JsonValue::getInt(const char* name, int defaultValue) const {
  return JsonValue(getItem(name), false).asInt(defaultValue);
}
uint32_t JsonValue::getUInt(const char* name, uint32_t defaultValue) const {
  return JsonValue(getItem(name), false).asUInt(defaultValue);
}
const char* JsonValue::getString(const char* name, const char* defaultValue) const {
  return JsonValue(getItem(name), false).asString(defaultValue);
}
bool JsonValue::getBool(const char* name, bool defaultValue) const {
  return JsonValue(getItem(name), false).asBool(defaultValue);
}
const char* JsonValue::getStringAt(int index, const char* defaultValue) const {
  const cJSON* item = cJSON_GetArrayItem(m_node, index);
  return item ? item->valuestring : defaultValue;
}

int JsonValue::asInt(int defaultValue) const { return isNumber() ? m_node->valueint : defaultValue; }
uint32_t JsonValue::asUInt(uint32_t defaultValue) const {
  return isNumber() ? toUInt(m_node->valuedouble) : defaultValue;
}
double JsonValue::asDouble(double defaultValue) const {
  return isNumber() ? m_node->valuedouble : defaultValue;
}
bool JsonValue::asBool(bool defaultValue) const { return isBool() ? cJSON_IsTrue(m_node) : defaultValue; }
const char* JsonValue::asString(const char* defaultValue) const {
  return isString() ? m_node->valuestring : defaultValue;
}

void JsonValue::setInt(int value) {
  if (isNumber()) {
    cJSON_SetNumberHelper(m_node, value);
  } else {
    adopt(cJSON_CreateNumber(value));
  }
}

void JsonValue::setBool(bool value) {
  if (isBool()) {
    m_node->type = (m_node->type & ~0xFF) | (value ? cJSON_True : cJSON_False);
  } else {
    adopt(cJSON_CreateBool(value));
  }
}

void JsonValue::setString(const char* text) { adopt(cJSON_CreateString(text)); }
void JsonValue::makeObject() { adopt(cJSON_CreateObject()); }
void JsonValue::makeArray() { adopt(cJSON_CreateArray()); }

void JsonValue::setMemberNumber(const char* name, double value) {
  if (cJSON* member = cJSON_GetObjectItem(m_node, name); cJSON_IsNumber(member)) {
    cJSON_SetNumberHelper(member, value);
  } else {
    putMember(m_node, name, cJSON_CreateNumber(value));
  }
}

void JsonValue::setMemberBool(const char* name, bool value) {
  const cJSON* member = cJSON_GetObjectItem(m_node, name);
  const bool alreadyThere = cJSON_IsBool(member) && cJSON_IsTrue(member) == value;
  if (!alreadyThere) putMember(m_node, name, cJSON_CreateBool(value));
}

void JsonValue::setMemberString(const char* name, const char* text) {
  if (text) {
    putMember(m_node, name, cJSON_CreateString(text));
  } else {
    removeMember(name);
  }
}

void JsonValue::setMember(const char* name, const cJSON* node) {
  putMember(m_node, name, cJSON_Duplicate(node, true));
}

bool JsonValue::addMember(const char* name, cJSON* node) { return cJSON_AddItemToObject(m_node, name, node); }

bool JsonValue::removeMember(const char* name) {
  cJSON* member = cJSON_DetachItemFromObject(m_node, name);
  cJSON_Delete(member);
  return member;
}

bool JsonValue::appendString(const char* text) { return text && appendNew(cJSON_CreateString(text)); }
bool JsonValue::appendInt(int value) { return appendNew(cJSON_CreateNumber(value)); }
bool JsonValue::appendBool(bool value) { return appendNew(cJSON_CreateBool(value)); }
bool JsonValue::appendNode(cJSON* node) { return cJSON_AddItemToArray(m_node, node); }

bool JsonValue::appendNew(cJSON* node) {
  const bool appended = appendNode(node);
  if (!appended) cJSON_Delete(node);
  return appended;
}

void JsonValue::merge(JsonValue&& other) {
  if (!m_node) {
    *this = std::move(other);
  } else if (other.m_node) {
    mergeNodes(m_node, other.m_node);
  }
}

}  // namespace vocta::rtc
