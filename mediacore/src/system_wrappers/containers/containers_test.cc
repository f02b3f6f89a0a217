// Buffers, pools and other containers.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "common_audio/audio_frame.h"
#include "system_wrappers/config.h"
#include "system_wrappers/containers/aligned_array.h"
#include "system_wrappers/containers/bit_buffer.h"
#include "system_wrappers/containers/byte_buffer_writer.h"
#include "system_wrappers/containers/list_wrapper.h"
#include "system_wrappers/containers/memory_pool.h"
#include "system_wrappers/containers/swap_queue.h"
#include "system_wrappers/sort.h"
#include "system_wrappers/threads/atomic32.h"

namespace VoctaRTC {
namespace {

// Starting at bit 3 shows that fields may cross byte borders. The 32 bits peeked there are
// 0x123456789A shifted right by 5, without its top 3 bits: 0x91A2B3C4.
TEST(BitBufferTest, ReadsAtAnyOffset) {
  const uint8_t bytes[] = {0x12, 0x34, 0x56, 0x78, 0x9A};
  BitBuffer buffer(bytes);
  uint32_t value;
  ASSERT_TRUE(buffer.ReadBits(&value, 3));
  EXPECT_EQ(value, 0u);
  ASSERT_TRUE(buffer.PeekBits(&value, 32));
  EXPECT_EQ(value, 0x91A2B3C4u);
  EXPECT_FALSE(buffer.PeekBits(&value, 33));
  // The cursor goes from bit 3 to bit 11. The last five bits of 0x34, 10100, are then read as
  // 0x14, which ends at bit 16 and leaves 24 bits. Both requests that follow need more than that,
  // so they must fail without moving the cursor.
  ASSERT_TRUE(buffer.ConsumeBytes(1));  // to bit 3 of the second byte
  ASSERT_TRUE(buffer.ReadBits(&value, 5));
  EXPECT_EQ(value, 0x14u);
  EXPECT_FALSE(buffer.ConsumeBytes(4));
  EXPECT_FALSE(buffer.ReadBits(&value, 25));
  EXPECT_EQ(buffer.RemainingBits(), 24u);
}

TEST(BitBufferTest, ExponentialGolomb) {
  // The fourth code, 00100, crosses into the second byte and ends at bit 12. The four zeros after
  // it have no 1 to end their prefix, so the last read fails and those 4 bits remain.
  const uint8_t codes[] = {0b1'010'011'0, 0b0100'0000};  // 0, 1, 2, 3, and a code that is cut off
  BitBuffer buffer(codes);
  for (uint32_t expected = 0; expected < 4; ++expected) {
    uint32_t value;
    ASSERT_TRUE(buffer.ReadExponentialGolomb(&value));
    EXPECT_EQ(value, expected);
  }
  uint32_t value;
  EXPECT_FALSE(buffer.ReadExponentialGolomb(&value));
  EXPECT_EQ(buffer.RemainingBits(), 4u);
}

TEST(ByteBufferWriterTest, GrowsAndKeepsItsBytes) {
  std::vector<uint8_t> bytes(5000);
  std::iota(bytes.begin(), bytes.end(), 0);
  ByteBufferWriter writer;
  writer.WriteBytes(bytes.data(), 10);
  writer.WriteBytes(bytes.data() + 10, 4990);
  // The second write needs 5000 bytes. Half as much again as 4096 is 6144, which is more, so that
  // becomes the capacity.
  EXPECT_EQ(writer.Capacity(), 6144u);
  EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), writer.Data(), writer.Data() + writer.Length()));
}

// T must be the element type that `type` stands for, since Sort sees only an untyped choice.
// Seeding with the type makes a failure repeatable, and the two counts cover an odd and an even
// length.
template <typename T>
void ExpectSorted(Type type) {
  std::minstd_rand random(type);
  for (const uint32_t count : {999, 1000}) {
    std::vector<T> values(count);
    // The generator's result is unsigned, so it's widened to int64_t before the subtraction; this
    // gives negative values too. Narrow types keep only the low bits, so 8-bit arrays are sure to
    // hold duplicates.
    for (T& value : values) value = static_cast<T>(static_cast<int64_t>(random()) - 1'000'000'000);
    std::vector<T> expected = values;
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(Sort(values.data(), count, type), 0);
    EXPECT_EQ(values, expected) << type;
  }
}

TEST(SortTest, SortsEveryType) {
  ExpectSorted<int8_t>(kInt8);
  ExpectSorted<uint8_t>(kUint8);
  ExpectSorted<int16_t>(kInt16);
  ExpectSorted<uint16_t>(kUint16);
  ExpectSorted<int32_t>(kInt32);
  ExpectSorted<uint32_t>(kUint32);
  ExpectSorted<int64_t>(kInt64);
  ExpectSorted<uint64_t>(kUint64);
  ExpectSorted<float>(kFloat32);
  ExpectSorted<double>(kFloat64);
  EXPECT_EQ(Sort(nullptr, 1, kInt8), -1);
}

TEST(AlignedDeathTest, RowsAreAlignedAndChecked) {
  // An alignment that isn't a power of two is refused, as is a size of 0 on the next line.
  EXPECT_EQ(AlignedMalloc(100, 24), nullptr);
  EXPECT_EQ(AlignedMalloc(0, 32), nullptr);
  EXPECT_EQ(GetRightAlign(uintptr_t{33}, 32), 64u);
  AlignedArray<float> array(3, 5, 64);
  // Five floats take 20 bytes, so the rows must be padded for each to start at a multiple of 64.
  for (int row = 0; row < 3; ++row) EXPECT_EQ(reinterpret_cast<uintptr_t>(array.Row(row)) % 64, 0u);
  // The expected text is a regular expression, hence the escaped parentheses.
  EXPECT_DEATH(array.Row(3), "Check failed: row < rows_ \\(3 vs. 3\\)");
  EXPECT_DEATH(AlignedArray<float>(1, 1, 0), "Check failed: alignment_ > 0");
}

TEST(MemoryPoolTest, ReusesTheOldestAndShrinks) {
  // Static, because the member functions of a local class can't use the function's automatic
  // variables.
  static int alive = 0;
  struct Counted {
    Counted() { ++alive; }
    ~Counted() { --alive; }
  };
  {
    MemoryPool<Counted> pool(2);
    std::vector<std::unique_ptr<Counted>> lent(8);
    // The pool starts with 2 objects and makes 2 more whenever it's empty, so lending 8 takes four
    // rounds and leaves none free.
    for (auto& object : lent) object = pool.PopMemory();
    EXPECT_EQ(alive, 8);
    Counted* const oldest = lent[0].get();
    for (auto& object : lent) EXPECT_EQ(pool.PushMemory(std::move(object)), 0);
    // The ring has 2 * 2 + 1 = 5 places. The first five objects returned fill it and the other
    // three are deleted.
    EXPECT_EQ(alive, 5);
    EXPECT_EQ(pool.PopMemory().get(), oldest);
    EXPECT_EQ(pool.PushMemory(nullptr), -1);
  }
  // Checked outside the block, after the pool has been destroyed with what it still held.
  EXPECT_EQ(alive, 0);
  EXPECT_EQ(MemoryPool<AudioFrame>(0).PopMemory(), nullptr);
}

TEST(SwapQueueTest, ExchangesContents) {
  SwapQueue<std::vector<float>> queue(2, std::vector<float>(4));
  std::vector<float> item = {1};
  EXPECT_TRUE(queue.Insert(&item));
  // The swap left the slot's prototype vector of 4 elements in `item`.
  EXPECT_EQ(item.size(), 4u);
  item = {2};
  EXPECT_TRUE(queue.Insert(&item));
  item = {3};
  // Both slots are taken, so the item must keep its own content.
  EXPECT_FALSE(queue.Insert(&item));
  EXPECT_EQ(item, std::vector<float>{3});
  EXPECT_TRUE(queue.Remove(&item));
  EXPECT_EQ(item, std::vector<float>{1});
  EXPECT_TRUE(queue.Remove(&item));
  EXPECT_EQ(item, std::vector<float>{2});
  EXPECT_FALSE(queue.Remove(&item));
}

TEST(ConfigTest, OptionsAreFoundByType) {
  Config config;
  // Comparing addresses shows that an option that isn't set yields the shared default object
  // itself, not a copy.
  EXPECT_EQ(&config.Get<std::string>(), &Config::default_value<std::string>());
  config.Set(std::make_unique<std::string>("set"));
  EXPECT_EQ(config.Get<std::string>(), "set");
  // Setting null takes the option away again, so Get falls back to the default.
  config.Set<std::string>(nullptr);
  EXPECT_EQ(config.Get<std::string>(), "");
}

TEST(ListWrapperTest, KeepsOrderWhileItemsGo) {
  // Only the addresses matter; the integers are never read.
  int items[3];
  ListWrapper list;
  list.PushBack(&items[1]);
  list.PushBack(&items[2]);
  list.PushFront(&items[0]);
  int* expected = items;
  for (ListItem* item = list.First(); item; item = list.Next(item)) EXPECT_EQ(item->GetItem(), expected++);
  // Erasing the middle item must join its two neighbours, which the next line checks by stepping
  // from the first to the last.
  EXPECT_EQ(list.Erase(list.Next(list.First())), 0);
  EXPECT_EQ(list.Next(list.First()), list.Last());
  while (!list.Empty()) list.Erase(list.Last());
  EXPECT_EQ(list.GetSize(), 0);
  EXPECT_EQ(list.Erase(nullptr), -1);
}

TEST(Atomic32Test, CompareExchange) {
  Atomic32 value(3);
  // The new value comes first, then the expected one: 3 matches and becomes 5, so the second call
  // finds no 3 and changes nothing.
  EXPECT_TRUE(value.CompareExchange(5, 3));
  EXPECT_FALSE(value.CompareExchange(7, 3));
  EXPECT_EQ(--value, 4);
}

}  // namespace
}  // namespace VoctaRTC
