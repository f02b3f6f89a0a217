#include "video_engine/statistics/video_statistics.h"

#include <algorithm>
#include <utility>

#include "system_wrappers/tick_time.h"

namespace vocta::media {
namespace {

using Local = VideoStatistics::Local;
using Remote = VideoStatistics::Remote;

constexpr int32_t kFreezeMs = 600;

Remote emptyRecord(uint32_t uid, int64_t nowMs) {
  return {.uid = uid, .lastRenderTimeMs = static_cast<uint32_t>(nowMs)};
}

Local::Stream withoutCounts(const Local::Stream& stream) {
  return {.width = stream.width, .height = stream.height, .lastFrameNumber = stream.lastFrameNumber};
}

Remote summarise(Remote record, int32_t intervalMs) {
  record.intervalMs = intervalMs;
  record.quantizer = record.decodedFrames > 0 ? record.quantizer / record.decodedFrames : 0;
  if (record.renderedFrames < 2) {
    record.freezes = 1;
    record.freezeMs = intervalMs;
  }
  return record;
}

// Outside a call no report restarts the counts.
void addWrapping(int32_t& count, uint32_t more) { count = static_cast<int32_t>(count + more); }

}  // namespace

// --- Sending

void VideoStatistics::onFrameCaptured() {
  std::scoped_lock hold(m_lock);
  ++m_local.capturedFrames;
}

void VideoStatistics::onFrameToEncode(PictureSize size) {
  std::scoped_lock hold(m_lock);
  m_local.high.width = size.width;
  m_local.high.height = size.height;
  m_local.low.width = size.width / 2;
  m_local.low.height = size.height / 2;
}

void VideoStatistics::onPacketSent(VideoStreamType stream, int bytes, uint32_t frameNumber) {
  std::scoped_lock hold(m_lock);
  Local::Stream& counts = stream == kLargeStream ? m_local.high : m_local.low;
  addWrapping(counts.bytes, bytes);
  ++counts.packets;
  const auto number = static_cast<int32_t>(frameNumber);
  // The encoder counts the frames of the high stream.
  if (std::exchange(counts.lastFrameNumber, number) != number && stream != kLargeStream) ++counts.frames;
}

// --- Receiving

template <class Change>
void VideoStatistics::update(uint32_t uid, Change change) {
  std::scoped_lock hold(m_lock);
  const auto found = m_remotes.find(uid);
  if (found != m_remotes.end()) change(found->second);
}

void VideoStatistics::onPacketReceived(uint32_t uid, const IVideoListener::PacketInfo& packet,
                                       int lossPercentAfterFec) {
  std::scoped_lock hold(m_lock);
  Remote& record =
      m_remotes.try_emplace(uid, emptyRecord(uid, VoctaRTC::TickTime::Milliseconds())).first->second;
  addWrapping(record.bytes, packet.length);
  ++record.packets;
  record.lossPercentAfterFec = std::max(record.lossPercentAfterFec, lossPercentAfterFec);
  record.streamType = packet.stream();
  record.minFrameNumber = std::min(record.minFrameNumber, packet.frameNumber);
  record.maxFrameNumber = std::max(record.maxFrameNumber, packet.frameNumber);
}

void VideoStatistics::onDecoderStat(uint32_t uid, bool success, uint32_t decodeTimeMs, int quantizer) {
  update(uid, [&](Remote& record) {
    success ? addWrapping(record.quantizer, quantizer) : addWrapping(record.failedDecodes, 1);
    addWrapping(record.decodeMs, decodeTimeMs);
  });
}

void VideoStatistics::onFrameDecoded(uint32_t uid) {
  update(uid, [](Remote& record) { ++record.decodedFrames; });
}

void VideoStatistics::onRemoteVideoRenderRecvStat(uint32_t uid) {
  update(uid, [](Remote& record) { ++record.renderInputFrames; });
}

void VideoStatistics::onRemoteVideoRenderStat(uint32_t uid, PictureSize size, int delayMs) {
  update(uid, [&](Remote& record) {
    const auto nowMs = static_cast<uint32_t>(VoctaRTC::TickTime::Milliseconds());
    const uint32_t lastMs = std::exchange(record.lastRenderTimeMs, nowMs);
    const int32_t gapMs = lastMs != 0 && lastMs <= nowMs ? static_cast<int32_t>(nowMs - lastMs) : 0;
    record.longestRenderGapMs = std::max(record.longestRenderGapMs, gapMs);
    if (gapMs > kFreezeMs) {
      ++record.freezes;
      record.freezeMs += gapMs;
    }
    record.width = size.width;
    record.height = size.height;
    ++record.renderedFrames;
    record.delayMs = std::max(record.delayMs, delayMs);
  });
}

void VideoStatistics::removeRemoteStat(uint32_t uid) {
  std::scoped_lock hold(m_lock);
  m_remotes.erase(uid);
}

// --- Reports

VideoStatistics::Report VideoStatistics::takeReport(int64_t nowMs, int32_t intervalMs) {
  std::scoped_lock hold(m_lock);
  Report report = {.local = m_local};
  report.local.intervalMs = intervalMs;
  m_local = {.high = withoutCounts(m_local.high), .low = withoutCounts(m_local.low)};
  for (auto& [uid, record] : m_remotes) {
    report.remotes.push_back(summarise(std::exchange(record, emptyRecord(uid, nowMs)), intervalMs));
  }
  return report;
}

void VideoStatistics::clear(int64_t nowMs) {
  std::scoped_lock hold(m_lock);
  m_local = {};
  for (auto& [uid, record] : m_remotes) record = emptyRecord(uid, nowMs);
}

}  // namespace vocta::media
