#include "video_engine/send/packet_sender.h"

#include <algorithm>
#include <array>

#include "common_video/video_mode.h"
#include "system_wrappers/logging/jtag.h"

namespace vocta::media {

using namespace VoctaRTC;
using PacketInfo = IVideoListener::PacketInfo;

namespace {

constexpr int kPacketVersion = 1;

PacketInfo::FrameKind kindOf(FrameType type) {
  if (type == kVideoFrameKey) return PacketInfo::kKeyFrame;
  return type == kVideoFrameAdditional ? PacketInfo::kAdditionalFrame : PacketInfo::kDeltaFrame;
}

}  // namespace

PacketSender::PacketSender(const VideoContext& context, const CaptureDevice& device, VideoEncoding& encoding,
                           VideoStatistics& statistics)
    : m_context(context), m_device(device), m_encoding(encoding), m_statistics(statistics) {
  m_encoding.transport().packer().RegisterReceiver(*this);
}

PacketSender::~PacketSender() { m_encoding.transport().packer().DeregisterReceiver(); }

// --- The small stream

void PacketSender::sendSmallStream(bool on) {
  m_isSingleStream = !on;
  BcManager::SetCodingScheme(on ? kDualStreamCoding : kSingleStreamCoding);
}

int PacketSender::EnableLowBitRateStream(bool enable) {
  sendSmallStream(enable);
  m_wantsDualStream = enable;
  videoTrace(kTraceInfo, "%s: dual streams enabled %d", __func__, enable);
  return 0;
}

void PacketSender::onStreamRequested(VideoStreamType type) {
  if (m_hasManyParties || type == kLargeStream) return;
  videoTrace(kTraceInfo, "low bit rate stream requested - send Multi Streams");
  sendSmallStream(true);
}

void PacketSender::restartStreams() {
  m_quality.reset();
  EnableLowBitRateStream(m_wantsDualStream || (g_tv_fec && m_hasManyParties));
}

void PacketSender::onLocalVideoQualityStat(int score) {
  IVideoListener* const listener = m_context.listener();
  if (!listener) return;
  if (const std::optional<int> level = m_quality.onScore(score)) listener->onBandWidthLevelChanged(*level);
}

// --- Frames and packets

int32_t PacketSender::SendData(FrameType frameType, uint8_t payloadType, uint32_t timestamp,
                               int64_t captureTimeMs, const uint8_t* payload, uint32_t size,
                               const RTPFragmentationHeader& fragmentation, const RTPVideoHeader* videoHeader,
                               uint32_t frameNumber, int32_t stream) {
  if (!g_tv_fec && IsLiveBroadcasting() && stream == kLargeStream) {
    BcManager::Instance()->UpdateInfoAfterEncodeAFrame(frameNumber);
  }
  return m_encoding.transport().packer().SendData(frameType, payloadType, timestamp, captureTimeMs,
                                                  {payload, size}, fragmentation, videoHeader, frameNumber,
                                                  stream);
}

int PacketSender::SendVideoPacket(std::span<const uint8_t> packet, const PacketPlace& place) {
  IVideoListener* const listener = m_context.listener();
  if (!listener || !m_isEnabled) {
    jtagLockedWriteRegister(listener ? kJtagDisableLocalVidTx : kJtagNoListener, 1);
    return listener ? 1 : 0;
  }
  std::array<uint8_t, kIpPacketSize> buffer;
  const PacketInfo info = describe(withRotation(packet, buffer), place);
  const bool isLarge = info.stream() == kLargeStream;
  jtagLockedIncreaseCounter(isLarge ? kJtagToSendVPacksMaster : kJtagToSendVPacksSmall);
  // What the guard drops isn't counted, so it lets go after one interval.
  if (!m_statistics.isBitrateInControl() && IsLiveBroadcasting()) return 0;
  m_statistics.onPacketSent(info.stream(), info.length, place.frame_number);

  if (isLarge || !m_isSingleStream) {
    if (const int result = listener->sendVideoPacket(info)) return result;
  }
  jtagLockedIncreaseCounter(isLarge ? kJtagSentVPacksMaster : kJtagSentVPacksSmall);
  return 0;
}

// An evp packet gets it in the low bits of its payload type; a standard one leaves it to those that follow.
std::span<const uint8_t> PacketSender::withRotation(std::span<const uint8_t> packet,
                                                    std::span<uint8_t> buffer) {
  const int quarterTurns = IsLiveBroadcasting() ? 0 : m_device.GetVideoSourceRotation();
  if (!g_tv_fec) m_encoding.transport().rtp().SetCVO(quarterTurns);
  if (!g_tv_fec || packet.size() < 2 || packet.size() > buffer.size()) return packet;
  std::ranges::copy(packet, buffer.begin());
  buffer[1] = static_cast<uint8_t>((buffer[1] & ~3) | quarterTurns);
  return buffer.first(packet.size());
}

PacketInfo PacketSender::describe(std::span<const uint8_t> packet, const PacketPlace& place) const {
  // VP8 has no small stream over standard RTP, and servers would wait for one.
  const bool isSingleStream = m_isSingleStream || (!g_tv_fec && !m_encoding.isH264());
  return {.data = packet.data(),
          .length = static_cast<uint16_t>(packet.size()),
          .frameNumber = place.frame_number,
          .framePackets = static_cast<uint8_t>(place.packet_count),
          .packetIndex = static_cast<uint8_t>(place.packet_index),
          .codec = m_encoding.codecIndex() + (g_tv_fec ? PacketInfo::kEvpVp8 : PacketInfo::kStandardVp8),
          .frameKind = kindOf(place.frame_type),
          .streamType = place.stream_index,
          .flags = (isSingleStream ? PacketInfo::kSingleStream : 0) |
                   (m_encoding.usesHardware() ? PacketInfo::kHardwareEncoder : 0),
          .version = kPacketVersion};
}

int PacketSender::SendVideoRTCPPacket(uint32_t uid, std::span<const uint8_t> packet) {
  IVideoListener* const listener = m_context.listener();
  return listener
             ? listener->sendVideoRtcpPacket(uid, packet.data(), static_cast<uint16_t>(packet.size()), false)
             : 0;
}

}  // namespace vocta::media
