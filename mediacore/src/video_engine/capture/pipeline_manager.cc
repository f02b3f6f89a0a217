#include "video_engine/capture/pipeline_manager.h"

#include <libyuv/convert.h>

#include <algorithm>
#include <utility>

#include "common_video/frame_utils.h"
#include "system_wrappers/tick_time.h"
#include "video_engine/capture/frame_cropping.h"
#include "video_engine/video_trace.h"

namespace vocta::media {

using VoctaRTC::I420VideoFrame;
using VoctaRTC::VideoType;

// One call of the source.
struct PipelineManager::Picture {
  const uint8_t* pixels;
  PictureSize size;
  // The part that is taken: at first all inside the margins.
  int left;
  int top;
  PictureSize taken;
  int rotation;
  int64_t timeMs;
  int format;

  void takeMiddle(float aspect);
  int convert(I420VideoFrame& frame) const;
  int copySplitChroma(I420VideoFrame& frame) const;
};

namespace {

VideoType videoTypeOf(int format) {
  switch (format) {
    case VideoSource::kBgra:
    case VideoSource::kArgbWords:
      return VideoType::kARGB;
    case VideoSource::kNv21:
      return VideoType::kNV21;
    case VideoSource::kRgba:
      return VideoType::kABGR;
    default:
      return VideoType::kI420;
  }
}

// In single precision: in double, 640 / (640 / 360) comes out as 359.
PictureSize fitAspect(PictureSize area, float aspect) {
  const float width = static_cast<float>(area.height) * aspect;
  if (width < static_cast<float>(area.width + 1)) return {static_cast<int>(width), area.height};
  return {area.width, static_cast<int>(static_cast<float>(area.width) / aspect)};
}

int even(int value) { return value & ~1; }

}  // namespace

// Moves by whole chroma samples.
void PipelineManager::Picture::takeMiddle(float aspect) {
  const PictureSize area = std::exchange(taken, fitAspect(taken, aspect));
  left += even((area.width - taken.width) / 2);
  top += even((area.height - taken.height) / 2);
}

int PipelineManager::Picture::convert(I420VideoFrame& frame) const {
  if (CreateAlignedFrame(taken, frame) != 0) return -1;
  return ConvertToI420(videoTypeOf(format), pixels, left, top, size.width, size.height, 0, 0, &frame);
}

// This format is cut in whole chroma samples.
int PipelineManager::Picture::copySplitChroma(I420VideoFrame& frame) const {
  using enum VoctaRTC::PlaneType;
  if (CreateAlignedFrame(PictureSize{even(taken.width), even(taken.height)}, frame) != 0) return -1;
  const ptrdiff_t stride = size.width;
  const uint8_t* const y = pixels + even(top) * stride + even(left);
  const uint8_t* const u = pixels + (size.height + top / 2) * stride + left / 2;
  return libyuv::I420Copy(y, size.width, u, size.width, u + size.width / 2, size.width, frame.buffer(kYPlane),
                          frame.stride(kYPlane), frame.buffer(kUPlane), frame.stride(kUPlane),
                          frame.buffer(kVPlane), frame.stride(kVPlane), frame.width(), frame.height());
}

void PipelineManager::Deliver(void* context, const void* pixels, int width, int height, int cropLeft,
                              int cropTop, int cropRight, int cropBottom, int rotation, int64_t timeMs,
                              int format) {
  if (!context || !pixels || width < 2 || height < 2) return;
  if (cropLeft < 0 || cropTop < 0 || cropRight < 0 || cropBottom < 0) return;
  if (cropRight >= width - cropLeft || cropBottom >= height - cropTop) return;
  static_cast<PipelineManager*>(context)->deliver(
      {.pixels = static_cast<const uint8_t*>(pixels),
       .size = {width, height},
       .left = cropLeft,
       .top = cropTop,
       .taken = {width - cropLeft - cropRight, height - cropTop - cropBottom},
       .rotation = rotation,
       .timeMs = timeMs,
       .format = format});
}

void PipelineManager::deliver(Picture picture) {
  std::scoped_lock hold(m_destinationLock);
  if (!m_isEnabled || !m_hasSource || !m_destination || !m_destination->takesExternalFrames()) return;
  m_lastRotation = picture.rotation;  // this comes first: the size and the encoder go by it
  const PictureSize sent = m_destination->sentSize();
  if (!sent.IsSet()) return pipelineTrace(kTraceError, "Invalid encoder size!");
  picture.takeMiddle(sent.Aspect());
  const bool isSplit = picture.format == VideoSource::kImc2;
  if ((isSplit ? picture.copySplitChroma(m_frame) : picture.convert(m_frame)) != 0) return;
  m_frame.set_render_time_ms(toEngineClock(picture.timeMs));
  m_destination->deliverExternalFrame(m_frame);
}

// Receivers show two pictures as far apart as their times are, also when a share takes the source's place.
// But the application may go by another clock: std::chrono::steady_clock stands still while the machine
// sleeps, and some applications give every picture the time 0. Where the two clocks part, the engine's tells
// how long after the last picture this one came.
int64_t PipelineManager::toEngineClock(int64_t timeMs) {
  constexpr int64_t kLongestDelayMs = 1000;  // of a picture on its way here
  const int64_t aheadMs = VoctaRTC::TickTime::Milliseconds() - timeMs;
  const int64_t changeMs = aheadMs - std::exchange(m_lastAheadMs, aheadMs);
  if (aheadMs - m_engineAheadMs > kLongestDelayMs) m_engineAheadMs += changeMs;
  m_engineAheadMs = std::min(m_engineAheadMs, aheadMs);  // no picture comes before its time
  return timeMs + m_engineAheadMs;
}

void PipelineManager::setSource(VideoSource* source) {
  if (source) {
    source->deliver = Deliver;
    source->context = this;
  }
  m_hasSource = source != nullptr;
}

void PipelineManager::setDestination(Destination* destination) {
  std::scoped_lock hold(m_destinationLock);
  m_destination = destination;
}

}  // namespace vocta::media
