#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "profile/device_profile.h"
#include "profile/json_wrapper.h"

namespace vocta::profile {
namespace {

using VoctaRTC::JsonWrapper;

TEST(JsonWrapperTest, Merges) {
  const struct {
    const char *target, *source, *merged;
  } cases[] = {
      {R"({"a":{"x":2,"y":3}})", R"({"A":{"x":1}})", R"({"a":{"x":1,"y":3}})"},
      {R"({"a":{"x":1}})", R"({"a":{"y":{"z":[]}},"b":2,"c":3})",
       R"({"a":{"x":1,"y":{"z":[]}},"b":2,"c":3})"},
      {R"({"k":[3]})", R"({"k":[1,2]})", R"({"k":[3,1,2]})"},
      {R"({"k":[3]})", R"({"k":[]})", R"({"k":[]})"},
      {R"({"k":5})", R"({"k":{"x":1}})", R"({"k":{"x":1}})"},
      {R"({"k":{}})", R"({"k":{"x":1}})", R"({"k":{"x":1}})"},
      {R"({"k":5})", R"([6])", R"({"k":5})"},
      {R"({"k":5})", R"({"k":)", R"({"k":5})"},
      {"", R"({"k":5})", R"({"k":5})"},
  };
  for (const auto& [target, source, merged] : cases) {
    JsonWrapper document(target);
    document.merge(source);
    EXPECT_EQ(document.toString(), merged) << target << " with " << source;
  }

  // A borrowed part joins as a copy.
  const JsonWrapper owner(R"({"k":{"x":1}})");
  JsonWrapper document;
  document.merge(JsonWrapper(owner.findNode("k"), false));
  EXPECT_EQ(document.toString(), R"({"x":1})");
  EXPECT_EQ(owner.toString(), R"({"k":{"x":1}})");
}

TEST(JsonWrapperTest, WrongTypesGiveTheDefault) {
  const JsonWrapper values(R"({"one":1,"text":"false","big":4294967295,"huge":1e300,"no":false,"nil":null})");
  EXPECT_EQ(values.getIntValue("text", 7), 7);
  EXPECT_EQ(values.getIntValue("ONE", 7), 1);
  EXPECT_EQ(values.getUIntValue("big", 0), 4294967295u);
  EXPECT_EQ(values.getUIntValue("huge", 7), 0u);
  EXPECT_TRUE(values.getBooleanValue("text", true));
  EXPECT_FALSE(values.getBooleanValue("no", true));
  EXPECT_STREQ(values.getStringValue("one", "default"), "default");
  EXPECT_EQ(values.getType("nil"), JsonWrapper::kNull);
  EXPECT_FALSE(values.isNull("missing"));
  bool value = true;
  EXPECT_TRUE(values.tryGetBooleanValue("one", value));
  EXPECT_FALSE(value);

  const JsonWrapper list(R"(["text",2])");
  EXPECT_EQ(list.getIntValue(0, 7), 0);
  EXPECT_EQ(list.getStringValue(1, "default"), nullptr);
  EXPECT_STREQ(list.getStringValue(2, "default"), "default");
  EXPECT_EQ(JsonWrapper().toString(), "");
}

TEST(JsonWrapperTest, SettersThatAddAreHiddenByOlderMembers) {
  JsonWrapper object(R"({"n":0,"flag":1,"part":{"x":1}})");
  object.setIntValue("n", 1);
  EXPECT_EQ(object.getIntValue("n", 9), 0);
  object.setBooleanValue("flag", true);
  object.setObjectValue("part", JsonWrapper(R"({"y":2})"));
  EXPECT_EQ(object.toString(), R"({"n":0,"flag":true,"part":{"y":2},"n":1})");

  EXPECT_FALSE(JsonWrapper().getObject("part").isValid());
  JsonWrapper created;
  created.getObject("part", true).setIntValue("x", 1);
  EXPECT_EQ(created.toString(), R"({"part":{"x":1}})");
}

TEST(JsonWrapperTest, WalksItsMembers) {
  JsonWrapper object(R"({"a":1,"b":2})");
  const JsonWrapper first = object.getChild();
  const JsonWrapper second = first.getNext();
  EXPECT_STREQ(second.getName(), "b");
  EXPECT_STREQ(second.getPrev().getName(), "a");
  EXPECT_FALSE(first.getPrev().isValid());
  EXPECT_FALSE(second.getNext().isValid());
  const JsonWrapper detached(object.detachNode("a", JsonWrapper::kNumber), true);
  EXPECT_EQ(object.toString(), R"({"b":2})");
}

TEST(DeviceProfileTest, TheLongestModelPrefixWins) {
  const struct {
    const char* device;
    int magicId;
  } cases[] = {{"MacBookPro8,2", 4002},
               {"MacBookPro11,1", 4000},
               {"MacBookAir6,2", 4003},
               {"Macmini6,1", 4001},
               {"MacBook", 4000},
               {"Mac", 0},
               {"iMac14,2", 0},
               {"", 0},
               {nullptr, 0}};
  for (const auto& [device, magicId] : cases) {
    const char* const text = findProfile(device);
    const std::string expected = R"({"audioEngine":{"magicId":)" + std::to_string(magicId) +
                                 R"(,  "hwAPM": true, "AESforSpeaker": false}})";
    EXPECT_EQ(text ? text : "", magicId ? expected : "") << device;
  }
}

TEST(DeviceProfileTest, HardwareVideoNeedsLiveBroadcasting) {
  const struct {
    const char* section;
    bool encoder, decoder;
  } cases[] = {
      {R"({"h264HardwareEncoding":true,"h264HardwareDecoding":true})", false, false},
      {R"({"applicationMode":1})", true, false},
      {R"({"applicationMode":1,"h264HardwareEncoding":0,"h264HardwareDecoding":true})", true, true},
      {R"({"applicationMode":1,"h264HardwareEncoding":false})", false, false},
      {R"({"applicationMode":1,"faultHwEncoder":true})", false, false},
  };
  for (const auto& [section, encoder, decoder] : cases) {
    SetProfile((std::string(R"({"audioEngine":)") + section + "}").c_str());
    EXPECT_EQ(canUseHardwareEncoder(), encoder) << section;
    EXPECT_EQ(canUseHardwareDecoder(), decoder) << section;
  }
}

TEST(DeviceProfileTest, SettingsChangeWhileOthersRead) {
  SetProfile("");
  EXPECT_EQ(get(kCodec), "RYXA");
  EXPECT_EQ(get(kMicSpacing), 13);
  std::thread reader([] {
    while (get(kMagicId) < 1000) EXPECT_EQ(get(kAudioMode), 3);
  });
  for (int i = 1; i <= 1000; ++i) set(kMagicId, i);
  reader.join();
  set(kBssOn, true);
  EXPECT_EQ(GetProfile()->toString(), R"({"audioEngine":{"magicId":1000,"bssOn":true}})");
}

}  // namespace
}  // namespace vocta::profile
