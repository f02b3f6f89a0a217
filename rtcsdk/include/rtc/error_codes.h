#pragma once

namespace vocta::rtc {

// Codes of errors and warnings. API calls answer them negated; events carry them as they are. Beside those
// that an application meets stands what it can do. Without a new interface version codes are only added.
enum ErrorCode : int {
  kErrorNone = 0,
  kErrorFailed = 1,
  kErrorInvalidArgument = 2,
  kErrorNotReady = 3,
  kErrorNotSupported = 4,
  kErrorRefused = 5,
  kErrorBufferTooSmall = 6,
  kErrorNotInitialized = 7,
  kErrorInvalidView = 8,
  kErrorNoPermission = 9,
  kErrorTimedOut = 10,
  kErrorCanceled = 11,
  kErrorTooOften = 12,
  kErrorBindSocket = 13,
  kErrorNetworkDown = 14,
  kErrorNetworkBuffer = 15,
  kErrorInitVideo = 16,
  kErrorJoinRejected = 17,  // leave the other channel first
  kErrorLeaveRejected = 18,
  kErrorNotCompleted = 20,
  kErrorInitNetEngine = 21,
  kErrorInvalidAppId = 101,
  kErrorInvalidChannelName = 102,
  kErrorNoChannelAvailable = 103,
  kErrorLookupChannelTimedOut = 104,  // no directory server answers; the engine tries on
  kErrorLookupChannelRejected = 105,  // a directory server refuses for another reason; the engine tries on
  kErrorOpenChannelTimedOut = 106,    // a media server is silent; the engine tries on
  kErrorOpenChannelRejected = 107,
  kErrorChannelKeyExpired = 109,  // after onRequestChannelKey: renewChannelKey
  kErrorInvalidChannelKey = 110,  // the same
  kErrorStreamMessageOutsideCall = 113,
  kErrorStreamMessageTooLong = 114,
  kErrorStreamBytesExceeded = 115,
  kErrorNoStreamLeft = 116,
  kErrorStreamMessagesLost = 117,
  kWarningRoleNotConfirmed = 118,
  kErrorLoginRefused = 119,
  kErrorDecrypt = 120,  // others have another secret or mode
  kErrorOpenAudioMixing = 701,
  kErrorLoadMediaEngine = 1001,
  kErrorStartCall = 1002,    // there is no sound: plug a device in, then "che.audio.restart"
  kErrorStartCamera = 1003,  // choose another camera, or close what uses it
  kErrorStartVideoRender = 1004,
  kErrorAudioDevice = 1005,
  kErrorJavaResource = 1006,
  kErrorAudioSampleRate = 1007,
  kErrorInitPlayout = 1008,  // there is no loudspeaker; see 1002
  kErrorStartPlayout = 1009,
  kErrorStopPlayout = 1010,
  kErrorInitRecording = 1011,  // there is no microphone; see 1002
  kErrorStartRecording = 1012,
  kErrorStopRecording = 1013,
  kWarningPlayout = 1014,
  kErrorPlayout = 1015,  // the loudspeaker is gone: choose another
  kWarningRecording = 1016,
  kErrorRecording = 1017,  // the microphone is gone: choose another
  kErrorRecordAudio = 1018,
  kErrorRecordedSilence = 1019,  // no sound comes in: is the microphone muted, or does the user only listen?
  kErrorPlayoutMalfunction = 1020,
  kErrorRecordingMalfunction = 1021,
  kErrorCameraPermission = 1501,  // the user has to allow the camera
};

}  // namespace vocta::rtc
