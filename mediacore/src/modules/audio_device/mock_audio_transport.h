#pragma once

#include <gmock/gmock.h>

#include "modules/audio_device/audio_device_module.h"

namespace VoctaRTC {

class MockAudioTransport : public AudioTransport {
 public:
  MOCK_METHOD(int32_t, RecordedDataIsAvailable,
              (const int16_t*, uint32_t, uint8_t, uint8_t, uint32_t, uint32_t, int32_t, uint32_t, bool,
               uint32_t&),
              (override));
  MOCK_METHOD(int32_t, NeedMorePlayData, (uint32_t, uint8_t, uint8_t, uint32_t, int16_t*, uint32_t&),
              (override));
  MOCK_METHOD(int32_t, LoopbackDataIsAvailable, (const int16_t*, uint32_t, uint8_t, uint8_t, uint32_t),
              (override));
};

}  // namespace VoctaRTC
