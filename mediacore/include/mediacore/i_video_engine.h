#pragma once

#include <cstdint>
#include <span>

namespace vocta::media {

enum VideoStreamType : int32_t { kLargeStream = 0, kSmallStream = 1, kMediumStream = 2 };

// Takes the video packets on their way to the network, and hears what happens to the pictures. Called on the
// engine's threads.
class IVideoListener {
 public:
  // The bytes are lent for the call.
  struct PacketInfo {
    enum Codec : int32_t { kStandardVp8 = 1, kStandardH264 = 2, kEvpVp8 = 3, kEvpH264 = 4 };
    enum FrameKind : int32_t { kKeyFrame = 0, kDeltaFrame = 1, kAdditionalFrame = 2 };
    enum Flag : int32_t { kSingleStream = 1, kHardwareEncoder = 4 };

    const void* data = nullptr;
    uint32_t length = 0;       // a played stream has whole frames in its packets
    uint32_t frameNumber = 0;  // 24 bits of it travel
    uint8_t framePackets = 0;
    uint8_t packetIndex = 0;
    int32_t codec = 0;
    int32_t frameKind = kKeyFrame;
    int32_t streamType = kLargeStream;  // any other value is the small one
    int32_t flags = 0;
    int32_t version = 0;

    std::span<const uint8_t> bytes() const { return {static_cast<const uint8_t*>(data), length}; }
    VideoStreamType stream() const { return streamType == kLargeStream ? kLargeStream : kSmallStream; }
  };

  // What was sent since the last report.
  struct LocalVideoStat {
    struct Stream {
      int32_t width = 0;
      int32_t height = 0;
      int32_t lastFrameNumber = 0;
      int32_t bytes = 0;
      int32_t frames = 0;
      int32_t quantizer = 0;
      int32_t packets = 0;
    };

    Stream high = {};
    Stream low = {};
    int32_t rttMs = 0;
    int32_t lossPercent = 0;
    int32_t targetKbps = 0;
    int32_t encodeMs = 0;
    int32_t captureWidth = 0;
    int32_t captureHeight = 0;
    int32_t capturedFrames = 0;
    int32_t encoderInputFrames = 0;
    int32_t encodedFrames = 0;
    int32_t failedEncodes = 0;
    int32_t skippedFrames = 0;
    int32_t intervalMs = 0;
    int32_t minFecLevel = 0;
    int32_t maxBandwidthKbps = 0;
    int32_t longestFrameGapMs = 0;
    int32_t uplinkFreezes = 0;  // these two in live broadcasting only
    int32_t uplinkFreezeMs = 0;
  };

  // What came from one user since the last report.
  struct RemoteVideoStat {
    uint32_t uid = 0;
    int32_t delayMs = 0;  // the largest
    int32_t renderedFrames = 0;
    int32_t bytes = 0;
    int32_t packets = 0;
    int32_t width = 0;  // of the last rendered frame
    int32_t height = 0;
    int32_t lossPercentAfterFec = 0;  // the largest
    int32_t failedDecodes = 0;
    int32_t streamType = kLargeStream;  // of the last packet
    int32_t decodedFrames = 0;
    int32_t renderInputFrames = 0;
    int32_t decodeMs = 0;
    int32_t intervalMs = 0;
    int32_t quantizer = 0;  // the mean
    int32_t longestRenderGapMs = 0;
    uint32_t lastRenderTimeMs = 0;
    uint32_t minFrameNumber = UINT32_MAX;  // above the next one when nothing came
    uint32_t maxFrameNumber = 0;
    int32_t freezes = 0;  // gaps of more than 600 ms between rendered frames
    int32_t freezeMs = 0;
  };

  virtual ~IVideoListener() = default;
  virtual int sendVideoPacket(const PacketInfo& packet) = 0;
  // Sends a packet that is meant for the user `uid`, or for everybody (0).
  virtual int sendVideoRtcpPacket(uint32_t uid, const void* data, uint16_t length, bool toServer) = 0;
  virtual void onRemoteFirstFrameDrawed(int view, uint32_t uid, int width, int height) = 0;
  virtual void onLocalFirstFrameDrawed(int width, int height) = 0;
  // Called again after each interruption.
  virtual void onRemoteFirstFrameDecoded(uint32_t uid, int width, int height) = 0;
  // Called again with each report while the user's video stays away.
  virtual void onRemoteVideoInterrupted(uint32_t uid, uint32_t elapsedMs) = 0;
  // `remotes` is null when `count` is 0.
  virtual void onVideoStat(const LocalVideoStat& local, const RemoteVideoStat* remotes, int count) = 0;
  // The engine wants that stream of the user.
  virtual void switchVideoStream(uint32_t uid, VideoStreamType type) = 0;
  // `level` is the quality of what is sent: 1 is good, 0 is bad.
  virtual void onBandWidthLevelChanged(int level) = 0;
  virtual void onVideoViewSizeChanged(int uid, int width, int height) {}
  // Never called: both streams go through sendVideoPacket.
  virtual int sendVideoPacketLow(const void* data, uint16_t length, uint32_t, uint32_t) { return 0; }
};
static_assert(sizeof(IVideoListener::LocalVideoStat) == 31 * sizeof(int32_t));
static_assert(sizeof(IVideoListener::RemoteVideoStat) == 21 * sizeof(int32_t));

// The pictures of a call. Operations answer 0, or what went wrong; they may come from several threads.
class IVideoEngine {
 public:
  static constexpr int kNoCameraPermission = -1501;

  // The codec together with its transport. Both ends of a call need the same transport.
  enum VideoCodecType : int { kCodecVp8 = 0, kCodecH264 = 1, kCodecEvp = 6, kCodecE264 = 7 };

  // What a camera is asked for. With a size or rate of 0 it follows the encoder.
  struct CaptureCapability {
    int32_t width = 0;
    int32_t height = 0;
    int32_t maxFPS = 0;
    int32_t rawType = 99;  // unknown
    int32_t codecType = 0;
    int32_t expectedCaptureDelay = 0;
    bool interlaced = false;
  };

  virtual ~IVideoEngine() = default;
  // Reads the profile. May follow `terminate`; the listener and the views stay.
  virtual int init() = 0;
  virtual int terminate() = 0;

  virtual int receiveNetPacket(uint32_t uid, const IVideoListener::PacketInfo& packet) = 0;
  virtual int receiveRtcpPacket(uint32_t uid, const void* data, uint32_t length, bool fromServer) = 0;
  virtual int setListener(IVideoListener* listener) = 0;
  // Takes the listener away.
  virtual int deregisterTransport() = 0;
  // To be called every two seconds: reports the statistics and lets go of users that sent nothing for long.
  virtual void checkUserOffline() = 0;

  // With null, the camera is asked for what suits the size that is sent.
  virtual int startCapture(const CaptureCapability* capability) = 0;
  virtual int stopCapture() = 0;
  virtual bool isCapturing() = 0;
  // Does nothing.
  virtual int setRotateCapturedFrames(int, int) = 0;

  virtual int startRemoteRender(uint32_t uid) = 0;
  // Ends the video of all remote users.
  virtual int stopRemoteRender() = 0;
  virtual bool isRemoteRendering() = 0;
  virtual int startLocalRender() = 0;
  virtual int stopLocalRender() = 0;

  // These give the names of the codecs, and the usual sizes as "640*360".
  virtual int numOfCodecs() = 0;
  virtual int getCodecInfo(int index, char* text, int size) = 0;
  virtual int numOfCodecSizes() = 0;
  virtual int getCodecSizeInfo(int index, char* text, int size) = 0;

  // The first keeps the transport, the second the size.
  virtual int setCodec(int index, uint16_t width, uint16_t height) = 0;
  virtual int setCodec(VideoCodecType type) = 0;
  virtual int setCodecResolution(int width, int height) = 0;
  virtual int setMaxVideoBitrate(int bitsPerSecond) = 0;
  // Returns kbit/s.
  virtual int getSendTargetBitRate() = 0;
  // Asks this device's own encoder for a key frame.
  virtual int RequestEncodeKeyFrame() = 0;
  // The bitrate is ignored.
  virtual int setCodecRates(uint32_t bitrate, uint32_t frameRate) = 0;
  // Asks a remote user for a key frame.
  virtual int RequestSendKeyFrame(uint32_t uid) = 0;

  virtual int numberOfCaptureDevices() = 0;
  virtual int getCaptureDevice(uint32_t index, char* name, uint32_t nameLength, char* id,
                               uint32_t idLength) = 0;
  virtual int setCaptureDevice(int index) = 0;
  // Null is the first camera.
  virtual int setCaptureDevice(const char* id) = 0;

  // The user asks this sender for that stream.
  virtual int requestEncodeStreamByUser(uint32_t uid, VideoStreamType type) = 0;
  virtual int setVideoMinimumPlayout(uint32_t uid, int delayMs) = 0;
  virtual int setActualSendBitrate(int videoBitrate, int resendBitrate) = 0;
  // User 0 is this device.
  virtual int notifyNetworkType(uint32_t uid, int network) = 0;
};

}  // namespace vocta::media
