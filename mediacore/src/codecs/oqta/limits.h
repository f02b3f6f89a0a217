#pragma once

// Sizes that the coder's two sides and its tables share.
namespace oqta {

inline constexpr int kFrameMs = 20;
inline constexpr int kSubframes = 4;
inline constexpr int kSubframeMs = kFrameMs / kSubframes;
// A frame at 32 kHz. The coded rates end at 24 kHz; the split-band layer lends these buffers.
inline constexpr int kMaxFrameLength = 640;
inline constexpr int kMaxSubframeLength = kMaxFrameLength / kSubframes;
inline constexpr int kMaxFramesPerPacket = 5;
inline constexpr int kMaxRangeCodedBytes = 1024;

inline constexpr int kMinLpcOrder = 10;
inline constexpr int kMaxLpcOrder = 16;
inline constexpr int kLtpOrder = 5;

inline constexpr int kMinPitchLagMs = 2;
inline constexpr int kMaxPitchLagMs = 18;

inline constexpr int kMaxNlsfStages = 10;
inline constexpr int kMaxNlsfStageVectors = 128;
inline constexpr int kMaxNlsfSurvivors = 16;

enum SignalType { kVoiced = 0, kUnvoiced = 1 };

// What follows a frame in its packet.
enum FrameTermination {
  kLastFrame = 0,
  kMoreFrames = 1,
  // The last frame; a copy of the previous packet (or of the one before that) at a lower rate follows.
  kRedundancyOfPrevious = 2,
  kRedundancyOfSecondPrevious = 3,
};

}  // namespace oqta
