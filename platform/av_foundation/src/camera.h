// What the framework's classes ask of each other.
#pragma once

#import <AVFoundation/AVFoundation.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/simulated_camera.h"

// The camera behind an AVCaptureDevice.
struct AVCaptureDeviceState {
 public:
  using Format = simulated_camera::Format;

  explicit AVCaptureDeviceState(const simulated_camera::Camera& camera);
  ~AVCaptureDeviceState() { stop(); }

  // Returns false when it's unplugged or runs already. The output is retained until it stops.
  bool start(AVCaptureSession* session, AVCaptureVideoDataOutput* output, simulated_camera::Size size);
  // Does nothing unless it runs.
  void resize(simulated_camera::Size size);
  void stop();
  // Stops for ever. Returns the session that ran on it, or nil.
  AVCaptureSession* unplug();

  std::optional<Format> format();
  // The format, after waiting until the camera runs, or until it doesn't.
  std::optional<Format> waitFor(bool running);
  bool deliverFrame(bool waitForDelegate);

  const simulated_camera::Camera camera;
  std::atomic<double> frameRate;  // for the next start
  std::atomic<bool> isLockedForConfiguration = false;

 private:
  void run(double rate);

  std::mutex m_lock;
  std::condition_variable m_changed;
  bool m_isPluggedIn = true;
  std::optional<Format> m_format;  // while it runs, as are those below
  AVCaptureSession* m_session = nil;
  AVCaptureVideoDataOutput* m_output = nil;
  int64_t m_nextNumber = 0;
  std::thread m_thread;
};

@interface AVCaptureDevice ()
- (AVCaptureDeviceState*)state;
@end

@interface AVCaptureVideoDataOutput ()
// Returns false when the frame is dropped.
- (BOOL)deliver:(CMSampleBufferRef)sample waitForDelegate:(BOOL)wait;
@end
