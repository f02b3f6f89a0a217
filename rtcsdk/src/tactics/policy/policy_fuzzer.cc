#include "tactics/net_observer.h"
#include "tactics/policy/policy_file.h"
#include "tactics/test_fuzzed_call.h"
#include "testing/fuzzing/fuzzer.h"

// This fuzzer takes any bytes as a policy file, or else as the text inside one. The text is read as an index,
// merged, set as parameters, and then used as the rules of a call.
namespace {

constexpr std::string_view kPolicy =
    R"({"configVersion": 3, "rtc.report_level": 40, "rtc.video.profile": [33, false],
  "rtc.netob": {"version": "v", "badDUalLink": 30, "tolvarVideo": [], "tolvarPoorDev": [{"lost_3rd_max": 99}],
    "tolvar": [{"verdon": "app1", "version": "default", "local_net_type": "NULL", "peer_net_type": "NULL",
      "lost_3rd_min": 0, "lost_3rd_max": 99, "codec": "RYXA", "frame_count": 4, "silence_duration": 30}]}})";

}  // namespace

std::vector<FuzzInput> RealInputs() {
  const std::string packed = vocta::rtc::packPolicy(R"({"rtc.report_level": 40})");
  FuzzInput file = {0x15, 0x02, 0x18, static_cast<uint8_t>(packed.size())};
  file.insert(file.end(), packed.begin(), packed.end());
  file.push_back(0);
  return {file, {kPolicy.begin(), kPolicy.end()}};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vocta::rtc;
  const std::string input(data, data + size);
  const std::string text = readPolicyFile(input).value_or(input);
  findDevicePolicy(text, "MacBook");

  CallContext call(fuzzedEngine(), "");
  const std::string merged = mergePolicies({{1, std::string(kPolicy)}, {2, text}});
  fuzzedEngine().parameterRegistry().setServerParameters(merged.c_str());
  netob::NetObserver observer(call);
  observer.onPeerMessage(0, netob::TacticsAudioStat().packed());
  call.signals().endpointQuality({.cpu = 4});
  return 0;
}
