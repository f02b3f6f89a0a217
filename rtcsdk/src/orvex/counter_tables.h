#pragma once

#include <cstdint>
#include <span>

#include "context/report_counters.h"

// An id is what a report calls a counter. A counter is sent while "rtc.report_level" is at least its level.
namespace vocta::rtc {

struct CounterReportRow {
  counter::Slot slot;
  uint8_t id;
  uint8_t level;
};

// The slots that the periodic report sends, in its order.
std::span<const CounterReportRow> counterReportTable();

// Returns the level of a counter that comes with an event.
int32_t reportLevelOf(int32_t id);

}  // namespace vocta::rtc
