/*
 * Compares AudioVector with a deque over thousands of random operations, then checks one
 * cross-fade by its numbers. The SyncBuffer tests follow a buffer of 10 samples per channel
 * through insertions that push samples out, and watch its length, its place of playback and its
 * DTMF index. The samples count upwards, so that each value shows where it came from.
 */
#include "modules/audio_coding/neteq/buffers/audio_vector.h"

#include <gmock/gmock.h>

#include <deque>
#include <random>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"

namespace VoctaRTC {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Random operations, the same on a deque.
TEST(AudioVectorTest, HoldsWhatWasPutIn) {
  std::mt19937 random(1);
  AudioVector vector;
  std::deque<int16_t> model;
  for (int step = 0; step < 3000; ++step) {
    std::vector<int16_t> samples(random() % 40);
    for (int16_t& sample : samples) sample = static_cast<int16_t>(random());
    const size_t position = random() % 100;
    // The vector takes positions beyond its end as the end, whereas the deque's iterators must
    // stay within it.
    const size_t clamped = std::min(position, model.size());
    // Three of the seven cases insert and three remove, with both 5 and 6 popping from the front,
    // so the vector shrinks as often as it grows.
    switch (random() % 7) {
      case 0:
        vector.PushBack(samples);
        model.insert(model.end(), samples.begin(), samples.end());
        break;
      case 1:
        vector.InsertAt(samples, position);
        model.insert(model.begin() + clamped, samples.begin(), samples.end());
        break;
      case 2:
        vector.InsertZerosAt(samples.size(), position);
        model.insert(model.begin() + clamped, samples.size(), 0);
        break;
      case 3:
        vector.OverwriteAt(samples, position);
        // Overwriting lengthens the contents when it reaches past the end, but never shortens
        // them.
        model.resize(std::max(model.size(), clamped + samples.size()));
        std::copy(samples.begin(), samples.end(), model.begin() + clamped);
        break;
      case 4:
        vector.PopBack(samples.size());
        model.resize(model.size() - std::min(model.size(), samples.size()));
        break;
      default:
        vector.PopFront(samples.size());
        model.erase(model.begin(), model.begin() + std::min(model.size(), samples.size()));
    }
    ASSERT_THAT(vector.Samples(), ElementsAreArray(model)) << step;
  }
}

TEST(AudioVectorTest, CrossFadesNoMoreThanThereIs) {
  const std::vector<int16_t> kOld = {1000, 1000, 1000};
  const std::vector<int16_t> kNew = {0, 0, 0, 0};
  AudioVector vector;
  vector.PushBack(kOld);
  // The fade is cut to the 3 old samples. They keep 3/4, 1/2 and 1/4 of 1000, and the fourth new
  // sample is appended as it is.
  vector.CrossFade(kNew, 10);
  EXPECT_THAT(vector.Samples(), ElementsAre(750, 500, 250, 0));
}

std::vector<int16_t> Count(int from, int length) {
  std::vector<int16_t> samples(length);
  for (int i = 0; i < length; ++i) samples[i] = static_cast<int16_t>(from + i);
  return samples;
}

std::vector<int16_t> Play(SyncBuffer& buffer, size_t length) {
  std::vector<int16_t> played(length * buffer.Channels());
  // Cutting the result to what was delivered lets the tests see when less came than was asked for.
  played.resize(buffer.GetNextAudioInterleaved(length, played.data()) * buffer.Channels());
  return played;
}

TEST(SyncBufferTest, KeepsItsLengthAndItsPlace) {
  SyncBuffer buffer(2, 10);
  // The zeros a new buffer starts with count as already played.
  EXPECT_EQ(buffer.FutureLength(), 0U);
  // The 8 values are 4 samples for each of two channels, and as many old ones drop out at the
  // front.
  buffer.PushBackInterleaved(Count(1, 8));
  EXPECT_EQ(buffer.Size(), 10U);
  EXPECT_EQ(buffer.FutureLength(), 4U);
  EXPECT_THAT(Play(buffer, 1), ElementsAre(1, 2));

  // Zeros take the place of the newest samples.
  buffer.InsertZerosAtIndex(1, 0);
  EXPECT_EQ(buffer.Size(), 10U);
  // Only two pairs are left of the five asked for: the inserted zero has pushed out 7 and 8, and
  // the place of playback has moved along with its samples.
  EXPECT_THAT(Play(buffer, 5), ElementsAre(3, 4, 5, 6));

  AudioMultiVector more(2);
  more.PushBackInterleaved(Count(50, 30));
  buffer.PushBack(more);  // more than it holds
  EXPECT_EQ(buffer.Size(), 10U);
  // Of the 15 pairs only the last 10 fit, so the first five, 50 to 59, are gone.
  EXPECT_THAT(Play(buffer, 2), ElementsAre(60, 61, 62, 63));
  buffer.ReplaceAtIndex(more, 9);  // doesn't grow it
  EXPECT_EQ(buffer.Size(), 10U);
  // Only the first pair, 50 and 51, fits at the last position.
  EXPECT_EQ(buffer[1][9], 51);
}

TEST(SyncBufferTest, TheDtmfIndexMovesAlong) {
  SyncBuffer buffer(1, 10);
  buffer.InsertZerosAtIndex(3, 0);
  EXPECT_EQ(buffer.dtmf_index(), 0U);
  buffer.set_dtmf_index(20);
  buffer.PushBackInterleaved(Count(0, 4));
  // The index of 20 was limited to the buffer's length of 10, and the 4 new samples move it back
  // to 6.
  EXPECT_EQ(buffer.dtmf_index(), 6U);
  buffer.InsertZerosAtIndex(2, 6);
  // Zeros inserted exactly at the index push it back, too.
  EXPECT_EQ(buffer.dtmf_index(), 8U);
}

}  // namespace
}  // namespace VoctaRTC
