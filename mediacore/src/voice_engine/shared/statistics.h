#pragma once

#include <atomic>
#include <cstdint>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

// Why an operation of the voice engine failed. What ChEBase::LastError returns.
enum VoiceError : int32_t {
  kNoError = 0,
  kFunctionNotSupported = 8003,
  kInvalidListNumber = 8004,
  kInvalidArgument = 8005,
  kNotInitialized = 8026,
  kInvalidPacket = 8032,
  kNoStereoPlayout = 8040,
  kInvalidOperation = 8088,  // something is registered already, or no longer
  kCpuLoadError = 8089,
  kDeviceSelectionError = 8090,
  kProcessingError = 8097,
  kCannotReadSendCodec = 8110,
  kCannotReadReceiveCodec = 8111,
  kAlreadyInitialized = 8112,
  kVolumeError = 9002,
  kNoMicrophone = 9004,
  kNoSpeaker = 9005,
  kCannotReadVolume = 9006,
  kProcessingInitFailed = 9009,
  kNoDeviceName = 9013,
  kCannotReadTimestamp = 9033,
  kDeviceInitFailed = 9034,
  kCodingInitFailed = 9035,
  kPlayoutUnavailable = 10001,
  kUnknownDeviceLayer = 10009,
  kRecordingUnavailable = 10010,
  kThreadError = 10011,
  kCodingModuleError = 10027,
  kDeviceModuleError = 10028,
  kCannotStopRecording = 10030,
  kCannotStopPlayout = 10031,
  kCodingCallbackError = 10032,
  kMixerError = 10035,
  kNoFileName = 10036,
};

// The engine's last error and whether it's initialised. Callable from any thread.
class Statistics {
 public:
  explicit Statistics(int32_t instance_id) : instance_id_(instance_id) {}

  void SetInitialized() { initialized_ = true; }
  void SetUnInitialized() { initialized_ = false; }
  bool Initialized() const { return initialized_; }

  // With a level the error is also traced.
  void SetLastError(int32_t error) { last_error_ = error; }
  void SetLastError(int32_t error, TraceLevel level);
  void SetLastError(int32_t error, TraceLevel level, const char* message);
  int32_t LastError() const;

 private:
  const int32_t instance_id_;
  std::atomic<int32_t> last_error_ = kNoError;
  std::atomic<bool> initialized_ = false;
};

}  // namespace VoctaRTC
