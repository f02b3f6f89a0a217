#include <algorithm>

#include "objc/events/extension_event_handler.h"
#include "objc/kit/engine_calls.h"

using namespace vocta::rtc;

@implementation VoctaRtcEngineKit (VoctaExtension)

+ (instancetype)sharedEngineWithAppId:(NSString*)appId
                    extensionDelegate:(id<VoctaRtcEngineDelegate>)delegate {
  static VoctaRtcEngineKit* const kit = [[VoctaRtcEngineKit alloc] initWithAppId:appId
                                                               extensionDelegate:delegate];
  kit.voctaRtcEngineDelegate = delegate;
  return kit;
}

- (instancetype)initWithAppId:(NSString*)appId extensionDelegate:(id<VoctaRtcEngineDelegate>)delegate {
  if (!(self = [super init])) return nil;
  return [self doInitialize:appId
                    handler:new EngineKitExtensionEventHandler(self)
                isExHandler:true
                   delegate:delegate
                      error:nil];
}

- (void*)getEngineEx {
  return [self getNativeHandle];
}

- (int)setProfile:(NSString*)profile merge:(BOOL)merge {
  if (profile.length == 0) return -kErrorInvalidArgument;
  return callEngine(self, &IRtcEngineEx::setProfile, profile.UTF8String, merge);
}

- (int)enableRecap:(NSInteger)interval {
  return setNumber(self, "che.audio.recap.interval", static_cast<double>(std::max<NSInteger>(interval, 0)));
}

- (int)playRecap {
  return setBool(self, "che.audio.recap.start_play", true);
}

- (int)enableAudioQualityIndication:(BOOL)enabled {
  return setBool(self, "rtc.audio_quality_indication", enabled);
}

- (int)enableTransportQualityIndication:(BOOL)enabled {
  return setBool(self, "rtc.transport_quality_indication", enabled);
}

- (int)setVideoProfileEx:(NSInteger)width
               andHeight:(NSInteger)height
            andFrameRate:(NSInteger)frameRate
              andBitrate:(NSInteger)bitrate {
  return callEngine(self, &IRtcEngineEx::setVideoProfileEx, int32Of(width), int32Of(height),
                    int32Of(frameRate), int32Of(bitrate));
}

- (int)sendReportData:(NSData*)data type:(NSInteger)type {
  if (!data) return -kErrorInvalidArgument;
  return callEngine(self, &IRtcEngineEx::sendReportMessage, bytesOf(data), data.length, int32Of(type));
}

- (NSString*)getParameters:(NSString*)keys {
  if (!keys) return nil;
  JsonValue answer;
  const int error = callEngine(self, &IRtcEngineEx::getParameters, keys.UTF8String, answer);
  return error ? nil : stringOf(answer.toString().c_str());
}

- (NSString*)makeQualityReportUrl:(NSString*)channel
                      listenerUid:(NSUInteger)listenerUid
                      speakerrUid:(NSUInteger)speakerUid
                     reportFormat:(NSUInteger)format {
  if (!channel) return nil;
  AutoPtr<IString> url;
  const int error = callEngine(self, &IRtcEngineEx::makeQualityReportUrl, channel.UTF8String,
                               uint32Of(listenerUid), uint32Of(speakerUid), int32Of(format), url);
  return error ? nil : stringOf(url->c_str());
}

@end
