#pragma once

#include <optional>
#include <string>

#include "video_engine/capture/capture_device.h"
#include "video_engine/render/user_views.h"
#include "video_engine/send/encoder_feed.h"
#include "video_engine/send/packet_sender.h"
#include "video_engine/send/video_encoding.h"

namespace vocta::media {

// Starts and stops the local video, and changes its source: it connects the capture device with the encoder
// and the preview. It keeps what the application has chosen; what runs is the device's to tell. For one
// thread at a time. Results are those of IVideoEngine.
class LocalVideo {
 public:
  LocalVideo(const VideoContext& context, CaptureDevice& device, EncoderFeed& feed, VideoEncoding& encoding,
             PacketSender& sender, UserViews& views)
      : m_context(context),
        m_device(device),
        m_feed(feed),
        m_encoding(encoding),
        m_sender(sender),
        m_views(views) {}

  int startCapture(const IVideoEngine::CaptureCapability* capability = nullptr);
  // Ends a share too.
  int stopCapture();
  int EnableLocalVideoCapture(bool enable);
  // While the camera is on, the new source starts at once, even if the one before couldn't start. A camera
  // ends a share, unless the camera is off.
  int setCaptureDevice(int index);
  // The id of the chosen camera; good until the next call.
  const char* cameraId();

  // The first brings back what was before when it fails. The second brings the camera back, if that is
  // wanted.
  int startDesktopCapture(bool window);
  int stopDesktopCapture();

  // What was chosen stays so while nothing may run.
  int suspend();
  int resume();
  // To be called now and then. Starts what could not run: a share during which the engine began anew, the
  // application's source where there is no camera, and a camera that was unplugged for a while.
  void startWhatWaits();
  // To be called after a change of the size that is sent. A running camera gives larger pictures if those are
  // wanted.
  void followTarget();

 private:
  int start(const IVideoEngine::CaptureCapability* capability);
  int startDevice(const IVideoEngine::CaptureCapability* capability);
  int prepareEncoder(VoctaRTC::ViECapturer& capturer);
  int connectEncoder(VoctaRTC::ViECapturer& capturer);
  VoctaRTC::VideoCaptureCapability capabilityForTarget() const;
  void reopenCamera();
  void closeDevice();
  int camera();
  void forgetShare();

  const VideoContext& m_context;
  CaptureDevice& m_device;
  EncoderFeed& m_feed;
  VideoEncoding& m_encoding;
  PacketSender& m_sender;
  UserViews& m_views;

  // What the application has chosen.
  bool m_isEnabled = true;
  bool m_isWanted = false;  // the camera, or the source in its place
  int m_camera = 0;
  std::string m_cameraId;      // empty until one is chosen, and when there was none at that index
  std::optional<int> m_share;  // the desktop's device, in the camera's place

  // Since the camera was last switched on. One that has run is looked for when it can't be opened again.
  bool m_hasCameraRun = false;
};

}  // namespace vocta::media
