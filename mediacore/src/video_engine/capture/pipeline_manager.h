#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "common_video/i420_video_frame.h"
#include "mediacore/video_source.h"
#include "video_engine/picture_size.h"

namespace vocta::media {

// Leads the pictures of the application's VideoSource to the video engine, past any capturer. Callable from
// any thread.
class PipelineManager {
 public:
  class Destination {
   public:
    // Whether the source is what runs.
    virtual bool takesExternalFrames() = 0;
    // The size that is sent, as it is before the last picture's turn. It isn't set without a send codec.
    virtual PictureSize sentSize() = 0;
    virtual void deliverExternalFrame(VoctaRTC::I420VideoFrame& frame) = 0;

   protected:
    ~Destination() = default;
  };

  // A VideoSource::Deliver, whose context is the manager.
  static void Deliver(void* context, const void* pixels, int width, int height, int cropLeft, int cropTop,
                      int cropRight, int cropBottom, int rotation, int64_t timeMs, int format);

  // Null takes the source away. A new one is told how to deliver.
  void setSource(VideoSource* source);
  bool ExistsExtSource() const { return m_hasSource; }
  // Null takes the destination away. Waits for a delivery to the previous one.
  void setDestination(Destination* destination);
  void setEnable(bool enable) { m_isEnabled = enable; }
  // The rotation of the last picture, in degrees.
  int lastRotation() const { return m_lastRotation; }

 private:
  struct Picture;
  void deliver(Picture picture);
  int64_t toEngineClock(int64_t timeMs);

  std::atomic<bool> m_isEnabled = true;
  std::atomic<bool> m_hasSource = false;
  std::atomic<int> m_lastRotation = 0;

  std::mutex m_destinationLock;
  Destination* m_destination = nullptr;
  VoctaRTC::I420VideoFrame m_frame;
  // How far the engine's clock is ahead of the source's: what is added to its times, and what it was at the
  // last picture.
  int64_t m_engineAheadMs = 0;
  int64_t m_lastAheadMs = 0;
};

// Never destroyed: a source may deliver while the process exits.
inline PipelineManager& thePipelineManager = *new PipelineManager;

}  // namespace vocta::media
