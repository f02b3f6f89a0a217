#include "video_engine/capture/yuv_processor.h"

#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

void YuvProcessor::Register(vocta::media::VideoPreProcessor callback, void* user) {
  std::scoped_lock hold(lock_);
  callback_ = callback;
  user_ = user;
}

void YuvProcessor::Process(I420VideoFrame& frame) {
  std::scoped_lock hold(lock_);
  if (!callback_) return;
  const int64_t start_ms = TickTime::Milliseconds();
  callback_(user_, frame.buffer(kYPlane), frame.buffer(kUPlane), frame.buffer(kVPlane), frame.stride(kYPlane),
            frame.stride(kUPlane), frame.stride(kVPlane), frame.width(), frame.height());
  jtagPrPProcessedOneFrame(static_cast<int>(TickTime::Milliseconds() - start_ms));
}

}  // namespace VoctaRTC
