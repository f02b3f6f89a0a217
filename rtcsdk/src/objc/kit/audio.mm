#include <algorithm>

#include "objc/kit/engine_calls.h"

using namespace vocta::rtc;

namespace {

// Returns the text as JSON, with its quotes.
std::string jsonString(NSString* text) {
  JsonValue value;
  value.setString(text.UTF8String);
  return value.toString();
}

}  // namespace

@implementation VoctaRtcEngineKit (Audio)

- (int)muteLocalAudioStream:(BOOL)mute {
  return setParametersWithFormat(self, R"({"rtc.audio.mute_me":%s,"che.audio.mute_me":%s})", jsonBool(mute),
                                 jsonBool(mute));
}

- (int)muteAllRemoteAudioStreams:(BOOL)mute {
  return setBool(self, "rtc.audio.mute_peers", mute);
}

- (int)muteRemoteAudioStream:(NSUInteger)uid mute:(BOOL)mute {
  return setObjectWithFormat(self, "rtc.audio.mute_peer", R"({"uid":%u,"mute":%s})", uint32Of(uid),
                             jsonBool(mute));
}

- (int)setSpeakerphoneVolume:(NSUInteger)volume {
  return setInt(self, "che.audio.output.volume", int32Of(volume));
}

- (int)enableAudioVolumeIndication:(NSInteger)interval smooth:(NSInteger)smooth {
  return setObjectWithFormat(self, "che.audio.volume_indication", R"({"interval":%d,"smooth":%d})",
                             std::max(int32Of(interval), 0), int32Of(smooth));
}

- (int)startAudioRecording:(NSString*)filePath {
  return setString(self, "che.audio.start_recording", filePath);
}

- (int)stopAudioRecording {
  return setBool(self, "che.audio.stop_recording", true);
}

- (int)startAudioMixing:(NSString*)filePath
               loopback:(BOOL)loopback
                replace:(BOOL)replace
                  cycle:(NSInteger)cycle {
  if (filePath.length == 0) return -kErrorInvalidArgument;
  return setObjectWithFormat(
      self, "che.audio.start_file_as_playout", R"({"filePath":%s,"loopback":%s,"replace":%s,"cycle":%d})",
      jsonString(filePath).c_str(), jsonBool(loopback), jsonBool(replace), int32Of(cycle));
}

- (int)stopAudioMixing {
  return setBool(self, "che.audio.stop_file_as_playout", true);
}

@end
