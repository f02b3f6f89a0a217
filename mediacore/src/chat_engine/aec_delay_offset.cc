#include "chat_engine/aec_delay_offset.h"

#include <algorithm>
#include <iterator>

namespace vocta::media {
namespace {

struct Device {
  int magicId;
  int delayMs;
  int openslDelayMs;
};

// Measured: a fixed table of the tuning, which follows no rule. Desktop devices tell their delay themselves.
constexpr Device kDevices[] = {
    {1, 80, 124},     {2, 188, 128},  {6, 210, 280},  {7, 210, 280},   {8, 272, 342},
    {20, 216, 216},   {22, 180, 180}, {31, 180, 180}, {124, 252, 248}, {990, 182, 182},
    {3001, 140, 140}, {3002, 84, 84}, {3003, 48, 48},
};

}  // namespace

int aecDelayOffset(int magicId, bool usesOpensl) {
  const Device* const device = std::ranges::find(kDevices, magicId, &Device::magicId);
  if (device == std::end(kDevices)) return 0;
  return usesOpensl ? device->openslDelayMs : device->delayMs;
}

}  // namespace vocta::media
