/*
 * Gathers figures on sent and received video from two sources, the packets as they pass and the
 * media engine's reports. For a peer, the counts of packets and frames and the kilobits come from
 * the packets, while delay, picture size, decoding results and the loss after repair come from the
 * engine. describe() has to be called before startWindow(), which clears all of these.
 */
#include "tactics/video_windows.h"

#include <algorithm>
#include <bit>

#include "common/log.h"

namespace vocta::rtc::netob {

void SentVideoStats::onPacket(const VideoLinkPacket& packet) {
  if (packet.streamType != media::kLargeStream) return;
  m_window.bytes += static_cast<uint32_t>(packet.payload.size());
  m_window.frames.moveTo(packet.frameNumber);
  m_window.packets.moveTo(packet.seq);
}

void SentVideoStats::onVideoStat(const VideoStatsReport& report) {
  const auto& raw = report.raw;
  m_localVideo = {.bwe = static_cast<uint32_t>(raw.targetKbps),
                  .lost = static_cast<uint32_t>(raw.lossPercent),
                  .rtt = static_cast<uint32_t>(raw.rttMs),
                  .kbps = report.sentKbps,
                  .fps = report.sentFrameRate,
                  .qp = static_cast<uint32_t>(raw.high.quantizer),
                  .height = static_cast<uint32_t>(raw.high.height),
                  .width = static_cast<uint32_t>(raw.high.width)};
  m_fec = static_cast<uint32_t>(raw.minFecLevel);
}

TacticsVideoQuality SentVideoStats::quality() const {
  TacticsVideoQuality quality = m_localVideo;
  quality.sendPk = m_window.packets.length();
  return quality;
}

void VideoPeerStats::onPacket(const VideoLinkPacket& packet, uint64_t nowMs) {
  m_window.bytes += static_cast<uint32_t>(packet.payload.size());
  m_window.frames.moveToIfLater(packet.frameNumber);
  // Packets may come late or twice, so the span moves only forward. In 16 bits, 3 after 65535 is 4
  // ahead and counts, while 99 after 100 is 65535 ahead and is ignored.
  m_window.packets.moveToIfLater(packet.seq);
  m_figures.streamType = packet.streamType;

  VideoFrameProgress& frame = m_frames[packet.frameNumber];
  frame.lastPacketMs = nowMs;
  // A shift by 64 or more would be undefined. A packet that comes twice sets the same bit again,
  // so it doesn't count twice towards a complete frame.
  if (packet.packetIndex < 64) frame.receivedIndexes |= uint64_t{1} << packet.packetIndex;
  if (std::popcount(frame.receivedIndexes) == packet.framePackets) frame.isComplete = true;
}

void VideoPeerStats::onVideoStat(const VideoStatsReport::Remote& report) {
  m_rates = {
      .kbps = report.receivedKbps, .fps = report.receivedFrameRate, .packetRate = report.receivedPacketRate};
  m_figures.rtt = report.delayMs;
  m_figures.height = report.height;
  m_figures.width = report.width;
  m_figures.lost4th = static_cast<uint32_t>(report.raw.lossPercentAfterFec);
  m_figures.decSuc = static_cast<uint32_t>(report.raw.decodedFrames);
  m_figures.decFail = static_cast<uint32_t>(report.raw.failedDecodes);
  m_figures.render = static_cast<uint32_t>(report.raw.renderedFrames);
}

TacticsPeerVideo VideoPeerStats::describe(uint32_t uid, const TacticsSender& self) const {
  TacticsPeerVideo peer = m_figures;
  peer.uid = uid;
  // The total of the window and not a rate: 250000 bytes give 2000. The engine's own rate is only
  // logged beside it.
  peer.kbps = m_window.kilobits();
  peer.packets = m_window.packets.length();
  peer.frames = m_window.frames.length();
  peer.complete = static_cast<uint32_t>(
      std::ranges::count_if(m_frames, [](const auto& frame) { return frame.second.isComplete; }));
  log(kLogDebug,
      "[tactics] video local uid(recv):%u uQos:%u dQos:%u rtt:%u lost(3rd/4thr):%u:%u resolution:%ux%u "
      "kbps:%u:%u pack/s:%u:%u             fps:%u:%u complete:%u streamType:%u decSuc:%u decFail:%u "
      "render:%u",
      uid, self.uQos, self.dQos, peer.rtt, peer.lost3rd, peer.lost4th, peer.height, peer.width, m_rates.kbps,
      peer.kbps, m_rates.packetRate, peer.packets, m_rates.fps, peer.frames, peer.complete, peer.streamType,
      peer.decSuc, peer.decFail, peer.render);
  return peer;
}

void VideoPeerStats::startWindow(uint64_t nowMs) {
  constexpr uint64_t kFrameLifeMs = 12'000;
  m_figures = {};
  m_rates = {};
  m_window = {};
  // Complete frames go, or the next window would count them again. Others stay until more than 12
  // seconds after their last packet, so a frame split over two windows can still be completed.
  // nowMs must not be earlier than that packet, as the unsigned difference would wrap and drop the
  // frame.
  std::erase_if(m_frames, [nowMs](const auto& frame) {
    return frame.second.isComplete || nowMs - frame.second.lastPacketMs > kFrameLifeMs;
  });
}

}  // namespace vocta::rtc::netob
