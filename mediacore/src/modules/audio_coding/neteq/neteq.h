#pragma once

#include <cstdint>

namespace VoctaRTC {

enum NetEqPlayoutMode : int32_t {
  kPlayoutOn = 0,
  kPlayoutOff = 1,
  kPlayoutFax = 2,
  kPlayoutStreaming = 3,
};

// What a delivered 10 ms block is.
enum NetEqOutputType : int32_t {
  kOutputNormal = 0,
  kOutputConcealment = 1,
  kOutputComfortNoise = 2,
  kOutputConcealmentToNoise = 3,  // concealment that has faded to the background noise
  kOutputPassive = 4,             // decoded, but no speech
};

// How the sender marks silence. The jitter buffer reacts to mode 2 only.
enum DtxModes : int32_t { kDtxMode0 = 0, kDtxMode1 = 1, kDtxMode2 = 2 };

// What the last output block was made of. "Low energy" is a time stretch that needed no likeness to the next
// pitch period.
enum Modes : int32_t {
  kModeNormal = 0,
  kModeExpand = 1,
  kModeMerge = 2,
  kModeAccelerated = 3,
  kModeAcceleratedLowEnergy = 4,
  kModeAccelerateFailed = 5,
  kModePreemptiveExpanded = 6,
  kModePreemptiveExpandedLowEnergy = 7,
  kModePreemptiveExpandFailed = 8,
  kModeComfortNoise = 9,        // RFC 3389
  kModeCodecComfortNoise = 10,  // the codec's own
  kModeDtmf = 11,
  kModeError = 12,
};

// What the next output block is to be made by.
enum Operations : int32_t {
  kOperationUndefined = -1,  // asks for a reset
  kOperationNormal = 0,
  kOperationMerge = 1,
  kOperationExpand = 2,
  kOperationAccelerate = 3,
  kOperationPreemptiveExpand = 4,
  kOperationComfortNoise = 5,  // RFC 3389
  kOperationComfortNoiseNoPacket = 6,
  kOperationCodecComfortNoise = 7,
  kOperationDtmf = 8,
  kOperationAlternativeConcealment = 9,
  kOperationAlternativeConcealmentWithTimestamp = 10,  // "with timestamp": it also moves on
  kOperationRepetition = 11,
  kOperationRepetitionWithTimestamp = 12,
};

// The jitter buffer of one received stream.
class NetEq {
 public:
  struct Config {
    int32_t sample_rate_hz = 16000;  // 8000, 16000, 32000 or 48000; anything else runs at 8000
    bool enable_audio_classifier = false;
    int32_t max_packets_in_buffer = 300;
    int32_t max_delay_ms = 6000;
    int32_t background_noise_mode = 2;
    int32_t replay_packet_capacity = 250;
    int32_t replay_length_seconds = 4;
  };

  enum Result : int32_t { kOk = 0, kFail = -1, kNotImplemented = -2 };

  // The cause of the last failure.
  enum Error : int32_t {
    kNoError = 0,
    kOtherError = 1,
    kPayloadTypeOutOfRange = 2,
    kPayloadTypeUnknown = 3,
    kCodecNotSupported = 4,
    kPayloadTypeTaken = 5,
    kDecoderNotFound = 6,
    kInvalidSampleRate = 7,
    kInvalidPointer = 8,
    kAccelerateError = 9,
    kPreemptiveExpandError = 10,
    kComfortNoiseError = 11,
    kDecoderError = 12,  // the decoder's own error code tells more
    kOtherDecoderError = 13,
    kInvalidOperation = 14,
    kDtmfParsingError = 16,
    kDtmfInsertError = 17,
    kSampleUnderrun = 19,
    kDecodedTooMuch = 20,
    kRedundancySplitError = 22,
    kPacketBufferCorruption = 23,
    kSyncPacketRefused = 24,
  };
};

}  // namespace VoctaRTC
