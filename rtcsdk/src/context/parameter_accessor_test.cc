/*
 * Checks the JSON that `ParameterAccessor` sends and how it reads answers, against a mocked
 * engine. The fixture gathers what is set in `sent`, keeps the last question in `asked` and gives
 * the same answer to every question, whatever the key.
 */
#include "rtc/parameter_accessor.h"

#include <gmock/gmock.h>

#include <string>

#include "context/mock_rtc_engine.h"
#include "rtc/json_value.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;

class ParameterAccessorTest : public testing::Test {
 protected:
  ParameterAccessorTest() {
    ON_CALL(engine, setParameters).WillByDefault([this](const char* json) {
      sent.push_back(json);
      return 0;
    });
    ON_CALL(engine, getParameters).WillByDefault([this](const char* keys, JsonValue& result) {
      asked = keys;
      // One member for each type a getter can ask for. The value of `g` is above 2147483647, the
      // largest `int32_t`, so it shows that `getUInt` does not go through a signed number.
      result.parse(R"({"a": 1.5, "b": true, "c": "text", "d": {"e": [1]}, "f": [2, 3], "g": 4000000000})");
      return 0;
    });
  }

  testing::NiceMock<MockRtcEngine> engine;
  std::vector<std::string> sent;
  std::string asked;
  // Declared after `engine`, to which it refers, so that it is destroyed first.
  const AutoPtr<ParameterAccessor> parameters{new ParameterAccessor(engine)};
};

TEST_F(ParameterAccessorTest, SetsOneParameterAtATime) {
  parameters->setBool("a.b", true);
  parameters->setInt("a.b", -5);
  parameters->setUInt("a.b", 4000000000);
  parameters->setNumber("a.b", 1.5);
  // The quotes in the value must come out escaped, which shows that strings are not simply pasted
  // into the JSON.
  parameters->setString("a.b", "\"quoted\"");
  parameters->setObject("rtc.audio.mute_peer", R"({"uid": 5, "mute": true})");
  parameters->setArray("a.b", JsonValue("[1, 2]"));
  EXPECT_THAT(sent, ElementsAre(R"({"a.b":true})", R"({"a.b":-5})", R"({"a.b":4000000000})", R"({"a.b":1.5})",
                                R"({"a.b":"\"quoted\""})", R"({"rtc.audio.mute_peer":{"uid":5,"mute":true}})",
                                R"({"a.b":[1,2]})"));
}

TEST_F(ParameterAccessorTest, RefusesWrongArguments) {
  EXPECT_EQ(parameters->setBool("", true), -2);
  EXPECT_EQ(parameters->setInt(nullptr, 1), -2);
  EXPECT_EQ(parameters->setString("a", nullptr), -2);
  // The text is not complete JSON, so this fails in parsing and not for a missing argument.
  EXPECT_EQ(parameters->setObject("a", "{"), -2);
  EXPECT_EQ(parameters->setArray("a", JsonValue("{}")), -2);
  EXPECT_EQ(parameters->setParameters(""), -2);
  // Wrong arguments must be stopped before the engine is called, not merely reported.
  EXPECT_THAT(sent, ElementsAre());
}

TEST_F(ParameterAccessorTest, GetsValuesOfTheRightType) {
  int32_t number = 0;
  uint32_t large = 0;
  double exact = 0;
  bool flag = false;
  AutoPtr<IString> text;
  EXPECT_EQ(parameters->getInt("a", number, "x:y"), 0);
  EXPECT_EQ(asked, R"(["a:x:y"])");
  // The answer holds 1.5, of which an integer getter keeps the whole part.
  EXPECT_EQ(number, 1);
  EXPECT_EQ(parameters->getNumber("a", exact), 0);
  EXPECT_EQ(exact, 1.5);
  EXPECT_EQ(parameters->getUInt("g", large), 0);
  EXPECT_EQ(large, 4000000000);
  EXPECT_EQ(parameters->getBool("b", flag), 0);
  EXPECT_TRUE(flag);
  EXPECT_EQ(parameters->getString("c", text), 0);
  EXPECT_STREQ(text->c_str(), "text");
  EXPECT_EQ(parameters->getObject("d", text), 0);
  EXPECT_STREQ(text->c_str(), R"({"e":[1]})");
  EXPECT_EQ(parameters->getArray("f", text), 0);
  EXPECT_STREQ(text->c_str(), "[2,3]");

  // The next four checks belong together: a value of the wrong type and a missing one give
  // different errors, and both leave the variables with what the earlier reads put there.
  EXPECT_EQ(parameters->getInt("c", number), -2);
  EXPECT_EQ(parameters->getString("missing", text), -1);
  EXPECT_EQ(number, 1);
  EXPECT_STREQ(text->c_str(), "[2,3]");
  // Takes the place of the fixture's answer for one call, to see that the engine's own error comes
  // through unchanged.
  EXPECT_CALL(engine, getParameters).WillOnce(testing::Return(-10));
  EXPECT_EQ(parameters->getBool("b", flag), -10);
}

TEST_F(ParameterAccessorTest, ConvertsPaths) {
  AutoPtr<IString> path;
  EXPECT_EQ(parameters->convertPath("a\\b/c", path), 0);
  EXPECT_STREQ(path->c_str(), "a/b/c");
}

}  // namespace
}  // namespace vocta::rtc
