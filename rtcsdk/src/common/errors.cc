#include "common/errors.h"

#include <algorithm>
#include <iterator>

namespace vocta::rtc {
namespace {

struct Description {
  int code;
  const char* text;
};

constexpr Description kDescriptions[] = {
    {kErrorNone, "no error"},
    {kErrorFailed, "general failure"},
    {kErrorInvalidArgument, "invalid argument"},
    {kErrorNotReady, "not ready"},
    {kErrorNotSupported, "not supported"},
    {kErrorRefused, "request is refused"},
    {kErrorBufferTooSmall, "buffer is too small"},
    {kErrorNotInitialized, "not initialized"},
    {kErrorInvalidView, "invalid view"},
    {kErrorNoPermission, "no permission"},
    {kErrorTimedOut, "timed out"},
    {kErrorCanceled, "request is canceled"},
    {kErrorTooOften, "request is too often"},
    {kErrorBindSocket, "cannot bind socket"},
    {kErrorNetworkDown, "network is down"},
    {kErrorNetworkBuffer, "network buffer is not enough"},
    {kErrorInitVideo, "cannot initialize video"},
    {kErrorJoinRejected, "request to join channel is rejected"},
    {kErrorLeaveRejected, "request to leave channel is rejected"},
    {kErrorNotCompleted, "API call is not completed yet"},
    {kErrorInitNetEngine, "cannot initialize net engine"},
    {kErrorInvalidAppId, "APP ID is invalid"},
    {kErrorInvalidChannelName, "channel name is invalid"},
    {kErrorNoChannelAvailable, "no available channel"},
    {kErrorLookupChannelTimedOut, "lookup channel timed out (server no response)"},
    {kErrorLookupChannelRejected, "lookup channel failed (rejected by server)"},
    {kErrorOpenChannelTimedOut, "open channel timed out (server no response)"},
    {kErrorOpenChannelRejected, "open channel failed (rejected by server)"},
    {kErrorChannelKeyExpired, "channel key expired"},
    {kErrorDecrypt, "failed to decrypt media stream"},
    {kErrorOpenAudioMixing, "open audio mixing file failed"},
    {kErrorLoadMediaEngine, "cannot load media engine"},
    {kErrorStartCall, "media engine failed to start call"},
    {kErrorStartCamera, "media engine failed to start camera"},
    {kErrorStartVideoRender, "media engine failed to start video render"},
    {kErrorAudioDevice, "general audio device error"},
    {kErrorJavaResource, "failed to operate Java resource"},
    {kErrorAudioSampleRate, "mismatch of audio sample rate"},
    {kErrorInitPlayout, "failed to initialize audio playout device"},
    {kErrorStartPlayout, "failed to start audio playout device"},
    {kErrorStopPlayout, "failed to stop audio playout device"},
    {kErrorInitRecording, "failed to initialize audio recording device"},
    {kErrorStartRecording, "failed to start audio recording device"},
    {kErrorStopRecording, "failed to stop audio recording device"},
    {kWarningPlayout, "runtime audio playout warning occurs"},
    {kErrorPlayout, "runtime audio playout error occurs"},
    {kWarningRecording, "runtime audio recording warning occurs"},
    {kErrorRecording, "audio recording error occurs"},
    {kErrorRecordAudio, "failed to record audio"},
    {kErrorRecordedSilence, "recorded audio data is all zero"},
    {kErrorPlayoutMalfunction, "audio playout device is malfunctioning"},
    {kErrorRecordingMalfunction, "audio recording device is malfunctioning"},
};

}  // namespace

const char* getErrorDescription(int code) {
  const auto* found = std::ranges::find(kDescriptions, code, &Description::code);
  return found == std::end(kDescriptions) ? "" : found->text;
}

}  // namespace vocta::rtc
