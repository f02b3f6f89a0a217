#pragma once

#include <map>
#include <string>
#include <vector>

#include "context/mock_rtc_engine.h"
#include "rtc/parameter_accessor.h"

namespace vocta::rtc {

// A mock engine with parameters: it keeps what is written, and answers reads from a table.
struct ScriptedEngine : ::testing::NiceMock<MockRtcEngine> {
  int queryInterface(InterfaceId, void** accessor) override {
    *accessor = new ParameterAccessor(*this);
    return 0;
  }
  int setParameters(const char* json) override {
    written.push_back(json);
    return 0;
  }
  int getParameters(const char* keys, JsonValue& result) override {
    const std::string request = JsonValue(keys).getStringAt(0, "");
    const auto answer = answers.find(request);
    if (answer == answers.end()) return -kErrorTimedOut;
    result.parse("{\"" + request.substr(0, request.find(':')) + "\":" + answer->second + "}");
    return 0;
  }

  // Returns what was written since the last time, with a space between two parameters.
  std::string takeWritten() {
    std::string all;
    for (const std::string& json : std::exchange(written, {})) all += (all.empty() ? "" : " ") + json;
    return all;
  }

  std::vector<std::string> written;
  // The answers are JSON, by "key" or "key:arguments". Other reads time out.
  std::map<std::string, std::string> answers = {{"rtc.addref_media_engine", "0"}};
};

}  // namespace vocta::rtc
