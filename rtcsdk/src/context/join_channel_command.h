#pragma once

#include "common/formats/packet.h"

namespace vocta::rtc {

// The application's wish to join a channel. It travels to the engine thread as an API command, and on to all
// who take part in the call as an argument of `CallSignals::joinChannel`.
struct JoinChannelCommand : Message<JoinChannelCommand, 0, 3> {
  uint64_t timeMs = 0;  // steady clock, when the application asked
  std::string channelKey;
  std::string channelName;
  std::string info;
  uint32_t uid = 0;  // 0 lets a server choose

  static auto fields(auto& m) { return std::tie(m.timeMs, m.channelKey, m.channelName, m.info, m.uid); }
};

}  // namespace vocta::rtc
