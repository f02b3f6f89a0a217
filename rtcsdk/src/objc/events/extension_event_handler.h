/*
 * Adds two per-user transport reports to the common event handler, both passed to the delegate
 * through the main queue.
 */
#pragma once

#include "objc/events/event_handler.h"

namespace vocta::rtc {

// An extension kit's handler also tells the delegate how each user's packets arrive.
class EngineKitExtensionEventHandler final : public EngineKitEventHandler {
 public:
  using EngineKitEventHandler::EngineKitEventHandler;

  // The unnamed number is dropped, as the selector takes only the uid, delay and loss.
  void onAudioTransportQuality(uint32_t uid, uint32_t, uint16_t delay, uint16_t lost) override {
    tellQuality(@selector(rtcEngine:audioTransportQualityOfUid:delay:lost:), uid, delay, lost);
  }
  void onVideoTransportQuality(uint32_t uid, uint32_t, uint16_t delay, uint16_t lost) override {
    tellQuality(@selector(rtcEngine:videoTransportQualityOfUid:delay:lost:), uid, delay, lost);
  }

 private:
  // Skips the `destroying` check that the base's private deliver makes. The delegate is looked up
  // again when the queued task runs. This handler may be gone once the call returns, so touch no
  // member after it.
  void tellQuality(SEL selector, uint32_t uid, uint16_t delay, uint16_t lost) const {
    deliverEvenWhileDestroying(
        [&](const Delivery& delivery) { delivery.toLaterDelegate(selector, uid, delay, lost); });
  }
};

}  // namespace vocta::rtc
