#include "common/data_stream_registry.h"

#include <algorithm>

#include "common/clock.h"
#include "common/errors.h"

namespace vocta::rtc {
namespace {

constexpr size_t kMaxStreams = 5;
constexpr size_t kMaxBytes = 6144;   // of all streams in a window
constexpr size_t kMaxMessages = 30;  // of one stream in a window
constexpr uint64_t kWindowMs = 1000;

// Returns the id without its flags.
uint16_t numberOf(uint16_t id) { return id & (DataStreamRegistry::kOrdered - 1); }

}  // namespace

void DataStreamRegistry::RateWindow::expire(uint64_t nowMs) {
  while (!m_sent.empty() && nowMs - m_sent.front().timeMs >= kWindowMs) {
    m_bytes -= m_sent.front().bytes;
    m_sent.pop_front();
  }
}

void DataStreamRegistry::RateWindow::add(uint64_t nowMs, size_t bytes) {
  m_sent.push_back({nowMs, bytes});
  m_bytes += bytes;
}

bool DataStreamRegistry::isStreamId(uint16_t id) { return numberOf(id) > 0 && numberOf(id) <= kMaxStreams; }

uint16_t DataStreamRegistry::create(bool reliable, bool ordered) {
  std::lock_guard lock(m_lock);
  for (uint16_t number = 1; number <= kMaxStreams; ++number) {
    const auto hasNumber = [&](const auto& entry) {
      return numberOf(entry.first) == number && entry.second.leavesBefore == m_leavesCalled;
    };
    if (std::ranges::any_of(m_streams, hasNumber)) continue;
    const uint16_t id = number | (reliable ? kReliable : 0) | (ordered ? kOrdered : 0);
    m_streams[id] = {.leavesBefore = m_leavesCalled, .window = {}};
    return id;
  }
  return 0;
}

int DataStreamRegistry::admit(uint16_t streamId, size_t length, uint32_t& sequence) {
  std::lock_guard lock(m_lock);
  const auto found = m_streams.find(streamId);
  if (found == m_streams.end()) return -kErrorInvalidArgument;
  Stream& stream = found->second;

  const uint64_t now = steadyMs();
  m_channelWindow.expire(now);
  if (m_channelWindow.bytes() + length > kMaxBytes) return -kErrorStreamBytesExceeded;
  // The message counts for the channel even when the stream refuses it.
  m_channelWindow.add(now, length);

  stream.window.expire(now);
  if (stream.window.messages() >= kMaxMessages) return -kErrorTooOften;
  stream.window.add(now, length);
  sequence = ++stream.lastSequence;
  return 0;
}

std::vector<DataStreamRegistry::StreamState> DataStreamRegistry::streams() const {
  std::lock_guard lock(m_lock);
  return states();
}

std::vector<DataStreamRegistry::StreamState> DataStreamRegistry::nextSync() {
  std::lock_guard lock(m_lock);
  for (auto& [id, stream] : m_streams) ++stream.syncCount;
  return states();
}

std::vector<DataStreamRegistry::StreamState> DataStreamRegistry::states() const {
  std::vector<StreamState> states;
  for (const auto& [id, stream] : m_streams) {
    if (stream.leavesBefore <= m_leavesHandled) states.push_back({id, stream.lastSequence, stream.syncCount});
  }
  return states;
}

void DataStreamRegistry::reset() {
  std::lock_guard lock(m_lock);
  std::erase_if(m_streams,
                [this](const auto& entry) { return entry.second.leavesBefore <= m_leavesHandled; });
}

void DataStreamRegistry::onLeaveCalled() {
  std::lock_guard lock(m_lock);
  ++m_leavesCalled;
}

// A leave that was refused has ended no call, so the streams stay.
void DataStreamRegistry::onLeaveHandled() {
  std::lock_guard lock(m_lock);
  m_leavesHandled = std::min(m_leavesHandled + 1, m_leavesCalled);
  for (auto& [id, stream] : m_streams) stream.leavesBefore = std::max(stream.leavesBefore, m_leavesHandled);
}

}  // namespace vocta::rtc
