#include <IOKit/pwr_mgt/IOPMLib.h>

#include <mutex>
#include <set>
#include <span>
#include <utility>

#include "modules/desktop_capture/mac/core_graphics_utils.h"
#include "modules/desktop_capture/mac/screen_copier.h"
#include "modules/desktop_capture/mac/system_cursor.h"
#include "modules/desktop_capture/screen_capture_frame_queue.h"
#include "modules/desktop_capture/screen_capturer.h"
#include "modules/desktop_capture/screen_capturer_helper.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kLongestWaitForTurnMs = 10000;
constexpr int kStandardDpi = 96;

class PowerAssertion {
 public:
  explicit PowerAssertion(CFStringRef type) {
    IOPMAssertionCreateWithName(type, kIOPMAssertionLevelOn, CFSTR("A remote desktop connection is active"),
                                &id_);
  }
  PowerAssertion(const PowerAssertion&) = delete;
  ~PowerAssertion() {
    if (id_ != kIOPMNullAssertionID) IOPMAssertionRelease(id_);
  }

 private:
  IOPMAssertionID id_ = kIOPMNullAssertionID;
};

bool Succeeded(CGError error, const char* text) {
  if (error != kCGErrorSuccess) VRTC_LOG(kLogError) << text << error;
  return error == kCGErrorSuccess;
}

// Learns from the window server what has changed, and copies only that.
class ScreenCapturerMac final : public ScreenCapturer {
 public:
  ~ScreenCapturerMac() override;
  bool Init();

  void Start(Callback* callback) override;
  void Capture(const DesktopRegion& region) override;
  int GetFrameWidth() override { return Desktop().pixelBounds.width(); }
  int GetFrameHeight() override { return Desktop().pixelBounds.height(); }
  void SetMouseShapeObserver(MouseShapeObserver* observer) override { mouse_shape_observer_ = observer; }

 private:
  std::unique_ptr<DesktopFrame> TakeFrame();
  void CaptureCursor();

  MacDesktopConfiguration Desktop();
  void ScreenConfigurationChanged();

  // Registers for the window server's notifications, which come on a thread of its choice.
  bool RegisterRefreshAndMoveHandlers();
  void UnregisterRefreshAndMoveHandlers();
  void ScreenRefresh(std::span<const CGRect> rects, CGScreenUpdateMoveDelta delta);
  void DisplaysReconfigured(CGDirectDisplayID display, CGDisplayChangeSummaryFlags flags);
  static void OnRefresh(uint32_t count, const CGRect* rects, void* self) {
    static_cast<ScreenCapturerMac*>(self)->ScreenRefresh({rects, count}, {});
  }
  static void OnMove(CGScreenUpdateMoveDelta delta, size_t count, const CGRect* rects, void* self) {
    static_cast<ScreenCapturerMac*>(self)->ScreenRefresh({rects, count}, delta);
  }
  static void OnReconfiguration(CGDirectDisplayID display, CGDisplayChangeSummaryFlags flags, void* self) {
    static_cast<ScreenCapturerMac*>(self)->DisplaysReconfigured(display, flags);
  }

  Callback* callback_ = nullptr;
  MouseShapeObserver* mouse_shape_observer_ = nullptr;
  std::optional<MouseCursorShape> last_cursor_;
  std::optional<PowerAssertion> display_assertion_;
  std::optional<PowerAssertion> user_assertion_;
  std::optional<LegacyDisplayFunctions> legacy_;  // on an old system
  ScreenCapturerHelper helper_;

  // Captures and reconfigurations take turns: it is set while neither is under way.
  const std::unique_ptr<EventWrapper> display_configuration_event_ = EventWrapper::Create();
  std::set<CGDirectDisplayID> reconfiguring_displays_;

  // Guards the buffers when either has waited for its turn in vain. Taken before the other lock.
  std::mutex buffers_lock_;
  ScreenCaptureFrameQueue queue_;
  std::unique_ptr<ScreenCopier> copier_;

  std::mutex desktop_lock_;
  MacDesktopConfiguration desktop_;
};

ScreenCapturerMac::~ScreenCapturerMac() {
  // This callback goes first, as it registers the other two again.
  Succeeded(CGDisplayRemoveReconfigurationCallback(OnReconfiguration, this),
            "CGDisplayRemoveReconfigurationCallback ");
  UnregisterRefreshAndMoveHandlers();
}

bool ScreenCapturerMac::Init() {
  if (!IsOSLionOrLater()) {
    legacy_ = LegacyDisplayFunctions::Load();
    if (!legacy_) return false;
  }
  display_configuration_event_->Set();
  if (!RegisterRefreshAndMoveHandlers() ||
      !Succeeded(CGDisplayRegisterReconfigurationCallback(OnReconfiguration, this),
                 "CGDisplayRegisterReconfigurationCallback ")) {
    return false;
  }
  ScreenConfigurationChanged();
  return true;
}

void ScreenCapturerMac::Start(Callback* callback) {
  callback_ = callback;
  display_assertion_.emplace(CFSTR("NoDisplaySleepAssertion"));
  user_assertion_.emplace(CFSTR("UserIsActive"));
}

void ScreenCapturerMac::Capture(const DesktopRegion& region) {
  const int64_t start_ms = TickTime::Milliseconds();
  display_configuration_event_->Wait(kLongestWaitForTurnMs);
  std::unique_ptr<DesktopFrame> frame = TakeFrame();
  display_configuration_event_->Set();

  if (mouse_shape_observer_) CaptureCursor();
  frame->set_capture_time_ms(static_cast<int32_t>(TickTime::Milliseconds() - start_ms));
  callback_->OnCaptureCompleted(std::move(frame));
}

std::unique_ptr<DesktopFrame> ScreenCapturerMac::TakeFrame() {
  std::scoped_lock hold(buffers_lock_);
  queue_.MoveToNextFrame();
  DesktopRegion changed;
  helper_.TakeInvalidRegion(&changed);
  if (!queue_.current_frame()) {
    const MacDesktopConfiguration desktop = Desktop();
    const auto dpi = static_cast<int32_t>(kStandardDpi * desktop.dipToPixelScale);
    queue_.ReplaceCurrentFrame(std::make_unique<BasicDesktopFrame>(desktop.pixelBounds.size()));
    queue_.current_frame()->set_dpi({dpi, dpi});
  }
  copier_->Copy(changed, queue_.previous_frame(), *queue_.current_frame());

  std::unique_ptr<DesktopFrame> frame = queue_.current_frame()->Share();
  changed.IntersectWith(DesktopRect::MakeSize(frame->size()));
  frame->mutable_updated_region()->Swap(&changed);
  helper_.set_size_most_recent(frame->size());
  if (copier_->IsUpsideDown()) return std::make_unique<InvertedDesktopFrame>(std::move(frame));
  return frame;
}

void ScreenCapturerMac::CaptureCursor() {
  const std::optional<MouseCursorShape> cursor = CurrentSystemCursor();
  if (!cursor || cursor == last_cursor_) return;
  last_cursor_ = cursor;
  mouse_shape_observer_->OnCursorShapeChanged(std::make_unique<MouseCursorShape>(*cursor));
}

MacDesktopConfiguration ScreenCapturerMac::Desktop() {
  std::scoped_lock hold(desktop_lock_);
  return desktop_;
}

void ScreenCapturerMac::ScreenConfigurationChanged() {
  std::scoped_lock hold(buffers_lock_);
  copier_.reset();
  queue_.Reset();
  const auto desktop = MacDesktopConfiguration::GetCurrent(MacDesktopConfiguration::kTopLeftOrigin);
  copier_ = CreateScreenCopier(desktop, legacy_);

  std::scoped_lock hold_desktop(desktop_lock_);
  desktop_ = desktop;
  helper_.ClearInvalidRegion();
  helper_.InvalidateScreen(desktop.pixelBounds.size());
}

bool ScreenCapturerMac::RegisterRefreshAndMoveHandlers() {
  return Succeeded(CGRegisterScreenRefreshCallback(OnRefresh, this), "CGRegisterScreenRefreshCallback ") &&
         Succeeded(CGScreenRegisterMoveCallback(OnMove, this), "CGScreenRegisterMoveCallback ");
}

void ScreenCapturerMac::UnregisterRefreshAndMoveHandlers() {
  CGUnregisterScreenRefreshCallback(OnRefresh, this);
  CGScreenUnregisterMoveCallback(OnMove, this);
}

// Of pixels that have moved, only the new place counts: the old one is refreshed by whatever shows there now.
void ScreenCapturerMac::ScreenRefresh(std::span<const CGRect> rects, CGScreenUpdateMoveDelta delta) {
  if (Desktop().pixelBounds.is_empty()) ScreenConfigurationChanged();
  const MacDesktopConfiguration desktop = Desktop();
  if (desktop.pixelBounds.is_empty()) return;

  DesktopRegion region;
  for (const CGRect& rect : rects) {
    region.AddRect(CoveredPixels(CGRectOffset(rect, delta.dX, delta.dY), desktop.dipToPixelScale));
  }
  region.Translate(-desktop.pixelBounds.left, -desktop.pixelBounds.top);
  helper_.InvalidateRegion(region);
}

void ScreenCapturerMac::DisplaysReconfigured(CGDirectDisplayID display, CGDisplayChangeSummaryFlags flags) {
  if (flags & kCGDisplayBeginConfigurationFlag) {
    if (reconfiguring_displays_.empty()) display_configuration_event_->Wait(kLongestWaitForTurnMs);
    reconfiguring_displays_.insert(display);
    return;
  }
  reconfiguring_displays_.erase(display);
  if (!reconfiguring_displays_.empty()) return;
  // The window server may have forgotten them.
  UnregisterRefreshAndMoveHandlers();
  RegisterRefreshAndMoveHandlers();
  ScreenConfigurationChanged();
  display_configuration_event_->Set();
}

}  // namespace

std::unique_ptr<ScreenCapturer> ScreenCapturer::Create(const DesktopCaptureOptions& options) {
  auto capturer = std::make_unique<ScreenCapturerMac>();
  if (!capturer->Init()) return nullptr;
  return capturer;
}

}  // namespace VoctaRTC
