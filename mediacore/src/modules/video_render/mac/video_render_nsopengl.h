// Objective-C++ only.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#import "modules/video_render/mac/cocoa_full_screen_window.h"
#import "modules/video_render/mac/render_target.h"
#include "modules/video_render/mac/video_channel_nsopengl.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {

// Draws streams into one view. Its thread repaints the view whenever a channel has a new frame or the view a
// new size, beginning 200 ms after it got the view: in that time the main thread can put the view in its
// place. Its owner calls it from one thread at a time, within an autorelease pool. Results are 0, or -1.
class VideoRenderNSOpenGL {
 public:
  // In full screen the view moves into a window of its own for as long as this lives.
  VideoRenderNSOpenGL(CocoaRenderView* view, bool full_screen, int32_t id);
  ~VideoRenderNSOpenGL();
  // Empties a view that no renderer has.
  static void Empty(CocoaRenderView* view);

  int32_t Init();
  // The channels show again from their next frames on.
  void ChangeWindow(CocoaRenderView* view);
  void ChangeUniqueID(int32_t id) { target_.trace_id = id; }

  // Returns null when there is a channel with that id. A lower z-order lies on top.
  VideoChannelNSOpenGL* CreateNSGLChannel(StreamId channel, uint32_t z_order, const RenderRect& rect);
  int32_t DeleteNSGLChannel(StreamId channel);
  int32_t SetRenderOverflowMode(StreamId channel, int mode);
  int32_t GetChannelProperties(StreamId channel, uint32_t& z_order, RenderRect& rect);
  void SetRotateInfo(int rotation) { target_.rotation = rotation; }

  // Repainting runs from Init on; these pause and resume it.
  int32_t StartRender();
  int32_t StopRender();

  // Repaints now if there is a reason, as the thread does.
  void UpdateScreen();

 private:
  // Where the view was before full screen.
  struct FullScreen {
    ScopedNSObject<CocoaFullScreenWindow> window;
    ScopedNSObject<NSView> superview;
    NSRect frame = {};
  };

  bool StartUpdates();
  bool ScreenUpdateProcess();

  // Called under the context lock.
  void SetView(CocoaRenderView* view);
  void CreateMixingContext();
  void setRenderTargetWindow();
  void setRenderTargetFullScreen();
  void LeaveFullScreen();
  void DeleteTextures();
  PixelSize WindowSize() const;

  // Called under that lock, with the context current.
  void configureNSOpenGLEngine();
  void RenderOffScreenBuffers();
  void DisplayBuffers();

  const bool full_screen_;
  RenderTarget target_;
  std::optional<int64_t> context_due_ms_;  // while it is still to be made
  FullScreen before_full_screen_;
  std::map<StreamId, std::unique_ptr<VideoChannelNSOpenGL>> channels_;
  std::multimap<uint32_t, StreamId> z_orders_;

  const std::unique_ptr<EventWrapper> update_event_ = EventWrapper::Create();
  const std::unique_ptr<ThreadWrapper> update_thread_;
  bool paused_ = false;  // at some time
};

}  // namespace VoctaRTC
