#pragma once

#include <cstdint>
#include <string>

struct cJSON;

namespace vocta::rtc {

// One JSON value: a node that it owns, or a view that borrows a node of another value. Views are how members
// and elements are walked without copying; a view must not outlive its owner. Texts may be null: a null name
// finds nothing and changes nothing. Names are looked up without regard to letter case.
//
//   for (JsonValue child = list.firstChild(); child.isValid(); child = child.nextSibling()) ...
//
// Without a new interface version only operations are added, none of them virtual.
class JsonValue {
 public:
  JsonValue() = default;
  explicit JsonValue(const char* text) { parse(text); }
  JsonValue(cJSON* node, bool owned) : m_node(node), m_owned(owned) {}
  JsonValue(const JsonValue& other) : m_node(other.duplicateNode()) {}
  JsonValue(JsonValue&& other) noexcept;
  JsonValue& operator=(const JsonValue& other);
  JsonValue& operator=(JsonValue&& other) noexcept;
  ~JsonValue() { adopt(nullptr); }

  void adopt(cJSON* node);
  // Gives the node away; a view keeps its node and answers null.
  cJSON* release();
  cJSON* duplicateNode() const;
  cJSON* node() const { return m_node; }

  // An invalid or missing text leaves the value empty.
  void parse(const char* text);
  void parse(const std::string& text) { parse(text.c_str()); }
  // Reads at most the first 65,535 bytes of the file.
  bool loadFile(const char* path);
  std::string toString(bool formatted = false) const;

  bool isValid() const { return m_node; }
  bool isObject() const;
  bool isArray() const;
  bool isString() const;
  bool isNumber() const;
  bool isBool() const;

  cJSON* getItem(const char* name) const;
  bool hasBool(const char* name) const;
  int size() const;
  const char* key() const;

  // These return views, which are empty when there is no such member or element of that type.
  JsonValue getObject(const char* name) const;
  JsonValue getArray(const char* name) const;
  JsonValue getArrayAt(int index) const;
  JsonValue firstChild() const;
  JsonValue nextSibling() const;

  // The default comes back for what is missing or has another type. Texts are borrowed.
  int getInt(const char* name, int defaultValue) const;
  uint32_t getUInt(const char* name, uint32_t defaultValue) const;
  const char* getString(const char* name, const char* defaultValue) const;
  bool getBool(const char* name, bool defaultValue) const;
  // Returns null for an element that isn't a string.
  const char* getStringAt(int index, const char* defaultValue) const;
  int asInt(int defaultValue) const;
  uint32_t asUInt(uint32_t defaultValue) const;
  double asDouble(double defaultValue) const;
  bool asBool(bool defaultValue) const;
  const char* asString(const char* defaultValue) const;

  // These change the node itself; a node of another type is replaced.
  void setInt(int value);
  void setBool(bool value);
  void setString(const char* text);
  void makeObject();
  void makeArray();

  // These add or change a member; an empty value stays empty.
  void setMemberInt(const char* name, int value) { setMemberNumber(name, value); }
  void setMemberUInt(const char* name, uint32_t value) { setMemberNumber(name, value); }
  void setMemberNumber(const char* name, double value);
  void setMemberBool(const char* name, bool value);
  // A null text removes the member.
  void setMemberString(const char* name, const char* text);
  // Stores a deep copy.
  void setMember(const char* name, const cJSON* node);
  void setMember(const char* name, const JsonValue& value) { setMember(name, value.m_node); }
  // Takes the node over, without looking for a member of that name. An empty value refuses it: the node is
  // then still the caller's.
  bool addMember(const char* name, cJSON* node);
  bool removeMember(const char* name);

  bool appendString(const char* text);
  bool appendInt(int value);
  bool appendBool(bool value);
  // Takes the node over, unless it answers false.
  bool appendNode(cJSON* node);

  // Objects merge key by key and the other value wins; arrays are joined. The other value is used up.
  void merge(const char* text) { merge(JsonValue(text)); }
  void merge(JsonValue&& other);

 private:
  bool appendNew(cJSON* node);

  cJSON* m_node = nullptr;
  bool m_owned = true;
};

}  // namespace vocta::rtc
