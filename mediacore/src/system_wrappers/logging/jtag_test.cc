#include "system_wrappers/logging/jtag.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

using testing::HasSubstr;
using testing::Not;

void ReceivePacket(uint32_t uid, uint16_t sequence_number, size_t size = 16) {
  std::vector<uint8_t> packet(size);
  packet[2] = sequence_number >> 8;
  packet[3] = sequence_number & 0xFF;
  jtagRecvVideoPacket(uid, packet);
}

// One test, as the registers belong to the process.
TEST(JtagTest, ReportsWhatHappenedSinceTheReportBefore) {
  TickTime::UseFakeClock(1000);
  jtagLockedIncreaseCounter(kJtagEncInFrames);
  EXPECT_EQ(
      jtagScan(),
      "Period: 1000 ms (0 - 1000)\n"
      "uid: 0 vosTimeout: 0\n"
      "\n"
      "++++++++Remote: merge all unknown users\n"
      "  sdkRxBig=0 sdkRxSmall=0 Rx=0 lost=0 decInFrms=0 decOutFrms=0 renderInFrms=0 renderOutSize=0x0\n"
      "\n"
      "++++++++local:\n"
      "  setCam=0x0@0fps camOut=0x0 videoMuted=0 stopVidSent=0 camOutFrms=0\n"
      "  encInFrms=0 encOutFrmsMaster=0 encOutFrmsSmall=0 willTxMaster=0 willTxSmall=0 TxMaster=0 TxSmall=0 "
      "sdkTxMaster=0 sdkTxSmall=0\n"
      "  renderInFrms=0 renderOutSize=0x0 prp=0.0fps\n"
      "nolistener=0\n");

  for (const uint16_t sequence_number : {10, 11, 15, 14}) ReceivePacket(7, sequence_number);
  ReceivePacket(7, 20, 15);  // too short for a packet
  jtagDecoderInputOneFrame(7);
  jtagRenderInputOneFrame(7, 640, 360);
  jtagRenderInputOneFrame(0, 320, 180);
  jtagLockedWriteRegister(kJtagReqCameraFps, 15);
  for (int i = 0; i < 3; ++i) jtagPrPProcessedOneFrame(10);
  TickTime::AdvanceFakeClock(500);
  std::string report = jtagScan();
  EXPECT_THAT(report, HasSubstr("Period: 500 ms (1000 - 1500)\n"));
  EXPECT_THAT(report,
              HasSubstr("Remote: uid=7\n  sdkRxBig=0 sdkRxSmall=0 Rx=4 lost=3 decInFrms=1 decOutFrms=0 "
                        "renderInFrms=1 renderOutSize=640x360\n"));
  EXPECT_THAT(report, HasSubstr("setCam=0x0@15fps"));
  EXPECT_THAT(report, HasSubstr("renderInFrms=1 renderOutSize=320x180 prp=100.0fps"));

  // Counters begin again, values stay.
  report = jtagScan();
  EXPECT_THAT(report,
              HasSubstr("Rx=0 lost=0 decInFrms=0 decOutFrms=0 renderInFrms=0 renderOutSize=640x360\n"));
  EXPECT_THAT(report, HasSubstr("@15fps"));

  // Users 7 and 101 to 138 take the 39 slots; the rest share one.
  for (uint32_t uid = 101; uid <= 140; ++uid) jtagDecoderOutputOneFrame(uid);
  report = jtagScan();
  EXPECT_THAT(report, HasSubstr("uid=138\n"));
  EXPECT_THAT(report, Not(HasSubstr("uid=139\n")));
  EXPECT_THAT(report,
              HasSubstr("unknown users\n  sdkRxBig=0 sdkRxSmall=0 Rx=0 lost=0 decInFrms=0 decOutFrms=2 "));

  // A slot begins at 0 for its next user.
  jtagDecoderInputOneFrame(7);
  jtagReleaseUserCounters(7);
  jtagAllocUserCounters(200);
  report = jtagScan();
  EXPECT_THAT(report, Not(HasSubstr("uid=7\n")));
  EXPECT_THAT(report, HasSubstr("uid=200\n  sdkRxBig=0 sdkRxSmall=0 Rx=0 lost=0 decInFrms=0 "));
  TickTime::UseRealClock();
}

}  // namespace
}  // namespace VoctaRTC
