#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace VoctaRTC {

// Writes RTP and RTCP packets into a file of the rtpdump format. Results are 0 or -1. Callable from any
// thread.
class RtpDump {
 public:
  static std::unique_ptr<RtpDump> CreateRtpDump();
  static void DestroyRtpDump(std::unique_ptr<RtpDump> dump) {}

  virtual ~RtpDump() = default;
  // Ends a running dump and begins an empty file.
  virtual int32_t Start(const char* file_name) = 0;
  virtual int32_t Stop() = 0;
  virtual bool IsActive() const = 0;
  // Succeeds without writing while no dump runs.
  virtual int32_t DumpPacket(std::span<const uint8_t> packet) = 0;
};

}  // namespace VoctaRTC
