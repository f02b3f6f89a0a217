#pragma once

#include <cstdint>
#include <vector>

#include "mediacore/i_video_engine.h"

namespace vocta::rtc {

// What the media engine measured of all video since the last report. The raw figures are for the quality
// report.
struct VideoStatsReport {
  struct Remote {
    uint32_t uid = 0;
    uint32_t delayMs = 0;
    uint32_t receivedKbps = 0;
    uint32_t receivedFrameRate = 0;
    uint16_t width = 0;
    uint16_t height = 0;
    int32_t streamType = -1;  // as the peer manager knows it
    bool hasVideoMark = false;
    uint32_t receivedPacketRate = 0;
    uint32_t decodedFrameRate = 0;
    media::IVideoListener::RemoteVideoStat raw = {};
  };

  uint32_t sentKbps = 0;
  uint32_t sentFrameRate = 0;
  uint32_t sentPacketRate = 0;
  // The small stream is for users who can't receive the other.
  uint32_t smallSentKbps = 0;
  uint32_t smallSentFrameRate = 0;
  uint32_t smallSentPacketRate = 0;
  media::IVideoListener::LocalVideoStat raw = {};
  std::vector<Remote> remotes = {};
};

}  // namespace vocta::rtc
