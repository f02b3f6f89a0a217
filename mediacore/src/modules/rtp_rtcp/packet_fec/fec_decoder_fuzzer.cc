// Packets into a decoder, with jumps in time, verdicts and changes of stream between them.
#include "modules/rtp_rtcp/packet_fec/fec_decoder.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/transport/transport_tools.h"

using namespace VoctaRTC;
using namespace VoctaRTC::test;

namespace {

struct VideoDecoder : FecFrameReceiver {
  int32_t OnReceivedPayloadData(uint32_t, std::span<const uint8_t> frame, const VrtcRTPHeader&,
                                int) override {
    const Bytes copy = Copy(frame);
    if (copy.front() & 1) status->OnDecodingResult(copy.front() & 2, copy.back() & 1);
    return 0;
  }
  DecoderStatusCallback* status;
};

}  // namespace

std::vector<FuzzInput> RealInputs() {
  std::vector<Step> steps;
  for (const uint32_t number : {0, 1, 3, 2, 70, 1}) {
    Bytes frame = CountingFrame(9);
    frame[0] = number;
    const Packets packets =
        EvpPackets(frame, {number, number * 3600, 1, static_cast<uint16_t>(65530 + 3 * number)}, 2);
    for (size_t i = number % 2; i < packets.size(); ++i)
      steps.push_back({static_cast<uint8_t>(4 * i), packets[i]});
  }
  return {JoinSteps(steps)};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FakeClock clock;
  VideoDecoder receiver;
  FecDecoder decoder(1);
  decoder.StopDecodeThread();
  receiver.status = &decoder;
  decoder.RegisterDecodeCallBack(&receiver);
  for (const auto& [control, packet] : SplitSteps({data, size})) {
    clock.Advance((int64_t{1} << (control & 31)) - 1);
    if (control == 0x7f) decoder.ResetBwEst(5);
    decoder.SetVideoDelay(control & 0x40 ? 200 : 0);
    decoder.Decode(packet, control & 0x20);
    if (!(control & 0x80)) decoder.ProcessDecode();
  }
  return 0;
}
