#include "common/data_stream_registry.h"

#include <gtest/gtest.h>

#include "common/clock.h"
#include "common/errors.h"

namespace vocta::rtc {
namespace {

uint64_t g_now = 0;

class DataStreamRegistryTest : public testing::Test {
 protected:
  DataStreamRegistryTest() {
    setSteadyClock([] { return g_now; });
  }
  ~DataStreamRegistryTest() override { setSteadyClock(nullptr); }

  int admit(uint16_t stream, size_t length = 1) { return registry.admit(stream, length, sequence); }

  DataStreamRegistry registry;
  uint32_t sequence = 0;
};

TEST_F(DataStreamRegistryTest, FiveStreamsUntilTheCallEnds) {
  EXPECT_EQ(registry.create(true, true), 0xC001);
  EXPECT_EQ(registry.create(false, false), 2);
  EXPECT_EQ(registry.create(true, false), 0x8003);
  EXPECT_EQ(registry.create(false, true), 0x4004);
  EXPECT_EQ(registry.create(false, false), 5);
  EXPECT_EQ(registry.create(false, false), 0);
  for (uint16_t unknown : {0x4001, 1, 0, 6}) EXPECT_EQ(admit(unknown), -kErrorInvalidArgument) << unknown;
  registry.reset();
  EXPECT_EQ(admit(2), -kErrorInvalidArgument);
  EXPECT_EQ(registry.create(false, false), 1);
}

TEST_F(DataStreamRegistryTest, ThirtyMessagesASecondOnEachStream) {
  const uint16_t stream = registry.create(false, false);
  const uint16_t other = registry.create(false, false);
  for (uint32_t i = 1; i <= 30; ++i, ++g_now) {
    EXPECT_EQ(admit(stream), 0);
    EXPECT_EQ(sequence, i);
  }
  EXPECT_EQ(admit(stream), -kErrorTooOften);
  EXPECT_EQ(admit(other), 0);
  EXPECT_EQ(sequence, 1u);
  g_now += 969;  // 999 ms after the first
  EXPECT_EQ(admit(stream), -kErrorTooOften);
  ++g_now;
  EXPECT_EQ(admit(stream), 0);
  EXPECT_EQ(sequence, 31u);
}

TEST_F(DataStreamRegistryTest, AllStreamsShareTheBytes) {
  const uint16_t stream = registry.create(false, false);
  const uint16_t other = registry.create(false, false);
  for (int i = 0; i < 6; ++i) EXPECT_EQ(admit(stream, 1024), 0);
  EXPECT_EQ(admit(other, 1), -kErrorStreamBytesExceeded);
  g_now += 1000;
  EXPECT_EQ(admit(other, 1024), 0);
}

}  // namespace
}  // namespace vocta::rtc
