/*
 * Files packets under their numbers as they are sent, and looks them up when a receiver asks
 * again. Audio has one store, video one for each of two stream types, and data streams one for
 * each id, created by its first packet.
 */
#include "call_engine/links/rexfer_cache.h"

namespace vocta::rtc {

int RexferCache::onAudioPacket(AudioLinkPacket& packet) {
  if (packet.kind) m_packets.store(packet.seq, packet, m_ageing);
  return 0;
}

int VideoRexferCache::onVideoPacket(VideoLinkPacket& packet) {
  if (packet.streamType < m_streams.size()) {
    // Both types share `m_ageing`, so a sweep of one holds off the next sweep of the other.
    m_streams[packet.streamType].store(packet.seq, packet, m_ageing);
  }
  return 0;
}

const VideoLinkPacket* VideoRexferCache::find(uint8_t streamType, uint16_t seq) const {
  return streamType < m_streams.size() ? m_streams[streamType].find(seq) : nullptr;
}

int StreamRexferCache::onStreamPacket(StreamLinkPacket& packet) {
  m_streams[packet.streamId].store(packet.streamSeq, packet, m_ageing);
  return 0;
}

const StreamLinkPacket* StreamRexferCache::find(uint16_t streamId, uint32_t seq) const {
  const auto stream = m_streams.find(streamId);
  // The pointer lasts until the next store to this stream, which may reuse the memory.
  return stream == m_streams.end() ? nullptr : stream->second.find(seq);
}

std::vector<StreamLinkPacket> StreamRexferCache::writtenSince(uint64_t timeMs) const {
  std::vector<StreamLinkPacket> packets;
  for (const auto& [id, stream] : m_streams) stream.copySince(timeMs, packets);
  return packets;
}

}  // namespace vocta::rtc
