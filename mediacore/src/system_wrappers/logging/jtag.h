#pragma once

#include <cstdint>
#include <span>
#include <string>

// Counters along the video pipeline, for a text report. Nothing is counted before the first report. Callable
// from any thread.
namespace VoctaRTC {

// Registers of the whole process. Sizes are width * 65536 + height.
enum JtagRegister : int {
  kJtagReqCameraSize = 120,
  kJtagReqCameraFps = 122,
  kJtagCameraSize = 124,
  kJtagLocalVideoMuted = 132,
  kJtagDisableLocalVidTx = 133,
  kJtagNoListener = 134,
  kJtagMyUid = 135,
  kJtagCamOutFrames = 2500,
  kJtagEncInFrames = 2501,
  kJtagEncOutFramesMaster = 2502,
  kJtagEncOutFramesSmall = 2503,
  kJtagToSendVPacksMaster = 2504,
  kJtagToSendVPacksSmall = 2505,
  kJtagSentVPacksMaster = 2506,
  kJtagSentVPacksSmall = 2507,
  kJtagSdkSentVPacksMaster = 2508,
  kJtagSdkSentVPacksSmall = 2509,
  kJtagVosTimeout = 3000,
};

void jtagEnable();
void jtagDisable();

void jtagLockedWriteRegister(int id, uint32_t value);
void jtagLockedIncreaseCounter(int id);

// 39 remote users have counters of their own; all others share one set. Each event of a user takes a free set
// for them, so allocating only brings that forward. User 0 is the local one.
void jtagAllocUserCounters(uint32_t uid);
void jtagReleaseUserCounters(uint32_t uid);

void jtagRecvVideoPacket(uint32_t uid, std::span<const uint8_t> rtp_packet);
void jtagDecoderInputOneFrame(uint32_t uid);
void jtagDecoderOutputOneFrame(uint32_t uid);
void jtagRenderInputOneFrame(uint32_t uid, int width, int height);
void jtagPrPProcessedOneFrame(int ms);

// Returns what was counted since the previous report. Counters start again; sizes, settings and users stay.
std::string jtagScan();

}  // namespace VoctaRTC
