#pragma once

#include <cstdint>

#include "common_audio/codec_inst.h"

namespace VoctaRTC {

// How readily a frame is taken for silence.
enum ACMVADMode : int32_t {
  kVadQuality = 0,
  kVadLowBitRate = 1,
  kVadAggressive = 2,
  kVadVeryAggressive = 3,
};

// What an encoder made of a frame.
enum VrtcACMEncodingType : int32_t {
  kEncodingNothing = 0,
  kEncodingActive = 1,
  kEncodingPassive = 2,  // the codec's payload, though the frame is silent
  kEncodingDtxNb = 3,    // comfort noise at 8, 16, 32 and 48 kHz
  kEncodingDtxWb = 4,
  kEncodingDtxSwb = 5,
  kEncodingDtxFb = 6,
};

struct VrtcACMCodecParams {
  CodecInst codec = {};
  bool dtx_on = false;
  bool vad_on = false;
  ACMVADMode vad_mode = kVadQuality;
};

}  // namespace VoctaRTC
