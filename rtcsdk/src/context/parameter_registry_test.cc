#include "context/parameter_registry.h"

#include <gmock/gmock.h>

#include <map>

#include "common/errors.h"
#include "common/log.h"
#include "context/rtc_parameters.h"
#include "context/test_context.h"
#include "mediacore/entries.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Trace : media::ITraceService {
  void release() override {}
  bool startTrace(const char*, int, uint32_t) override { return true; }
  bool startTrace(media::ITraceCallback*, uint32_t) override { return true; }
  void stopTrace() override {}
  int setTraceFile(const char*, int) override { return 0; }
  int setTraceCallback(media::ITraceCallback*) override { return 0; }
  void setTraceFilter(uint32_t) override {}
  void addTrace(int, int, int, const char* text) override { lines.push_back(text); }
  void flushTrace() override {}

  std::vector<std::string> lines;
};
Trace g_trace;

class RecordingHandler : public IParameterHandler {
 public:
  int setParameter(const char* key, const JsonValue& value) override {
    if (!results.contains(key)) return -kErrorNotSupported;
    calls.push_back(std::string(key) + "=" + value.toString());
    return results[key];
  }
  int getParameter(const char* key, const char* arguments, JsonValue& value) override {
    value.setString((std::string(key) + "(" + (arguments ? arguments : "null") + ")").c_str());
    return 0;
  }

  std::map<std::string, int> results;
  std::vector<std::string> calls;
};

class ParameterRegistryTest : public testing::Test {
 protected:
  std::string get(const char* keys) {
    JsonValue values;
    registry.getParameters(keys, values);
    return values.toString();
  }

  TestContext context;
  ParameterRegistry& registry = context->parameterRegistry();
  RecordingHandler exact, prefix, fallback;
};

TEST_F(ParameterRegistryTest, AsksTheNextHandlerOnlyWhenTheKeyIsUnknown) {
  registry.registerHandler("che.a", &exact);
  registry.registerPrefixHandler("che.", &prefix);
  registry.setDefaultHandler(&fallback);
  exact.results = {{"che.a", 0}};
  fallback.results = {{"che.b", -kErrorRefused}};
  prefix.results = {{"che.a", 0}, {"che.b", 0}, {"che.c", 0}};

  registry.setParameters(R"({"che.a": 1, "che.b": 2, "che.c": 3, "": 4, "rtc.d": 5})", false, false);
  registry.setParameters("[6]", false, false);  // no object: nobody is asked

  EXPECT_THAT(exact.calls, ElementsAre("che.a=1"));
  EXPECT_THAT(fallback.calls, ElementsAre("che.b=2"));
  EXPECT_THAT(prefix.calls, ElementsAre("che.c=3"));
  EXPECT_THAT(context.takeEvents(),
              ElementsAre("api che.a 0", "api che.b 5", "api che.c 0", "api  4", "api rtc.d 4"));
}

TEST_F(ParameterRegistryTest, KeepsDottedKeysForTheirHandler) {
  registry.setParameters(R"({"che.a": 1, "che.b": 2, "che.c": 3, "plain": 3, "other.c": 4})", true, false);
  registry.setParameters(R"({"che.a": 5})", true, false);
  EXPECT_THAT(context.takeEvents(), IsEmpty());

  // What was set last has the last word. What the handler refuses doesn't wait for another day.
  prefix.results = {{"che.a", 0}, {"che.b", -kErrorNotInitialized}, {"che.c", -kErrorFailed}};
  EXPECT_TRUE(registry.registerPrefixHandler("che.", &prefix));
  EXPECT_THAT(prefix.calls, ElementsAre("che.b=2", "che.c=3", "che.a=5"));
  prefix.calls.clear();
  prefix.results["che.b"] = -kErrorNotCompleted;  // it wants the value again
  registry.replay("che.");
  registry.replay("che.");
  EXPECT_THAT(prefix.calls, ElementsAre("che.b=2", "che.b=2"));

  exact.results = {{"plain", 0}, {"other.c", 0}};
  registry.registerHandler("plain", &exact);
  registry.registerHandler("other.c", &exact);
  EXPECT_FALSE(registry.registerHandler("other.c", &fallback));
  EXPECT_THAT(exact.calls, ElementsAre("other.c=4"));
}

TEST_F(ParameterRegistryTest, AServerMaySetOnlyWhatSaysSo) {
  exact.results = {{"rtc.silent", 0}, {"rtc.open", 0}, {"rtc.one_way", 0}, {"rtc.not_secret", 0}};
  registry.registerHandler("rtc.silent", &exact);
  registry.registerHandler(forServers("rtc.open"), &exact);
  registry.registerHandler(forServers("rtc.one_way", "7"), &exact);
  registry.registerHandler(notSecret("rtc.not_secret"), &exact);
  registry.setServerParameters(
      R"({"rtc.silent": 1, "rtc.open": 2, "rtc.one_way": 3, "rtc.one_way": 7, "rtc.not_secret": 4,
          "other.key": 5})");
  EXPECT_THAT(exact.calls, ElementsAre("rtc.open=2", "rtc.one_way=7"));
  exact.calls.clear();
  EXPECT_THAT(context.takeEvents(), IsEmpty());
  exact.results = {{"other.key", 0}};
  registry.registerHandler("other.key", &exact);
  EXPECT_THAT(exact.calls, IsEmpty());  // nothing is kept for later
}

TEST_F(ParameterRegistryTest, AServerMaySwitchOffButNotOnAndLeavesTheKeyAlone) {
  RtcParameters parameters(registry);
  parameters.session.encryptionMasterKey.set("S3cret");
  registry.setServerParameters(
      R"({"rtc.audio.mute_me": true, "rtc.video.capture": false, "rtc.vos_port": 9})");
  registry.setServerParameters(
      R"({"rtc.audio.mute_me": false, "rtc.video.capture": true, "rtc.video.enabled": true,
      "rtc.encryption.master_key": "", "rtc.encryption.mode": "", "rtc.client_role": [1, ""]})");
  EXPECT_TRUE(parameters.audio.muteMe());
  EXPECT_FALSE(parameters.video.capture());
  EXPECT_FALSE(parameters.video.enabled());
  EXPECT_EQ(parameters.network.vosPort(), 9);
  EXPECT_EQ(parameters.session.encryptionMasterKey(), "S3cret");
  EXPECT_EQ(parameters.session.encryptionMode(), "aes-128-xts");
  EXPECT_EQ(parameters.session.clientRole().role, kRoleAudience);
}

TEST_F(ParameterRegistryTest, AServerMayTuneTheMicrophoneButNotOpenIt) {
  for (const char* key : {"che.audio.input.volume", "che.audio.record.signal.volume"}) {
    exact.calls.clear();
    exact.results = {{key, 0}};
    registry.registerHandler(forServers(key), &exact);
    const auto setting = [key](int volume) {
      return "{\"" + std::string(key) + "\": " + std::to_string(volume) + "}";
    };
    const auto user = [&](int volume) { registry.setParameters(setting(volume).c_str(), true, false); };
    const auto server = [&](int volume) { registry.setServerParameters(setting(volume).c_str()); };
    server(0);
    server(200);
    user(0);
    server(201);
    server(0);
    server(202);
    user(50);
    server(203);
    const auto to = [key](const char* volume) { return std::string(key) + "=" + volume; };
    EXPECT_THAT(exact.calls, ElementsAre(to("0"), to("200"), to("0"), to("0"), to("50"), to("203")));
  }
}

TEST_F(ParameterRegistryTest, GetsFromOneHandler) {
  registry.registerHandler("che.own", &exact);
  registry.registerPrefixHandler("che.", &prefix);
  registry.setDefaultHandler(&fallback);
  EXPECT_EQ(get(R"(["rtc.call_id", 5, "che.x:a:b", "che.own:", ""])"),
            R"x({"rtc.call_id":"rtc.call_id(null)","che.x":"che.x(a:b)","che.own":"che.own(null)"})x");
  EXPECT_EQ(get(R"({"rtc.call_id": 1})"), "");
  EXPECT_EQ(get("nonsense"), "");
}

TEST_F(ParameterRegistryTest, SettingsTakeTheirOwnTypeOnly) {
  const RtcParameters parameters(registry);
  const struct {
    const char* key;
    const char* value;
    int error;
    const char* stored;
  } kCases[] = {
      {"rtc.resend", "1", 2, "true"},
      {"rtc.resend", "false", 0, "false"},
      {"rtc.vos_port", "70000", 0, "4464"},
      {"rtc.audio.dtx", "1.9", 0, "1"},
      {"rtc.audio.dtx", "\"2\"", 2, "1"},
      {"rtc.audio.codec", "\"OPUS\"", 0, "\"OPUS\""},
      {"rtc.vos_list", R"(["a", 1, "b"])", 0, R"(["a","b"])"},
      {"rtc.vos_list", R"(["c"])", 0, R"(["a","b","c"])"},
      {"rtc.vos_list", "\"d\"", 2, R"(["a","b","c"])"},
      {"rtc.video.profile", "[40]", 2, "[30,false]"},
      {"rtc.video.profile", "[40, 1]", 2, "[30,false]"},
      {"rtc.video.profile", "[40, true]", 0, "[40,true]"},
      {"rtc.client_role", R"([1, "key"])", 0, R"([1,"key"])"},
      {"rtc.netob", R"({"a": [1]})", 0, R"({"a":[1]})"},
      {"rtc.renew_channel_key", "5", 2, nullptr},
      {"rtc.renew_channel_key", "\"key\"", 3, nullptr},  // outside a call
      {"rtc.audio.mute_peer", R"({"uid": 5, "mute": true})", 0, nullptr},
      {"rtc.audio.mute_peer", R"({"uid": 5})", 2, nullptr},
  };
  for (const auto& [key, value, error, stored] : kCases) {
    const std::string quoted = std::string("\"") + key + "\"";
    registry.setParameters(("{" + quoted + ":" + value + "}").c_str(), true, false);
    EXPECT_THAT(context.takeEvents(), ElementsAre("api " + std::string(key) + " " + std::to_string(error)));
    EXPECT_EQ(get(("[" + quoted + "]").c_str()), stored ? "{" + quoted + ":" + stored + "}" : "{}") << key;
  }
  EXPECT_EQ(get(R"(["rtc.ice_list2"])"), "{}");
}

TEST_F(ParameterRegistryTest, KeepsSecretsOutOfTheLog) {
  const RtcParameters parameters(registry);
  openLogFile("", 0);
  registry.setParameters(
      R"({"rtc.encryption.master_key": "S3cret", "rtc.audio.codec": "OPUS", "rtc.client_role": [1, "S3cret"],
          "RTC.renew_channel_key": {"S3cret": 1}, "rtc.unknown": "S3cret"})",
      false, false);
  closeLog();
  EXPECT_THAT(g_trace.lines,
              ElementsAre(R"([rp] {"rtc.encryption.master_key":"***","rtc.audio.codec":"OPUS",)"
                          R"("rtc.client_role":"***","RTC.renew_channel_key":"***",)"
                          R"("rtc.unknown":"***"})"));
}

TEST_F(ParameterRegistryTest, SettingsTakeWhatWaitedForThem) {
  registry.setParameters(R"({"rtc.peer.offline_period": 500, "rtc.resend": "no"})", true, true);
  const RtcParameters parameters(registry);
  EXPECT_EQ(parameters.network.peerOfflinePeriod(), 500);
  EXPECT_TRUE(parameters.session.resend());
}

}  // namespace
}  // namespace vocta::rtc

vocta::media::ITraceService* createTraceService() { return &vocta::rtc::g_trace; }
