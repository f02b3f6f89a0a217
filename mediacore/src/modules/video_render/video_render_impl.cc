/*
 * Carries out the module's calls by passing them on: window, placement and overlay calls go to the
 * platform renderer, while frames, delays, images and mirroring go to the stream's object in
 * `streams_`. A stream enters the map only after the renderer has accepted it, so without a
 * renderer the map stays empty. Apart from the constructor and the private helpers, the methods
 * hold `lock_` throughout, and the helpers rely on that. The answer for a missing renderer differs
 * by method: -1, -2, 0, null or a default.
 */
#include "modules/video_render/video_render_impl.h"

#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

// The body tests the member, since the parameter is empty once it has been moved from.
ModuleVideoRenderImpl::ModuleVideoRenderImpl(int32_t id, void* window,
                                             std::unique_ptr<PlatformVideoRenderer> renderer)
    : id_(id), window_(window), renderer_(std::move(renderer)) {
  // A renderer that fails here stays: it has logged why, and its operations fail in their turn.
  if (renderer_) renderer_->Init();
}

bool ModuleVideoRenderImpl::HasRenderer(const char* operation) const {
  if (!renderer_) Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s: No renderer", operation);
  return renderer_ != nullptr;
}

// The map keeps ownership of the stream. The pointer holds until the stream is erased, which can't
// happen while the caller has `lock_`.
IncomingVideoStream* ModuleVideoRenderImpl::FindStream(StreamId stream_id, const char* operation) const {
  const auto found = streams_.find(stream_id);
  if (found != streams_.end()) return found->second.get();
  Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s: stream doesn't exist", operation);
  return nullptr;
}

// The renderer is checked first, so without one the answer is -2 whatever the stream id.
int32_t ModuleVideoRenderImpl::CheckRendererAndStream(StreamId stream_id, const char* operation) const {
  if (!HasRenderer(operation)) return -2;
  if (streams_.contains(stream_id)) return 0;
  Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s: stream does NOT exist", operation);
  return -3;
}

// Streams added later take the new id from `id_` when they are made.
int32_t ModuleVideoRenderImpl::ChangeUniqueId(int32_t id) {
  std::scoped_lock hold(lock_);
  id_ = id;
  if (renderer_) renderer_->ChangeUniqueId(id);
  for (const auto& [stream_id, stream] : streams_) stream->ChangeModuleId(id);
  return 0;
}

// Reaches only streams added afterwards, which are given the listener as they are made; those
// already in the map keep theirs. Set it before calling `AddIncomingRenderStream`.
void ModuleVideoRenderImpl::SetListener(VideoRenderListener* listener) {
  std::scoped_lock hold(lock_);
  listener_ = listener;
}

// Returns -2 or -3 from the check, otherwise whatever the renderer answers.
int32_t ModuleVideoRenderImpl::SetRenderOverflowMode(StreamId stream_id, int mode) {
  std::scoped_lock hold(lock_);
  const int32_t error = CheckRendererAndStream(stream_id, __func__);
  return error != 0 ? error : renderer_->SetRenderOverflowMode(stream_id, mode);
}

int32_t ModuleVideoRenderImpl::SetViewOrientation(StreamId stream_id, int orientation) {
  std::scoped_lock hold(lock_);
  const int32_t error = CheckRendererAndStream(stream_id, __func__);
  return error != 0 ? error : renderer_->SetViewOrientation(stream_id, orientation);
}

// Applies to the renderer as a whole, so no stream is looked up.
int32_t ModuleVideoRenderImpl::SetRotateInfo(int video_rotation, int render_rotation) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->SetRotateInfo(video_rotation, render_rotation) : -1;
}

int32_t ModuleVideoRenderImpl::SetCameraOrientation(int camera, int orientation) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->SetCameraOrientation(camera, orientation) : -1;
}

void* ModuleVideoRenderImpl::Window() {
  std::scoped_lock hold(lock_);
  return window_;
}

int32_t ModuleVideoRenderImpl::ChangeWindow(void* window) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__) || renderer_->ChangeWindow(window) != 0) return -1;
  // Reached only when the renderer has accepted the window, so after a refusal `Window` still
  // gives the old one.
  window_ = window;
  return 0;
}

// Joins two ends: the renderer's callback, which draws, and a new stream, which takes frames in
// and passes them to that callback. The caller gets the stream, not the renderer's callback, and
// may use it until the stream is deleted. Returns null without a renderer, for an id already in
// use and when the renderer refuses.
VideoRenderCallback* ModuleVideoRenderImpl::AddIncomingRenderStream(StreamId stream_id, uint32_t z_order,
                                                                    const RenderRect& rect, int render_mode) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__)) return nullptr;
  // Tested before the renderer is asked, so a duplicate id changes nothing there and the existing
  // stream stays.
  if (streams_.contains(stream_id)) {
    Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s: stream already exists", __func__);
    return nullptr;
  }
  VideoRenderCallback* const callback =
      renderer_->AddIncomingRenderStream(stream_id, z_order, rect, render_mode);
  if (!callback) {
    Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s: Can't create incoming stream in renderer",
               __func__);
    return nullptr;
  }
  const auto& stream = streams_[stream_id] = std::make_unique<IncomingVideoStream>(id_, stream_id);
  // Listener and callback are in place before the caller can start the stream.
  stream->SetStreamListener(listener_);
  stream->SetRenderCallback(callback);
  return stream.get();
}

int32_t ModuleVideoRenderImpl::DeleteIncomingRenderStream(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__) || !FindStream(stream_id, __func__)) return -1;
  // The stream goes first, since its thread draws through what the renderer deletes next.
  streams_.erase(stream_id);
  renderer_->DeleteIncomingRenderStream(stream_id);
  return 0;
}

// The stream then hands its frames to `callback` in place of the renderer's. No check for a
// renderer is needed, as a stream is found only where one exists.
int32_t ModuleVideoRenderImpl::AddExternalRenderCallback(StreamId stream_id, VideoRenderCallback* callback) {
  std::scoped_lock hold(lock_);
  IncomingVideoStream* const stream = FindStream(stream_id, __func__);
  if (!stream) return -1;
  stream->SetExternalCallback(callback);
  return 0;
}

// The renderer itself looks up the id. Without a renderer both outputs stay as they were.
int32_t ModuleVideoRenderImpl::GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order,
                                                                 RenderRect& rect) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->GetIncomingRenderStreamProperties(stream_id, z_order, rect) : -1;
}

// An unknown stream gives 0 as well, so 0 alone doesn't show that the stream exists.
uint32_t ModuleVideoRenderImpl::GetIncomingFrameRate(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  const IncomingVideoStream* const stream = FindStream(stream_id, __func__);
  return stream ? stream->IncomingRate() : 0;
}

uint32_t ModuleVideoRenderImpl::GetNumIncomingRenderStreams() {
  std::scoped_lock hold(lock_);
  return static_cast<uint32_t>(streams_.size());
}

bool ModuleVideoRenderImpl::HasIncomingRenderStream(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  return streams_.contains(stream_id);
}

int32_t ModuleVideoRenderImpl::GetLastRenderedFrame(StreamId stream_id, I420VideoFrame& frame) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__)) return -1;
  IncomingVideoStream* const stream = FindStream(stream_id, __func__);
  return stream ? stream->GetLastRenderedFrame(frame) : 0;
}

int32_t ModuleVideoRenderImpl::StartRender(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__)) return -1;
  IncomingVideoStream* const stream = FindStream(stream_id, __func__);
  // All three conditions must hold for 0, and they are tried in order: the renderer is started
  // only once the stream has started.
  return stream && stream->Start() == 0 && renderer_->StartRender() == 0 ? 0 : -1;
}

int32_t ModuleVideoRenderImpl::StopRender(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  // Tested here rather than with `HasRenderer`, because this message names the user too.
  if (!renderer_) {
    Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s(%d): No renderer", __func__,
               UserOfStream(stream_id));
    return -1;
  }
  IncomingVideoStream* const stream = FindStream(stream_id, __func__);
  // Only this stream stops. The renderer, which other streams may share, isn't told.
  return stream ? stream->Stop() : -1;
}

// Needs no renderer: without one there are no streams, and the loop does nothing.
int32_t ModuleVideoRenderImpl::ResetRender() {
  std::scoped_lock hold(lock_);
  for (const auto& [stream_id, stream] : streams_) stream->Reset();
  return 0;
}

RawVideoType ModuleVideoRenderImpl::PreferredVideoType() {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->PerferedVideoType() : RawVideoType::kI420;
}

bool ModuleVideoRenderImpl::IsFullScreen() {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) && renderer_->FullScreen();
}

int32_t ModuleVideoRenderImpl::GetScreenResolution(uint32_t& width, uint32_t& height) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->GetScreenResolution(width, height) : 0;
}

int32_t ModuleVideoRenderImpl::RenderFrameRate(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->RenderFrameRate(stream_id) : 0;
}

int32_t ModuleVideoRenderImpl::SetStreamCropping(StreamId stream_id, const RenderRect& rect) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->SetStreamCropping(stream_id, rect) : 0;
}

// Returns 0 without a renderer, -1 for an unknown stream, otherwise the stream's answer.
int32_t ModuleVideoRenderImpl::SetExpectedRenderDelay(StreamId stream_id, int32_t delay_ms) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__)) return 0;
  // `contains` has to come first: for an unknown id `[]` would add a null entry, which the loops
  // over `streams_` would then follow.
  if (streams_.contains(stream_id)) return streams_[stream_id]->SetExpectedRenderDelay(delay_ms);
  Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s(%u, %d): stream doesn't exist", __func__,
             UserOfStream(stream_id), delay_ms);
  return -1;
}

// -1 marks an unknown stream, while 0 may be a delay or mean that there is no renderer.
int32_t ModuleVideoRenderImpl::GetExpectedRenderDelay(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__)) return 0;
  if (streams_.contains(stream_id)) return streams_[stream_id]->GetExpectedRenderDelay();
  Trace::Add(kTraceError, kTraceVideoRenderer, id_, "%s(%u): stream doesn't exist", __func__,
             UserOfStream(stream_id));
  return -1;
}

// The id isn't looked up in `streams_`; what an unknown one leads to is up to the renderer.
int32_t ModuleVideoRenderImpl::ConfigureRenderer(StreamId stream_id, uint32_t z_order,
                                                 const RenderRect& rect) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->ConfigureRenderer(stream_id, z_order, rect) : 0;
}

int32_t ModuleVideoRenderImpl::SetTransparentBackground(bool enable) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->SetTransparentBackground(enable) : 0;
}

int32_t ModuleVideoRenderImpl::SetBitmap(const void* bitmap, uint8_t picture_id, const void* color_key,
                                         const RenderRect& rect) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->SetBitmap(bitmap, picture_id, color_key, rect) : -1;
}

int32_t ModuleVideoRenderImpl::SetText(uint8_t text_id, const uint8_t* text, int32_t length,
                                       uint32_t text_color, uint32_t background_color,
                                       const RenderRect& rect) {
  std::scoped_lock hold(lock_);
  return HasRenderer(__func__) ? renderer_->SetText(text_id, text, length, text_color, background_color, rect)
                               : -1;
}

// Without a renderer there is no stream either, so that case ends in the lookup's -1.
int32_t ModuleVideoRenderImpl::SetStartImage(StreamId stream_id, const I420VideoFrame& image) {
  std::scoped_lock hold(lock_);
  IncomingVideoStream* const stream = FindStream(stream_id, __func__);
  return stream ? stream->SetStartImage(image) : -1;
}

int32_t ModuleVideoRenderImpl::SetTimeoutImage(StreamId stream_id, const I420VideoFrame& image,
                                               uint32_t timeout_ms) {
  std::scoped_lock hold(lock_);
  IncomingVideoStream* const stream = FindStream(stream_id, __func__);
  return stream ? stream->SetTimeoutImage(image, timeout_ms) : -1;
}

// The mirroring is set on the stream, so the renderer isn't told of it here.
int32_t ModuleVideoRenderImpl::MirrorRenderStream(StreamId stream_id, bool enable, bool up_down,
                                                  bool left_right) {
  std::scoped_lock hold(lock_);
  if (!HasRenderer(__func__)) return -1;
  if (IncomingVideoStream* const stream = FindStream(stream_id, __func__)) {
    stream->EnableMirroring(enable, up_down, left_right);
  }
  return 0;
}

}  // namespace VoctaRTC
