// What the kit tells the application: through its delegate, or through blocks. A block that is set takes the
// place of its delegate method. Both are called on the main queue; see enableMainQueueDispatch:.
//
// `elapsed` is in milliseconds since the join was asked for; for the user's own first picture, since video
// was started. Codes are those of rtc/error_codes.h. A network quality is 0 unknown, 1 excellent, 2 good, 3
// poor, 4 bad, 5 very bad or 6 down.
//
// Without a new interface version only optional methods and types of blocks are added here.
#import <CoreGraphics/CoreGraphics.h>
#import <VoctaRtcEngineKit/VoctaRtcValues.h>

@class VoctaRtcEngineKit;

NS_ASSUME_NONNULL_BEGIN

@protocol VoctaRtcEngineDelegate <NSObject>
@optional

#pragma mark The channel

// The user is in the channel, under this uid. An echo test has an empty name.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    didJoinChannel:(NSString*)channel
           withUid:(NSUInteger)uid
           elapsed:(NSInteger)elapsed;
// The user is back after an interruption.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    didRejoinChannel:(NSString*)channel
             withUid:(NSUInteger)uid
             elapsed:(NSInteger)elapsed;
// The rates are 0 here. After a call of less than a second all figures are 0.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didLeaveChannelWithStats:(VoctaRtcStats*)stats;
// Called every two seconds during a call.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine reportRtcStats:(VoctaRtcStats*)stats;
// The server is silent. The engine tries again.
- (void)rtcEngineConnectionDidInterrupted:(VoctaRtcEngineKit*)engine;
// No server was reached for ten seconds. The engine keeps trying.
- (void)rtcEngineConnectionDidLost:(VoctaRtcEngineKit*)engine;
// The channel key has expired: answer with renewChannelKey:.
- (void)rtcEngineRequestChannelKey:(VoctaRtcEngineKit*)engine;
// The network qualities of what a user sends and receives. uid 0 is the local user. A user who joins a live
// broadcast as audience isn't told, not even after becoming a broadcaster.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    networkQuality:(NSUInteger)uid
         txQuality:(NSInteger)txQuality
         rxQuality:(NSInteger)rxQuality;
// The network quality between calls, after enableLastmileTest.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine lastmileQuality:(NSInteger)quality;
// The recording service's answer to refreshRecordingServiceStatus.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didRefreshRecordingServiceStatus:(NSInteger)status;

#pragma mark The engine

// The engine goes on by itself.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didOccurWarning:(NSInteger)code;
// The application, or its user, has to do something.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didOccurError:(NSInteger)code;
// A call to the engine, or the parameter of this key, took effect (error 0) or failed.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didApiCallExecute:(NSString*)api error:(NSInteger)error;
// The media engine is ready.
- (void)rtcEngineMediaEngineDidLoaded:(VoctaRtcEngineKit*)engine;
// The media engine has started its devices for the call.
- (void)rtcEngineMediaEngineDidStartCall:(VoctaRtcEngineKit*)engine;
// A device came or went, after monitorDeviceChange:. Types: 0 microphone, 1 loudspeaker, 3 camera. States: 0
// added, 1 removed.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
           device:(NSString*)deviceId
             type:(NSInteger)type
     stateChanged:(NSInteger)state;

#pragma mark The other users

// Somebody else is in the channel. Of a live broadcast's audience, only a listener who writes on a data
// stream is announced, and counts as here until 20 s after the last message. With more than 20 others in the
// channel, a muted user may never be announced.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didJoinedOfUid:(NSUInteger)uid elapsed:(NSInteger)elapsed;
// Reasons: 0 left, 1 wasn't heard of for a while, 2 became audience. With more than 20 others in the channel,
// this comes 20 s after a user left, with reason 1.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didOfflineOfUid:(NSUInteger)uid reason:(NSUInteger)reason;
// The user stopped sending sound, or began again.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didAudioMuted:(BOOL)muted byUid:(NSUInteger)uid;
// The user stopped sending pictures, or began again.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didVideoMuted:(BOOL)muted byUid:(NSUInteger)uid;
// The user switched video on or off altogether.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didVideoEnabled:(BOOL)enabled byUid:(NSUInteger)uid;
// A message on one of the user's data streams.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    receiveStreamMessageFromUid:(NSUInteger)uid
                       streamId:(NSInteger)streamId
                           data:(NSData*)data;
// Messages of a reliable stream didn't arrive: `missed` are lost, `cached` wait to be put in order. Both are
// 0 when nothing at all came for five seconds: what was sent meanwhile may still come.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    didOccurStreamMessageErrorFromUid:(NSUInteger)uid
                             streamId:(NSInteger)streamId
                                error:(NSInteger)error
                               missed:(NSInteger)missed
                               cached:(NSInteger)cached;

#pragma mark Audio

// How a user is heard: from 1, best, to 5. `delay` in ms, `lost` in percent.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    audioQualityOfUid:(NSUInteger)uid
              quality:(NSInteger)quality
                delay:(NSUInteger)delay
                 lost:(NSUInteger)lost;
// Who speaks, after enableAudioVolumeIndication:smooth:. The local user comes alone, the others together.
// Whoever of them has been silent for a second comes once more, with volume 0. Volumes go from 0 to 255.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    reportAudioVolumeIndicationOfSpeakers:(NSArray<VoctaRtcAudioVolumeInfo*>*)speakers
                              totalVolume:(NSInteger)totalVolume;
// The mixed file has been played to its end.
- (void)rtcEngineMediaEngineDidAudioMixingFinish:(VoctaRtcEngineKit*)engine;

#pragma mark Video

// The camera runs. This isn't told when enableLocalVideo:, enableLocalVideoCapture: or setClientRole:withKey:
// started it.
- (void)rtcEngineCameraDidReady:(VoctaRtcEngineKit*)engine;
// Video has ended, and the views are free.
- (void)rtcEngineVideoDidStop:(VoctaRtcEngineKit*)engine;
// The user's own first picture is shown. This is told only in a call, and not when a preview runs already.
// Sizes are in pixels.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    firstLocalVideoFrameWithSize:(CGSize)size
                         elapsed:(NSInteger)elapsed;
// A user's first picture is decoded: time for setupRemoteVideo:.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    firstRemoteVideoDecodedOfUid:(NSUInteger)uid
                            size:(CGSize)size
                         elapsed:(NSInteger)elapsed;
// A user's first picture is shown.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    firstRemoteVideoFrameOfUid:(NSUInteger)uid
                          size:(CGSize)size
                       elapsed:(NSInteger)elapsed;
// Called every two seconds while video is on, also when none is sent.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine localVideoStats:(VoctaRtcLocalVideoStats*)stats;
// Called every two seconds for each user whose video arrives.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine remoteVideoStats:(VoctaRtcRemoteVideoStats*)stats;

#pragma mark For extension kits, after enableTransportQualityIndication:, always on the main queue

// How a user's audio packets arrive: `delay` in ms, `lost` in percent.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    audioTransportQualityOfUid:(NSUInteger)uid
                         delay:(NSUInteger)delay
                          lost:(NSUInteger)lost;
// The same for video packets.
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    videoTransportQualityOfUid:(NSUInteger)uid
                         delay:(NSUInteger)delay
                          lost:(NSUInteger)lost;

@end

// The blocks. Their arguments mean what those of the delegate methods mean.
typedef void (^VoctaRtcEventBlock)(void);
typedef void (^VoctaRtcCodeBlock)(NSInteger code);
typedef void (^VoctaRtcDataBlock)(NSData* data);
typedef void (^VoctaRtcJoinBlock)(NSString* channel, NSUInteger uid, NSInteger elapsed);
typedef void (^VoctaRtcStatsBlock)(VoctaRtcStats* stats);
typedef void (^VoctaRtcNetworkQualityBlock)(NSUInteger uid, NSInteger txQuality, NSInteger rxQuality);
typedef void (^VoctaRtcLastmileQualityBlock)(NSInteger quality);
typedef void (^VoctaRtcUserJoinedBlock)(NSUInteger uid, NSInteger elapsed);
typedef void (^VoctaRtcUserOfflineBlock)(NSUInteger uid);
typedef void (^VoctaRtcUserMuteBlock)(NSUInteger uid, BOOL muted);
typedef void (^VoctaRtcAudioQualityBlock)(NSUInteger uid, NSInteger quality, NSUInteger delay,
                                          NSUInteger lost);
typedef void (^VoctaRtcVolumeBlock)(NSArray<VoctaRtcAudioVolumeInfo*>* speakers, NSInteger totalVolume);
typedef void (^VoctaRtcLocalFrameBlock)(NSInteger width, NSInteger height, NSInteger elapsed);
typedef void (^VoctaRtcRemoteFrameBlock)(NSUInteger uid, NSInteger width, NSInteger height,
                                         NSInteger elapsed);
typedef void (^VoctaRtcLocalVideoStatBlock)(NSInteger sentBitrate, NSInteger sentFrameRate);
typedef void (^VoctaRtcRemoteVideoStatBlock)(NSUInteger uid, NSInteger delay, NSInteger receivedBitrate,
                                             NSInteger receivedFrameRate);

NS_ASSUME_NONNULL_END
