#include "voice_engine/engine_event_data.h"

#include <array>
#include <bit>

namespace vocta::media {
namespace {

using Fields = std::array<int32_t, sizeof(ChatEngineEventData) / sizeof(int32_t)>;

}  // namespace

ChatEngineEventData& GetEngineEventData() {
  static constinit ChatEngineEventData data;
  return data;
}

ChatEngineEventData CopyEngineEventData() {
  Fields copy;
  int32_t* const fields = reinterpret_cast<int32_t*>(&GetEngineEventData());
  for (size_t i = 0; i < copy.size(); ++i) {
    copy[i] = std::atomic_ref(fields[i]).load(std::memory_order_relaxed);
  }
  return std::bit_cast<ChatEngineEventData>(copy);
}

}  // namespace vocta::media
