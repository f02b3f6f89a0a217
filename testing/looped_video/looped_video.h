#pragma once

#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <vector>

#include "mediacore/video_source.h"
#include "testing/instruments/video/own_views.h"
#include "video_engine/video_context.h"
#include "video_engine/video_engine.h"

namespace vocta::media {

// A video engine that calls itself: what it sends comes back as the video of remote users, and what it
// reports about the first of them comes back as that user's reports. Its views are the application's own.
//
// For one thread, which carries the packets.
class LoopedVideo : private IVideoListener, private IChatEngineObserver {
 public:
  struct Packet {
    PacketInfo info;
    std::vector<uint8_t> bytes;

    PacketInfo record() const;
    int payloadType() const { return bytes[1] & 0x7F; }
  };
  // What a user's view has shown.
  struct Seen {
    int frames = 0;
    OwnView::Shown last;
  };
  // What the listener and the observer were told.
  struct Heard {
    std::vector<std::string> events;
    std::vector<VideoStatus> statuses;
    LocalVideoStat local;
    std::vector<RemoteVideoStat> remotes;
  };

  // `settings` are members of the profile's "audioEngine". The engine is initialised.
  explicit LoopedVideo(const std::string& settings = "");
  ~LoopedVideo();

  VideoEngine* operator->() { return m_engine.get(); }

  // Without it, the engine looks for a camera.
  void useSource();
  void deliver(const pictures::Picture& picture, int rotation = 0);
  // Waits a little for the encoder, and hands back what the engine has sent. Returns the video packets.
  std::vector<Packet> carry(std::chrono::milliseconds patience = std::chrono::milliseconds(100));
  // The last back-channel message that was handed back.
  const std::vector<uint8_t>& lastReport() const { return m_lastReport; }

  // Binds a new view. The first keeps what it shows for `seen`.
  void show(uint32_t uid, int width = 640, int height = 360);
  void show(uint32_t uid, OwnView view);
  Seen seen(uint32_t uid);
  Heard heard();
  void forgetHeard();

  std::vector<uint32_t> users = {7};
  // The stream that comes back.
  VideoStreamType stream = kLargeStream;
  int lossPercent = 0;

 private:
  bool isLost() { return static_cast<int>(m_random() % 100) < lossPercent; }
  void note(std::string event);

  int sendVideoPacket(const PacketInfo& packet) override;
  int sendVideoRtcpPacket(uint32_t uid, const void* data, uint16_t length, bool) override;
  void onRemoteFirstFrameDrawed(int, uint32_t uid, int, int) override {
    note("drawn " + std::to_string(uid));
  }
  void onLocalFirstFrameDrawed(int, int) override { note("preview drawn"); }
  void onRemoteFirstFrameDecoded(uint32_t uid, int, int) override { note("decoded " + std::to_string(uid)); }
  void onRemoteVideoInterrupted(uint32_t uid, uint32_t elapsedMs) override;
  void onVideoStat(const LocalVideoStat& local, const RemoteVideoStat* remotes, int count) override;
  void switchVideoStream(uint32_t uid, VideoStreamType type) override;
  void onBandWidthLevelChanged(int) override {}

  void onEvent(int) override {}
  void onError(int code) override { note("error " + std::to_string(code)); }
  void onWarning(int) override {}
  void onStatus(uint32_t status) override;
  void onDeviceStateChange(const char*, int, int) override {}
  void onVideoDeviceStateChange(const char*, int, int) override {}

  std::mutex m_lock;
  std::condition_variable m_sent;
  std::vector<Packet> m_packets;
  std::vector<std::pair<uint32_t, std::vector<uint8_t>>> m_reports;
  std::map<uint32_t, Seen> m_seen;
  Heard m_heard;

  std::vector<uint8_t> m_lastReport;
  std::mt19937 m_random;
  std::list<OwnView> m_views;
  VideoSource m_source;
  std::unique_ptr<VideoEngine> m_engine;
};

}  // namespace vocta::media
