/*
 * Builds one packed seed input, and runs each fuzzed input through both engines, which share one
 * joined call. The bytes are cut into messages, every message goes to each engine in turn, and at
 * the end the first engine reports its network quality.
 */
#include "tactics/broadcasting/net_observer.h"
#include "tactics/net_observer.h"
#include "tactics/test_fuzzed_call.h"
#include "testing/fuzzing/fuzzer.h"

// This fuzzer gives both engines any tactics messages of a peer, with one byte of length before each.
namespace {
constexpr uint32_t kPeer = 7;
}

std::vector<FuzzInput> RealInputs() {
  using namespace vocta::rtc::netob;
  TacticsAudioStat audio;
  audio.uid = kPeer;
  audio.quality.PkLst = 20;
  TacticsVideoStat video;
  video.sender.uid = kPeer;
  FuzzInput input;
  for (const std::string& message :
       {audio.packed(), video.packed(), audio.packed(), TacticsAudioReport().packed()}) {
    input.push_back(static_cast<uint8_t>(message.size()));
    input.insert(input.end(), message.begin(), message.end());
  }
  return {input};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vocta::rtc;
  CallContext call(fuzzedEngine(), "");
  call.setJoined(true);
  netob::NetObserver caller(call);
  netob::broadcasting::NetObserver broadcaster(call);
  call.signals().vosQualityUpdated(0, {});
  for (std::string_view rest(reinterpret_cast<const char*>(data), size); !rest.empty();) {
    // The length byte is read as unsigned, and substr() shortens a message that claims more than
    // is left, so remove_prefix() can't pass the end: a length of 200 before 10 bytes gives 10.
    const std::string_view message = rest.substr(1, static_cast<uint8_t>(rest[0]));
    caller.onPeerMessage(kPeer, message);
    broadcaster.onPeerMessage(kPeer, message);
    rest.remove_prefix(1 + message.size());
  }
  caller.reportNetworkQuality();
  return 0;
}
