#pragma once

#include <atomic>
#include <cstdint>

#include "video_engine/send/video_encoding.h"
#include "video_engine/statistics/send_quality.h"
#include "video_engine/statistics/video_statistics.h"

namespace vocta::media {

// Has the encoded frames packed, describes each packet and gives it to the listener, unless sending is off,
// the packet's stream isn't sent, or a broadcast's bitrate is out of control.
//
// Settings change from one thread at a time; what it overrides is called by the media threads.
class PacketSender final : public VoctaRTC::VCMPacketizationCallback, public VoctaRTC::ViEPackerReceiver {
 public:
  PacketSender(const VideoContext& context, const CaptureDevice& device, VideoEncoding& encoding,
               VideoStatistics& statistics);
  ~PacketSender() override;

  bool isEnabled() const { return m_isEnabled; }
  void setEnabled(bool enabled) { m_isEnabled = enabled; }

  // --- The small stream
  // The first counts from the next start of a source, the second at once.
  void wantDualStream(bool wanted) { m_wantsDualStream = wanted; }
  int EnableLowBitRateStream(bool enable);
  // With many parties it is always sent in the evp mode; with few, from the first request for it on.
  void setManyParties(bool many) { m_hasManyParties = many; }
  void onStreamRequested(VideoStreamType type);
  // Called when a source starts.
  void restartStreams();

  // The encoder's score; the listener hears when the level changes.
  void onLocalVideoQualityStat(int score);

  int32_t SendData(VoctaRTC::FrameType frameType, uint8_t payloadType, uint32_t timestamp,
                   int64_t captureTimeMs, const uint8_t* payload, uint32_t size,
                   const VoctaRTC::RTPFragmentationHeader& fragmentation,
                   const VoctaRTC::RTPVideoHeader* videoHeader, uint32_t frameNumber,
                   int32_t stream) override;
  int SendVideoPacket(std::span<const uint8_t> packet, const VoctaRTC::PacketPlace& place) override;
  int SendVideoRTCPPacket(uint32_t uid, std::span<const uint8_t> packet) override;

 private:
  void sendSmallStream(bool on);
  std::span<const uint8_t> withRotation(std::span<const uint8_t> packet, std::span<uint8_t> buffer);
  IVideoListener::PacketInfo describe(std::span<const uint8_t> packet,
                                      const VoctaRTC::PacketPlace& place) const;

  const VideoContext& m_context;
  const CaptureDevice& m_device;
  VideoEncoding& m_encoding;
  VideoStatistics& m_statistics;
  SendQuality m_quality;

  std::atomic<bool> m_isEnabled = true;
  std::atomic<bool> m_isSingleStream = true;
  bool m_wantsDualStream = false;
  bool m_hasManyParties = false;
};

}  // namespace vocta::media
