// Voice and video calls for Objective-C applications. People who join a channel of the same name hear and see
// each other:
//
//   VoctaRtcEngineKit* kit = [VoctaRtcEngineKit sharedEngineWithAppId:@"..." delegate:self];
//   [kit joinChannelByKey:nil channelName:@"meeting" info:nil uid:0 joinSuccess:nil];
//   ...
//   [kit leaveChannel:^(VoctaRtcStats* stats) { [VoctaRtcEngineKit destroy]; }];
//
// Methods may be called from any thread, but not while another is in `destroy`. They answer at once, 0 or a
// negated code of rtc/error_codes.h: -2 an argument is missing or wrong, -7 the kit has no application id or
// was destroyed. Where an object is answered, a failure is nil. What comes of a call is told later: see
// VoctaRtcEngineDelegate.h. User ids have 32 bits.
//
// Without a new interface version (rtc/rtc_engine.h) only methods, properties and categories are added.
#import <VoctaRtcEngineKit/VoctaRtcEngineDelegate.h>
#import <VoctaRtcEngineKit/VoctaRtcValues.h>
#include <stdbool.h>

NS_ASSUME_NONNULL_BEGIN

// One kit holds one call at a time.
@interface VoctaRtcEngineKit : NSObject {
 @private
  struct VoctaRtcEngineKitState* _kitState;
}

// The shared kit, which the first call makes. Later calls only replace its delegate.
+ (instancetype)sharedEngineWithAppId:(NSString*)appId delegate:(nullable id<VoctaRtcEngineDelegate>)delegate;
// The same with errorBlock in the delegate's place.
+ (instancetype)sharedEngineWithAppId:(NSString*)appId error:(nullable VoctaRtcCodeBlock)errorBlock;
// Ends the shared kit and its call, waits for the engine's threads, and lets go of the views. Tasks that are
// in the main queue already still run. The next shared kit is a new one.
+ (void)destroy;

// Returns the version as "1.7.4".
+ (NSString*)getSdkVersion;
// Returns an empty text until a kit has been made.
+ (NSString*)getMediaEngineVersion;

// A kit of the application's own, which ends with its last reference.
- (instancetype)initEngineKitWithAppId:(NSString*)appId
                              delegate:(nullable id<VoctaRtcEngineDelegate>)delegate;
// The same with errorBlock in the delegate's place.
- (instancetype)initEngineKitWithAppId:(NSString*)appId error:(nullable VoctaRtcCodeBlock)errorBlock;

// The engine, for C++: a vocta::rtc::IRtcEngine, which stays the kit's.
- (nullable void*)getNativeHandle;
// With NO, blocks and delegate are called on the engine's own threads, where `destroy` would stall for two
// seconds. Answers 7, and changes nothing, while there is no shared kit.
- (int)enableMainQueueDispatch:(BOOL)enabled;

@end

@interface VoctaRtcEngineKit (Properties)

@property(nonatomic, weak, nullable) id<VoctaRtcEngineDelegate> voctaRtcEngineDelegate;
// YES from the report of the join until leaveChannel:, or until the echo test has stopped.
@property(nonatomic) bool joined;
// Whether enableVideo was called last, and not disableVideo.
@property(nonatomic) bool videoEnabled;
// The kit is ending: of the events, only those of data streams and transport quality still come.
@property(atomic) BOOL destroying;
// What enableMainQueueDispatch: set last; YES at first.
@property(atomic) BOOL isDispatchedMainQueue;
// What switchCamera chose last; 1 at first.
@property(nonatomic) int cameraIndex;
// Canvases by uid. One is set up when its user's first picture is decoded, in place of that event.
// leaveChannel: empties it. During a call, change it inside @synchronized(kit.userViews).
@property(nonatomic, strong, nullable) NSMutableDictionary<NSNumber*, VoctaRtcVideoCanvas*>* userViews;
// The ids of the loudspeakers that monitoring saw last.
@property(nonatomic, strong, nullable) NSMutableArray<NSString*>* audioPlayoutDevices;

// The kit keeps these properties and never reads them. leaveChannel: clears `started`.
@property(nonatomic) bool started;
@property(nonatomic) bool defaultRouteOverrided;
@property(nonatomic) bool defaultCategoryOverrided;
@property(nonatomic, strong, nullable) id interruptionObserver;
@property(nonatomic, strong, nullable) id routeChangeObserver;

@end

// While a block is set, it is called in place of its delegate method.
@interface VoctaRtcEngineKit (Blocks)

// For rtcEngine:didJoinChannel:withUid:elapsed:; the join and the echo test set it.
@property(nonatomic, copy, nullable) VoctaRtcJoinBlock joinSuccessBlock;
// For rtcEngine:didRejoinChannel:withUid:elapsed:.
@property(nonatomic, copy, nullable) VoctaRtcJoinBlock rejoinSuccessBlock;
// For rtcEngine:didLeaveChannelWithStats:; leaveChannel: sets it.
@property(nonatomic, copy, nullable) VoctaRtcStatsBlock leaveChannelBlock;
// For rtcEngine:reportRtcStats:.
@property(nonatomic, copy, nullable) VoctaRtcStatsBlock rtcStatsBlock;
// For rtcEngineConnectionDidLost:.
@property(nonatomic, copy, nullable) VoctaRtcEventBlock connectionLostBlock;
// For rtcEngine:networkQuality:txQuality:rxQuality:.
@property(nonatomic, copy, nullable) VoctaRtcNetworkQualityBlock networkQualityBlock;
// For rtcEngine:lastmileQuality:.
@property(nonatomic, copy, nullable) VoctaRtcLastmileQualityBlock lastmileQualityBlock;
// For rtcEngine:didOccurError:.
@property(nonatomic, copy, nullable) VoctaRtcCodeBlock errorBlock;
// For rtcEngine:didJoinedOfUid:elapsed:.
@property(nonatomic, copy, nullable) VoctaRtcUserJoinedBlock userJoinedBlock;
// For rtcEngine:didOfflineOfUid:reason:, without the reason.
@property(nonatomic, copy, nullable) VoctaRtcUserOfflineBlock userOfflineBlock;
// For rtcEngine:didAudioMuted:byUid:, with the uid first.
@property(nonatomic, copy, nullable) VoctaRtcUserMuteBlock userMuteAudioBlock;
// For rtcEngine:didVideoMuted:byUid:, with the uid first.
@property(nonatomic, copy, nullable) VoctaRtcUserMuteBlock userMuteVideoBlock;
// For rtcEngine:audioQualityOfUid:quality:delay:lost:.
@property(nonatomic, copy, nullable) VoctaRtcAudioQualityBlock audioQualityBlock;
// For rtcEngine:reportAudioVolumeIndicationOfSpeakers:totalVolume:.
@property(nonatomic, copy, nullable) VoctaRtcVolumeBlock audioVolumeIndicationBlock;
// For rtcEngineCameraDidReady:.
@property(nonatomic, copy, nullable) VoctaRtcEventBlock cameraReadyBlock;
// For rtcEngine:firstLocalVideoFrameWithSize:elapsed:.
@property(nonatomic, copy, nullable) VoctaRtcLocalFrameBlock firstLocalVideoFrameBlock;
// For rtcEngine:firstRemoteVideoDecodedOfUid:size:elapsed:.
@property(nonatomic, copy, nullable) VoctaRtcRemoteFrameBlock firstRemoteVideoDecodedBlock;
// For rtcEngine:firstRemoteVideoFrameOfUid:size:elapsed:.
@property(nonatomic, copy, nullable) VoctaRtcRemoteFrameBlock firstRemoteVideoFrameBlock;
// For rtcEngine:localVideoStats:.
@property(nonatomic, copy, nullable) VoctaRtcLocalVideoStatBlock localVideoStatBlock;
// For rtcEngine:remoteVideoStats:.
@property(nonatomic, copy, nullable) VoctaRtcRemoteVideoStatBlock remoteVideoStatBlock;
// Kept, and never called.
@property(nonatomic, copy, nullable) VoctaRtcCodeBlock mediaEngineEventBlock;
// Kept, and never called.
@property(nonatomic, copy, nullable) VoctaRtcDataBlock vendorMessageBlock;

// Each of these sets the property of its name.
- (void)rejoinChannelSuccessBlock:(nullable VoctaRtcJoinBlock)block;  // rejoinSuccessBlock
- (void)leaveChannelBlock:(nullable VoctaRtcStatsBlock)block;
- (void)rtcStatsBlock:(nullable VoctaRtcStatsBlock)block;
- (void)connectionLostBlock:(nullable VoctaRtcEventBlock)block;
- (void)networkQualityBlock:(nullable VoctaRtcNetworkQualityBlock)block;
- (void)lastmileQualityBlock:(nullable VoctaRtcLastmileQualityBlock)block;
- (void)userJoinedBlock:(nullable VoctaRtcUserJoinedBlock)block;
- (void)userOfflineBlock:(nullable VoctaRtcUserOfflineBlock)block;
- (void)userMuteAudioBlock:(nullable VoctaRtcUserMuteBlock)block;
- (void)userMuteVideoBlock:(nullable VoctaRtcUserMuteBlock)block;
- (void)audioQualityBlock:(nullable VoctaRtcAudioQualityBlock)block;
- (void)audioVolumeIndicationBlock:(nullable VoctaRtcVolumeBlock)block;
- (void)cameraReadyBlock:(nullable VoctaRtcEventBlock)block;
- (void)firstLocalVideoFrameBlock:(nullable VoctaRtcLocalFrameBlock)block;
- (void)firstRemoteVideoDecodedBlock:(nullable VoctaRtcRemoteFrameBlock)block;
- (void)firstRemoteVideoFrameBlock:(nullable VoctaRtcRemoteFrameBlock)block;
- (void)localVideoStatBlock:(nullable VoctaRtcLocalVideoStatBlock)block;
- (void)remoteVideoStatBlock:(nullable VoctaRtcRemoteVideoStatBlock)block;
- (void)mediaEngineEventBlock:(nullable VoctaRtcCodeBlock)block;

@end

@interface VoctaRtcEngineKit (Channel)

// The name has 1 to 64 letters, digits, spaces or characters of !#$%&()+,-:;<=.>?@[]^_`{|}~ (else -102).
// Without a key the application id is the key. With uid 0 a server chooses one; two users of one uid cut each
// other off.
- (int)joinChannelByKey:(nullable NSString*)key
            channelName:(NSString*)channelName
                   info:(nullable NSString*)info
                    uid:(NSUInteger)uid
            joinSuccess:(nullable VoctaRtcJoinBlock)joinSuccessBlock;
// The statistics come up to half a second later: the others are told first.
- (int)leaveChannel:(nullable VoctaRtcStatsBlock)leaveChannelBlock;
// To be called after rtcEngineRequestChannelKey:.
- (int)renewChannelKey:(NSString*)key;
// To be set before the call, and the same for all in the channel: 0 lets everybody speak, 1 is a live
// broadcast.
- (int)setChannelProfile:(NSInteger)profile;
// Sets the role in a live broadcast: 1 is a broadcaster, 2 the audience, as everybody begins. With a key the
// servers decide.
- (int)setClientRole:(NSInteger)role withKey:(nullable NSString*)permissionKey;

// Lets users hear themselves between calls, as the others would. The test begins like a join, with an empty
// name.
- (int)startEchoTest:(nullable VoctaRtcJoinBlock)successBlock;
// Ends it.
- (int)stopEchoTest;
// Tests the network between calls, and leads to rtcEngine:lastmileQuality: every few seconds.
- (int)enableLastmileTest;
// Ends it.
- (int)disableLastmileTest;

// The call's name in quality reports; nil outside a call.
- (nullable NSString*)getCallId;
// Tells the report servers what the user thinks of a call; the number goes there as it is.
- (int)rate:(NSString*)callId rating:(NSInteger)rating description:(nullable NSString*)description;
// Sends a rating of -1.
- (int)complain:(NSString*)callId description:(nullable NSString*)description;

// To be set before the call: "aes-128-xts", which is also the default, or "aes-256-xts".
- (int)setEncryptionMode:(nullable NSString*)mode;
// Encrypts the media of the next call, and that one alone, for all users with the same secret.
- (int)setEncryptionSecret:(nullable NSString*)secret;

// Asks the recording service to record the channel.
- (int)startRecordingService:(NSString*)recordingKey;
// Asks it to stop.
- (int)stopRecordingService:(NSString*)recordingKey;
// Leads to rtcEngine:didRefreshRecordingServiceStatus:.
- (int)refreshRecordingServiceStatus;

// Makes a stream for small messages to everybody in the channel. There are up to five (-116), which end with
// the call. Each is reliable and ordered, whatever the flags say. The id is 0 after a failure.
- (int)createDataStream:(NSInteger*)streamId reliable:(BOOL)reliable ordered:(BOOL)ordered;
// A message has at most 1024 bytes (-114). In a second, a stream takes 30 messages (-12), and all streams
// together 6 KB (-115).
- (int)sendStreamMessage:(NSInteger)streamId data:(NSData*)data;

// `json` is an object of parameters: see rtc/parameter_accessor.h.
- (int)setParameters:(NSString*)json;
// Returns one parameter as JSON: a text keeps its quotes. Waits for the engine, at most 10 s.
- (nullable NSString*)getParameter:(NSString*)key args:(nullable NSString*)args;
// Moves the log to another file.
- (int)setLogFile:(NSString*)path;
// `filter` is the sum of what is logged: 1 information, 2 warnings, 4 errors, 8 fatal errors, 0x800 details.
- (int)setLogFilter:(NSUInteger)filter;

@end

@interface VoctaRtcEngineKit (Audio)

// The others don't hear the user.
- (int)muteLocalAudioStream:(BOOL)mute;
// The user doesn't hear the others.
- (int)muteAllRemoteAudioStreams:(BOOL)mute;
// The user doesn't hear this one.
- (int)muteRemoteAudioStream:(NSUInteger)uid mute:(BOOL)mute;
// Sets the loudspeaker's volume, from 0 to 255.
- (int)setSpeakerphoneVolume:(NSUInteger)volume;
// Tells who speaks, every so many milliseconds; 0 or less ends that. `smooth` goes from 1 to 10.
- (int)enableAudioVolumeIndication:(NSInteger)interval smooth:(NSInteger)smooth;
// Writes the call's sound to a WAV file.
- (int)startAudioRecording:(NSString*)filePath;
// Closes the file.
- (int)stopAudioRecording;
// Plays a file into the call, `cycle` times or for ever (-1). With `loopback` only the user hears it; with
// `replace` it takes the microphone's place. A path of more than about 450 bytes gives -2.
- (int)startAudioMixing:(NSString*)filePath
               loopback:(BOOL)loopback
                replace:(BOOL)replace
                  cycle:(NSInteger)cycle;
// Ends it.
- (int)stopAudioMixing;

@end

// A process has one set of views, so one kit at a time can have video.
@interface VoctaRtcEngineKit (Video)

// May be called before or during the call.
- (int)enableVideo;
// Goes back to voice alone.
- (int)disableVideo;
// Switches capturing, showing and sending of the user's own video, all three.
- (int)enableLocalVideo:(BOOL)enabled;
// Shows the user's own video before a call.
- (int)startPreview;
// Ends that.
- (int)stopPreview;
// Sets where the user's own video is shown; nil shows it nowhere. The canvas's uid isn't read. The first
// camera of the list is shown as a mirror image, others aren't.
- (int)setupLocalVideo:(nullable VoctaRtcVideoCanvas*)canvas;
// Sets where the video of the canvas's user is shown, until the call ends. A view that is no longer used
// keeps its last picture.
- (int)setupRemoteVideo:(VoctaRtcVideoCanvas*)canvas;

// Mode 1 fills the view and crops, 2 shows the whole picture, 3 shows it whole when the aspects are close.
- (int)setLocalRenderMode:(NSUInteger)mode;
// The same for another user's view.
- (int)setRemoteRenderMode:(NSUInteger)uid mode:(NSUInteger)mode;
// Lets two users change views; 0 is the local one.
- (int)switchView:(NSUInteger)uid1 andAnother:(NSUInteger)uid2;
// Tells the media engine how the user's own view is turned. Answers 7, not -7, after `destroy`.
- (int)setViewOrietation:(NSInteger)orientation;

// Chooses the camera by its place in the list. Later calls use it too. When it is unplugged its last picture
// stays until another camera is chosen or, in a call, until it is plugged in again.
- (int)setVideoCamera:(int)index;
// Changes between cameras 0 and 1, beginning with 0.
- (int)switchCamera;
// Whether the camera runs. YES starts it whenever the media engine is loaded, even outside a call.
- (int)enableLocalVideoCapture:(bool)enabled;
// Whether the user's own video is shown.
- (int)enableLocalVideoRender:(bool)enabled;
// Whether the user's own video is sent.
- (int)enableLocalVideoSend:(bool)enabled;
// The opposite of enableLocalVideoSend:.
- (int)muteLocalVideoStream:(BOOL)mute;
// Chooses the size, frame rate and bitrate to send: rtc/rtc_engine.h has the profiles. While a window or the
// screen is sent, the size waits for the end of that.
- (int)setVideoProfile:(NSInteger)profile swapWidthAndHeight:(BOOL)swap;
// Sends a small stream beside the large one.
- (int)enableDualStreamMode:(BOOL)enabled;

// The user doesn't see the others.
- (int)muteAllRemoteVideoStreams:(BOOL)mute;
// The user doesn't see this one.
- (int)muteRemoteVideoStream:(NSUInteger)uid mute:(BOOL)mute;
// Which of a user's streams is wanted: 0 the large one, 1 the small one, which then stays in this call.
- (int)setRemoteVideoStream:(NSUInteger)uid type:(NSInteger)type;
// Whether the media engine takes a user's video.
- (int)enableRemoteVideo:(BOOL)enable andUid:(NSUInteger)uid;
// Ends the decoding and showing of a user's video. The user's next packet starts it anew.
- (int)stopRemoteVideo:(NSUInteger)uid;
// The same for all.
- (int)stopAllRemoteVideo;

// Sends a window, or with 0 the screen, in the place of the camera or of another window. While capturing is
// off, it waits for enableLocalVideoCapture:.
- (int)startScreenCapture:(NSUInteger)windowId;
// Goes back to the camera.
- (int)stopScreenCapture;
// Only notes the window's id, and doesn't change what is sent: see startScreenCapture:.
- (int)setScreenCaptureId:(NSUInteger)windowId;
// Plays a live stream, FLV over HTTP. Answers 2, not -2, without an address.
- (int)startPlayingStream:(NSString*)url;
// Ends it.
- (int)stopPlayingStream;

@end

// Types of devices: 0 microphone, 1 loudspeaker, 3 camera. Cameras are known only while video is enabled:
// before enableVideo or the capture test their list is empty, and a choice waits.
//
// From the first of these calls on the media engine stays loaded; when that fails, the call answers -1. Those
// that read something wait for the engine.
@interface VoctaRtcEngineKit (Devices)

// Returns an empty list when there are none, and nil for another type.
- (nullable NSArray<VoctaRtcDeviceInfo*>*)enumerateDevices:(NSInteger)type;
// The same for types 0 and 1 alone.
- (nullable NSArray<VoctaRtcDeviceInfo*>*)enumerateAudioDevices:(NSInteger)type;
// The same for cameras.
- (nullable NSArray<VoctaRtcDeviceInfo*>*)enumerateCaptureDevices;
// Returns the id of the device in use, which is empty when it isn't known.
- (NSString*)getDeviceId:(NSInteger)type;
// Chooses a device of the list, also during a call. Later calls use it too. After the errors 1015
// (loudspeaker) and 1017 (microphone) the one in use is gone: the call is without one until another is
// chosen.
- (int)setDevice:(NSInteger)type deviceId:(NSString*)deviceId;
// Returns the volume of microphone or loudspeaker, from 0 to 255; 0 when it isn't known.
- (int)getDeviceVolume:(NSInteger)type;
// Sets it.
- (int)setDeviceVolume:(NSInteger)type volume:(int)volume;

// Both audio tests work only outside calls. This one tells the microphone's level as the volume of user
// 0xffffffff, every so many milliseconds.
- (int)startRecordingDeviceTest:(int)indicationInterval;
// Ends that.
- (int)stopRecordingDeviceTest;
// Plays the file on the loudspeaker.
- (int)startPlaybackDeviceTest:(NSString*)audioFilePath;
// Ends that.
- (int)stopPlaybackDeviceTest;
// Enables video and shows the camera in the view.
- (int)startCaptureDeviceTest:(NSView*)view;
// Ends the preview; video stays enabled.
- (int)stopCaptureDeviceTest;

@end

@interface VoctaRtcEngineKit (DeviceMonitoring)

// Leads to rtcEngine:device:type:stateChanged:. Of several loudspeakers that come or go at once, one is told.
- (void)monitorDeviceChange:(BOOL)enabled;

@end

// For applications that need more. A kit that is made here also tells its delegate the transport quality; the
// other methods work on every kit.
@interface VoctaRtcEngineKit (VoctaExtension)

// A second shared kit, which the first call makes and which lasts as long as the process: `destroy` leaves it
// alone. Later calls only replace its delegate.
+ (instancetype)sharedEngineWithAppId:(NSString*)appId
                    extensionDelegate:(nullable id<VoctaRtcEngineDelegate>)delegate;
// Makes such a kit of the application's own.
- (instancetype)initWithAppId:(NSString*)appId
            extensionDelegate:(nullable id<VoctaRtcEngineDelegate>)delegate;

// The engine, for C++: a vocta::rtc::IRtcEngineEx, which stays the kit's.
- (nullable void*)getEngineEx;
// The media engine's profile, a JSON object, for the calls to come. `merge` adds it to the one there is.
- (int)setProfile:(NSString*)profile merge:(BOOL)merge;
// With an interval above 0, in ms, the media engine keeps what the others said last; 0 or less ends that.
- (int)enableRecap:(NSInteger)interval;
// Plays that again.
- (int)playRecap;
// Leads to rtcEngine:audioQualityOfUid:quality:delay:lost:.
- (int)enableAudioQualityIndication:(BOOL)enabled;
// Leads to the two reports of transport quality.
- (int)enableTransportQualityIndication:(BOOL)enabled;
// A video profile of the application's own, for all kits of the process. The bitrate is in kbit/s.
- (int)setVideoProfileEx:(NSInteger)width
               andHeight:(NSInteger)height
            andFrameRate:(NSInteger)frameRate
              andBitrate:(NSInteger)bitrate;
// Sends 1 to 1200 bytes to the quality-report servers, which also give the type its meaning.
- (int)sendReportData:(NSData*)data type:(NSInteger)type;
// Takes a JSON array of keys and answers a JSON object. Waits for the engine, at most 10 s.
- (nullable NSString*)getParameters:(NSString*)keys;
// The address of a page about how the listener heard the speaker, or everybody (0). Format 1 asks for HTML.
- (nullable NSString*)makeQualityReportUrl:(NSString*)channel
                               listenerUid:(NSUInteger)listenerUid
                               speakerrUid:(NSUInteger)speakerUid
                              reportFormat:(NSUInteger)format;

@end

NS_ASSUME_NONNULL_END
