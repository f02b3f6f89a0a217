// What the report servers hear of a call, through the public interface and in real time.

#include <gmock/gmock.h>

#include <set>

#include "main/built_in_services.h"
#include "main/rtc_engine_impl.h"
#include "orvex/report_service.h"
#include "testing/calls/party.h"
#include "testing/local_servers/report_collector.h"

namespace {
// The function below takes no arguments, so the fixture passes the collector's port through this
// variable.
uint16_t g_collectorPort = 0;
}

// Takes the place of the library's function of this name, so that each Party here gets an engine
// whose reports go to the local collector.
vocta::rtc::IRtcEngine* createVoctaRtcEngine() {
  using namespace vocta::rtc;
  CallServices services = builtInServices();
  services.reportService = [](RtcContext& engine) {
    return std::make_unique<ReportService>(
        engine, ReportServers{.addresses = {"127.0.0.1"}, .port = g_collectorPort});
  };
  return new RtcEngine(services);
}

namespace vocta::rtc::testing {
namespace {

using ::testing::IsSupersetOf;

class ReportedCallTest : public ::testing::Test {
 protected:
  // The collector is already constructed when this runs, and the parties are made later in the
  // tests, so their engines find the right port.
  ReportedCallTest() { g_collectorPort = collector.address().port(); }

  bool comes(int32_t uri) {
    return eventually([&] { return !collector.items(uri).empty(); });
  }

  ReportCollector collector;
  LocalServers servers;
};

TEST_F(ReportedCallTest, ACallTellsOfItsStagesAndCounters) {
  Party ann(servers), bob(servers);
  ann.join(1);
  bob.join(2);
  std::set<int32_t> ids;
  ASSERT_TRUE(eventually([&] {
    // Each try reads all reports again. The set absorbs the repeats and gathers ids that are
    // spread over several reports.
    for (const ReportItem& item : collector.items(1000)) {
      for (const PelkoCounterItem& counter : item.pelkoCounter.items) ids.insert(counter.id);
    }
    return ids.contains(25);
  }));
  // Only 25 is waited for. The others must have come by then.
  EXPECT_THAT(ids, IsSupersetOf({33, 36, 37, 38, 39, 40, 41, 43}));
  ann->leaveChannel();
  EXPECT_TRUE(comes(1005));
  // The order matters just for the first report; the rest may come in any order before 1005.
  EXPECT_EQ(collector.uris().front(), 1001);
  EXPECT_THAT(collector.uris(), IsSupersetOf({1021, 1002, 1003, 1006, 1022, 1023}));
}

TEST_F(ReportedCallTest, RatingsAndTheApplicationsOwnMessagesArrive) {
  Party ann(servers);
  ann->rate("S1", 5, "ok");
  EXPECT_TRUE(ann.events.waitFor("rtc.api.rate 0"));
  ASSERT_TRUE(comes(1009));
  // The assertion before this makes sure that there is a first item.
  EXPECT_EQ(collector.items(1009)[0].pelkoRating.description, "ok");

  static_cast<IRtcEngineEx&>(*ann).sendReportMessage("mine", 4, 0);
  EXPECT_TRUE(ann.events.waitFor("rtc.api.send_report_message 0"));
  // The application's own messages are filed under uri 0.
  EXPECT_TRUE(comes(0));
}

}  // namespace
}  // namespace vocta::rtc::testing
