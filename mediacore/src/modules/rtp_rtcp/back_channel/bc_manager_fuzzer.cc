// Datagrams into a manager, between the calls of an encoder.
#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/transport/transport_tools.h"

using namespace VoctaRTC;
using namespace VoctaRTC::test;

std::vector<FuzzInput> RealInputs() {
  return {JoinSteps({{1, FromHex("aaaa080600010000000580")},
                     {2, FromHex("aaaa0806000100000009d0")},
                     {3, NetworkDatagram({.bandwidth_kbps = 500, .loss = 0.1, .delay_trend_ms = -40})},
                     {4, FromHex("aaaa080a00 09 000003f9 ffffffffff")},
                     {0, FromHex("aaaa030000")},
                     {5, FromHex("aaaa09010001")}})};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FakeClock clock;
  BcManager manager(1);
  for (const auto& [control, datagram] : SplitSteps({data, size})) {
    manager.UpdateInfoAfterEncodeAFrame(control);
    // The low three bits of the control choose the optional calls below and the rest set the
    // pause, so 40 waits 32 ms and makes none of them.
    clock.Advance(int64_t{1} << (control >> 3));
    manager.OnIncomingMessage(datagram);
    const GoodBadInfo info = manager.GoodBadInfoSend();
    // statuses() spans the first count entries of a fixed array, so a larger count would read past
    // its end.
    if (info.count > GoodBadInfo::kCapacity) std::abort();
    if (control & 1) manager.check_bandwidth(control * 5000);
    // The run is consumed up to its middle, so of frames 10 to 13 only 13 stays.
    if (control & 2) manager.ResetPositionInGoodBadInfoSend(info.start_frame_number + info.count / 2);
    if (control & 4) manager.UpdateBweForBroadcast(control * 5000);
    manager.OnOutgoingMessage();
  }
  return 0;
}
