#pragma once

#include <utility>

#include "mediacore/i_video_engine.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc::testing {

// Which of a sender's two video streams one receiver gets: the large one at first. Every stream type but 0 is
// the small one.
class StreamChoice {
 public:
  // Whether the sender has to know. The old stream goes on until the wanted one is there, which a sender that
  // began anew may have forgotten.
  bool wish(uint32_t streamType) {
    const bool wantsSmall = streamType != 0;
    return std::exchange(m_wantsSmall, wantsSmall) != wantsSmall || m_getsSmall != wantsSmall;
  }

  // Takes a new packet of the sender.
  void follow(const VosVideoInfo& packet) {
    if (packet.flags & media::IVideoListener::PacketInfo::kSingleStream) {
      m_getsSmall = false;
    } else if (isSmall(packet) == m_wantsSmall) {
      m_getsSmall = m_wantsSmall;
    }
  }

  bool includes(const VosVideoInfo& packet) const { return isSmall(packet) == m_getsSmall; }

 private:
  static bool isSmall(const VosVideoInfo& packet) { return packet.streamType() != 0; }

  bool m_wantsSmall = false;
  bool m_getsSmall = false;
};

}  // namespace vocta::rtc::testing
