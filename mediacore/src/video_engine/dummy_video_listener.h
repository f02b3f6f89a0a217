#pragma once

#include "mediacore/i_video_engine.h"

namespace vocta::media {

// Hears the video engine while nobody else does: packets are dropped.
class DummyVideoListener : public IVideoListener {
 public:
  int sendVideoPacket(const PacketInfo&) override { return 0; }
  int sendVideoRtcpPacket(uint32_t, const void*, uint16_t, bool) override { return 0; }
  void onRemoteFirstFrameDrawed(int, uint32_t, int, int) override {}
  void onLocalFirstFrameDrawed(int, int) override {}
  void onRemoteFirstFrameDecoded(uint32_t, int, int) override {}
  void onRemoteVideoInterrupted(uint32_t, uint32_t) override {}
  void onVideoStat(const LocalVideoStat&, const RemoteVideoStat*, int) override {}
  void switchVideoStream(uint32_t, VideoStreamType) override {}
  void onBandWidthLevelChanged(int) override {}
};

}  // namespace vocta::media
