#pragma once

#include <atomic>
#include <cstdint>

// How video is sent and received, for the whole process. The video engine sets these; the transport and the
// codecs read them on their own threads.
namespace VoctaRTC {

// True: the evp transport, with its packet FEC and back channel. False: standard RTP.
inline std::atomic<bool> g_tv_fec = true;

// The profile's keys of the same names, as they were when the video engine was initialised. The transport was
// chosen with them, and stays when the profile changes during a call ("che.profile").
inline std::atomic<int32_t> gApplicationMode = 0;
inline std::atomic<int32_t> gVideoStreamType = 0;

inline constexpr int32_t kApplicationModeLive = 1;
inline bool IsLiveBroadcasting() { return gApplicationMode == kApplicationModeLive; }

// How this device and the other side reach the network.
inline constexpr int32_t kNetwork2G = 3;
inline constexpr int32_t kNetwork3G = 4;
inline constexpr int32_t kNetwork4G = 5;
inline std::atomic<int32_t> gLocalNetworkType = 2;
inline std::atomic<int32_t> gRemoteNetworkType = 2;

// How the application's views are turned: 1 upright, 2 upside down, 3 and 4 on their sides; -1 not told.
inline std::atomic<int32_t> gBarOrientation = -1;

}  // namespace VoctaRTC
