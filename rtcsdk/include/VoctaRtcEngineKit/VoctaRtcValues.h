// The values that pass between the kit and the application. In a new one every number is 0 and every object
// nil. They aren't for subclasses: properties may be added without a new interface version, and nothing else.
#import <Foundation/Foundation.h>

@class NSView;

NS_ASSUME_NONNULL_BEGIN

// Figures of the call since it was joined.
@interface VoctaRtcStats : NSObject {
 @private
  NSUInteger _duration, _txBytes, _rxBytes;
  NSUInteger _txAudioKBitrate, _rxAudioKBitrate, _txVideoKBitrate, _rxVideoKBitrate, _users;
}
@property(nonatomic) NSUInteger duration;  // s
@property(nonatomic) NSUInteger txBytes;
@property(nonatomic) NSUInteger rxBytes;
// These rates are in kbit/s, over the last two seconds.
@property(nonatomic) NSUInteger txAudioKBitrate;
@property(nonatomic) NSUInteger rxAudioKBitrate;
@property(nonatomic) NSUInteger txVideoKBitrate;
@property(nonatomic) NSUInteger rxVideoKBitrate;
@property(nonatomic) NSUInteger users;  // in the channel, without the other listeners of a live broadcast
@end

@interface VoctaRtcLocalVideoStats : NSObject {
 @private
  NSUInteger _sentBitrate, _sentFrameRate;
}
@property(nonatomic) NSUInteger sentBitrate;    // kbit/s
@property(nonatomic) NSUInteger sentFrameRate;  // per second
@end

@interface VoctaRtcRemoteVideoStats : NSObject {
 @private
  NSUInteger _uid, _delay, _width, _height, _receivedBitrate, _receivedFrameRate;
  NSInteger _rxStreamType;
}
@property(nonatomic) NSUInteger uid;
@property(nonatomic) NSUInteger delay;  // always 0: it isn't measured
@property(nonatomic) NSUInteger width;  // size and frame rate are those of what is shown: 0 without a view
@property(nonatomic) NSUInteger height;
@property(nonatomic) NSUInteger receivedBitrate;    // kbit/s
@property(nonatomic) NSUInteger receivedFrameRate;  // per second
@property(nonatomic) NSInteger rxStreamType;        // 0 the large stream, 1 the small one
@end

// One speaker.
@interface VoctaRtcAudioVolumeInfo : NSObject {
 @private
  NSUInteger _uid, _volume;
}
@property(nonatomic) NSUInteger uid;     // 0 the local user
@property(nonatomic) NSUInteger volume;  // 0 to 255
@end

// Where a user's video is shown.
@interface VoctaRtcVideoCanvas : NSObject {
 @private
  NSView* _view;
  NSUInteger _renderMode, _uid;
}
@property(nonatomic, strong, nullable) NSView* view;  // nil shows it nowhere
@property(nonatomic) NSUInteger renderMode;           // as for setLocalRenderMode:
@property(nonatomic) NSUInteger uid;
@end

// One device of a list. In the kit's lists neither text is nil.
@interface VoctaRtcDeviceInfo : NSObject {
 @private
  int _index;
  NSInteger _type;
  NSString* _deviceId;
  NSString* _deviceName;
}
@property(nonatomic) int index;       // in its list
@property(nonatomic) NSInteger type;  // 0 microphone, 1 loudspeaker, 3 camera
@property(nonatomic, copy, nullable) NSString* deviceId;
@property(nonatomic, copy, nullable) NSString* deviceName;
@end

NS_ASSUME_NONNULL_END
