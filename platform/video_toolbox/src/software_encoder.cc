#include "software_encoder.h"

#include <algorithm>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace platform::video_toolbox {
namespace {

// x264 reckons with a fixed frame rate. Its bitrate is scaled so that each frame gets its due.
constexpr int kNominalFrameRate = 30;
constexpr int64_t kDefaultBitsPerSecond = 1'000'000;
// The larger the buffer, the longer x264 takes to follow another bitrate or frame rate: several seconds with
// one of a second.
constexpr double kBufferSeconds = 0.4;

constexpr char kOptions[] =
    "preset=veryfast tune=zerolatency profile=high forced-idr=1 "
    "x264-params=annexb=0:ref=1:bframes=0:weightp=0:scenecut=0:keyint=infinite";

Retained<CMFormatDescriptionRef> makeFormat(const std::vector<Unit>& units) {
  std::vector<const uint8_t*> sets;
  std::vector<size_t> sizes;
  for (Unit unit : units) {
    if (!isParameterSet(unit)) continue;
    sets.push_back(unit.data());
    sizes.push_back(unit.size());
  }
  CMFormatDescriptionRef format = nullptr;
  CMVideoFormatDescriptionCreateFromH264ParameterSets(kCFAllocatorDefault, sets.size(), sets.data(),
                                                      sizes.data(), kLengthBytes, &format);
  return Retained<CMFormatDescriptionRef>::adopt(format);
}

Retained<CMBlockBufferRef> makeBlock(const std::vector<uint8_t>& bytes, bool split) {
  const size_t rest = split ? bytes.size() / 2 : 0;
  const size_t first = bytes.size() - rest;
  CMBlockBufferRef block = nullptr;
  CMBlockBufferCreateWithMemoryBlock(kCFAllocatorDefault, nullptr, first, kCFAllocatorDefault, nullptr, 0,
                                     first, kCMBlockBufferAssureMemoryNowFlag, &block);
  if (rest > 0) {
    CMBlockBufferAppendMemoryBlock(block, nullptr, rest, kCFAllocatorDefault, nullptr, 0, rest,
                                   kCMBlockBufferAssureMemoryNowFlag);
  }
  CMBlockBufferReplaceDataBytes(bytes.data(), block, 0, bytes.size());
  return Retained<CMBlockBufferRef>::adopt(block);
}

}  // namespace

SoftwareEncoder::SoftwareEncoder(int width, int height)
    : m_context(avcodec_alloc_context3(avcodec_find_encoder_by_name("libx264"))),
      m_frame(av_frame_alloc()),
      m_packet(av_packet_alloc()) {
  m_frame->width = m_context->width = width;
  m_frame->height = m_context->height = height;
  m_frame->format = m_context->pix_fmt = AV_PIX_FMT_NV12;
  m_frame->pts = 0;
  m_context->time_base = {1, kNominalFrameRate};
  m_context->framerate = {kNominalFrameRate, 1};
  m_context->thread_count = 1;
  m_context->log_level_offset = AV_LOG_TRACE;
}

Retained<CMSampleBufferRef> SoftwareEncoder::encode(const FrameToEncode& frame) {
  const double time = CMTimeGetSeconds(frame.time);
  setRate(frame.properties,
          m_previousTime ? std::clamp(time - *m_previousTime, 0.001, 1.0) : 1.0 / kNominalFrameRate);
  const int64_t interval = frame.properties.keyFrameSeconds;
  const bool keyFrame =
      frame.forceKeyFrame || !m_previousTime || (interval > 0 && time - m_keyFrameTime >= interval);
  if (!open() || !code(frame.image.get(), keyFrame)) return {};
  m_previousTime = time;
  if (keyFrame) m_keyFrameTime = time;
  return makeSample(frame);
}

// A constant rate, the only kind that x264 changes while it runs. Its buffer holds no more than the limit
// allows beyond.
void SoftwareEncoder::setRate(const EncoderProperties& properties, double secondsPerFrame) {
  double rate = properties.bitsPerSecond > 0 ? properties.bitsPerSecond : kDefaultBitsPerSecond;
  double buffer = kBufferSeconds * rate;
  if (properties.limitSeconds > 0) {
    const double limit = 8.0 * properties.limitBytes;
    rate = std::min(rate, limit / properties.limitSeconds);
    buffer = std::min(buffer, limit - rate * properties.limitSeconds);
  }
  // Whole kbit, as x264 takes them.
  const auto rounded = [](double bits) {
    return 1000 * static_cast<int>(std::clamp(bits / 1000 + 0.5, 1.0, 1e6));
  };
  m_context->bit_rate = m_context->rc_max_rate = rounded(rate * secondsPerFrame * kNominalFrameRate);
  m_context->rc_buffer_size = rounded(std::max(buffer, rate * secondsPerFrame));
}

bool SoftwareEncoder::open() {
  if (avcodec_is_open(m_context.get())) return true;
  AVDictionary* options = nullptr;
  av_dict_parse_string(&options, kOptions, "=", " ", 0);
  const int result = avcodec_open2(m_context.get(), nullptr, &options);
  av_dict_free(&options);
  return result == 0;
}

bool SoftwareEncoder::code(CVImageBufferRef image, bool keyFrame) {
  CVPixelBufferLockBaseAddress(image, kCVPixelBufferLock_ReadOnly);
  for (size_t plane : {0, 1}) {
    m_frame->data[plane] = static_cast<uint8_t*>(CVPixelBufferGetBaseAddressOfPlane(image, plane));
    m_frame->linesize[plane] = CVPixelBufferGetBytesPerRowOfPlane(image, plane);
  }
  m_frame->pict_type = keyFrame ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
  ++m_frame->pts;
  const int sent = avcodec_send_frame(m_context.get(), m_frame.get());
  CVPixelBufferUnlockBaseAddress(image, kCVPixelBufferLock_ReadOnly);
  return sent == 0 && avcodec_receive_packet(m_context.get(), m_packet.get()) == 0;
}

Retained<CMSampleBufferRef> SoftwareEncoder::makeSample(const FrameToEncode& frame) {
  const auto units = splitAvcc({m_packet->data, static_cast<size_t>(m_packet->size)});
  if (!units) return {};
  const bool keyFrame = m_packet->flags & AV_PKT_FLAG_KEY;
  if (keyFrame) m_format = makeFormat(*units);
  std::vector<uint8_t> slices;
  for (Unit unit : *units) {
    if (isSlice(unit)) slices.insert(slices.end(), unit.data() - kLengthBytes, unit.data() + unit.size());
  }

  const CMSampleTimingInfo timing = {kCMTimeInvalid, frame.time, kCMTimeInvalid};
  CMSampleBufferRef sample = nullptr;
  CMSampleBufferCreate(kCFAllocatorDefault, makeBlock(slices, frame.splitSample).get(), true, nullptr,
                       nullptr, m_format.get(), 1, 1, &timing, 0, nullptr, &sample);
  const void* attachments = CFArrayGetValueAtIndex(CMSampleBufferGetSampleAttachmentsArray(sample, true), 0);
  if (!keyFrame) {
    CFDictionarySetValue(static_cast<CFMutableDictionaryRef>(const_cast<void*>(attachments)),
                         kCMSampleAttachmentKey_NotSync, kCFBooleanTrue);
  }
  return Retained<CMSampleBufferRef>::adopt(sample);
}

}  // namespace platform::video_toolbox
