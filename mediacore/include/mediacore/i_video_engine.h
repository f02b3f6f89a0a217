#pragma once

#include <cstdint>

namespace vocta::media {

enum VideoStreamType : int32_t { kLargeStream = 0, kSmallStream = 1, kMediumStream = 2 };

// Takes the video packets on their way to the network, and hears what happens to the pictures.
class IVideoListener {
 public:
  struct PacketInfo {
    const void* data = nullptr;
    uint16_t length = 0;
    uint32_t frameTimestamp = 0;  // 24 bits
    uint8_t framePackets = 0;
    uint8_t packetIndex = 0;
    int32_t codec = 0;  // 1 and 2 are the standard ones, 3 is evp
    int32_t frameKind = 0;
    int32_t streamType = kLargeStream;
    int32_t flags = 0;
    int32_t last = 0;
  };

  // Both are lists of 32-bit values: totals and levels since the last report.
  struct LocalVideoStat {
    int32_t values[31] = {};
  };
  struct RemoteVideoStat {
    int32_t values[21] = {};  // the first is the user
  };

  virtual ~IVideoListener() = default;
  virtual int sendVideoPacket(const PacketInfo& packet) = 0;
  virtual int sendVideoRtcpPacket(uint32_t uid, const void* data, uint16_t length, bool toServer) = 0;
  virtual void onRemoteFirstFrameDrawed(int view, uint32_t uid, int width, int height) = 0;
  virtual void onLocalFirstFrameDrawed(int width, int height) = 0;
  virtual void onRemoteFirstFrameDecoded(uint32_t uid, int width, int height) = 0;
  virtual void onRemoteVideoInterrupted(uint32_t uid, uint32_t reason) = 0;
  virtual void onVideoStat(const LocalVideoStat& local, const RemoteVideoStat* remotes, int count) = 0;
  virtual void switchVideoStream(uint32_t uid, VideoStreamType type) = 0;
  virtual void onBandWidthLevelChanged(int level) = 0;
  virtual void onVideoViewSizeChanged(int uid, int width, int height) {}
  // Nothing is sent this way yet.
  virtual int sendVideoPacketLow(const void* data, uint16_t length, uint32_t, uint32_t) { return 0; }
};

// The pictures of a call. Operations answer 0, or what went wrong.
class IVideoEngine {
 public:
  static constexpr int kNoCameraPermission = -1501;

  virtual ~IVideoEngine() = default;
  virtual int init() = 0;
  virtual int terminate() = 0;
  // Null takes the listener away.
  virtual int setListener(IVideoListener* listener) = 0;

  virtual int receiveNetPacket(uint32_t uid, const IVideoListener::PacketInfo& packet) = 0;
  virtual int receiveRtcpPacket(uint32_t uid, const void* data, uint32_t length, bool fromServer) = 0;

  virtual int startCapture() = 0;
  virtual int stopCapture() = 0;
  virtual bool isCapturing() = 0;
  virtual int startLocalRender() = 0;
  virtual int stopLocalRender() = 0;
  virtual int startRemoteRender(uint32_t uid) = 0;
  virtual bool isRemoteRendering() = 0;

  virtual int setCodec(int type) = 0;
  virtual int setCodecResolution(int width, int height) = 0;
  virtual int setMaxVideoBitrate(int bitsPerSecond) = 0;
  virtual int RequestSendKeyFrame(uint32_t uid) = 0;
  virtual int getSendTargetBitRate() = 0;
  virtual int requestEncodeStreamByUser(uint32_t uid, VideoStreamType type) = 0;
  virtual int setVideoMinimumPlayout(uint32_t uid, int delayMs) = 0;
  virtual int setActualSendBitrate(int videoBitrate, int resendBitrate) = 0;
  // Lets go of users that sent nothing for long.
  virtual void checkUserOffline() = 0;
};

}  // namespace vocta::media
