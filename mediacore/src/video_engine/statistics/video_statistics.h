#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "mediacore/i_video_engine.h"
#include "video_engine/picture_size.h"

namespace vocta::media {

// Counts what is sent, received, decoded and rendered, from one report to the next. A remote user is counted
// from the first packet on. Callable from any thread.
class VideoStatistics {
 public:
  using Local = IVideoListener::LocalVideoStat;
  using Remote = IVideoListener::RemoteVideoStat;
  struct Report {
    Local local = {};  // what the encoder, the capturer and the back channel know is left 0
    std::vector<Remote> remotes = {};
  };

  void onFrameCaptured();
  void onFrameToEncode(PictureSize size);
  void onPacketSent(VideoStreamType stream, int bytes, uint32_t frameNumber);

  void onPacketReceived(uint32_t uid, const IVideoListener::PacketInfo& packet, int lossPercentAfterFec);
  void onDecoderStat(uint32_t uid, bool success, uint32_t decodeTimeMs, int quantizer);
  void onFrameDecoded(uint32_t uid);
  void onRemoteVideoRenderRecvStat(uint32_t uid);
  void onRemoteVideoRenderStat(uint32_t uid, PictureSize size, int delayMs);
  void removeRemoteStat(uint32_t uid);

  // Ends the interval and begins the next.
  Report takeReport(int64_t nowMs, int32_t intervalMs);
  // Forgets the sizes and frame numbers of what was sent, too.
  void clear(int64_t nowMs);

  // Returns false for the interval after one in which far more was sent than the encoder should have made.
  bool isBitrateInControl() const { return m_isBitrateInControl; }
  void setBitrateInControl(bool inControl) { m_isBitrateInControl = inControl; }

 private:
  template <class Change>
  void update(uint32_t uid, Change change);

  std::atomic<bool> m_isBitrateInControl = false;
  std::mutex m_lock;
  Local m_local;
  std::map<uint32_t, Remote> m_remotes;  // `quantizer` holds the sum
};

}  // namespace vocta::media
