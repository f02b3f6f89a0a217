#import "modules/video_render/mac/video_render_nsopengl.h"

#include <algorithm>

#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kTimeToPlaceViewMs = 200;
constexpr uint32_t kUpdateIntervalMs = 16;
constexpr uint32_t kLongestWaitMs = 10;

NSOpenGLPixelFormat* PixelFormat() {
  const NSOpenGLPixelFormatAttribute attributes[] = {NSOpenGLPFAColorSize, 24, NSOpenGLPFAAlphaSize,   8,
                                                     NSOpenGLPFADepthSize, 16, NSOpenGLPFAAccelerated, 0};
  return [[[NSOpenGLPixelFormat alloc] initWithAttributes:attributes] autorelease];
}

}  // namespace

VideoRenderNSOpenGL::VideoRenderNSOpenGL(CocoaRenderView* view, bool full_screen, int32_t id)
    : full_screen_(full_screen),
      update_thread_(ThreadWrapper::CreateThread([this] { return ScreenUpdateProcess(); }, kRealtimePriority,
                                                 "ScreenUpdateThread")) {
  target_.trace_id = id;
  SetView(view);
}

VideoRenderNSOpenGL::~VideoRenderNSOpenGL() {
  while (StopRender() != 0) continue;
  std::scoped_lock hold(target_.context_lock);
  LeaveFullScreen();
  DeleteTextures();
}

void VideoRenderNSOpenGL::Empty(CocoaRenderView* view) {
  RenderTarget target;
  target.context = Retain([view nsOpenGLContext]);
  if (!target.context.get()) return;  // nothing was ever drawn
  const ScopedCurrentContext current(target);
  const ScopedRenderLock hold(view);
  glClearColor(0, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);
  [target.context.get() flushBuffer];
}

int32_t VideoRenderNSOpenGL::Init() { return StartUpdates() ? 0 : -1; }

void VideoRenderNSOpenGL::ChangeWindow(CocoaRenderView* view) {
  std::scoped_lock hold(target_.context_lock);
  LeaveFullScreen();
  DeleteTextures();  // they belong to the old context
  SetView(view);
}

// Channels

VideoChannelNSOpenGL* VideoRenderNSOpenGL::CreateNSGLChannel(StreamId channel, uint32_t z_order,
                                                             const RenderRect& rect) {
  std::scoped_lock hold(target_.context_lock);
  if (channels_.contains(channel)) return nullptr;
  z_orders_.emplace(z_order, channel);
  Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, target_.trace_id,
             "%s successfully created NSGL channel number %d", __func__, UserOfStream(channel));
  return (channels_[channel] = std::make_unique<VideoChannelNSOpenGL>(target_, rect)).get();
}

int32_t VideoRenderNSOpenGL::DeleteNSGLChannel(StreamId channel) {
  std::scoped_lock hold(target_.context_lock);
  const auto entry = channels_.extract(channel);
  if (!entry) return -1;
  std::erase_if(z_orders_, [&](const auto& order) { return order.second == channel; });
  const ScopedCurrentContext current(target_);
  entry.mapped()->DeleteTexture();
  return 0;
}

int32_t VideoRenderNSOpenGL::SetRenderOverflowMode(StreamId channel, int mode) {
  std::scoped_lock hold(target_.context_lock);
  if (!channels_.contains(channel)) return -1;
  channels_[channel]->SetRenderMode(mode);
  return 0;
}

int32_t VideoRenderNSOpenGL::GetChannelProperties(StreamId channel, uint32_t& z_order, RenderRect& rect) {
  std::scoped_lock hold(target_.context_lock);
  const auto order =
      std::ranges::find_if(z_orders_, [&](const auto& entry) { return entry.second == channel; });
  if (order == z_orders_.end()) return -1;
  z_order = order->first;
  rect = channels_[channel]->rect();
  return 0;
}

void VideoRenderNSOpenGL::DeleteTextures() {
  const ScopedCurrentContext current(target_);
  for (const auto& [id, channel] : channels_) channel->DeleteTexture();
}

// The context

void VideoRenderNSOpenGL::SetView(CocoaRenderView* view) {
  target_.view = Retain(view);
  target_.context = {};
  context_due_ms_ = TickTime::Milliseconds() + kTimeToPlaceViewMs;
}

void VideoRenderNSOpenGL::CreateMixingContext() {
  if (target_.view.get() && (!full_screen_ || [NSScreen mainScreen])) {
    full_screen_ ? setRenderTargetFullScreen() : setRenderTargetWindow();
    target_.context = Retain([target_.view.get() nsOpenGLContext]);
  }
  if (!target_.context.get()) {
    return Trace::Add(kTraceError, kTraceVideoRenderer, target_.trace_id, "Failed to init %s:%d", __func__,
                      __LINE__);
  }

  [target_.view.get() takeNewDrawable];  // what follows is for this one
  const ScopedCurrentContext current(target_);
  glClearColor(0, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);
  configureNSOpenGLEngine();
  DisplayBuffers();
  // Not every driver knows the storage hint, and its error would be taken for the first texture's.
  glGetError();
  for (const auto& [id, channel] : channels_) channel->UploadEarlyFrame();
}

void VideoRenderNSOpenGL::setRenderTargetWindow() { [target_.view.get() initCocoaRenderView:PixelFormat()]; }

void VideoRenderNSOpenGL::setRenderTargetFullScreen() {
  CocoaRenderView* const view = target_.view.get();
  before_full_screen_ = {ScopedNSObject([CocoaFullScreenWindow new]), Retain([view superview]), [view frame]};
  const NSRect screen = [[NSScreen mainScreen] frame];
  [view setFrame:screen];
  [view setBounds:screen];
  CocoaFullScreenWindow* const window = before_full_screen_.window.get();
  [window grabFullScreen];
  [[[window window] contentView] addSubview:view];
  [view initCocoaRenderViewFullScreen:PixelFormat()];
}

void VideoRenderNSOpenGL::LeaveFullScreen() {
  if (!before_full_screen_.window.get()) return;
  CocoaRenderView* const view = target_.view.get();
  [view removeFromSuperview];
  [view setFrame:before_full_screen_.frame];
  [before_full_screen_.superview.get() addSubview:view];
  Trace::Add(kTraceDebug, kTraceVideoRenderer, target_.trace_id,
             "%s:%d Attempting to release fullscreen window", __func__, __LINE__);
  before_full_screen_ = {};
}

void VideoRenderNSOpenGL::configureNSOpenGLEngine() {
  for (const GLenum unneeded : {GL_DITHER, GL_ALPHA_TEST, GL_STENCIL_TEST, GL_FOG, GL_TEXTURE_2D, GL_BLEND,
                                GL_DEPTH_TEST, GL_CULL_FACE}) {
    glDisable(unneeded);
  }
  glPixelZoom(1, 1);
  glDepthMask(GL_FALSE);
  glTexParameterf(GL_TEXTURE_RECTANGLE_EXT, GL_TEXTURE_PRIORITY, 1);
  glTexParameteri(GL_TEXTURE_RECTANGLE_EXT, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glTexParameteri(GL_TEXTURE_RECTANGLE_EXT, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  glTexParameteri(GL_TEXTURE_RECTANGLE_EXT, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
  glTexParameteri(GL_TEXTURE_RECTANGLE_EXT, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glTexParameteri(GL_TEXTURE_RECTANGLE_EXT, GL_TEXTURE_STORAGE_HINT_APPLE, GL_STORAGE_SHARED_APPLE);
  glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_MODULATE);
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  Trace::Add(kTraceDebug, kTraceVideoRenderer, target_.trace_id, "video rotation degree: %d",
             target_.rotation.load());

  const GLint every_refresh = 1;
  [target_.context.get() setValues:&every_refresh forParameter:NSOpenGLCPSwapInterval];
}

PixelSize VideoRenderNSOpenGL::WindowSize() const {
  if (!full_screen_) return target_.ViewSize();
  const NSSize screen = [[NSScreen mainScreen] frame].size;
  return {static_cast<int>(screen.width), static_cast<int>(screen.height)};
}

// Repainting

bool VideoRenderNSOpenGL::StartUpdates() {
  return update_thread_->Start() && update_event_->StartTimer(/*periodic=*/true, kUpdateIntervalMs);
}

int32_t VideoRenderNSOpenGL::StartRender() {
  if (!paused_) return 0;
  Trace::Add(kTraceDebug, kTraceVideoRenderer, target_.trace_id, "Restarting screenUpdateThread");
  if (StartUpdates()) return 0;
  Trace::Add(kTraceError, kTraceVideoRenderer, target_.trace_id,
             "Failed to restart screenUpdateThread or screenUpdateEvent");
  return -1;
}

// Doesn't hold the context lock, which the thread needs to finish its round.
int32_t VideoRenderNSOpenGL::StopRender() {
  update_thread_->SetNotAlive();
  update_event_->Set();
  paused_ = update_thread_->Stop() && update_event_->StopTimer();
  return paused_ ? 0 : -1;
}

bool VideoRenderNSOpenGL::ScreenUpdateProcess() {
  update_event_->Wait(kLongestWaitMs);
  @autoreleasepool {
    UpdateScreen();
  }
  return true;
}

void VideoRenderNSOpenGL::UpdateScreen() {
  std::scoped_lock hold(target_.context_lock);
  if (context_due_ms_ && TickTime::Milliseconds() >= *context_due_ms_) {
    context_due_ms_.reset();
    CreateMixingContext();
  }
  if (!target_.context.get()) return;
  if (![target_.view.get() takeNewDrawable] &&
      std::ranges::none_of(channels_, [](const auto& entry) { return entry.second->IsUpdated(); }))
    return;
  const ScopedCurrentContext current(target_);
  const PixelSize size = WindowSize();
  glViewport(0, 0, std::max(size.width, 0), std::max(size.height, 0));
  for (const auto& [id, channel] : channels_) {
    channel->SetRotateInfo(target_.rotation);
    channel->UpdateStretchSize(size.height, size.width);
  }
  RenderOffScreenBuffers();
  DisplayBuffers();
}

void VideoRenderNSOpenGL::RenderOffScreenBuffers() {
  glClear(GL_COLOR_BUFFER_BIT);
  for (auto order = z_orders_.rbegin(); order != z_orders_.rend(); ++order) {
    channels_[order->second]->RenderOffScreenBuffer();
  }
}

void VideoRenderNSOpenGL::DisplayBuffers() {
  const ScopedRenderLock hold(target_.view.get());
  glFinish();
  [target_.context.get() flushBuffer];
  Trace::Add(kTraceDebug, kTraceVideoRenderer, target_.trace_id, "%s glFinish and [_nsglContext flushBuffer]",
             __func__);
}

}  // namespace VoctaRTC
