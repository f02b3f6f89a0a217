#pragma once

#include <cstdint>
#include <string>

struct cJSON;

namespace VoctaRTC {

// A handle on a node of a JSON document. An owning one frees the node; navigation gives borrowing ones, which
// must not outlive the document. Names are looked up without regard to letter case, and the first one counts;
// members and elements that are missing or of another type give the caller's default.
class JsonWrapper {
 public:
  enum Type { kFalse, kTrue, kNull, kNumber, kString, kArray, kObject };

  JsonWrapper() = default;
  explicit JsonWrapper(const char* text) { reset(text); }
  JsonWrapper(cJSON* node, bool owned) : m_node(node), m_owned(owned) {}
  JsonWrapper(JsonWrapper&& other) noexcept;
  JsonWrapper& operator=(JsonWrapper&& other) noexcept;
  ~JsonWrapper() { assign(nullptr); }

  // A text that doesn't parse leaves no node.
  void reset(const char* text);
  void setObjectType();
  void assign(cJSON* node);
  // Gives the node away.
  cJSON* release();
  // Gives the node away, or a copy of one that is only borrowed.
  JsonWrapper take();
  cJSON* node() const { return m_node; }
  bool isValid() const { return m_node != nullptr; }

  cJSON* findNode(const char* name) const;
  cJSON* findNode(const char* name, Type type) const;
  cJSON* findNode(int index) const;
  // Takes a member of that type out of the object; it's the caller's then.
  cJSON* detachNode(const char* name, Type type);
  bool hasNode(const char* name) const { return findNode(name) != nullptr; }

  JsonWrapper getObject(const char* name, bool create = false);
  JsonWrapper getArray(const char* name) const;
  JsonWrapper getChild() const;
  JsonWrapper getNext() const;
  JsonWrapper getPrev() const;
  int getArraySize() const;

  const char* getName() const;
  Type getType() const { return typeOf(m_node); }
  Type getType(const char* name) const { return typeOf(findNode(name)); }

  // `key` is the name of a member or the index of an element.
  bool isNull(auto key) const { return has(key, kNull); }
  bool isString(auto key) const { return has(key, kString); }
  bool isNumber(auto key) const { return has(key, kNumber); }
  bool isBoolean(auto key) const { return has(key, kFalse) || has(key, kTrue); }
  bool isObject(auto key) const { return has(key, kObject); }
  bool isArray(auto key) const { return has(key, kArray); }
  bool isArray() const { return getType() == kArray; }

  // Texts are borrowed from the document.
  int getIntValue(const char* name, int absent) const;
  uint32_t getUIntValue(const char* name, uint32_t absent) const;
  double getDoubleValue(const char* name, double absent) const;
  const char* getStringValue(const char* name, const char* absent) const;
  bool getBooleanValue(const char* name, bool absent) const;
  // These return false, with the value unchanged, when there is no such value. Any member counts as a
  // boolean.
  bool tryGetIntValue(const char* name, int& value) const;
  bool tryGetUIntValue(const char* name, uint32_t& value) const;
  bool tryGetBooleanValue(const char* name, bool& value) const;
  // An element of another type isn't absent: it counts as 0, or gives a null text.
  int getIntValue(int index, int absent) const;
  uint32_t getUIntValue(int index, uint32_t absent) const;
  double getDoubleValue(int index, double absent) const;
  const char* getStringValue(int index, const char* absent) const;
  bool getBooleanValue(int index, bool absent) const;

  // Without a node they do nothing. The first two add a member also where the name exists, which then hides
  // it; the others replace the old one.
  void setIntValue(const char* name, int value);
  void setStringValue(const char* name, const char* value);
  void setBooleanValue(const char* name, bool value);
  void setObjectValue(const char* name, const JsonWrapper& value) { setObjectValue(name, value.m_node); }
  void setObjectValue(const char* name, const cJSON* value);

  // Returns "" without a node.
  std::string toString(bool pretty = false) const;

  // Members of the other document replace those of the same name, but containers of the same type that both
  // hold something merge in turn; arrays are joined. The other document is used up.
  void merge(const char* text) { merge(JsonWrapper(text)); }
  void merge(JsonWrapper&& other);

 private:
  static Type typeOf(const cJSON* node);
  bool has(auto key, Type type) const {
    const cJSON* const node = findNode(key);
    return node != nullptr && typeOf(node) == type;
  }

  cJSON* m_node = nullptr;
  bool m_owned = true;
};

}  // namespace VoctaRTC
