#include "call_engine/streams/video_stream.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "common/clock.h"
#include "common/log.h"
#include "context/call_context.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kRequestMs = 50;
constexpr uint32_t kAdjustMs = 1000;
// The voice can't be stretched faster. A larger step stops the pictures, and leaves them behind it.
constexpr int kDelayStepMs = 120;
// Further back than this a packet is a new beginning, not a late one.
constexpr int kMaxAge = 1024;
// So is a first copy that comes this long after the newest packet. Other versions count from 0 whenever their
// camera starts; and to ask for all that was missed while the video was off or the line dead would keep
// everybody's answers waiting, for longer than the next key frame takes.
constexpr uint64_t kMaxSilenceMs = 1000;
// A resent packet further ahead stems from before that. To follow it would shut out the fresh ones.
constexpr int kMaxResentLead = 64;

int smooth(int old, int sample) { return static_cast<int>(0.9 * old + 0.1 * sample); }

}  // namespace

VideoStream::VideoStream(CallContext& context, int streamType, uint32_t uid, size_t windowLength)
    : m_context(context),
      m_streamType(streamType),
      m_uid(uid),
      m_delayMs(std::min(context.parameters().audio.minPlayoutDelay(), 0)),
      m_window(windowLength) {
  applyDelay();
  NetworkEngine& engine = context.engineContext().networkEngine();
  m_requestTimer = engine.createTimer([this] { requestMissing(); }, kRequestMs, true);
  m_adjustTimer = engine.createTimer([this] { adjustDelay(); }, kAdjustMs, true);
  log(kLogInfo, "[videostream] created: uid(%u), type(%d)", uid, streamType);
}

void VideoStream::switchTo(int streamType) {
  m_streamType = streamType;
  m_isEmpty = true;
  m_lost = m_received = m_receivedFresh = 0;
  log(kLogInfo, "[videostream] switched: uid(%u), type(%d)", m_uid, streamType);
}

bool VideoStream::onPacket(const VideoLinkPacket& packet) {
  constexpr uint32_t kMaxResendMs = 9999;
  const bool isResent = packet.receiveFlags & VideoLinkPacket::kResent;
  if (isResent && (packet.receiveFlags & VideoLinkPacket::kRequestTimeKnown)) {
    const uint32_t roundTripMs = static_cast<uint32_t>(steadyMs()) - packet.requestTimeMs;
    if (roundTripMs <= kMaxResendMs) measureResend(roundTripMs);
  }
  if (packet.streamType != m_streamType) {
    log(kLogDebug, "[videostream] expected stream: %d, received: %d, pkt: %d", m_streamType,
        packet.streamType, packet.seq);
    return false;
  }
  return addPacket(packet, isResent);
}

// A queue fills faster than a mean follows, and each needless request makes it longer.
void VideoStream::measureResend(uint32_t roundTripMs) {
  const int sample = static_cast<int>(roundTripMs);
  m_resendMs = std::max(smooth(m_resendMs, sample), sample);
  m_resendDeviationMs = smooth(m_resendDeviationMs, std::abs(m_resendMs - sample));
}

bool VideoStream::addPacket(const VideoLinkPacket& packet, bool isResent) {
  const uint16_t seq = packet.seq;
  const int age = static_cast<int16_t>(m_newestSeq - seq);
  const bool afterSilence = !isResent && steadyMs() - m_newestMs > kMaxSilenceMs;
  if (afterSilence && (age >= 0 || !isSoonAfterNewest(packet))) m_isEmpty = true;
  if (!m_isEmpty && age >= 0 && age < kMaxAge) {
    if (age >= static_cast<int>(m_window.size())) return false;
    Slot& slot = m_window[m_window.size() - 1 - age];
    if (slot.isReceived) return false;
    slot.isReceived = true;
  } else if (isResent && !m_isEmpty && std::abs(age) > kMaxResentLead) {
    return false;
  } else {
    const size_t gap = m_isEmpty ? 0 : static_cast<uint16_t>(seq - m_newestSeq - 1);
    moveWindowTo(packet);
    passOverOtherStream(packet, gap);
  }
  ++m_received;
  m_receivedFresh += !isResent;
  return true;
}

// At most one frame lies between: a slow stream has such silences all the time.
bool VideoStream::isSoonAfterNewest(const VideoLinkPacket& packet) const {
  return packet.framePackets && m_newest.framePackets && packet.frameNumber - m_newest.frameNumber <= 2;
}

void VideoStream::moveWindowTo(const VideoLinkPacket& packet) {
  const uint16_t seq = packet.seq;
  const size_t length = m_window.size();
  const size_t steps =
      m_isEmpty ? length : std::min<size_t>(static_cast<uint16_t>(seq - m_newestSeq), length);
  for (size_t i = 0; i < steps; ++i) {
    m_lost += !m_isEmpty && !m_window.front().isReceived;
    m_window.pop_front();
    m_window.emplace_back();
  }
  if (std::exchange(m_isEmpty, false)) {
    // What was sent before the first frame isn't missed.
    const size_t before = length - std::min<size_t>(packet.packetIndex + 1, length);
    for (size_t i = 0; i < before; ++i) m_window[i].isReceived = true;
  }
  m_window.back().isReceived = true;
  m_newestSeq = seq;
  m_newestMs = steadyMs();
}

// A sender counts the packets of both its streams together. What lies between two frames that follow each
// other is the other stream's.
void VideoStream::passOverOtherStream(const VideoLinkPacket& packet, size_t gap) {
  const auto newest = std::exchange(m_newest, {packet.frameNumber, packet.framePackets, packet.packetIndex});
  const bool follows =
      packet.frameNumber == newest.frameNumber + 1 && packet.framePackets && newest.framePackets;
  if (!follows || gap >= m_window.size()) return;
  const int missingBefore = std::max(newest.framePackets - 1 - newest.packetIndex, 0);
  for (int age = packet.packetIndex + 1; age <= static_cast<int>(gap) - missingBefore; ++age) {
    m_window[m_window.size() - 1 - age].isReceived = true;
  }
}

void VideoStream::requestMissing() {
  constexpr int kMaxBaseDelayMs = 2000;
  constexpr size_t kMaxSlots = 256;
  constexpr size_t kMaxPerMessage = 64;
  constexpr int kMaxRequests = 5;
  constexpr int kMinIntervalMs = 50;
  ICallManager* call = m_context.callManager();
  if (m_isEmpty || m_baseDelayMs > kMaxBaseDelayMs || !call) return;
  const uint64_t now = steadyMs();
  const int intervalMs = std::max(m_resendMs + 2 * m_resendDeviationMs, kMinIntervalMs);
  std::set<uint16_t> seqs;
  const auto send = [&] {
    if (seqs.empty()) return;
    call->sendVideoRexferRequest(m_uid, static_cast<uint32_t>(now), seqs, static_cast<uint8_t>(m_streamType));
    seqs.clear();
  };
  const size_t slots = std::min(m_window.size(), kMaxSlots);
  for (size_t age = 0; age < slots; ++age) {
    Slot& slot = m_window[m_window.size() - 1 - age];
    if (slot.isReceived || slot.nextRequestMs > now || slot.requests >= kMaxRequests) continue;
    slot.nextRequestMs = now + static_cast<uint64_t>(intervalMs);
    ++slot.requests;
    seqs.insert(static_cast<uint16_t>(m_newestSeq - age));
    if (seqs.size() == kMaxPerMessage) send();
  }
  send();
}

// --- Play-out delay

void VideoStream::adjustDelay() {
  const uint32_t expected = m_lost + m_received;
  if (!expected) return;
  m_packetRate = std::max(30.0, 0.9 * m_packetRate + 0.1 * m_received);
  const double instantLoss = static_cast<double>(expected - m_receivedFresh) / expected;
  m_loss = 0.8 * m_loss + 0.2 * instantLoss;
  growWindow(targetDelay());
  // It changes with the role.
  const int ceilingMs = m_context.parameters().audio.minPlayoutDelay();
  if (m_delayMs != ceilingMs) {
    m_delayMs = std::min(m_delayMs + kDelayStepMs, ceilingMs);
    applyDelay();
  }
  m_lost = m_received = m_receivedFresh = 0;
}

int VideoStream::targetDelay() const {
  if (m_loss <= 0.02) return std::max(m_baseDelayMs + 400, 1000);
  if (m_loss <= 0.1) return std::min(std::max(2 * m_baseDelayMs + 400, 1500), 2000);
  if (m_loss <= 0.2) return std::min(std::max(4 * m_baseDelayMs + 800, 2500), 5000);
  return 5000;
}

void VideoStream::growWindow(int targetDelayMs) {
  constexpr int kTolerableMs = 400;
  if (std::abs(int64_t{m_delayMs} - targetDelayMs) <= kTolerableMs) return;
  // The delay may be set to less than nothing.
  const auto length =
      static_cast<size_t>(std::max<double>((m_delayMs + 1000.0) * m_packetRate / 1000, kWindowLength));
  while (m_window.size() < length) m_window.push_front({.isReceived = true});
}

void VideoStream::applyDelay() {
  MediaEngineControl* media = m_context.mediaEngine();
  if (!media) return;
  if (media->setVideoMinimumPlayout(m_uid, m_delayMs)) {
    log(kLogWarning, "Failed to set video minimum delay for user:%u", m_uid);
  }
}

}  // namespace vocta::rtc
