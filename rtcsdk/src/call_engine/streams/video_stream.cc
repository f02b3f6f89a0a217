#include "call_engine/streams/video_stream.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "common/clock.h"
#include "common/log.h"
#include "context/call_context.h"
#include "mediacore/i_video_engine.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kRequestMs = 50;
constexpr uint32_t kAdjustMs = 1000;
constexpr int kMaxPerRequest = 64;

int smooth(int old, int sample) { return static_cast<int>(0.9 * old + 0.1 * sample); }

// How long the packet took, and the difference of the clocks.
uint16_t wayOf(const VideoLinkPacket& packet) {
  return static_cast<uint16_t>(steadyMs() - packet.senderClock);
}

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
  const bool isNew = addPacket(packet, isResent);
  if (!isResent) measureWait(packet);
  return isNew;
}

bool VideoStream::hasReplaced(const VideoLinkPacket& packet) const {
  if (packet.streamType == m_streamType || !packet.framePackets) return false;  // the older form
  const int lead = static_cast<int16_t>(packet.seq - m_newestSeq);
  return lead < 0 && !isBeginning(packet, lead);
}

// The quickest packet since the stream began hardly waited in any queue. The clocks differ, but by nearly the
// same for all.
void VideoStream::measureWait(const VideoLinkPacket& packet) {
  const uint16_t wayMs = wayOf(packet);
  if (static_cast<int16_t>(wayMs - m_quickestWayMs) < 0) m_quickestWayMs = wayMs;
  m_waitMs = smooth(m_waitMs, static_cast<uint16_t>(wayMs - m_quickestWayMs));
}

void VideoStream::measureResend(uint32_t roundTripMs) {
  const int sample = static_cast<int>(roundTripMs);
  m_resendMs = smooth(m_resendMs, sample);
  m_resendDeviationMs = smooth(m_resendDeviationMs, std::abs(m_resendMs - sample));
}

bool VideoStream::addPacket(const VideoLinkPacket& packet, bool isResent) {
  const int lead = static_cast<int16_t>(packet.seq - m_newestSeq);
  if (m_isEmpty || (!isResent && isBeginning(packet, lead))) {
    beginWith(packet);
  } else if (lead > 0) {
    // A packet sent again from before a beginning would shut out the fresh ones.
    if (isResent && lead > kMaxPerRequest) return false;
    moveWindowTo(packet);
  } else {
    if (-lead >= static_cast<int>(m_window.size())) return false;
    if (m_window[m_window.size() - 1 + lead].isReceived) return false;
  }
  fillSlot(packet);
  ++m_received;
  m_receivedFresh += !isResent;
  return true;
}

// Whether the stream begins anew with a fresh packet whose number is `lead` above the newest one's: then no
// earlier frame is asked for. After a silence the sender may have started to count from 0. And if the line
// was dead, answers to all that was lost would keep those to other viewers waiting for seconds. The little
// that a slow stream loses is asked for, unless a key frame makes it needless.
bool VideoStream::isBeginning(const VideoLinkPacket& packet, int lead) const {
  constexpr int kMaxAge = 1024;
  constexpr uint64_t kMaxSilenceMs = 1000;
  if (lead <= -kMaxAge) return true;
  const bool isKeyFrame = packet.frameKind == media::IVideoListener::PacketInfo::kKeyFrame;
  return steadyMs() - m_newestMs > kMaxSilenceMs && (lead <= 0 || lead > kMaxPerRequest || isKeyFrame);
}

// The first frame's earlier packets may have been overtaken. Without them a newcomer would see nothing up to
// the next key frame.
void VideoStream::beginWith(const VideoLinkPacket& packet) {
  const size_t missing = std::min<size_t>(packet.packetIndex, m_window.size() - 1);
  m_window.assign(m_window.size(), {.isReceived = true});
  std::fill_n(m_window.rbegin() + 1, missing, Slot{.missedMs = steadyMs()});
  m_isEmpty = false;
  m_quickestWayMs = wayOf(packet);
  setNewest(packet);
}

void VideoStream::moveWindowTo(const VideoLinkPacket& packet) {
  const uint64_t now = steadyMs();
  const size_t steps = std::min<size_t>(static_cast<uint16_t>(packet.seq - m_newestSeq), m_window.size());
  for (size_t i = 0; i < steps; ++i) {
    m_lost += !m_window.front().isReceived;
    m_window.pop_front();
    m_window.push_back({.missedMs = now});
  }
  setNewest(packet);
}

void VideoStream::setNewest(const VideoLinkPacket& packet) {
  m_newestSeq = packet.seq;
  m_newestMs = steadyMs();
}

void VideoStream::fillSlot(const VideoLinkPacket& packet) {
  const auto slot = m_window.end() - 1 - static_cast<uint16_t>(m_newestSeq - packet.seq);
  slot->isReceived = true;
  slot->frame = packet.frameNumber;
  slot->packetsBefore = packet.packetIndex;
  slot->packetsAfter = static_cast<uint8_t>(packet.framePackets - packet.packetIndex - 1);
  if (packet.frameKind == media::IVideoListener::PacketInfo::kKeyFrame) {
    // The frame's packets before this one, which may be missing, are marked too.
    const auto count = std::min<ptrdiff_t>(packet.packetIndex, slot - m_window.begin());
    for (auto part = slot - count; part <= slot; ++part) part->isKeyFrame = true;
  }
  const auto next = std::find_if(slot + 1, m_window.end(), [](const Slot& each) { return each.isReceived; });
  if (next != m_window.end()) skipOtherStream(slot, next);
  auto previous = slot;
  while (previous != m_window.begin() && !(--previous)->isReceived) {
  }
  skipOtherStream(previous, slot);
}

// A sender counts the packets of both its streams together. What lies between one frame's last packet and the
// next frame's first is the other stream's, and would be asked for in vain.
void VideoStream::skipOtherStream(Window::iterator one, Window::iterator next) {
  const ptrdiff_t own = one->packetsAfter + next->packetsBefore;
  if (next->frame != one->frame + 1 || next - one <= own) return;
  std::for_each(one + 1 + one->packetsAfter, next - next->packetsBefore,
                [](Slot& other) { other.isReceived = true; });
}

// Asks for the oldest first, and for nothing that can't be shown any more: what comes again takes room from
// what is fresh. On a line that carries hardly more than the stream, answers that nobody can use would keep
// it full for good.
void VideoStream::requestMissing() {
  constexpr int kMaxBaseDelayMs = 2000;
  constexpr size_t kMaxSlots = 256;
  constexpr int kMinIntervalMs = 50;
  constexpr uint64_t kMaxResendMs = 1500;  // later the media engine has given up the frame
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
  size_t allowed = maxRequests(now);
  bool isBroken = false;  // the frames up to the next key frame build on one that was given up
  for (size_t age = std::min(m_window.size(), kMaxSlots); age-- > 0 && allowed > 0;) {
    Slot& slot = m_window[m_window.size() - 1 - age];
    if (slot.isKeyFrame) isBroken = false;
    if (slot.isReceived) continue;
    if (now - slot.missedMs > kMaxResendMs) isBroken = true;
    if (isBroken || slot.nextRequestMs > now) continue;
    if (slot.nextRequestMs > 0) m_vainRequestMs = now;
    slot.nextRequestMs = now + static_cast<uint64_t>(intervalMs);
    --allowed;
    m_savedRequests = std::max(m_savedRequests - 1, 0.0);
    seqs.insert(static_cast<uint16_t>(m_newestSeq - age));
    if (seqs.size() == kMaxPerRequest) send();
  }
  send();
}

// How many packets to ask for now. While answers are lost, the line may be full, and more of them would take
// the room of fresh packets:
// - If packets wait on their way, several answers at once wouldn't fit into the line's queue, but one by one
//   they do. Half as many as come anyway are enough for any line that can be used.
// - If none wait, the line loses packets at random, or has no queue and drops what exceeds its rate. Four for
//   every five that come are enough for the first, and the second bears them. Unused ones are saved up.
// The small stream's answers fill no line, and most of what it seems to miss is the large one's.
size_t VideoStream::maxRequests(uint64_t now) {
  constexpr uint64_t kCautionMs = 6000;
  constexpr int kWaitOfFullLineMs = 50;
  const double packets = m_packetRate * kRequestMs / 1000;  // that come from one time to the next
  m_savedRequests = std::min(m_savedRequests + packets * 4 / 5, packets * 4);
  const bool isCautious = m_vainRequestMs && now - m_vainRequestMs <= kCautionMs;
  if (m_streamType != media::kLargeStream || !isCautious) return m_window.size();
  if (m_waitMs < kWaitOfFullLineMs) return static_cast<size_t>(m_savedRequests);
  return std::max<size_t>(static_cast<size_t>(packets / 2), 1);
}

// --- Play-out delay

void VideoStream::adjustDelay() {
  const uint32_t expected = m_lost + m_received;
  if (!expected) return;
  m_packetRate = std::max(30.0, 0.9 * m_packetRate + 0.1 * m_received);
  const double instantLoss = static_cast<double>(expected - m_receivedFresh) / expected;
  m_loss = 0.8 * m_loss + 0.2 * instantLoss;
  growWindow(targetDelay());
  const int ceilingMs = m_context.parameters().audio.minPlayoutDelay();
  if (m_delayMs != ceilingMs) {
    m_delayMs = std::min(m_delayMs + (instantLoss < 0.05 ? 120 : instantLoss < 0.1 ? 250 : 600), ceilingMs);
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
