/*
 * Checks compare() against speech whose loss and delay are known: hear() blanks random stretches
 * of a recording, stamps its blocks 200 ms late and asks for the verdict.
 */
#include "testing/instruments/voice_judge.h"

#include <gtest/gtest.h>

#include <random>

#include "testing/source_tree/source_tree.h"

namespace {

using namespace std::chrono_literals;

// Every second sample is enough to recognise speech, and the search takes a quarter of the time.
Sound readSpeech() {
  const Sound whole = readWavFile(InSourceTree("testing/sounds/first.wav"));
  Sound half{.sampleRate = whole.sampleRate / 2};
  for (size_t i = 0; i < whole.samples.size(); i += 2) half.samples.push_back(whole.samples[i]);
  return half;
}

// Lost pieces leave silence, and the others come 200 ms late.
Reception hear(const Sound& speech, double lostShare, std::chrono::milliseconds lostPiece) {
  const CallClock::time_point start{1h};
  Recording heard{.sound = speech};
  std::mt19937 random(1);
  std::bernoulli_distribution isLost(lostShare);
  bool silent = false;
  for (size_t i = 0; i < speech.samples.size(); ++i) {
    // One draw decides about a whole stretch: 60 ms are 480 samples at 8000 Hz.
    if (i % (speech.sampleRate * lostPiece / 1s) == 0) silent = isLost(random);
    if (silent) heard.sound.samples[i] = 0;
    if (i % (speech.sampleRate * 10ms / 1s) == 0)
      heard.blocks.push_back({i, start + 200ms + CallClock::duration(1s) * i / speech.sampleRate});
  }
  std::vector<CallClock::time_point> saidAt;
  // Only whole pieces get a time; a shorter rest at the end is left out.
  for (size_t i = 0; i < speech.samples.size() / (speech.sampleRate * kPieceOfSpeech / 1s); ++i)
    saidAt.push_back(start + i * kPieceOfSpeech);
  return compare(speech, saidAt, heard);
}

TEST(VoiceJudge, TellsHowMuchOfTheSpeechArrives) {
  const Sound speech = readSpeech();
  const Reception whole = hear(speech, 0, 20ms);
  EXPECT_NEAR(whole.delayMs, 200, 1);
  EXPECT_EQ(whole.arrivedShare, 1);
  // Gaps of 60 ms are shorter than a piece of 100 ms, gaps of 600 ms swallow several; both should
  // count as about half lost, within what chance allows.
  for (const auto lostPiece : {60ms, 600ms})
    EXPECT_NEAR(hear(speech, 0.5, lostPiece).arrivedShare, 0.5, 0.15) << lostPiece.count();
}

}  // namespace
