#include "voice.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

namespace {

double energy(std::span<const int16_t> sound) {
  double sum = 0;
  for (int16_t sample : sound) sum += double{1} * sample * sample;
  return sum;
}

}  // namespace

void Voice::startToSpeak() {
  std::lock_guard lock(m_lock);
  m_isSpeaking = true;
}

Voice::Clock::time_point Voice::speakingSince() {
  std::lock_guard lock(m_lock);
  return m_speakingSince;
}

Voice::Clock::time_point Voice::hearingSince() {
  std::lock_guard lock(m_lock);
  return m_hearingSince;
}

Sound Voice::heard() {
  std::lock_guard lock(m_lock);
  return m_heard;
}

double Voice::levelOfLastSecond() {
  std::lock_guard lock(m_lock);
  const size_t length = std::min<size_t>(m_heard.samples.size(), static_cast<size_t>(m_heard.sampleRate));
  const double power = energy(std::span(m_heard.samples).last(length)) / static_cast<double>(length + 1);
  return 10 * std::log10((power + 1) / (32768.0 * 32768.0));
}

void Voice::speak(std::span<int16_t> sound) {
  std::lock_guard lock(m_lock);
  if (m_isSpeaking && m_speakingSince == Clock::time_point()) m_speakingSince = Clock::now();
  for (int16_t& sample : sound) {
    sample = m_isSpeaking ? m_speech.samples[m_position++ % m_speech.samples.size()] : int16_t{0};
  }
}

void Voice::hear(std::span<const int16_t> sound) {
  std::lock_guard lock(m_lock);
  if (m_heard.samples.empty()) m_hearingSince = Clock::now();
  m_heard.samples.insert(m_heard.samples.end(), sound.begin(), sound.end());
}

namespace {

struct Match {
  int lag = 0;
  double likeness = 0;  // 1 for the same sound, whatever its level
};

// The place in `sound` where `piece` fits best.
Match find(std::span<const int16_t> piece, std::span<const int16_t> sound) {
  const double pieceEnergy = energy(piece);
  double soundEnergy = energy(sound.first(piece.size()));
  Match best;
  for (size_t lag = 0; lag + piece.size() < sound.size(); ++lag) {
    double product = 0;
    for (size_t i = 0; i < piece.size(); ++i) product += static_cast<float>(piece[i]) * sound[lag + i];
    const double likeness = product / std::sqrt(pieceEnergy * soundEnergy + 1);
    if (likeness > best.likeness) best = {static_cast<int>(lag), likeness};
    soundEnergy += double{1} * sound[lag + piece.size()] * sound[lag + piece.size()];
    soundEnergy -= double{1} * sound[lag] * sound[lag];
  }
  return best;
}

}  // namespace

Reception compare(const Sound& speech, const Sound& heard, double headStartMs) {
  constexpr double kPieceMs = 100;
  constexpr double kLongestDelayMs = 1500;
  constexpr double kUsualDelayMs = 400;
  constexpr double kLearningMs = 500;
  constexpr double kLike = 0.5;
  constexpr double kSpeechLevel = 300;
  const auto samples = [&](double ms) { return static_cast<long>(ms * speech.sampleRate / 1000); };
  const long length = samples(kPieceMs);
  std::vector<double> delays;
  int said = 0;
  // The beginning is left out: the jitter buffer learns the network there.
  for (long at = samples(kLearningMs); at + length < static_cast<long>(speech.samples.size()); at += length) {
    const auto piece = std::span(speech.samples).subspan(at, length);
    const long from = at - samples(headStartMs);
    const long to = std::min<long>(from + samples(kLongestDelayMs) + length, heard.samples.size());
    // What was said just before the end may still have been on its way.
    if (from < 0 || to < from + samples(kUsualDelayMs) + length) continue;
    if (std::sqrt(energy(piece) / length) < kSpeechLevel) continue;
    ++said;
    const Match match = find(piece, std::span(heard.samples).subspan(from, to - from));
    if (match.likeness > kLike) delays.push_back(match.lag * 1000.0 / speech.sampleRate);
  }
  if (delays.empty()) return {};
  std::nth_element(delays.begin(), delays.begin() + delays.size() / 2, delays.end());
  return {.delayMs = delays[delays.size() / 2], .arrivedShare = static_cast<double>(delays.size()) / said};
}
