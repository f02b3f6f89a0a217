#pragma once

#include <atomic>

#include "mediacore/engine_events.h"

namespace vocta::media {

// The process's one record. Each field is stored by one thread at a time; any thread may copy the record.
ChatEngineEventData& GetEngineEventData();

// Stores a field of the record.
inline void StoreEvent(int32_t& field, int32_t value) {
  std::atomic_ref(field).store(value, std::memory_order_relaxed);
}

// Field by field, while the engine runs on.
ChatEngineEventData CopyEngineEventData();

}  // namespace vocta::media
