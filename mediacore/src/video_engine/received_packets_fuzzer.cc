// A byte that chooses the transport, then packets of up to four users: each a byte of flags, two of length,
// and its bytes.

#include "system_wrappers/tick_time.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/looped_video/looped_video.h"
#include "testing/pictures/patterns.h"

namespace {

using namespace vocta::media;
using PacketInfo = IVideoListener::PacketInfo;

enum Flag : uint8_t { kUser = 3, kReport = 4, kSmall = 8, kKey = 16, kLateVersion = 32, kCheck = 64 };
constexpr size_t kHeadSize = 3;

struct Transport {
  const char* settings;
  int codec;
};
constexpr Transport kTransports[] = {
    {R"("videoCodecIndex": 0)", PacketInfo::kEvpVp8},
    {R"("videoCodecIndex": 1)", PacketInfo::kEvpH264},
    {R"("videoCodecIndex": 0, "standardVP8": true)", PacketInfo::kStandardVp8},
    {R"("standardVP8": true, "applicationMode": 1)", PacketInfo::kStandardH264},
};

void append(uint8_t flags, std::span<const uint8_t> packet, FuzzInput& input) {
  input.insert(input.end(),
               {flags, static_cast<uint8_t>(packet.size()), static_cast<uint8_t>(packet.size() >> 8)});
  input.insert(input.end(), packet.begin(), packet.end());
}

}  // namespace

std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  const VoctaRTC::ScopedFakeClock clock;
  for (uint8_t choice = 0; choice < std::size(kTransports); ++choice) {
    LoopedVideo video(kTransports[choice].settings);
    video.useSource();
    video->setCodecResolution(96, 64);
    FuzzInput& input = inputs.emplace_back(1, choice);
    for (int number = 0; number < 5; ++number) {
      VoctaRTC::TickTime::AdvanceFakeClock(100);
      video.deliver(pictures::MovingBox(96, 64, number));
      for (const LoopedVideo::Packet& packet : video.carry(std::chrono::seconds(1))) {
        append(packet.info.frameKind == PacketInfo::kKeyFrame ? kKey : 0, packet.bytes, input);
      }
      append(kReport, video.lastReport(), input);
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const Transport& transport = kTransports[data[0] % std::size(kTransports)];
  LoopedVideo video(transport.settings);
  uint32_t frameNumber = 0;
  for (std::span rest(data + 1, size - 1); rest.size() >= kHeadSize;) {
    const uint8_t flags = rest[0];
    const size_t length = std::min<size_t>(rest[1] | rest[2] << 8, rest.size() - kHeadSize);
    const LoopedVideo::Packet packet = {
        {.frameNumber = frameNumber++,
         .codec = transport.codec,
         .frameKind = flags & kKey ? PacketInfo::kKeyFrame : PacketInfo::kDeltaFrame,
         .streamType = flags & kSmall,
         .version = flags & kLateVersion ? 10 : 1},
        {rest.begin() + kHeadSize, rest.begin() + kHeadSize + length}};
    rest = rest.subspan(kHeadSize + length);
    const uint32_t uid = (flags & kUser) + 1;
    if (flags & kReport) {
      video->receiveRtcpPacket(uid, packet.bytes.data(), static_cast<uint32_t>(length), false);
    } else {
      video->receiveNetPacket(uid, packet.record());
    }
    if (flags & kCheck) video->checkUserOffline();
  }
  return 0;
}
