#include "profile/json_wrapper.h"

#include <cjson/cJSON.h>

#include <bit>
#include <cmath>
#include <memory>
#include <utility>

namespace VoctaRTC {
namespace {

// Negative numbers wrap as they do in C; what doesn't fit into 64 bits is 0.
uint32_t toUInt(double value) {
  return std::abs(value) < 0x1p63 ? static_cast<uint32_t>(static_cast<int64_t>(value)) : 0;
}

// Takes `node` over.
void putMember(cJSON* object, const char* name, cJSON* node) {
  const bool done = cJSON_GetObjectItem(object, name) ? cJSON_ReplaceItemInObject(object, name, node)
                                                      : cJSON_AddItemToObject(object, name, node);
  if (!done) cJSON_Delete(node);
}

void mergeNodes(cJSON* target, cJSON* source) {
  if ((target->type & 0xFF) != (source->type & 0xFF)) return;
  for (cJSON *child = source->child, *next; child; child = next) {
    next = child->next;
    cJSON* const present = child->string ? cJSON_GetObjectItem(target, child->string) : nullptr;
    if (present && present->child && child->child && (present->type & 0xFF) == (child->type & 0xFF)) {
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

JsonWrapper::JsonWrapper(JsonWrapper&& other) noexcept
    : m_node(std::exchange(other.m_node, nullptr)), m_owned(std::exchange(other.m_owned, false)) {}

JsonWrapper& JsonWrapper::operator=(JsonWrapper&& other) noexcept {
  if (this == &other) return *this;
  assign(std::exchange(other.m_node, nullptr));
  m_owned = std::exchange(other.m_owned, false);
  return *this;
}

void JsonWrapper::reset(const char* text) { assign(text ? cJSON_Parse(text) : nullptr); }

void JsonWrapper::setObjectType() { assign(cJSON_CreateObject()); }

void JsonWrapper::assign(cJSON* node) {
  if (m_owned) cJSON_Delete(m_node);
  m_node = node;
  m_owned = true;
}

cJSON* JsonWrapper::release() {
  m_owned = false;
  return std::exchange(m_node, nullptr);
}

JsonWrapper JsonWrapper::take() {
  return m_owned ? std::move(*this) : JsonWrapper(cJSON_Duplicate(m_node, true), true);
}

// --- Navigation

cJSON* JsonWrapper::findNode(const char* name) const {
  return name && *name ? cJSON_GetObjectItem(m_node, name) : nullptr;
}

cJSON* JsonWrapper::findNode(const char* name, Type type) const {
  return has(name, type) ? findNode(name) : nullptr;
}

cJSON* JsonWrapper::findNode(int index) const { return cJSON_GetArrayItem(m_node, index); }

cJSON* JsonWrapper::detachNode(const char* name, Type type) {
  cJSON* const node = findNode(name, type);
  return node ? cJSON_DetachItemViaPointer(m_node, node) : nullptr;
}

JsonWrapper JsonWrapper::getObject(const char* name, bool create) {
  if (create && !findNode(name, kObject)) {
    if (!m_node && m_owned) setObjectType();
    if (m_node && name) cJSON_AddObjectToObject(m_node, name);
  }
  cJSON* const node = findNode(name, kObject);
  return node ? JsonWrapper(node, false) : JsonWrapper();
}

JsonWrapper JsonWrapper::getArray(const char* name) const { return {findNode(name, kArray), false}; }
JsonWrapper JsonWrapper::getChild() const { return {m_node ? m_node->child : nullptr, false}; }
JsonWrapper JsonWrapper::getNext() const { return {m_node ? m_node->next : nullptr, false}; }

// The first sibling's `prev` is the last one.
JsonWrapper JsonWrapper::getPrev() const {
  cJSON* const previous = m_node ? m_node->prev : nullptr;
  return {previous && previous->next ? previous : nullptr, false};
}

int JsonWrapper::getArraySize() const { return cJSON_GetArraySize(m_node); }
const char* JsonWrapper::getName() const { return m_node ? m_node->string : nullptr; }

// The library numbers the types by bits, in the same order.
JsonWrapper::Type JsonWrapper::typeOf(const cJSON* node) {
  return node ? static_cast<Type>(std::countr_zero(static_cast<unsigned>(node->type))) : kNull;
}

// --- Values

int JsonWrapper::getIntValue(const char* name, int absent) const {
  tryGetIntValue(name, absent);
  return absent;
}

uint32_t JsonWrapper::getUIntValue(const char* name, uint32_t absent) const {
  tryGetUIntValue(name, absent);
  return absent;
}

double JsonWrapper::getDoubleValue(const char* name, double absent) const {
  const cJSON* const node = findNode(name, kNumber);
  return node ? node->valuedouble : absent;
}

const char* JsonWrapper::getStringValue(const char* name, const char* absent) const {
  const cJSON* const node = findNode(name, kString);
  return node ? node->valuestring : absent;
}

bool JsonWrapper::getBooleanValue(const char* name, bool absent) const {
  return isBoolean(name) ? has(name, kTrue) : absent;
}

bool JsonWrapper::tryGetIntValue(const char* name, int& value) const {
  const cJSON* const node = findNode(name, kNumber);
  if (node) value = node->valueint;
  return node != nullptr;
}

bool JsonWrapper::tryGetUIntValue(const char* name, uint32_t& value) const {
  const cJSON* const node = findNode(name, kNumber);
  if (node) value = toUInt(node->valuedouble);
  return node != nullptr;
}

bool JsonWrapper::tryGetBooleanValue(const char* name, bool& value) const {
  if (!hasNode(name)) return false;
  value = has(name, kTrue);
  return true;
}

int JsonWrapper::getIntValue(int index, int absent) const {
  const cJSON* const node = findNode(index);
  return node ? node->valueint : absent;
}

uint32_t JsonWrapper::getUIntValue(int index, uint32_t absent) const {
  const cJSON* const node = findNode(index);
  return node ? toUInt(node->valuedouble) : absent;
}

double JsonWrapper::getDoubleValue(int index, double absent) const {
  const cJSON* const node = findNode(index);
  return node ? node->valuedouble : absent;
}

const char* JsonWrapper::getStringValue(int index, const char* absent) const {
  const cJSON* const node = findNode(index);
  return node ? node->valuestring : absent;
}

bool JsonWrapper::getBooleanValue(int index, bool absent) const {
  return isBoolean(index) ? has(index, kTrue) : absent;
}

void JsonWrapper::setIntValue(const char* name, int value) {
  if (m_node && name) cJSON_AddNumberToObject(m_node, name, value);
}

void JsonWrapper::setStringValue(const char* name, const char* value) {
  if (m_node && name && value) cJSON_AddStringToObject(m_node, name, value);
}

void JsonWrapper::setBooleanValue(const char* name, bool value) {
  if (m_node && name && !has(name, value ? kTrue : kFalse)) putMember(m_node, name, cJSON_CreateBool(value));
}

void JsonWrapper::setObjectValue(const char* name, const cJSON* value) {
  if (m_node && name && value) putMember(m_node, name, cJSON_Duplicate(value, true));
}

// --- Documents

std::string JsonWrapper::toString(bool pretty) const {
  const std::unique_ptr<char, decltype(&cJSON_free)> text(
      pretty ? cJSON_Print(m_node) : cJSON_PrintUnformatted(m_node), cJSON_free);
  return text ? text.get() : "";
}

void JsonWrapper::merge(JsonWrapper&& other) {
  if (m_node && other.m_node) {
    mergeNodes(m_node, other.m_node);
  } else if (other.m_node) {
    *this = other.take();
  }
}

}  // namespace VoctaRTC
