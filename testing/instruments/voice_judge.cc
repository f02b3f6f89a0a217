#include "testing/instruments/voice_judge.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;

double energy(std::span<const int16_t> sound) {
  double sum = 0;
  for (int16_t sample : sound) sum += double{1} * sample * sample;
  return sum;
}

double product(std::span<const int16_t> sound, std::span<const int16_t> other) {
#pragma clang fp reassociate(on)  // several samples at once
  float sum = 0;
  for (size_t i = 0; i < sound.size(); ++i) sum += static_cast<float>(sound[i]) * other[i];
  return sum;
}

// 1 for the same sound, whatever its level.
double likeness(std::span<const int16_t> sound, std::span<const int16_t> other) {
  return product(sound, other) / std::sqrt(energy(sound) * energy(other) + 1);
}

struct Match {
  size_t lag = 0;
  double likeness = 0;
};

// The place in `sound` where `piece` fits best.
Match find(std::span<const int16_t> piece, std::span<const int16_t> sound) {
  const double pieceEnergy = energy(piece);
  double soundEnergy = energy(sound.first(piece.size()));
  Match best;
  for (size_t lag = 0; lag + piece.size() < sound.size(); ++lag) {
    const double likeness = product(piece, sound.subspan(lag)) / std::sqrt(pieceEnergy * soundEnergy + 1);
    if (likeness > best.likeness) best = {lag, likeness};
    soundEnergy += double{1} * sound[lag + piece.size()] * sound[lag + piece.size()];
    soundEnergy -= double{1} * sound[lag] * sound[lag];
  }
  return best;
}

// The first sample of the first block that was heard at `time` or later.
size_t sampleAt(const Recording& heard, CallClock::time_point time) {
  const auto block = std::ranges::lower_bound(heard.blocks, time, {}, &Recording::Block::time);
  return block == heard.blocks.end() ? heard.sound.samples.size() : block->start;
}

CallClock::time_point timeOf(const Recording& heard, size_t sample) {
  const auto block = std::ranges::upper_bound(heard.blocks, sample, {}, &Recording::Block::start) - 1;
  return block->time + CallClock::duration(1s) * (sample - block->start) / heard.sound.sampleRate;
}

std::vector<int16_t> pieceOf(const Sound& speech, size_t number) {
  std::vector<int16_t> piece(speech.sampleRate * kPieceOfSpeech / 1s);
  size_t at = number * piece.size();
  for (int16_t& sample : piece) sample = speech.samples[at++ % speech.samples.size()];
  return piece;
}

// A piece is recognised by any part of it that has arrived, so its middle tells whether it has.
std::span<const int16_t> middleOf(std::span<const int16_t> piece) {
  return piece.subspan(piece.size() * 2 / 5, piece.size() / 5);
}

// Nothing when the piece isn't among what was heard so long after it was said.
std::optional<Milliseconds> delayOf(std::span<const int16_t> piece, CallClock::time_point saidAt,
                                    const Recording& heard, Milliseconds shortest, Milliseconds longest) {
  constexpr double kLike = 0.5;
  constexpr double kMiddleLike = 0.3;
  const auto after = [&](Milliseconds delay) {
    return sampleAt(heard, saidAt + std::chrono::round<CallClock::duration>(delay));
  };
  const size_t from = after(std::max<Milliseconds>(shortest, 0ms));
  const size_t to = after(longest + kPieceOfSpeech);
  if (to - from < piece.size()) return std::nullopt;
  const std::span<const int16_t> sound = std::span(heard.sound.samples).subspan(from, to - from);
  const Match match = find(piece, sound);
  const std::span<const int16_t> there = sound.subspan(match.lag, piece.size());
  if (match.likeness < kLike || likeness(middleOf(piece), middleOf(there)) < kMiddleLike) return std::nullopt;
  return timeOf(heard, from + match.lag) - saidAt;
}

}  // namespace

Reception compare(const Sound& speech, std::span<const CallClock::time_point> saidAt,
                  const Recording& heard) {
  constexpr Milliseconds kLongestDelay = 3000ms;  // on a narrow line a broadcast may be that late
  constexpr Milliseconds kSameDelay = 150ms;
  constexpr auto kLearning = 500ms;
  // Quieter sounds, such as an "s", may arrive whole and yet in another shape: codecs and noise suppression
  // keep only that of the louder ones.
  const double loudEnough = levelOf(speech.samples);
  std::vector<Milliseconds> delays;
  std::vector<CallClock::time_point> missed;
  // The beginning is left out: the jitter buffer learns the network there.
  for (size_t i = kLearning / kPieceOfSpeech; i < saidAt.size(); ++i) {
    const std::vector<int16_t> piece = pieceOf(speech, i);
    if (levelOf(middleOf(piece)) < loudEnough) continue;
    // One vowel is like another: so the piece is first looked for about where the last one was, and only what
    // took as long as the piece before or after it has really arrived.
    const Milliseconds last = delays.empty() ? 0ms : delays.back();
    auto delay = delayOf(piece, saidAt[i], heard, last - kSameDelay, last + kSameDelay);
    if (!delay) delay = delayOf(piece, saidAt[i], heard, 0ms, kLongestDelay);
    if (delay)
      delays.push_back(*delay);
    else
      missed.push_back(saidAt[i]);
  }
  if (delays.empty()) return {};
  const auto areAlike = [&](size_t i, size_t j) {
    return j < delays.size() && std::chrono::abs(delays[i] - delays[j]) < kSameDelay;
  };
  double arrived = 0;
  for (size_t i = 0; i < delays.size(); ++i) arrived += areAlike(i, i - 1) || areAlike(i, i + 1);
  const auto found = static_cast<double>(delays.size());
  std::ranges::nth_element(delays, delays.begin() + delays.size() / 2);
  const Milliseconds delay = delays[delays.size() / 2];
  // What was said just before the end was still on its way, and one leaves a little before the other.
  const Milliseconds lastWords = kPieceOfSpeech + delay + 200ms;
  std::erase_if(missed, [&](CallClock::time_point time) {
    return sampleAt(heard, time + std::chrono::round<CallClock::duration>(lastWords)) ==
           heard.sound.samples.size();
  });
  return {.delayMs = delay.count(), .arrivedShare = arrived / (found + static_cast<double>(missed.size()))};
}

double levelOf(std::span<const int16_t> sound) {
  const double power = energy(sound) / static_cast<double>(sound.size() + 1);
  return 10 * std::log10((power + 1) / (32768.0 * 32768.0));
}

OwnEcho measureOwnEcho(const Sound& said, const Sound& heard, size_t turnStart, size_t turnEnd,
                       double roundTripMs) {
  constexpr double kFirst = 2;
  constexpr double kChange = 0.5;
  // No noise is, but an echo that doesn't die away: then it's never quiet.
  constexpr double kAsLoudAsSpeech = -10;
  const auto level = [](const Sound& sound, double fromSecond, double toSecond) {
    const auto at = [&](double second) {
      return static_cast<size_t>(std::clamp<double>(second * sound.sampleRate, 0, sound.samples.size()));
    };
    return levelOf(
        std::span(sound.samples).first(at(std::max(fromSecond, toSecond))).subspan(at(fromSecond)));
  };
  const auto seconds = [&](size_t samples) { return static_cast<double>(samples) / heard.sampleRate; };
  const double start = seconds(turnStart);
  const double end = seconds(turnEnd);
  const double restStart = start + kFirst + roundTripMs / 1000 + kChange;
  const double later = level(heard, restStart, end);
  const double quiet = level(heard, seconds(heard.samples.size()) - kChange, seconds(heard.samples.size()));
  const double laterDb = later - level(said, kFirst, end - start);
  return {.atFirstDb = level(heard, start + kChange, std::min(restStart, end)) - level(said, 0, kFirst),
          .laterDb = laterDb,
          .isAudible = laterDb > kAsLoudAsSpeech || (laterDb > -30 && later > quiet + 6)};
}
