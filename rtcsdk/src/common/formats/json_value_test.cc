#include "rtc/json_value.h"

#include <cjson/cJSON.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

namespace vocta::rtc {
namespace {

TEST(JsonValueTest, ReadsWithDefaults) {
  const JsonValue value(R"({"Number": 3.9, "negative": -1, "huge": 1e300, "text": "t", "flag": true,
                            "list": ["x", 1, [2]], "object": {"inner": 5}})");
  EXPECT_EQ(value.getInt("number", 0), 3);  // letter case doesn't matter
  EXPECT_EQ(value.getInt("text", 9), 9);
  EXPECT_EQ(value.getInt(nullptr, 9), 9);
  EXPECT_EQ(value.getUInt("negative", 0), 0xFFFFFFFF);
  EXPECT_EQ(value.getUInt("huge", 7), 0u);
  EXPECT_STREQ(value.getString("text", ""), "t");
  EXPECT_STREQ(value.getString("number", "none"), "none");
  EXPECT_TRUE(value.getBool("flag", false));
  EXPECT_TRUE(value.getBool("number", true));
  EXPECT_EQ(value.getObject("object").getInt("inner", 0), 5);
  EXPECT_FALSE(value.getObject("list").isValid());

  const JsonValue list = value.getArray("list");
  EXPECT_EQ(list.size(), 3);
  EXPECT_STREQ(list.getStringAt(0, "none"), "x");
  EXPECT_EQ(list.getStringAt(1, "none"), nullptr);
  EXPECT_STREQ(list.getStringAt(3, "none"), "none");
  EXPECT_EQ(list.getArrayAt(2).size(), 1);
  EXPECT_FALSE(list.getArrayAt(3).isValid());

  std::string keys;
  for (JsonValue child = value.firstChild(); child.isValid(); child = child.nextSibling()) {
    keys += std::string(child.key()) + " ";
  }
  EXPECT_EQ(keys, "Number negative huge text flag list object ");
}

TEST(JsonValueTest, AnEmptyValueTakesPartInEverything) {
  JsonValue empty("{broken");
  EXPECT_FALSE(empty.isValid());
  EXPECT_EQ(empty.toString(), "");
  EXPECT_EQ(empty.getInt("a", 4), 4);
  EXPECT_FALSE(empty.firstChild().isValid());
  empty.setMemberInt("a", 1);
  EXPECT_FALSE(empty.appendInt(1));
  EXPECT_FALSE(empty.removeMember("a"));
  const JsonValue copy = empty;
  EXPECT_FALSE(copy.isValid());
  EXPECT_FALSE(JsonValue(static_cast<const char*>(nullptr)).isValid());
}

TEST(JsonValueTest, OnlyTheOwnerFrees) {
  JsonValue owner(R"({"a": {"b": 1}})");
  JsonValue copy = owner;
  {
    JsonValue view = owner.getObject("a");
    view.setMemberInt("b", 2);
    EXPECT_EQ(view.release(), nullptr);
    JsonValue moved = std::move(view);
    EXPECT_EQ(moved.getInt("b", 0), 2);
  }
  EXPECT_EQ(owner.toString(), R"({"a":{"b":2}})");
  EXPECT_EQ(copy.toString(), R"({"a":{"b":1}})");

  JsonValue taken;
  taken.adopt(owner.release());
  EXPECT_FALSE(owner.isValid());
  copy = std::move(taken);
  EXPECT_EQ(copy.getObject("a").getInt("b", 0), 2);
}

TEST(JsonValueTest, ChangesMembers) {
  JsonValue value(R"({"number": 1, "text": "t", "flag": false})");
  const cJSON* flag = value.getItem("flag");
  value.setMemberBool("flag", false);
  EXPECT_EQ(value.getItem("flag"), flag);
  value.setMemberUInt("number", 4000000000u);
  value.setMemberNumber("text", 1.5);
  value.setMemberString("flag", "now text");
  value.setMemberString("new", "n");
  value.setMemberString("NEW", nullptr);
  value.setMemberBool("added", true);
  value.setMember("copy", value);
  EXPECT_EQ(value.toString(), R"({"number":4000000000,"text":1.5,"flag":"now text","added":true,)"
                              R"("copy":{"number":4000000000,"text":1.5,"flag":"now text","added":true}})");

  JsonValue list;
  list.makeArray();
  EXPECT_TRUE(list.appendString("a") && list.appendInt(2) && list.appendBool(true));
  EXPECT_FALSE(list.appendString(nullptr));
  EXPECT_EQ(list.toString(), R"(["a",2,true])");

  JsonValue node;
  node.setInt(5);
  node.setInt(6);
  EXPECT_EQ(node.asDouble(0), 6);
  node.setBool(true);
  node.setBool(false);
  EXPECT_EQ(node.toString(), "false");
}

TEST(JsonValueTest, Merges) {
  const struct {
    const char* target;
    const char* source;
    const char* merged;
  } cases[] = {
      {R"({"A":{"D":1},"C":[1]})", R"({"A":{"B":2},"C":[2]})", R"({"A":{"D":1,"B":2},"C":[1,2]})"},
      {R"({"a":{"b":1},"x":1,"y":"t"})", R"({"a":{},"x":2,"y":[3],"z":4})",
       R"({"a":{},"x":2,"y":[3],"z":4})"},
      {R"({"a":1})", R"([1,2])", R"({"a":1})"},
      {"", R"({"a":1})", R"({"a":1})"},
      {R"({"a":1})", "", R"({"a":1})"},
  };
  for (const auto& [target, source, merged] : cases) {
    JsonValue value(target);
    value.merge(source);
    EXPECT_EQ(value.toString(), merged);
  }
}

TEST(JsonValueTest, LoadsFilesUpToTheirLimit) {
  const std::string path = testing::TempDir() + "json_value_test." + std::to_string(getpid());
  const auto load = [&](const std::string& text) {
    std::ofstream(path, std::ios::binary) << text;
    JsonValue value;
    return value.loadFile(path.c_str());
  };
  EXPECT_TRUE(load("{}"));
  EXPECT_FALSE(load(""));
  EXPECT_FALSE(load(std::string("\0{}", 3)));
  EXPECT_TRUE(load('"' + std::string(65533, 'a') + '"'));
  EXPECT_FALSE(load('"' + std::string(65534, 'a') + '"'));
  std::remove(path.c_str());
  EXPECT_FALSE(JsonValue().loadFile(path.c_str()));
}

}  // namespace
}  // namespace vocta::rtc
