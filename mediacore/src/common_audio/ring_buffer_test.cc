#include "common_audio/ring_buffer.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <vector>

#include "common_audio/audio_ring_buffer.h"

namespace {

TEST(RingBuffer, PointsIntoItselfUnlessTheDataWrap) {
  const int data[] = {1, 2, 3, 4, 5, 6};
  int out[4] = {};
  void* at = nullptr;
  RingBuffer* const buffer = Vrtc_CreateBuffer(4, sizeof(int));
  Vrtc_InitBuffer(buffer);
  EXPECT_EQ(Vrtc_WriteBuffer(buffer, data, 6), 4u);
  EXPECT_EQ(Vrtc_ReadBuffer(buffer, &at, out, 3), 3u);
  EXPECT_NE(at, out);
  EXPECT_EQ(static_cast<int*>(at)[2], 3);
  EXPECT_EQ(Vrtc_WriteBuffer(buffer, data, 2), 2u);
  EXPECT_EQ(Vrtc_ReadBuffer(buffer, &at, out, 3), 3u);
  EXPECT_EQ(at, out);
  EXPECT_EQ(out[0], 4);
  EXPECT_EQ(out[2], 2);
  Vrtc_FreeBuffer(buffer);
}

TEST(RingBuffer, BehavesAsAQueueInAnyOrderOfCalls) {
  constexpr int kCapacity = 7;
  RingBuffer* const buffer = Vrtc_CreateBuffer(kCapacity, sizeof(int));
  Vrtc_InitBuffer(buffer);
  std::deque<int> queue;
  std::deque<int> past(kCapacity, 0);  // what a negative move brings back: the last values written and read
  std::mt19937 random(1);
  int next = 1;
  for (int round = 0; round < 10000; ++round) {
    const int count = static_cast<int>(random() % (kCapacity + 2));
    const int free_space = kCapacity - static_cast<int>(queue.size());
    if (random() % 3 == 0) {
      std::vector<int> data(count);
      for (int& value : data) value = next++;
      const int written = std::min(count, free_space);
      ASSERT_EQ(Vrtc_WriteBuffer(buffer, data.data(), count), static_cast<size_t>(written));
      queue.insert(queue.end(), data.begin(), data.begin() + written);
      past.erase(past.begin(), past.begin() + written);
    } else if (random() % 2 == 0) {
      std::vector<int> data(count + 1);
      const size_t read = Vrtc_ReadBuffer(buffer, nullptr, data.data(), count);
      ASSERT_EQ(read, std::min<size_t>(count, queue.size()));
      for (size_t i = 0; i < read; ++i) {
        ASSERT_EQ(data[i], queue.front());
        past.push_back(queue.front());
        queue.pop_front();
      }
    } else {
      const int back = std::min(count, free_space);
      ASSERT_EQ(Vrtc_MoveReadPtr(buffer, -count), -back);
      for (int i = 0; i < back; ++i) {
        queue.push_front(past.back());
        past.pop_back();
      }
    }
    ASSERT_EQ(Vrtc_available_read(buffer), queue.size());
    ASSERT_EQ(Vrtc_available_write(buffer), kCapacity - queue.size());
  }
  Vrtc_FreeBuffer(buffer);
}

TEST(RingBuffer, RefusesNothing) {
  EXPECT_EQ(Vrtc_CreateBuffer(0, 4), nullptr);
  EXPECT_EQ(Vrtc_InitBuffer(nullptr), -1);
  EXPECT_EQ(Vrtc_available_write(nullptr), 0u);
}

TEST(AudioRingBufferDeathTest, StopsWhenFramesAreMissing) {
  VoctaRTC::AudioRingBuffer buffer(2, 4);
  const float samples[4] = {1, 2, 3, 4};
  const float* const channels[] = {samples, samples};
  buffer.Write(channels, 2, 3);
  buffer.MoveReadPositionForward(1);
  EXPECT_EQ(buffer.ReadFramesAvailable(), 2u);
  EXPECT_DEATH(buffer.Write(channels, 2, 3), "written == frames");
  EXPECT_DEATH(buffer.MoveReadPositionBackward(3), "moved == frames");
}

}  // namespace
