#pragma once

#include <optional>

#include "video_engine/capture/capture_device.h"
#include "video_engine/render/user_views.h"
#include "video_engine/send/encoder_feed.h"
#include "video_engine/send/packet_sender.h"
#include "video_engine/send/video_encoding.h"

namespace vocta::media {

// The size and the bitrate, in bit/s, at which a screen or window of that size is sent.
struct SharingFormat {
  PictureSize size;
  int bitrate = 0;
};
SharingFormat chooseSharingSize(PictureSize desktop);

// Starts and stops the local video, and changes its source: it connects the capture device with the encoder
// and the preview. For one thread at a time. Results are those of IVideoEngine.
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
  int stopCapture();
  int EnableLocalVideoCapture(bool enable);
  // While capturing, the new source starts at once.
  int setCaptureDevice(int index);

  // Both bring back what was before, the first when it fails.
  int startDesktopCapture(bool window);
  int stopDesktopCapture();

 private:
  // What a share has taken the place of.
  struct Saved {
    int index = 0;
    bool wasCapturing = false;
    PictureSize size;
    int bitrate = 0;
  };

  void followExternalSource();
  int startDevice(const IVideoEngine::CaptureCapability* capability);
  int connectEncoder(VoctaRTC::ViECapturer& capturer);
  VoctaRTC::VideoCaptureCapability capabilityForTarget() const;
  void beginSending();
  int stopDevice();
  void closeDevice();
  void endShare();

  const VideoContext& m_context;
  CaptureDevice& m_device;
  EncoderFeed& m_feed;
  VideoEncoding& m_encoding;
  PacketSender& m_sender;
  UserViews& m_views;

  bool m_isEnabled = true;
  std::optional<int> m_indexBeforeSource;
  std::optional<Saved> m_beforeShare;  // while the desktop is chosen
};

}  // namespace vocta::media
