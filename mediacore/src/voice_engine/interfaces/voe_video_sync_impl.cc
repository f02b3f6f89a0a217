#include "voice_engine/interfaces/voe_video_sync_impl.h"

#include <mutex>

namespace VoctaRTC {
namespace {

// A device that reports more than this is wrong.
constexpr int kSuspectDelayMs = 600;
constexpr int kImpossibleDelayMs = 2000;
constexpr int kAssumedDelayMs = 200;

}  // namespace

int VoEVideoSyncImpl::GetPlayoutBufferSize(int& buffer_ms) {
  shared_.AddTrace(kTraceApiCall, "GetPlayoutBufferSize(bufferMs=?)");
  if (!shared_.RequireInit("GetPlayoutBufferSize")) return -1;
  AudioDeviceModule::BufferType type = AudioDeviceModule::kFixedBufferSize;
  uint16_t size_ms = 0;
  if (shared_.device->PlayoutBuffer(&type, &size_ms) != 0) {
    return shared_.Fail(kDeviceModuleError, "GetPlayoutBufferSize() failed to read buffer size");
  }
  buffer_ms = size_ms;
  shared_.AddTrace(kTraceInfo, "GetPlayoutBufferSize() => bufferMs=%d", buffer_ms);
  return 0;
}

int VoEVideoSyncImpl::SetMinimumPlayoutDelay(uint32_t uid, int delay_ms) {
  shared_.AddTrace(kTraceApiCall, "SetMinimumPlayoutDelay(uid=%d, delayMs=%d)", uid, delay_ms);
  if (!shared_.RequireInit("SetMinimumPlayoutDelay")) return -1;
  return shared_.mixer.SetMinimumPlayoutDelay(uid, delay_ms);
}

int VoEVideoSyncImpl::SetInitialPlayoutDelay(uint32_t uid, int delay_ms) {
  shared_.AddTrace(kTraceApiCall, "SetInitialPlayoutDelay(uid=%d, delay_ms=%d)", uid, delay_ms);
  if (!shared_.RequireInit("SetInitialPlayoutDelay")) return -1;
  return shared_.mixer.SetInitialPlayoutDelay(uid, delay_ms);
}

int VoEVideoSyncImpl::GetDelayEstimate(uint32_t uid, int* jitter_delay_ms, int* playout_delay_ms) {
  shared_.AddTrace(kTraceDebugInfo, "GetDelayEstimate(uid=%d, delayMs=?)", uid);
  // The video engine asks on a thread of its own, also while the voice engine restarts.
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.RequireInit("GetDelayEstimate")) return -1;
  uint16_t device_delay_ms = 0;
  shared_.device->PlayoutDelay(&device_delay_ms);
  if (device_delay_ms >= kSuspectDelayMs) {
    shared_.AddTrace(kTraceWarning,
                     "GetDelayEstimate(uid=%d) too big audio playout buffer delay(%u), something wrong?", uid,
                     device_delay_ms);
  }
  if (playout_delay_ms != nullptr) {
    int codec_delay_ms = 0;
    shared_.mixer.GetCodecDelayMs(uid, codec_delay_ms);
    *playout_delay_ms =
        codec_delay_ms + (device_delay_ms < kImpossibleDelayMs ? device_delay_ms : kAssumedDelayMs);
  }
  shared_.mixer.GetJitterBufferDelayMs(uid, *jitter_delay_ms);
  return 0;
}

int VoEVideoSyncImpl::GetLeastRequiredDelayMs(uint32_t uid) {
  shared_.AddTrace(kTraceApiCall, "GetLeastRequiredDelayMS(uid=%d)", uid);
  shared_.RequireInit("GetLeastRequiredDelayMs");
  return -1;
}

int VoEVideoSyncImpl::SetInitTimestamp(uint32_t uid, uint32_t timestamp) {
  shared_.AddTrace(kTraceApiCall, "SetInitTimestamp(uid=%d, timestamp=%lu)", uid,
                   static_cast<unsigned long>(timestamp));
  shared_.RequireInit("SetInitTimestamp");
  return -1;
}

int VoEVideoSyncImpl::SetInitSequenceNumber(uint32_t uid, int16_t sequence_number) {
  shared_.AddTrace(kTraceApiCall, "SetInitSequenceNumber(uid=%d, sequenceNumber=%hd)", uid, sequence_number);
  shared_.RequireInit("SetInitSequenceNumber");
  return -1;
}

int VoEVideoSyncImpl::GetPlayoutTimestamp(uint32_t uid, uint32_t& timestamp) {
  shared_.AddTrace(kTraceApiCall, "GetPlayoutTimestamp(uid=%d, timestamp=?)", uid);
  if (!shared_.RequireInit("GetPlayoutTimestamp")) return -1;
  return shared_.mixer.GetPlayoutTimestampNir(uid, timestamp);
}

int VoEVideoSyncImpl::GetNTP(uint32_t uid, uint32_t& seconds, uint32_t& fraction) {
  shared_.AddTrace(kTraceApiCall, "GetNTP(uid=%d)", uid);
  if (!shared_.RequireInit("GetNTP")) return -1;
  return shared_.mixer.GetNTP(uid, seconds, fraction);
}

int VoEVideoSyncImpl::GetLastReceivedTimestamp(uint32_t uid, uint32_t& timestamp) {
  shared_.AddTrace(kTraceApiCall, "GetLastReceivedTimestamp(uid=%d)", uid);
  if (!shared_.RequireInit("GetLastReceivedTimestamp")) return -1;
  return shared_.mixer.GetLastReceivedTimestamp(uid, timestamp);
}

int VoEVideoSyncImpl::GetLastReceivedTimeMs(uint32_t uid, int64_t& time_ms) {
  shared_.AddTrace(kTraceApiCall, "GetLastReceivedTimeMs(uid=%d)", uid);
  if (!shared_.RequireInit("GetLastReceivedTimeMs")) return -1;
  return shared_.mixer.GetLastReceivedTimeMs(uid, time_ms);
}

}  // namespace VoctaRTC
