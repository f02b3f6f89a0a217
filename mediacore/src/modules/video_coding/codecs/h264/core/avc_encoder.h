#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/video_coding/codecs/h264/core/avc_config.h"
#include "modules/video_coding/codecs/h264/core/long_term_control.h"

// One H.264 stream from our x264: each call gives the access unit of its own picture. One thread at a time.
// The handle that the AVCEncoder_ operations take is an AvcEncoder. AVEncoder sits on them, with a stream for
// each size that it sends.
//
// A stream has three counters. The picture number counts what reaches x264, dropped pictures too; the
// reference SEI and the receivers' reports use it. frame_num counts reference pictures. The picture order
// follows the picture number. To change the size, read the counters and averages, release, open with
// AVCEncoder_Init_Resize and write them back.
namespace VoctaRTC {

class AvcEncoder;
struct AvcParameters;

enum AvcSetting : int32_t {
  kAvcSetSyncInterval = 258,  // 1 to 6. This and the other three marked * are for kUsageFeedback only.
  kAvcSetFeedback = 259,      // *
  kAvcRequestKeyFrame = 260,
  kAvcSetRateControlRestart = 261,  // * 1: for every picture while not connected
  kAvcSetConnected = 262,           // *
  kAvcCountCallerFrame = 263,
  kAvcSetBitrate = 512,  // kbit/s; the buffer holds one second
  kAvcSetFrameRate = 513,
  kAvcSetKeyFrameInterval = 514,  // pictures
  kAvcSetConstantRate = 515,
  kAvcSetComplexity = 782,  // 0 to 5
  kAvcSetPictureNumber = 1024,
  kAvcSetInputCount = 1025,
  kAvcSetFrameNum = 1026,
  kAvcSetFastBitrate = 1027,
  kAvcSetSlowBitrate = 1028,
  kAvcSetResolutionHint = 1029,
  kAvcSetCallerFrames = 1030,
  kAvcSetSpsId = 1280,
  kAvcSetDropByRequest = 1281,
  kAvcSetCurrentFrameRate = 1282,  // in hundredths
  kAvcSetMinFrameRate = 1283,      // in hundredths
  kAvcSetDropRequest = 1284,
};

enum AvcQuery : int32_t {
  kAvcPictureNumber = 8192,  // of the last picture; -1 before the first
  kAvcWidth = 8193,
  kAvcHeight = 8194,
  kAvcNalType = 8195,
  kAvcQp = 8196,
  kAvcLastFrameNum = 8197,
  kAvcPictureType = 8198,  // an AvcPictureType
  kAvcResolutionRequest = 8199,
  kAvcHasGoodReference = 8200,
  kAvcInputCount = 8201,
  kAvcFrameNum = 8202,  // of the next picture
  kAvcCarriedValue = 8203,
  kAvcFastBitrate = 8204,
  kAvcSlowBitrate = 8205,
  kAvcSmoothedQp = 8206,
  kAvcCallerFrames = 8207,
  kAvcReserved = 8208,  // 0
};

enum AvcPictureType : int32_t { kAvcNoPicture = 0, kAvcIdrPicture = 1, kAvcIPicture = 2, kAvcPPicture = 3 };

// Closes the encoder; takes null too. Returns 0.
int AVCEncoder_Release(AvcEncoder* handle);

struct AvcEncoderReleaser {
  void operator()(AvcEncoder* handle) const { AVCEncoder_Release(handle); }
};
using AvcEncoderHandle = std::unique_ptr<AvcEncoder, AvcEncoderReleaser>;

// The three ways to open return 0, or -1 and leave `handle` empty. The bitrate is 128 kbit/s until it is set.
// Opens at the size of the ladder's first rung, which becomes the current one.
int AVCEncoder_Init(AvcEncoderHandle* handle, config_t* config);
// Opens with the SPS id that `config` has, or now gets, for this width.
int AVCEncoder_Init_Resize(AvcEncoderHandle* handle, config_t* config, int width, int height);
// Opens with parameters that the caller has prepared: see avc_parameters.h.
int AVCEncoder_Open(AvcEncoderHandle* handle, const AvcParameters& parameters);

// Puts the access unit, with start codes, into `out` and returns its length. The length is 0 for a picture
// that is skipped to keep the frame rate or dropped to keep the bitrate, and -1 when x264 fails.
int AVCEncoder_EncodeOneFrame(AvcEncoder* handle, std::vector<uint8_t>* out, const image_e_t& picture);

// `code` is an AvcSetting; only kAvcSetFeedback takes `block`. Returns 0, also for an unknown code; -1
// without a handle, for a code of another usage or a bad block.
int AVCEncoder_SetParameters(AvcEncoder* handle, int code, int value, const PictureFeedback* block = nullptr);
// `code` is an AvcQuery. Returns -1 for another code, and without a handle.
int AVCEncoder_GetParameters(AvcEncoder* handle, int code);

inline bool LastPictureWasIntra(AvcEncoder* encoder) {
  const int type = AVCEncoder_GetParameters(encoder, kAvcPictureType);
  return type == kAvcIdrPicture || type == kAvcIPicture;
}

}  // namespace VoctaRTC
