#import <VoctaRtcEngineKit/VoctaRtcValues.h>

@implementation VoctaRtcStats
@synthesize duration = _duration, txBytes = _txBytes, rxBytes = _rxBytes, users = _users;
@synthesize txAudioKBitrate = _txAudioKBitrate, rxAudioKBitrate = _rxAudioKBitrate;
@synthesize txVideoKBitrate = _txVideoKBitrate, rxVideoKBitrate = _rxVideoKBitrate;
@end

@implementation VoctaRtcLocalVideoStats
@synthesize sentBitrate = _sentBitrate, sentFrameRate = _sentFrameRate;
@end

@implementation VoctaRtcRemoteVideoStats
@synthesize uid = _uid, delay = _delay, width = _width, height = _height, rxStreamType = _rxStreamType;
@synthesize receivedBitrate = _receivedBitrate, receivedFrameRate = _receivedFrameRate;
@end

@implementation VoctaRtcAudioVolumeInfo
@synthesize uid = _uid, volume = _volume;
@end

@implementation VoctaRtcVideoCanvas
@synthesize view = _view, renderMode = _renderMode, uid = _uid;

- (void)dealloc {
  self.view = nil;
  [super dealloc];
}
@end

@implementation VoctaRtcDeviceInfo
@synthesize index = _index, type = _type, deviceId = _deviceId, deviceName = _deviceName;

- (void)dealloc {
  [_deviceId release];
  [_deviceName release];
  [super dealloc];
}
@end
