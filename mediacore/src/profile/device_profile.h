#pragma once

#include <mutex>
#include <string>

#include "profile/json_wrapper.h"

// The live profile: one JSON document for the process, whose "audioEngine" section holds the settings of the
// device and the wishes of the application. Everyone reads a setting each time it's needed, so a change
// counts from the next use. Callable from any thread.
namespace vocta::profile {

// The built-in profile for a device, as JSON text, or null.
const char* findProfile(const char* device);

// Replace the whole profile. What doesn't parse leaves it empty.
int SetProfile(const char* text);
int SetProfile(cJSON* node);
// See JsonWrapper::merge.
int MergeProfile(const char* text);
int MergeProfile(VoctaRTC::JsonWrapper&& fragment);

// The profile, which nobody else reads or changes while this lives.
class LockedProfile {
 public:
  VoctaRTC::JsonWrapper* operator->() const;

 private:
  std::scoped_lock<std::mutex> m_hold{lock()};
  static std::mutex& lock();
};
LockedProfile GetProfile();

bool canUseHardwareEncoder();
bool canUseHardwareDecoder();

// A key of the "audioEngine" section, with what counts where it's missing or has another type.
template <class T>
struct Setting {
  const char* key;
  T absent = {};
};

int get(const Setting<int>& setting);
bool get(const Setting<bool>& setting);
double get(const Setting<double>& setting);
std::string get(const Setting<const char*>& setting);

void set(const Setting<int>& setting, int value);
void set(const Setting<bool>& setting, bool value);

// What the application wants, and the mode that the engine makes of it.
inline constexpr Setting<int> kApplicationMode{"applicationMode"};
inline constexpr Setting<bool> kExtendedMode{"extendedMode"};
inline constexpr Setting<bool> kAudienceMode{"audienceMode"};
inline constexpr Setting<bool> kSoloMode{"soloMode"};
inline constexpr Setting<int> kAppMode{"appMode"};
inline constexpr Setting<bool> kStreamMusic{"streamMusic"};
inline constexpr Setting<bool> kLargeGroupCallMode{"largeGroupCallMode"};
inline constexpr Setting<bool> kDisableAudio{"disableAudio"};
inline constexpr Setting<bool> kTovuApp{"tovu_app"};  // an application that sends by the kind of network

// The device.
inline constexpr Setting<int> kMagicId{"magicId"};  // the model, by which the sound is tuned
inline constexpr Setting<int> kCpuPower{"cpuPower"};
inline constexpr Setting<bool> kUseOpensl{"useOpensl"};
inline constexpr Setting<bool> kUseAudioExternalDevice{"useAudioExternalDevice"};
inline constexpr Setting<int> kAudioSampleRate{"audioSampleRate"};
inline constexpr Setting<int> kRecordingDevice{"recordingDevice", 7};
inline constexpr Setting<int> kAudioMode{"audioMode", 3};

// The last three as the application gave them: modes change them and bring them back.
inline constexpr Setting<int> kOriginalAudioSampleRate{"originalAudioSampleRate"};
inline constexpr Setting<int> kOriginalRecordingDevice{"originalRecordingDevice", 7};
inline constexpr Setting<int> kOriginalAudioMode{"originalAudioMode", 3};

// The codec.
inline constexpr Setting<const char*> kCodec{"codec", "RYXA"};
inline constexpr Setting<bool> kOverrideCodec{"overrideCodec"};
inline constexpr Setting<bool> kSpecifyCodec{"specifyCodec"};
inline constexpr Setting<bool> kStereoAudioCodec{"stereoAudioCodec"};
inline constexpr Setting<bool> kFullbandAudioCodec{"fullbandAudioCodec"};
inline constexpr Setting<int> kAudioCodecBitrate{"audioCodecBitrate", 52000};
inline constexpr Setting<bool> kStreamRawAudio{"streamRawAudio"};

// What is done to the sound.
inline constexpr Setting<bool> kOverrideApm{"overrideAPM"};
inline constexpr Setting<bool> kHwApm{"hwAPM"};
inline constexpr Setting<bool> kAecOn{"aecOn", true};
inline constexpr Setting<bool> kAgcOn{"agcOn", true};
inline constexpr Setting<bool> kNsOn{"nsOn"};
inline constexpr Setting<int> kAecDelayOffset{"aecDelayOffset"};
inline constexpr Setting<int> kAgcGain{"agcGain", 9};
inline constexpr Setting<bool> kAesForSpeaker{"AESforSpeaker"};
inline constexpr Setting<bool> kHowlingControlOn{"howlingControlOn"};
inline constexpr Setting<bool> kHeadsetQualityMode{"headsetQualityMode"};
inline constexpr Setting<bool> kBssOn{"bssOn"};
inline constexpr Setting<double> kTargetAngle{"targetAngle", 90};
inline constexpr Setting<double> kMicSpacing{"micSpacing", 13};

// Video.
inline constexpr Setting<bool> kEnableDualStream{"enableDualStream"};
inline constexpr Setting<bool> kLocalVideoMirroring{"localVideoMirroring", true};
inline constexpr Setting<bool> kRemoteVideoMirroring{"remoteVideoMirroring"};
inline constexpr Setting<int> kMaxVideoFrameRate{"maxVideoFrameRate", 15};
inline constexpr Setting<int> kMaxBitRateSupported{"maxBitRateSupported", -1};
inline constexpr Setting<int> kVideoStreamType{"videoStreamType"};
inline constexpr Setting<int> kCvoId{"cvoID", 4};
inline constexpr Setting<bool> kCustomRotation{"customRotation"};
inline constexpr Setting<bool> kVideoRecording{"videoRecording"};
inline constexpr Setting<bool> kLiveVideoKesu{"live_video_kesu"};  // the application brings the pictures
inline constexpr Setting<bool> kZelapp{"zelapp"};                  // such pictures lie on their side
inline constexpr Setting<bool> kStandardVp8{"standardVP8"};
inline constexpr Setting<int> kVideoCodecIndex{"videoCodecIndex", 1};
inline constexpr Setting<bool> kFaultHwEncoder{"faultHwEncoder"};
inline constexpr Setting<bool> kH264HardwareEncoding{"h264HardwareEncoding", true};
inline constexpr Setting<bool> kH264HardwareDecoding{"h264HardwareDecoding"};
inline constexpr Setting<int> kH264KeyFrameInterval{"h264KeyFrameInterval", 12};

}  // namespace vocta::profile
