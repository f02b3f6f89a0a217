// RED packets into a receiver, whose owner hands RED inside RED back to it.
#include "modules/rtp_rtcp/ulpfec/fec_receiver.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/transport/rtp_ends.h"

using namespace VoctaRTC;
using namespace VoctaRTC::test;

namespace {

// Packets of type 116 go back into the receiver from within its own callback, which exercises
// nested calls while an outer ProcessReceivedFec is still delivering. Other types are just
// recorded.
struct Owner : RecordingReceiver {
  bool OnRecoveredPacket(std::span<const uint8_t> packet) override {
    const RTPHeader header = HeaderOf(packet);
    if (header.payload_type != 116) return RecordingReceiver::OnRecoveredPacket(packet);
    return receiver->AddReceivedRedPacket(header, packet, 117) == 0 && receiver->ProcessReceivedFec() == 0;
  }
  const std::unique_ptr<FecReceiver> receiver = FecReceiver::Create(0, this);
};

}  // namespace

std::vector<FuzzInput> RealInputs() {
  StandardMode mode;
  RecordingTransport transport;
  const auto module = MakeVideoModule({.outgoing_transport = &transport});
  module->SetMaxTransferUnit(128);
  module->SetGenericFECStatus(true, 116, 117);
  // The sender's SetGenericFECStatus clears the protection parameters, so they are set after it.
  module->SetFecParameters({}, {.protection_factor = 200});
  module->SendOutgoingData(kVideoFrameKey, kGeneric, 0, 0, CountingFrame(250));
  std::vector<Step> steps;
  // The first two packets are left out, so the replay starts with a loss for the FEC packets to
  // work on.
  for (const Bytes& packet : std::span(transport.packets).subspan(2)) steps.push_back({0, packet});
  return {
      JoinSteps(steps),
      JoinSteps(
          {{0, FromHex("8074000a0000100011223344 e0000003 75 030102 0080000a000000000001 0003c000 020502")},
           {0, FromHex("8074000d0000100011223344 74 74 60 aa")}})};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Owner owner;
  for (const auto& [control, packet] : SplitSteps({data, size})) {
    // An odd control byte makes the recorder refuse the packet, which reaches the paths for
    // refused deliveries.
    owner.accepts = !(control & 1);
    owner.OnRecoveredPacket(packet);
  }
  return 0;
}
