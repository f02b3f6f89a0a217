#include "call_engine/links/paced_answers.h"

#include "common/clock.h"

namespace vocta::rtc {
namespace {

// What the network and our own headers add to a payload.
constexpr size_t kAudioOverhead = 56;
constexpr size_t kVideoOverhead = 72;
constexpr size_t kFreshVideoOverhead = 64;
constexpr uint64_t kMaxWaitMs = 4000;

}  // namespace

void PacedAnswers::restart() {
  m_pacer = std::make_unique<SendPacer>(*this, pacedKbps(), 1.0f);
  m_audio.clear();
  m_video.clear();
  m_keys.clear();
  m_waitingVideoBytes = 0;
  m_estimateMs = steadyMs();
}

void PacedAnswers::addAudio(uint32_t key, size_t payloadSize, std::vector<uint8_t> datagram) {
  // A packet that would wait behind answers this old would come too late.
  const uint64_t now = steadyMs();
  if (!m_audio.empty() && now - m_audio.front().addedMs >= kMaxWaitMs) return;
  const size_t size = payloadSize + kAudioOverhead;
  m_audio.push_back({key, size, now, std::move(datagram)});
  m_keys.emplace(Media::kAudio, key);
  m_pacer->enqueue(SendPacer::kAudio, static_cast<uint32_t>(Media::kAudio), key, -1, static_cast<int>(size));
}

void PacedAnswers::addVideo(uint32_t key, size_t payloadSize, std::vector<uint8_t> datagram) {
  const size_t size = payloadSize + kVideoOverhead;
  m_video.push_back({key, size, steadyMs(), std::move(datagram)});
  m_keys.emplace(Media::kVideo, key);
  m_waitingVideoBytes += size;
  m_pacer->enqueue(SendPacer::kVideo, static_cast<uint32_t>(Media::kVideo), key, -1, static_cast<int>(size));
}

bool PacedAnswers::isVideoFull(size_t payloadSize) const {
  const double budget = m_sendRateEstimate / 8 * kMaxWaitMs / 1000;
  return static_cast<double>(m_waitingVideoBytes + payloadSize + kVideoOverhead) >= budget;
}

void PacedAnswers::countFreshVideo(size_t payloadSize) { m_freshBytes += payloadSize + kFreshVideoOverhead; }

bool PacedAnswers::tick(int& resendKbps) {
  constexpr uint64_t kEstimateIntervalMs = 1000;
  constexpr double kSmoothing = 0.85;
  m_pacer->process();
  const uint64_t now = steadyMs();
  const uint64_t elapsedMs = now - m_estimateMs;
  if (elapsedMs <= kEstimateIntervalMs) return false;

  const double sample = static_cast<double>(m_freshBytes) * 8 * 1000 / static_cast<double>(elapsedMs);
  // A camera that pauses says nothing of what the link carries.
  if (m_freshBytes > 0) m_sendRateEstimate = kSmoothing * m_sendRateEstimate + (1 - kSmoothing) * sample;
  m_pacer->setRate(pacedKbps());
  resendKbps = static_cast<int>(m_resentBytes * 8 / elapsedMs);
  m_estimateMs = now;
  m_freshBytes = 0;
  m_resentBytes = 0;
  return true;
}

bool PacedAnswers::TimeToSendPacket(uint32_t kind, uint32_t, int64_t) {
  const auto media = static_cast<Media>(kind);
  std::deque<Answer>& answers = media == Media::kAudio ? m_audio : m_video;
  if (answers.empty()) return false;
  const Answer answer = std::move(answers.front());
  answers.pop_front();
  m_keys.erase({media, answer.key});
  if (media == Media::kVideo) m_waitingVideoBytes -= answer.size;
  m_resentBytes += answer.size;
  m_send(media, answer.datagram);
  return true;
}

int PacedAnswers::pacedKbps() const { return static_cast<int>(m_sendRateEstimate / 1000); }

}  // namespace vocta::rtc
