#include <libyuv.h>

#include <algorithm>

#include "platform/cf_object.h"
#include "simulation.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

using platform::Retained;
using namespace platform::video_toolbox;

struct OpaqueVTDecompressionSession final : platform::CFObject {
 public:
  OpaqueVTDecompressionSession(CMVideoFormatDescriptionRef format,
                               const VTDecompressionOutputCallbackRecord& callback)
      : m_callback(callback) {
    const uint8_t* set = nullptr;
    size_t size = 0;
    for (size_t i = 0;
         !CMVideoFormatDescriptionGetH264ParameterSetAtIndex(format, i, &set, &size, nullptr, nullptr); ++i) {
      append({set, size});
    }
  }

  bool open() {
    m_context->thread_count = 1;
    m_context->log_level_offset = AV_LOG_TRACE;
    // libavcodec hands pictures out in the order of display, and so some late. The hardware doesn't: we take
    // each from the buffer that it is decoded into.
    m_context->opaque = m_picture.get();
    m_context->get_buffer2 = [](AVCodecContext* context, AVFrame* frame, int flags) {
      auto* picture = static_cast<AVFrame*>(context->opaque);
      av_frame_unref(picture);
      const int result = avcodec_default_get_buffer2(context, frame, flags);
      return result < 0 ? result : av_frame_ref(picture, frame);
    };
    return avcodec_open2(m_context.get(), nullptr, nullptr) == 0;
  }

  void invalidate() { m_context.reset(); }

  OSStatus decode(CMSampleBufferRef sample, void* frameContext) {
    if (!m_context) return kVTInvalidSessionErr;
    const CMBlockBufferRef block = CMSampleBufferGetDataBuffer(sample);
    std::vector<uint8_t> bytes(CMBlockBufferGetDataLength(block));
    CMBlockBufferCopyDataBytes(block, 0, bytes.size(), bytes.data());
    const auto units = splitAvcc(bytes);
    if (!units || std::none_of(units->begin(), units->end(), isSlice)) return kVTVideoDecoderBadDataErr;
    for (Unit unit : *units) {
      if (isSlice(unit)) append(unit);
    }

    const auto image = decodeStream() ? makeImage() : Retained<CVImageBufferRef>();
    const OSStatus status = image.get() ? OSStatus{noErr} : OSStatus{kVTVideoDecoderBadDataErr};
    m_callback.decompressionOutputCallback(m_callback.decompressionOutputRefCon, frameContext, status, 0,
                                           image.get(), CMSampleBufferGetPresentationTimeStamp(sample),
                                           kCMTimeInvalid);
    return noErr;
  }

 private:
  void append(Unit unit) {
    m_stream.insert(m_stream.end(), {0, 0, 0, 1});
    m_stream.insert(m_stream.end(), unit.begin(), unit.end());
  }

  bool decodeStream() {
    const AvOwned<AVPacket> packet(av_packet_alloc());
    if (av_new_packet(packet.get(), m_stream.size()) < 0) return false;
    std::copy(m_stream.begin(), m_stream.end(), packet->data);
    m_stream.clear();

    av_frame_unref(m_picture.get());
    const int sent = avcodec_send_packet(m_context.get(), packet.get());
    const AvOwned<AVFrame> displayed(av_frame_alloc());
    while (avcodec_receive_frame(m_context.get(), displayed.get()) == 0) continue;
    return sent == 0 && (m_picture->format == AV_PIX_FMT_YUV420P || m_picture->format == AV_PIX_FMT_YUVJ420P);
  }

  Retained<CVImageBufferRef> makeImage() const {
    const int width = std::min(m_context->width, m_picture->width);
    const int height = std::min(m_context->height, m_picture->height);
    CVPixelBufferRef image = nullptr;
    if (CVPixelBufferCreate(kCFAllocatorDefault, width, height,
                            kCVPixelFormatType_420YpCbCr8BiPlanarFullRange, nullptr,
                            &image) != kCVReturnSuccess) {
      return {};
    }
    const auto plane = [&](int i) {
      return static_cast<uint8_t*>(CVPixelBufferGetBaseAddressOfPlane(image, i));
    };
    const AVFrame& from = *m_picture;
    CVPixelBufferLockBaseAddress(image, 0);
    libyuv::I420ToNV12(from.data[0], from.linesize[0], from.data[1], from.linesize[1], from.data[2],
                       from.linesize[2], plane(0), CVPixelBufferGetBytesPerRowOfPlane(image, 0), plane(1),
                       CVPixelBufferGetBytesPerRowOfPlane(image, 1), width, height);
    CVPixelBufferUnlockBaseAddress(image, 0);
    return Retained<CVImageBufferRef>::adopt(image);
  }

  const VTDecompressionOutputCallbackRecord m_callback;
  const AvOwned<AVFrame> m_picture{av_frame_alloc()};
  AvOwned<AVCodecContext> m_context{avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264))};
  std::vector<uint8_t> m_stream;  // Annex B, not yet decoded; at first the parameter sets
};

OSStatus VTDecompressionSessionCreate(CFAllocatorRef, CMVideoFormatDescriptionRef format, CFDictionaryRef,
                                      CFDictionaryRef, const VTDecompressionOutputCallbackRecord* callback,
                                      VTDecompressionSessionRef* session) {
  *session = nullptr;
  if (const OSStatus failure = nextFailure.exchange(noErr)) return failure;
  if (!format || !callback) return kVTParameterErr;
  auto made = Retained<VTDecompressionSessionRef>::adopt(new OpaqueVTDecompressionSession(format, *callback));
  if (!made.get()->open()) return kVTParameterErr;
  *session = made.leak();
  ++sessionCount;
  return noErr;
}

OSStatus VTDecompressionSessionDecodeFrame(VTDecompressionSessionRef session, CMSampleBufferRef sample,
                                           VTDecodeFrameFlags, void* frameContext, VTDecodeInfoFlags* flags) {
  if (const OSStatus failure = nextFailure.exchange(noErr)) return failure;
  if (flags) *flags = 0;
  return session->decode(sample, frameContext);
}

OSStatus VTDecompressionSessionWaitForAsynchronousFrames(VTDecompressionSessionRef) { return noErr; }

void VTDecompressionSessionInvalidate(VTDecompressionSessionRef session) { session->invalidate(); }
