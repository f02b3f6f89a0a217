#include "objc/kit/engine_calls.h"

using namespace vocta::rtc;

namespace {

constexpr uint32_t kLocalUid = 0;
constexpr VideoCanvas kNoLocalView = {.view = nullptr, .renderMode = 1, .uid = kLocalUid};

VideoCanvas recordOf(VoctaRtcVideoCanvas* canvas, uint32_t uid) {
  return {.view = canvas.view, .renderMode = int32Of(canvas.renderMode), .uid = uid};
}

int setSending(VoctaRtcEngineKit* kit, bool sends) {
  return setParametersWithFormat(kit, R"({"rtc.video.mute_me":%s,"che.video.local.send":%s})",
                                 jsonBool(!sends), jsonBool(sends));
}

}  // namespace

@implementation VoctaRtcEngineKit (Video)

- (int)enableVideo {
  self.videoEnabled = true;
  return callEngine(self, &IRtcEngine::enableVideo);
}

- (int)disableVideo {
  self.videoEnabled = false;
  return callEngine(self, &IRtcEngine::disableVideo);
}

- (int)enableLocalVideo:(BOOL)enabled {
  const char* const value = jsonBool(enabled);
  return setParametersWithFormat(self,
                                 R"({"rtc.video.capture":%s,"che.video.local.capture":%s,)"
                                 R"("che.video.local.render":%s,"che.video.local.send":%s})",
                                 value, value, value, value);
}

- (int)startPreview {
  return callEngine(self, &IRtcEngine::startPreview);
}

- (int)stopPreview {
  return callEngine(self, &IRtcEngine::stopPreview);
}

- (int)setupLocalVideo:(VoctaRtcVideoCanvas*)canvas {
  return callEngine(self, &IRtcEngineEx::setVideoCanvas, canvas ? recordOf(canvas, kLocalUid) : kNoLocalView);
}

- (int)setupRemoteVideo:(VoctaRtcVideoCanvas*)canvas {
  if (!canvas) return -kErrorInvalidArgument;
  return callEngine(self, &IRtcEngineEx::setVideoCanvas, recordOf(canvas, uint32Of(canvas.uid)));
}

- (int)setLocalRenderMode:(NSUInteger)mode {
  return [self setRemoteRenderMode:kLocalUid mode:mode];
}

- (int)setRemoteRenderMode:(NSUInteger)uid mode:(NSUInteger)mode {
  return setObjectWithFormat(self, "che.video.render_mode", R"({"uid": %lu, "mode": %d})", uid,
                             int32Of(mode));
}

- (int)switchView:(NSUInteger)uid1 andAnother:(NSUInteger)uid2 {
  return setObjectWithFormat(self, "che.video.switch_view_by_uid", R"({"uid1": %lu, "uid2": %lu})", uid1,
                             uid2);
}

- (int)setViewOrietation:(NSInteger)orientation {
  if (!self.engine) return kErrorNotInitialized;
  return setObjectWithFormat(self, "che.video.view_orientation", R"({"uid":0, "orientation": %d})",
                             int32Of(orientation));
}

- (int)setVideoCamera:(int)index {
  return setNumber(self, "che.video.local.camera_index", index);
}

- (int)switchCamera {
  self.cameraIndex = self.cameraIndex == 0 ? 1 : 0;
  return [self setVideoCamera:self.cameraIndex];
}

- (int)enableLocalVideoCapture:(bool)enabled {
  return setBool(self, "che.video.local.capture", enabled);
}

- (int)enableLocalVideoRender:(bool)enabled {
  return setBool(self, "che.video.local.render", enabled);
}

- (int)enableLocalVideoSend:(bool)enabled {
  return setSending(self, enabled);
}

- (int)muteLocalVideoStream:(BOOL)mute {
  return setSending(self, !mute);
}

- (int)setVideoProfile:(NSInteger)profile swapWidthAndHeight:(BOOL)swap {
  return callEngine(self, &IRtcEngine::setVideoProfile, int32Of(profile), swap);
}

- (int)enableDualStreamMode:(BOOL)enabled {
  return setBool(self, "rtc.dual_stream_mode", enabled);
}

- (int)muteAllRemoteVideoStreams:(BOOL)mute {
  return setBool(self, "rtc.video.mute_peers", mute);
}

- (int)muteRemoteVideoStream:(NSUInteger)uid mute:(BOOL)mute {
  return setObjectWithFormat(self, "rtc.video.mute_peer", R"({"uid":%u,"mute":%s})", uint32Of(uid),
                             jsonBool(mute));
}

- (int)setRemoteVideoStream:(NSUInteger)uid type:(NSInteger)type {
  return setObjectWithFormat(self, "rtc.video.set_remote_video_stream", R"({"uid":%u,"stream":%d})",
                             uint32Of(uid), int32Of(type));
}

- (int)enableRemoteVideo:(BOOL)enable andUid:(NSUInteger)uid {
  return setObjectWithFormat(self, "che.video.peer.receive", R"({"enabled":%s, "uid":%lu})", jsonBool(enable),
                             uid);
}

// The uid goes as a signed number: on its way to the media engine every larger number would become
// 2147483647.
- (int)stopRemoteVideo:(NSUInteger)uid {
  return setInt(self, "che.video.peer.stop_render", int32Of(uid));
}

- (int)stopAllRemoteVideo {
  return setBool(self, "che.video.peer.stop_all_renders", true);
}

- (int)startScreenCapture:(NSUInteger)windowId {
  return setUInt(self, "che.video.start_screen_capture", uint32Of(windowId));
}

- (int)stopScreenCapture {
  return setBool(self, "che.video.stop_screen_capture", true);
}

- (int)setScreenCaptureId:(NSUInteger)windowId {
  return setUInt(self, "che.video.set_screen_capture_window", uint32Of(windowId));
}

- (int)startPlayingStream:(NSString*)url {
  if (url.length == 0) return kErrorInvalidArgument;
  return setString(self, "rtc.api.video.start_play_stream", url);
}

- (int)stopPlayingStream {
  return setBool(self, "rtc.api.video.stop_play_stream", true);
}

@end
