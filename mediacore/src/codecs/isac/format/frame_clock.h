// Where an encoder stands in its packet, and the rules about packets that both encoders follow.
#pragma once

#include "codecs/isac/format/constants.h"

namespace isac {

struct FrameClock {
  bool at_packet_start() const { return gatheredSamples == 0 && halfIndex == 0; }
  bool in_first_half() const { return frameSamples == kLongFrameLength && halfIndex == 0; }

  // Counts 10 ms, and says whether they complete a frame. A packet keeps the length with which it began.
  bool AddBlock() {
    if (at_packet_start()) frameSamples = nextFrameSamples;
    gatheredSamples = (gatheredSamples + kBlockLength) % kFrameLength;
    return gatheredSamples == 0;
  }

  // The bytes that the stream may have after this frame.
  int PayloadLimit() const { return in_first_half() ? limit60 / 2 : PacketLimit() - kTerminationBytes; }
  int PacketLimit() const { return frameSamples == kLongFrameLength ? limit60 : limit30; }

  int gatheredSamples = 0;
  int halfIndex = 0;  // 1 while the second frame of a packet is due
  int16_t frameSamples = 0;
  int16_t nextFrameSamples = kFrameLength;
  bool enforceFrameSize = false;
  int limit30 = 200;  // bytes of a packet
  int limit60 = 400;
};

inline bool IsFrameSize(int ms) { return ms == 30 || ms == 60; }
inline bool IsWholePacket(int packet_samples, int frames) { return packet_samples == frames * kFrameLength; }
inline bool IsBandRate(double rate) { return rate >= kMinRate && rate <= kMaxRate; }

// Longer packets save headers on a thin link.
inline int16_t AdaptedFrameLength(double bottleneck, int16_t frame_samples) {
  if (frame_samples == kFrameLength && bottleneck < 18000) return kLongFrameLength;
  if (frame_samples == kLongFrameLength && bottleneck >= 27000) return kFrameLength;
  return frame_samples;
}

}  // namespace isac
