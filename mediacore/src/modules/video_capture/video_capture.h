#pragma once

#include <cstdint>
#include <memory>

#include "modules/video_capture/video_capture_defines.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

class VideoCaptureEncodeInterface;
struct VideoCodec;

// Where a source pushes its frames into a capture module. `capture_time_ms` is an NTP time, or 0 for now.
class VideoCaptureExternal {
 public:
  // Converts the frame and delivers it, unless the pre-decimator drops it or it has the time of the one
  // before. Returns -1 for a buffer that is too short or a format that can't be converted. Of a texture
  // frame, `length` is the texture's identifier.
  virtual int32_t IncomingFrame(const uint8_t* data, int32_t length, const VideoCaptureCapability& frame_info,
                                int64_t capture_time_ms = 0) = 0;
  // Copies the frame and delivers it, whatever the rate.
  virtual int32_t IncomingFrameI420(const VideoFrameI420& frame, int64_t capture_time_ms = 0) = 0;

 protected:
  ~VideoCaptureExternal() = default;
};

// Turns the frames of one source into I420 frames for its data callback. Register it with a process thread
// for the feedback. Results are 0, or -1.
class VideoCaptureModule : public RefCountedModule, public VideoCaptureExternal {
 public:
  // Lists the cameras. Nothing is cached.
  class DeviceInfo {
   public:
    virtual uint32_t NumberOfDevices() = 0;
    // Texts are UTF-8 and cut to their buffers. A number that names no device leaves the buffers as they are,
    // with result 0; where there is only one camera, every number names it.
    virtual int32_t GetDeviceName(uint32_t number, char* name, uint32_t name_length, char* unique_id,
                                  uint32_t unique_id_length, char* product_id = nullptr,
                                  uint32_t product_id_length = 0) = 0;
    // The cameras of this platform list no capabilities: what concerns them answers -1.
    virtual int32_t NumberOfCapabilities(const char* unique_id) = 0;
    virtual int32_t GetCapability(const char* unique_id, uint32_t number,
                                  VideoCaptureCapability& capability) = 0;
    virtual int32_t GetOrientation(const char* unique_id, VideoCaptureRotation& orientation) = 0;
    // Returns the number of the capability chosen, or -1.
    virtual int32_t GetBestMatchedCapability(const char* unique_id, const VideoCaptureCapability& requested,
                                             VideoCaptureCapability& result) = 0;
    virtual int32_t DisplayCaptureSettingsDialogBox(const char* unique_id, const char* title,
                                                    void* parent_window, uint32_t x, uint32_t y) = 0;
    // Returns 0 when the process may not use cameras.
    virtual int32_t CaptureDeviceAccessible() = 0;
    virtual ~DeviceInfo() = default;
  };

  // Callbacks aren't owned. Deregistering waits for a call that runs.
  virtual int32_t RegisterCaptureDataCallback(VideoCaptureDataCallback& callback) = 0;
  virtual int32_t DeRegisterCaptureDataCallback() = 0;
  virtual int32_t RegisterCaptureCallback(VideoCaptureFeedBack& callback) = 0;
  virtual int32_t DeRegisterCaptureCallback() = 0;

  // A camera opens at 1280 x 720, 640 x 480 or 352 x 288, and at 60 frames a second at most. Once stopped it
  // doesn't start again: make a new module.
  virtual int32_t StartCapture(const VideoCaptureCapability& capability) = 0;
  virtual int32_t StopCapture() = 0;
  // The camera's unique id; empty for an external module.
  virtual const char* CurrentDeviceName() const = 0;
  virtual bool CaptureStarted() = 0;
  // Tells what the camera was asked for; returns -1 for an external module.
  virtual int32_t CaptureSettings(VideoCaptureCapability& settings) = 0;

  // The data callback hears of it with the next frame, and from then on CaptureDelay tells it.
  virtual int32_t SetCaptureDelay(int32_t delay_ms) = 0;
  virtual int32_t CaptureDelay() = 0;
  // Frames are tagged with the rotation, not turned. Other values than 0, 90, 180 and 270 change nothing.
  virtual int32_t SetCaptureRotation(int degrees) = 0;
  // Returns null, as no source encodes by itself.
  virtual VideoCaptureEncodeInterface* GetEncodeInterface(const VideoCodec& codec) = 0;

  // These three are off at first.
  virtual int32_t EnableFrameRateCallback(bool enable) = 0;
  virtual int32_t EnableNoPictureAlarm(bool enable) = 0;
  // Drops frames above the rate asked for, though never below 15 a second, before they are converted.
  virtual int32_t EnableCapturePreDecimator(bool enable) = 0;
};

struct VideoCaptureReleaser {
  void operator()(VideoCaptureModule* module) const { module->Release(); }
};
// One reference to a module. To share a module, call AddRef and wrap the pointer again.
using VideoCaptureRef = std::unique_ptr<VideoCaptureModule, VideoCaptureReleaser>;

class VideoCaptureFactory {
 public:
  // Makes the module of a camera. Returns null for an unknown one, and while another camera of the process
  // captures. Ending it waits for the frame that is being delivered.
  static VideoCaptureRef Create(int32_t id, const char* device_unique_id);
  // Makes a module without a device; `external` is valid as long as the module.
  static VideoCaptureRef Create(int32_t id, VideoCaptureExternal*& external);
  static std::unique_ptr<VideoCaptureModule::DeviceInfo> CreateDeviceInfo(int32_t id);
};

}  // namespace VoctaRTC
