#include "objc/kit/engine_calls.h"

using namespace vocta::rtc;

namespace {

constexpr uint32_t kApplicationLogLevels = 0x880f;

const char* nullIfEmpty(NSString* text) { return text.length ? text.UTF8String : nullptr; }

void removeAllCanvases(NSMutableDictionary* views) {
  if (!views) return;
  NSDictionary* canvases;  // they and their views end outside the lock
  @synchronized(views) {
    canvases = [views copy];
    [views removeAllObjects];
  }
  [canvases release];
}

}  // namespace

@implementation VoctaRtcEngineKit (Channel)

- (int)joinChannelByKey:(NSString*)key
            channelName:(NSString*)channelName
                   info:(NSString*)info
                    uid:(NSUInteger)uid
            joinSuccess:(VoctaRtcJoinBlock)joinSuccessBlock {
  if (channelName.length == 0) return -kErrorInvalidChannelName;
  self.joinSuccessBlock = joinSuccessBlock;
  return callEngine(self, &IRtcEngine::joinChannel, nullIfEmpty(key), channelName.UTF8String,
                    nullIfEmpty(info), uint32Of(uid));
}

- (int)leaveChannel:(VoctaRtcStatsBlock)leaveChannelBlock {
  removeAllCanvases(_kitState->userViews.load());
  self.leaveChannelBlock = leaveChannelBlock;
  self.joined = self.started = false;
  return callEngine(self, &IRtcEngine::leaveChannel);
}

- (int)renewChannelKey:(NSString*)key {
  if (key.length == 0) return -kErrorInvalidArgument;
  return callEngine(self, &IRtcEngine::renewChannelKey, key.UTF8String);
}

- (int)setChannelProfile:(NSInteger)profile {
  return callEngine(self, &IRtcEngine::setChannelProfile, int32Of(profile));
}

- (int)setClientRole:(NSInteger)role withKey:(NSString*)permissionKey {
  return callEngine(self, &IRtcEngine::setClientRole, int32Of(role),
                    permissionKey ? permissionKey.UTF8String : "");
}

- (int)startEchoTest:(VoctaRtcJoinBlock)successBlock {
  self.joinSuccessBlock = successBlock;
  return callEngine(self, &IRtcEngine::startEchoTest);
}

- (int)stopEchoTest {
  return callEngine(self, &IRtcEngine::stopEchoTest);
}

- (int)enableLastmileTest {
  return callEngine(self, &IRtcEngine::enableLastmileTest);
}

- (int)disableLastmileTest {
  return callEngine(self, &IRtcEngine::disableLastmileTest);
}

- (NSString*)getCallId {
  AutoPtr<IString> callId;
  return callEngine(self, &IRtcEngine::getCallId, callId) == 0 ? stringOf(callId->c_str()) : nil;
}

- (int)rate:(NSString*)callId rating:(NSInteger)rating description:(NSString*)description {
  if (!callId) return -kErrorInvalidArgument;
  return callEngine(self, &IRtcEngine::rate, callId.UTF8String, int32Of(rating), description.UTF8String);
}

- (int)complain:(NSString*)callId description:(NSString*)description {
  if (!callId) return -kErrorInvalidArgument;
  return callEngine(self, &IRtcEngine::complain, callId.UTF8String, description.UTF8String);
}

- (int)setEncryptionMode:(NSString*)mode {
  return callEngine(self, &IRtcEngine::setEncryptionMode, nullIfEmpty(mode));
}

- (int)setEncryptionSecret:(NSString*)secret {
  return callEngine(self, &IRtcEngine::setEncryptionSecret, nullIfEmpty(secret));
}

- (int)startRecordingService:(NSString*)recordingKey {
  return setString(self, "rtc.api.start_recording_service", recordingKey);
}

- (int)stopRecordingService:(NSString*)recordingKey {
  return setString(self, "rtc.api.stop_recording_service", recordingKey);
}

- (int)refreshRecordingServiceStatus {
  return setBool(self, "rtc.api.query_recording_service_status", true);
}

- (int)createDataStream:(NSInteger*)streamId reliable:(BOOL)reliable ordered:(BOOL)ordered {
  if (!streamId) return -kErrorInvalidArgument;
  int created = 0;
  const int result = callEngine(self, &IRtcEngine::createDataStream, &created, reliable, ordered);
  *streamId = result == 0 ? created : 0;
  return result;
}

- (int)sendStreamMessage:(NSInteger)streamId data:(NSData*)data {
  if (data.length == 0) return -kErrorInvalidArgument;
  return callEngine(self, &IRtcEngine::sendStreamMessage, int32Of(streamId), bytesOf(data), data.length);
}

- (int)setParameters:(NSString*)json {
  if (json.length == 0) return -kErrorInvalidArgument;
  return withAccessor(self.engine, &ParameterAccessor::setParameters, json.UTF8String);
}

- (NSString*)getParameter:(NSString*)key args:(NSString*)args {
  if (!key) return nil;
  JsonValue value;
  const int error =
      withAccessor(self.engine, &ParameterAccessor::getParameter, key.UTF8String, args.UTF8String, value);
  return error ? nil : stringOf(value.toString().c_str());
}

- (int)setLogFile:(NSString*)path {
  return setString(self, "rtc.log_file", path);
}

- (int)setLogFilter:(NSUInteger)filter {
  return setUInt(self, "rtc.log_filter", filter & kApplicationLogLevels);
}

@end
