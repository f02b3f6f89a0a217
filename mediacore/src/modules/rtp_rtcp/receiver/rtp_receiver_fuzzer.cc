// RTP packets through the parser, the statistics, RTX, the registry and all payload formats.
#include "modules/rtp_rtcp/receiver/receive_statistics.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/transport/rtp_ends.h"

using namespace VoctaRTC;
using namespace VoctaRTC::test;

// The same leading packet opens each input, so the second packet runs against state that an
// earlier one left behind.
std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  for (const char* packet :
       {"b1640002 00000e10 11223344 00000007 bede0002 40010000 12000005 90f0923407bf 000000 9d012a 4001f000 "
        "0002",
        "806b0002 00000e10 11223344 18 0019 6742c01ed900a02ff97011000003000100000300320f162e48 000168",
        "806b0002 00000e10 11223344 6764001eacd940a02ff97011", "806b0002 00000e10 11223344 7c85aabb",
        "80e20009 00000e10 00000005 0002 03aabb"}) {
    // A control of 10 moves the clock by 10 * 10 = 100 and makes the payload type frequency 9000 *
    // 10 = 90000, the usual one for video.
    inputs.push_back(JoinSteps({{10, FromHex("80600003 00000000 11223344 03aa")}, {10, FromHex(packet)}}));
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FakeClock clock;
  // Clock, parser and registry are built anew for each input, so a result doesn't depend on inputs
  // that ran before.
  ReceivingEnd end;
  for (const uint8_t id : {1, 2, 3, 4}) end.parser->RegisterRtpHeaderExtension(RTPExtensionType{id}, id);
  end.registry.RegisterReceivePayload("red", 116, 90000, 0, 0, nullptr);
  end.registry.SetRtxStatus(true, 5);
  end.registry.SetRtxPayloadType(98);
  const auto statistics = ReceiveStatistics::Create(&clock);
  // A media packet that needs more than these 100 bytes is restored as an empty span.
  Bytes restored(100);

  for (const auto& [control, packet] : SplitSteps({data, size})) {
    clock.Advance(control * control);
    RTPHeader header;
    if (!end.parser->Parse(packet, &header)) continue;
    header.payload_type_frequency = 9000 * control;
    statistics->IncomingPacket(header, packet.size(), control & 1);
    // IncomingPacket comes first so that there is a statistician for this SSRC.
    StreamStatistician& stream = *statistics->GetStatistician(header.ssrc);
    StreamStatistician::Statistics report;
    stream.GetStatistics(&report, control & 2);
    stream.IsRetransmitOfOldPacket(header, control & 0xf0);
    // A media packet leaves its type here, and a later RTX packet is restored with it.
    end.registry.SetIncomingPayloadType(header);
    const bool rtx = end.registry.IsRtx(header);
    end.Receive(rtx ? end.registry.RestoreOriginalPacket(restored, packet, kSsrc, header) : packet, control);
  }
  return 0;
}
