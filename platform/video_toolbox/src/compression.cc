#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "software_encoder.h"

using platform::Retained;
using namespace platform::video_toolbox;

const CFStringRef kVTCompressionPropertyKey_RealTime = CFSTR("RealTime");
const CFStringRef kVTCompressionPropertyKey_ProfileLevel = CFSTR("ProfileLevel");
const CFStringRef kVTCompressionPropertyKey_AllowFrameReordering = CFSTR("AllowFrameReordering");
const CFStringRef kVTCompressionPropertyKey_MaxKeyFrameIntervalDuration =
    CFSTR("MaxKeyFrameIntervalDuration");
const CFStringRef kVTCompressionPropertyKey_AverageBitRate = CFSTR("AverageBitRate");
const CFStringRef kVTCompressionPropertyKey_DataRateLimits = CFSTR("DataRateLimits");
const CFStringRef kVTProfileLevel_H264_High_AutoLevel = CFSTR("H264_High_AutoLevel");
const CFStringRef kVTEncodeFrameOptionKey_ForceKeyFrame = CFSTR("ForceKeyFrame");

namespace {

// Beyond so many waiting frames, new ones are dropped.
constexpr size_t kMaxWaitingFrames = 64;

int64_t numberOf(CFTypeRef value) {
  int64_t number = 0;
  CFNumberGetValue(static_cast<CFNumberRef>(value), kCFNumberSInt64Type, &number);
  return number;
}

}  // namespace

struct OpaqueVTCompressionSession final : platform::CFObject {
 public:
  OpaqueVTCompressionSession(int width, int height, CVPixelBufferPoolRef pool,
                             VTCompressionOutputCallback callback, void* context)
      : m_width(width),
        m_height(height),
        m_pool(Retained<CVPixelBufferPoolRef>::adopt(pool)),
        m_callback(callback),
        m_context(context) {}
  ~OpaqueVTCompressionSession() override { invalidate(); }

  CVPixelBufferPoolRef pool() const { return m_pool.get(); }

  OSStatus setProperty(CFStringRef key, CFTypeRef value) {
    std::scoped_lock hold(m_lock);
    if (CFEqual(key, kVTCompressionPropertyKey_AverageBitRate)) {
      recordProperty(key, {m_properties.bitsPerSecond = numberOf(value)});
    } else if (CFEqual(key, kVTCompressionPropertyKey_MaxKeyFrameIntervalDuration)) {
      recordProperty(key, {m_properties.keyFrameSeconds = numberOf(value)});
    } else if (CFEqual(key, kVTCompressionPropertyKey_DataRateLimits)) {
      const auto limit = static_cast<CFArrayRef>(value);
      if (CFArrayGetCount(limit) != 2) return kVTParameterErr;
      recordProperty(key, {m_properties.limitBytes = numberOf(CFArrayGetValueAtIndex(limit, 0)),
                           m_properties.limitSeconds = numberOf(CFArrayGetValueAtIndex(limit, 1))});
    } else if (CFEqual(key, kVTCompressionPropertyKey_RealTime) ||
               CFEqual(key, kVTCompressionPropertyKey_AllowFrameReordering)) {
      recordProperty(key, {value == kCFBooleanTrue});
    } else if (!CFEqual(key, kVTCompressionPropertyKey_ProfileLevel)) {
      return kVTPropertyNotSupportedErr;
    }
    return noErr;
  }

  OSStatus submit(CVImageBufferRef image, CMTime time, bool forceKeyFrame, void* frameContext) {
    if (CVPixelBufferGetWidth(image) != m_width || CVPixelBufferGetHeight(image) != m_height)
      return kVTParameterErr;
    std::scoped_lock hold(m_lock);
    if (!m_valid) return kVTInvalidSessionErr;
    const bool dropped = nextFrameDropped.exchange(false) || m_jobs.size() >= kMaxWaitingFrames;
    const Retained kept(dropped ? nullptr : image);
    m_jobs.push_back(
        {{kept, time, m_properties, forceKeyFrame, nextSampleSplit.exchange(false)}, frameContext});
    m_changed.notify_all();
    return noErr;
  }

  void complete() {
    std::unique_lock hold(m_lock);
    m_changed.wait(hold, [&] { return m_jobs.empty(); });
  }

  void invalidate() {
    {
      std::scoped_lock hold(m_lock);
      m_valid = false;
      m_changed.notify_all();
    }
    if (m_thread.joinable()) m_thread.join();
  }

 private:
  struct Job {
    FrameToEncode frame;  // without an image: dropped
    void* context;
  };

  // A job stays in the queue until it has been called back.
  void run() {
    SoftwareEncoder encoder(m_width, m_height);
    for (std::unique_lock hold(m_lock);; m_changed.notify_all()) {
      m_changed.wait(hold, [&] { return !m_jobs.empty() || !m_valid; });
      if (m_jobs.empty()) return;
      const Job& job = m_jobs.front();
      const bool dropped = !m_valid || !job.frame.image.get();
      hold.unlock();
      if (dropped) {
        m_callback(m_context, job.context, noErr, kVTEncodeInfo_FrameDropped, nullptr);
      } else {
        const auto sample = encoder.encode(job.frame);
        const OSStatus status = sample.get() ? OSStatus{noErr} : OSStatus{kVTVideoEncoderMalfunctionErr};
        m_callback(m_context, job.context, status, 0, sample.get());
      }
      hold.lock();
      m_jobs.pop_front();
    }
  }

  const size_t m_width;
  const size_t m_height;
  const Retained<CVPixelBufferPoolRef> m_pool;
  const VTCompressionOutputCallback m_callback;
  void* const m_context;

  std::mutex m_lock;
  std::condition_variable m_changed;
  EncoderProperties m_properties;
  std::deque<Job> m_jobs;
  bool m_valid = true;
  std::thread m_thread{[this] { run(); }};
};

OSStatus VTCompressionSessionCreate(CFAllocatorRef, int32_t width, int32_t height, CMVideoCodecType codec,
                                    CFDictionaryRef, CFDictionaryRef sourceAttributes, CFAllocatorRef,
                                    VTCompressionOutputCallback callback, void* context,
                                    VTCompressionSessionRef* session) {
  *session = nullptr;
  if (const OSStatus failure = nextFailure.exchange(noErr)) return failure;
  const auto format = platform::numberIn(sourceAttributes, kCVPixelBufferPixelFormatTypeKey);
  if (codec != kCMVideoCodecType_H264 || width <= 0 || height <= 0 || !format || !callback)
    return kVTParameterErr;

  const auto attributes =
      platform::makeDictionary({{kCVPixelBufferWidthKey, platform::makeNumber(width)},
                                {kCVPixelBufferHeightKey, platform::makeNumber(height)},
                                {kCVPixelBufferPixelFormatTypeKey, platform::makeNumber(*format)}});
  CVPixelBufferPoolRef pool = nullptr;
  if (CVPixelBufferPoolCreate(kCFAllocatorDefault, nullptr, attributes.get(), &pool) != kCVReturnSuccess) {
    return kVTParameterErr;
  }
  *session = new OpaqueVTCompressionSession(width, height, pool, callback, context);
  ++sessionCount;
  return noErr;
}

OSStatus VTSessionSetProperty(CFTypeRef session, CFStringRef key, CFTypeRef value) {
  if (const OSStatus failure = nextFailure.exchange(noErr)) return failure;
  auto* object = static_cast<platform::CFObject*>(const_cast<void*>(session));
  auto* compression = dynamic_cast<VTCompressionSessionRef>(object);
  return compression ? compression->setProperty(key, value) : kVTPropertyNotSupportedErr;
}

CVPixelBufferPoolRef VTCompressionSessionGetPixelBufferPool(VTCompressionSessionRef session) {
  return session->pool();
}

OSStatus VTCompressionSessionEncodeFrame(VTCompressionSessionRef session, CVImageBufferRef image,
                                         CMTime presentationTime, CMTime, CFDictionaryRef frameProperties,
                                         void* frameContext, VTEncodeInfoFlags* flags) {
  if (const OSStatus failure = nextFailure.exchange(noErr)) return failure;
  if (flags) *flags = 0;
  const bool forced =
      frameProperties &&
      CFDictionaryGetValue(frameProperties, kVTEncodeFrameOptionKey_ForceKeyFrame) == kCFBooleanTrue;
  return session->submit(image, presentationTime, forced, frameContext);
}

OSStatus VTCompressionSessionCompleteFrames(VTCompressionSessionRef session, CMTime) {
  session->complete();
  return noErr;
}

void VTCompressionSessionInvalidate(VTCompressionSessionRef session) { session->invalidate(); }
