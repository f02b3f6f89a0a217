// A video call in Objective-C. Start it twice:
//
//   objc_call DIRECTORY_ADDRESS:PORT UID
//
// It ends with 0 when it has heard and seen the other party, and read its greeting.
#import <AppKit/AppKit.h>
#import <VoctaRtcEngineKit/VoctaRtcEngineKit.h>

static const NSTimeInterval kPatience = 120;
static NSString* const kHello = @"Hello!";
static NSString* const kAnswer = @"Hello! I hear and see you.";

@interface Party : NSObject <VoctaRtcEngineDelegate> {
  VoctaRtcEngineKit* _kit;
  NSInteger _stream;
  BOOL _hasHeard, _hasSeen, _hasRead, _isAnswered, _isAlone, _hasLeft;
}
@end

@implementation Party

- (void)joinAt:(NSURL*)directory uid:(NSUInteger)uid {
  _kit = [VoctaRtcEngineKit sharedEngineWithAppId:@"0123456789abcdef" delegate:self];
  [_kit setParameters:[NSString stringWithFormat:@"{\"rtc.vocs_list\": [\"%@\"], \"rtc.vocs_port\": %@}",
                                                 directory.host, directory.port]];
  [_kit enableAudioVolumeIndication:200 smooth:3];
  [_kit enableVideo];
  [_kit setupLocalVideo:[self canvasFor:0]];
  [_kit joinChannelByKey:nil
             channelName:@"meeting"
                    info:nil
                     uid:uid
             joinSuccess:^(NSString* channel, NSUInteger myUid, NSInteger elapsed) {
               printf("I am user %lu in %s, after %ld ms\n", myUid, channel.UTF8String, elapsed);
               [self->_kit createDataStream:&self->_stream reliable:YES ordered:YES];
             }];
}

- (VoctaRtcVideoCanvas*)canvasFor:(NSUInteger)uid {
  VoctaRtcVideoCanvas* canvas = [VoctaRtcVideoCanvas new];
  canvas.view = [[NSView alloc] initWithFrame:NSMakeRect(0, 0, 320, 180)];
  canvas.renderMode = 1;
  canvas.uid = uid;
  return canvas;
}

// The other may not be listening yet, so the greeting is repeated.
- (void)greet {
  NSString* text = _hasHeard && _hasSeen && _hasRead ? kAnswer : kHello;
  [_kit sendStreamMessage:_stream data:[text dataUsingEncoding:NSUTF8StringEncoding]];
  if (!_hasLeft) [self performSelector:@selector(greet) withObject:nil afterDelay:0.2];
}

- (void)rtcEngine:(VoctaRtcEngineKit*)engine didJoinedOfUid:(NSUInteger)uid elapsed:(NSInteger)elapsed {
  printf("user %lu joined\n", uid);
  [engine setupRemoteVideo:[self canvasFor:uid]];
  [self greet];
}

- (void)rtcEngine:(VoctaRtcEngineKit*)engine didOfflineOfUid:(NSUInteger)uid reason:(NSUInteger)reason {
  _isAlone = reason == 0;  // one who has only dropped out may come back
}

- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    firstRemoteVideoFrameOfUid:(NSUInteger)uid
                          size:(CGSize)size
                       elapsed:(NSInteger)elapsed {
  printf("I see user %lu in %.0f x %.0f\n", uid, size.width, size.height);
  _hasSeen = YES;
}

- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    reportAudioVolumeIndicationOfSpeakers:(NSArray<VoctaRtcAudioVolumeInfo*>*)speakers
                              totalVolume:(NSInteger)totalVolume {
  for (VoctaRtcAudioVolumeInfo* speaker in speakers) {
    if (speaker.uid == 0 || speaker.volume == 0 || _hasHeard) continue;
    printf("user %lu speaks\n", speaker.uid);
    _hasHeard = YES;
  }
}

- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    receiveStreamMessageFromUid:(NSUInteger)uid
                       streamId:(NSInteger)streamId
                           data:(NSData*)data {
  if (!_hasRead) printf("user %lu writes: %.*s\n", uid, (int)data.length, (const char*)data.bytes);
  _hasRead = YES;
  _isAnswered |= [data isEqual:[kAnswer dataUsingEncoding:NSUTF8StringEncoding]];
}

- (void)waitUntil:(BOOL (^)(void))isDone {
  NSDate* end = [NSDate dateWithTimeIntervalSinceNow:kPatience];
  while (!isDone() && end.timeIntervalSinceNow > 0)
    [[NSRunLoop currentRunLoop] runUntilDate:[NSDate dateWithTimeIntervalSinceNow:0.05]];
}

- (BOOL)talk {
  [self waitUntil:^BOOL {
    return self->_isAlone || (self->_hasHeard && self->_hasSeen && self->_isAnswered);
  }];
  [_kit leaveChannel:^(VoctaRtcStats* stats) {
    printf("left after %lu s: %lu bytes sent, %lu received\n", stats.duration, stats.txBytes, stats.rxBytes);
    self->_hasLeft = YES;
  }];
  [self waitUntil:^BOOL {
    return self->_hasLeft;
  }];
  [VoctaRtcEngineKit destroy];
  return _hasHeard && _hasSeen && _hasRead;
}

@end

int main(int argc, char** argv) {
  if (argc != 3) {
    fputs("usage: objc_call DIRECTORY_ADDRESS:PORT UID\n", stderr);
    return 2;
  }
  @autoreleasepool {
    Party* party = [Party new];
    [party joinAt:[NSURL URLWithString:[NSString stringWithFormat:@"udp://%s", argv[1]]]
              uid:strtoul(argv[2], NULL, 10)];
    return [party talk] ? 0 : 1;
  }
}
