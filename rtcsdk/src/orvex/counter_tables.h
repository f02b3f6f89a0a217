#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Two numberings: a slot is a place in the array into which the modules of a call write what they measure; an
// id is what a report calls a counter. A counter is sent while "rtc.report_level" is at least its level.
namespace vocta::rtc {

constexpr size_t kCounterSlots = 107;

struct CounterReportRow {
  uint8_t slot;
  uint8_t id;
  uint8_t level;
};

// The slots that the periodic report sends, in its order.
std::span<const CounterReportRow> counterReportTable();

// Of a counter that comes with an event.
int32_t reportLevelOf(int32_t id);

}  // namespace vocta::rtc
