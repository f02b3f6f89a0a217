#include "testing/instruments/voice_judge.h"

#include <algorithm>
#include <cmath>

namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;

double energy(std::span<const int16_t> sound) {
  double sum = 0;
  for (int16_t sample : sound) sum += double{1} * sample * sample;
  return sum;
}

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

}  // namespace

Reception compare(const Sound& speech, std::span<const CallClock::time_point> saidAt,
                  const Recording& heard) {
  constexpr auto kLongestDelay = 3000ms;  // on a narrow line a broadcast may be that late
  constexpr auto kLearning = 500ms;
  constexpr size_t kEnoughPieces = 120;
  constexpr double kLike = 0.5;
  // Quieter sounds, such as an "s", may arrive whole and yet in another shape: codecs and noise suppression
  // keep only that of the louder ones.
  const double loudEnough = levelOf(speech.samples);
  std::vector<double> delays;
  std::vector<CallClock::time_point> missed;
  // The beginning is left out: the jitter buffer learns the network there.
  for (size_t i = kLearning / kPieceOfSpeech; i < saidAt.size(); i += 1 + saidAt.size() / kEnoughPieces) {
    const std::vector<int16_t> piece = pieceOf(speech, i);
    if (levelOf(piece) < loudEnough) continue;
    const size_t from = sampleAt(heard, saidAt[i]);
    const size_t to = sampleAt(heard, saidAt[i] + kPieceOfSpeech + kLongestDelay);
    const Match match = to - from < piece.size()
                            ? Match()
                            : find(piece, std::span(heard.sound.samples).subspan(from, to - from));
    if (match.likeness > kLike)
      delays.push_back(Milliseconds(timeOf(heard, from + match.lag) - saidAt[i]).count());
    else
      missed.push_back(saidAt[i]);
  }
  if (delays.empty()) return {};
  std::nth_element(delays.begin(), delays.begin() + delays.size() / 2, delays.end());
  const double delayMs = delays[delays.size() / 2];
  // What was said just before the end was still on its way, and one leaves a little before the other.
  const Milliseconds lastWords = kPieceOfSpeech + Milliseconds(delayMs) + 200ms;
  std::erase_if(missed, [&](CallClock::time_point time) {
    return sampleAt(heard, time + std::chrono::round<CallClock::duration>(lastWords)) ==
           heard.sound.samples.size();
  });
  const auto arrived = static_cast<double>(delays.size());
  return {.delayMs = delayMs, .arrivedShare = arrived / (arrived + static_cast<double>(missed.size()))};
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
