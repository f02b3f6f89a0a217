#include "camera.h"

@implementation AVCaptureDeviceInput

@synthesize device = _device;

+ (instancetype)deviceInputWithDevice:(AVCaptureDevice*)device error:(NSError**)error {
  if (![device state]->camera.canBeOpened) {
    NSDictionary* const details = @{NSLocalizedDescriptionKey : @"The camera can't be opened."};
    if (error) *error = [NSError errorWithDomain:@"AVFoundationErrorDomain" code:-1 userInfo:details];
    return nil;
  }
  AVCaptureDeviceInput* const input = [[AVCaptureDeviceInput new] autorelease];
  input->_device = [device retain];
  return input;
}

- (void)dealloc {
  [_device release];
  [super dealloc];
}

@end

@implementation AVCaptureConnection

@synthesize videoOrientation = _videoOrientation;

@end

@implementation AVCaptureOutput

- (instancetype)init {
  self = [super init];
  _connection = [AVCaptureConnection new];
  return self;
}

- (void)dealloc {
  [_connection release];
  [super dealloc];
}

- (AVCaptureConnection*)connectionWithMediaType:(NSString*)type {
  return [type isEqual:AVMediaTypeVideo] ? _connection : nil;
}

@end

@implementation AVCaptureVideoDataOutput

@synthesize videoSettings = _videoSettings;

- (void)dealloc {
  [_videoSettings release];
  [super dealloc];
}

- (void)setSampleBufferDelegate:(id<AVCaptureVideoDataOutputSampleBufferDelegate>)delegate
                          queue:(dispatch_queue_t)queue {
  @synchronized(self) {
    _delegate = delegate;
    _queue = queue;
  }
}

- (BOOL)deliver:(CMSampleBufferRef)sample waitForDelegate:(BOOL)wait {
  const int format = [[self.videoSettings objectForKey:kCVPixelBufferPixelFormatTypeKey] intValue];
  dispatch_queue_t queue = nullptr;
  @synchronized(self) {
    if (!_queue || _hasWaitingFrame || format != kCVPixelFormatType_420YpCbCr8BiPlanarFullRange) return NO;
    _hasWaitingFrame = YES;
    queue = _queue;
  }
  [self retain];
  CFRetain(sample);
  (wait ? dispatch_sync : dispatch_async)(queue, ^{
    [self tellDelegate:sample];
    CFRelease(sample);
    [self release];
  });
  return YES;
}

- (void)tellDelegate:(CMSampleBufferRef)sample {
  id<AVCaptureVideoDataOutputSampleBufferDelegate> delegate = nil;
  @synchronized(self) {
    _hasWaitingFrame = NO;
    delegate = _delegate;
  }
  [delegate captureOutput:self
      didOutputSampleBuffer:sample
             fromConnection:[self connectionWithMediaType:AVMediaTypeVideo]];
}

@end
