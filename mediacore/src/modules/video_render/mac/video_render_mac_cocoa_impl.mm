#include "modules/video_render/mac/video_render_mac_cocoa_impl.h"

#include <dispatch/dispatch.h>

#import "modules/video_render/mac/video_render_nsopengl.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/platform_object.h"

namespace VoctaRTC {
namespace {

void RetainObject(void* object) { [static_cast<id>(object) retain]; }

void ReleaseObject(void* object) {
  @autoreleasepool {
    [static_cast<id>(object) release];
  }
}

// This runs when the library is loaded: an application may bind a view before there is any engine.
[[maybe_unused]] const bool kViewsAreCounted = [] {
  SetPlatformObjectHooks({RetainObject, ReleaseObject});
  return true;
}();

NSView* ViewOf(void* handle) { return static_cast<NSView*>(handle); }

NSSize SizeOf(NSView* view) { return view ? [view frame].size : NSZeroSize; }

void LogInvalidSize(NSView* container, int32_t trace_id) {
  const NSSize size = SizeOf(container);
  Trace::Add(kTraceError, kTraceVideoRenderer, trace_id,
             "container.frame.size is invalid, height %d, width %d.", static_cast<int>(size.height),
             static_cast<int>(size.width));
}

NSArray* RenderViewsIn(NSView* container) {
  NSMutableArray* const found = [NSMutableArray array];
  for (NSView* subview in [container subviews]) {
    if ([subview isKindOfClass:[CocoaRenderView class]]) [found addObject:subview];
  }
  return found;
}

// Called on the main thread.
void InsertChild(NSView* container, CocoaRenderView* child, int32_t trace_id) {
  for (NSView* other in RenderViewsIn(container)) [other removeFromSuperview];
  [container addSubview:child];
  if (container) [child setFrame:[container bounds]];
  if ([[container subviews] count] != 1) LogInvalidSize(container, trace_id);
  [child setAutoresizingMask:NSViewWidthSizable | NSViewHeightSizable];
}

// Returns the child that the container has, or a new one that it will have soon.
CocoaRenderView* ChildOf(NSView* container, int32_t trace_id) {
  CocoaRenderView* const existing = [RenderViewsIn(container) firstObject];
  Trace::Add(kTraceInfo, kTraceVideoRenderer, trace_id, "%s",
             existing ? "reuse the existent child view" : "create child view");
  if (const NSSize size = SizeOf(container); size.width <= 0 || size.height <= 0)
    LogInvalidSize(container, trace_id);
  if (existing) return existing;

  CocoaRenderView* const child =
      [[[CocoaRenderView alloc] initWithFrame:container ? [container bounds] : NSZeroRect] autorelease];
  const auto held_container = Retain(container);
  const auto held_child = Retain(child);
  dispatch_async(dispatch_get_main_queue(), ^{
    InsertChild(held_container.get(), held_child.get(), trace_id);
  });
  return child;
}

}  // namespace

VideoRenderMacCocoaImpl::VideoRenderMacCocoaImpl(int32_t id, void* container, bool full_screen)
    : PlatformVideoRenderer(/*unsupported_result=*/0), full_screen_(full_screen), id_(id) {
  Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, id_, "Constructor %s:%d", __func__, __LINE__);
  RetainOCObject(&container_, container);
}

VideoRenderMacCocoaImpl::~VideoRenderMacCocoaImpl() {
  Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, id_, "Destructor %s:%d", __func__, __LINE__);
  @autoreleasepool {
    renderer_.reset();
  }
  ReleaseOCObject(&container_);
}

void VideoRenderMacCocoaImpl::EmptyContainer(void* container) {
  @autoreleasepool {
    for (CocoaRenderView* child in RenderViewsIn(ViewOf(container))) VideoRenderNSOpenGL::Empty(child);
  }
}

int32_t VideoRenderMacCocoaImpl::Init() {
  std::scoped_lock hold(lock_);
  Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, id_, "%s:%d", __func__, __LINE__);
  @autoreleasepool {
    renderer_ = std::make_unique<VideoRenderNSOpenGL>(ChildOf(ViewOf(container_), id_), full_screen_, id_);
    if (renderer_->Init() == 0) return 0;
  }
  Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, id_, "Failed to init %s:%d", __func__, __LINE__);
  return -1;
}

int32_t VideoRenderMacCocoaImpl::ChangeUniqueId(int32_t id) {
  std::scoped_lock hold(lock_);
  Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, id_, "%s", __func__);
  id_ = id;
  renderer_->ChangeUniqueID(id);
  return 0;
}

int32_t VideoRenderMacCocoaImpl::ChangeWindow(void* container) {
  std::scoped_lock hold(lock_);
  Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, id_, "%s changing ID to ", __func__);
  if (!container) return -1;
  void* old_container = container_;
  RetainOCObject(&container_, container);
  ReleaseOCObject(&old_container);
  @autoreleasepool {
    renderer_->ChangeWindow(ChildOf(ViewOf(container), id_));
  }
  return 0;
}

VideoRenderCallback* VideoRenderMacCocoaImpl::AddIncomingRenderStream(StreamId stream_id, uint32_t z_order,
                                                                      const RenderRect& rect,
                                                                      int render_mode) {
  std::scoped_lock hold(lock_);
  Trace::Add(kTraceDebug, kTraceVideoRenderer, id_, "%s", __func__);
  if (!container_) return nullptr;
  VideoChannelNSOpenGL* const channel = renderer_->CreateNSGLChannel(stream_id, z_order, rect);
  renderer_->SetRenderOverflowMode(stream_id, render_mode);
  return channel;
}

int32_t VideoRenderMacCocoaImpl::DeleteIncomingRenderStream(StreamId stream_id) {
  std::scoped_lock hold(lock_);
  Trace::Add(kTraceDebug, kTraceVideoRenderer, id_, "Constructor %s:%d", __func__, __LINE__);
  renderer_->DeleteNSGLChannel(stream_id);
  return 0;
}

int32_t VideoRenderMacCocoaImpl::GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order,
                                                                   RenderRect& rect) {
  std::scoped_lock hold(lock_);
  return renderer_->GetChannelProperties(stream_id, z_order, rect);
}

int32_t VideoRenderMacCocoaImpl::StartRender() {
  std::scoped_lock hold(lock_);
  return renderer_->StartRender();
}

int32_t VideoRenderMacCocoaImpl::StopRender() {
  std::scoped_lock hold(lock_);
  return renderer_->StopRender();
}

int32_t VideoRenderMacCocoaImpl::GetGraphicsMemory(uint64_t& total, uint64_t& available) {
  total = available = 0;
  return 0;
}

int32_t VideoRenderMacCocoaImpl::GetScreenResolution(uint32_t& width, uint32_t& height) {
  @autoreleasepool {
    NSScreen* const screen = [NSScreen mainScreen];
    const NSSize size = screen ? [screen frame].size : NSZeroSize;
    width = static_cast<uint32_t>(size.width);
    height = static_cast<uint32_t>(size.height);
  }
  return 0;
}

int32_t VideoRenderMacCocoaImpl::SetRenderOverflowMode(StreamId stream_id, int mode) {
  std::scoped_lock hold(lock_);
  renderer_->SetRenderOverflowMode(stream_id, mode);
  return 0;
}

int32_t VideoRenderMacCocoaImpl::SetRotateInfo(int video_rotation, int render_rotation) {
  std::scoped_lock hold(lock_);
  renderer_->SetRotateInfo(video_rotation);
  return 0;
}

}  // namespace VoctaRTC
