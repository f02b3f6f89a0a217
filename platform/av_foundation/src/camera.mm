#include "camera.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "platform/cf_object.h"

using platform::Retained;

namespace {

constexpr int kExtendedRows = 8;
constexpr auto kLongestWait = std::chrono::minutes(1);

Retained<CMSampleBufferRef> paintSample(const simulated_camera::Painter& paint,
                                        simulated_camera::Format format, int64_t number) {
  const auto attributes = platform::makeDictionary(
      {{kCVPixelBufferExtendedPixelsTopKey, platform::makeNumber(kExtendedRows)},
       {kCVPixelBufferExtendedPixelsBottomKey, platform::makeNumber(kExtendedRows)}});
  const auto [width, height] = format.size;
  CVPixelBufferRef pixels = nullptr;
  CVPixelBufferCreate(kCFAllocatorDefault, width, height, kCVPixelFormatType_420YpCbCr8BiPlanarFullRange,
                      attributes.get(), &pixels);
  CVPixelBufferLockBaseAddress(pixels, 0);
  const auto plane = [&](int i) {
    return static_cast<uint8_t*>(CVPixelBufferGetBaseAddressOfPlane(pixels, i));
  };
  const auto stride = [&](int i) { return static_cast<int>(CVPixelBufferGetBytesPerRowOfPlane(pixels, i)); };
  paint({number, width, height, plane(0), stride(0), plane(1), stride(1)});
  CVPixelBufferUnlockBaseAddress(pixels, 0);

  CMSampleBufferRef sample = nullptr;
  CMSampleBufferCreateReadyWithImageBuffer(kCFAllocatorDefault, pixels, nullptr, nullptr, &sample);
  CVPixelBufferRelease(pixels);
  return Retained<CMSampleBufferRef>::adopt(sample);
}

}  // namespace

simulated_camera::Painter simulated_camera::flat(uint8_t y, uint8_t u, uint8_t v) {
  return [=](const Frame& frame) {
    std::fill_n(frame.luma, frame.height * frame.lumaStride, y);
    for (int i = 0; i < frame.height / 2 * frame.chromaStride; ++i) frame.chroma[i] = i % 2 == 0 ? u : v;
  };
}

AVCaptureDeviceState::AVCaptureDeviceState(const simulated_camera::Camera& camera)
    : camera(camera), frameRate(camera.maxFrameRates.empty() ? 30 : camera.maxFrameRates[0]) {}

bool AVCaptureDeviceState::start(AVCaptureSession* session, AVCaptureVideoDataOutput* output,
                                 simulated_camera::Size size) {
  std::scoped_lock hold(m_lock);
  if (!m_isPluggedIn || m_format) return false;
  m_format = {size, frameRate};
  m_session = session;
  m_output = [output retain];
  m_nextNumber = 0;
  if (camera.runsInRealTime) m_thread = std::thread(&AVCaptureDeviceState::run, this, m_format->frameRate);
  m_changed.notify_all();
  return true;
}

void AVCaptureDeviceState::resize(simulated_camera::Size size) {
  std::scoped_lock hold(m_lock);
  if (m_format) m_format->size = size;
}

void AVCaptureDeviceState::stop() {
  std::unique_lock hold(m_lock);
  m_format.reset();
  m_session = nil;
  [std::exchange(m_output, nil) autorelease];
  std::thread thread = std::move(m_thread);
  m_changed.notify_all();
  hold.unlock();
  if (thread.joinable()) thread.join();
}

AVCaptureSession* AVCaptureDeviceState::unplug() {
  std::unique_lock hold(m_lock);
  m_isPluggedIn = false;
  AVCaptureSession* const session = [[m_session retain] autorelease];
  hold.unlock();
  stop();
  return session;
}

std::optional<simulated_camera::Format> AVCaptureDeviceState::format() {
  std::scoped_lock hold(m_lock);
  return m_format;
}

std::optional<simulated_camera::Format> AVCaptureDeviceState::waitFor(bool running) {
  std::unique_lock hold(m_lock);
  m_changed.wait_for(hold, kLongestWait, [&] { return m_format.has_value() == running; });
  return m_format;
}

bool AVCaptureDeviceState::deliverFrame(bool waitForDelegate) {
  @autoreleasepool {
    std::unique_lock hold(m_lock);
    if (!m_format) return false;
    const Format format = *m_format;
    const int64_t number = m_nextNumber++;
    AVCaptureVideoDataOutput* const output = [[m_output retain] autorelease];
    hold.unlock();
    return [output deliver:paintSample(camera.paint, format, number).get() waitForDelegate:waitForDelegate];
  }
}

void AVCaptureDeviceState::run(double rate) {
  using Clock = std::chrono::steady_clock;
  const auto interval = std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(1 / rate));
  const auto isStopped = [this] { return m_thread.get_id() != std::this_thread::get_id(); };
  // A camera that was held up doesn't catch up in a burst.
  for (auto due = Clock::now();; due = std::max(due + interval, Clock::now())) {
    if (std::unique_lock hold(m_lock); m_changed.wait_until(hold, due, isStopped)) return;
    deliverFrame(/*waitForDelegate=*/false);
  }
}
