#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "modules/video_render/video_render_defines.h"
#include "modules/video_render/video_render_frames.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {

// One stream of a render module: frames come in through RenderFrame and wait in a queue, from which the
// stream's thread hands them to the renderer. VideoRender tells what the operations do.
class IncomingVideoStream final : public VideoRenderCallback {
 public:
  IncomingVideoStream(int32_t module_id, VoctaRTC::StreamId stream_id);
  ~IncomingVideoStream() override;

  int32_t RenderFrame(VoctaRTC::StreamId stream_id, I420VideoFrame& frame) override;

  int32_t Start();
  int32_t Stop();
  void Reset();

  // No callback is owned. Setting a callback waits for the frame that is being drawn.
  void SetRenderCallback(VideoRenderCallback* callback);
  void SetExternalCallback(VideoRenderCallback* callback);
  void SetStreamListener(VideoRenderListener* listener) { listener_ = listener; }

  void EnableMirroring(bool enable, bool up_down, bool left_right);
  int32_t SetExpectedRenderDelay(int32_t delay_ms);
  int32_t GetExpectedRenderDelay();
  int32_t SetStartImage(const I420VideoFrame& image);
  int32_t SetTimeoutImage(const I420VideoFrame& image, uint32_t timeout_ms);

  uint32_t IncomingRate() const { return incoming_rate_; }
  int32_t GetLastRenderedFrame(I420VideoFrame& frame);
  VoctaRTC::StreamId StreamId() const { return stream_id_; }
  void ChangeModuleId(int32_t id) { module_id_ = id; }

 private:
  void Mirror(I420VideoFrame& frame);
  void CountIncomingFrame();

  // Runs on the stream's thread.
  bool IncomingVideoStreamProcess();
  void DrawStandIn();
  int64_t Deliver(I420VideoFrame& frame);
  void DrawAndReport(I420VideoFrame& frame);
  void ReportViewSize();
  void CalcFrameDelay(int64_t source_time_ms);
  void KeepAsLastFrame(VideoRenderFrames::FramePtr frame);

  uint32_t uid() const { return UserOfStream(stream_id_); }

  const VoctaRTC::StreamId stream_id_;
  std::atomic<int32_t> module_id_;
  std::atomic<VideoRenderListener*> listener_ = nullptr;

  // Guards the side where frames come in. Taken before the other two.
  std::mutex stream_lock_;
  std::unique_ptr<ThreadWrapper> thread_;  // while the stream runs
  bool mirror_up_down_ = false;
  bool mirror_left_right_ = false;
  I420VideoFrame mirrored_frame_;
  uint16_t window_frames_ = 0;
  int64_t window_start_ms_ = 0;
  std::atomic<uint32_t> incoming_rate_ = 0;

  // Guards the side where frames are drawn; held while a callback or the listener runs.
  std::mutex thread_lock_;
  VideoRenderCallback* render_callback_ = nullptr;
  VideoRenderCallback* external_callback_ = nullptr;
  I420VideoFrame start_image_;
  I420VideoFrame timeout_image_;
  I420VideoFrame stand_in_frame_;  // a copy of either, as a callback may take the picture
  uint32_t timeout_ms_ = 0;
  int64_t last_render_time_ms_ = 0;  // 0 until the renderer has had a frame
  uint64_t rendered_frames_ = 0;
  int32_t last_frame_delay_ms_ = 0;

  // Guards the queue between them. Never held during a call to the outside.
  std::mutex buffer_lock_;
  VideoRenderFrames queue_;
  I420VideoFrame last_rendered_frame_;
};

}  // namespace VoctaRTC
