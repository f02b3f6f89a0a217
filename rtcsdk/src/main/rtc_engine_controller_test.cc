#include "main/rtc_engine_controller.h"

#include <gmock/gmock.h>

#include "context/test_context.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

// The API report of one command.
std::string execute(const Packet& command, const CallServices& services = {},
                    const char* appId = "0123456789abcdef") {
  TestContext context(services, appId);
  RtcEngineController controller(*context);
  controller.commands().post(command);
  controller.commands().post(StopEngineCommand());
  context->networkEngine().run();
  return context.takeEvents().front();
}

RateCommand rating(const char* callId) {
  RateCommand command;
  command.callId = callId;
  command.rating = 5;
  command.description = "clear";
  return command;
}

SendReportMessageCommand reportMessage(const char* data) {
  SendReportMessageCommand command;
  command.data = data;
  return command;
}

TEST(RtcEngineControllerTest, ChecksWhatIsReportedBeforeItLooksForTheService) {
  EXPECT_EQ(execute(rating("id"), {}, ""), "api rtc.api.rate 101");
  EXPECT_EQ(execute(rating("")), "api rtc.api.rate 2");
  EXPECT_EQ(execute(rating("id")), "api rtc.api.rate 4");
  EXPECT_EQ(execute(reportMessage("")), "api rtc.api.send_report_message 2");
  EXPECT_EQ(execute(reportMessage("data")), "api rtc.api.send_report_message 4");
}

TEST(RtcEngineControllerTest, HandsReportsToTheirServices) {
  struct FakeReportService : IReportService {
    int sendReport(std::span<const uint8_t> report, int retries) override {
      EXPECT_EQ(std::string(report.begin(), report.end()), "data");
      EXPECT_EQ(retries, 3);
      return -14;
    }
    void logStats() override {}
    uint32_t sentBytes() const override { return 0; }
  };
  CallServices services;
  services.reportService = [](RtcContext&) { return std::make_unique<FakeReportService>(); };
  services.reportRating = [](RtcContext&, const std::string& callId, int32_t rating,
                             const std::string& description) {
    EXPECT_EQ(std::tie(callId, rating, description), std::tuple("id", 5, "clear"));
    return -13;
  };
  EXPECT_EQ(execute(reportMessage("data"), services), "api rtc.api.send_report_message 14");
  EXPECT_EQ(execute(rating("id"), services), "api rtc.api.rate 13");
}

}  // namespace
}  // namespace vocta::rtc
