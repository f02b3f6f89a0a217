/*
 * Encodes I420 pictures through a compression session and passes them on as Annex B. InitEncode
 * only stores settings; the first Encode creates the session from them. A SourceFrame travels
 * through the session with each picture, carrying what the output callback needs to describe the
 * result. That callback converts the sample, has the parser add an SEI, numbers the frame, counts
 * it and calls the registered callback. Video Toolbox may run it on another thread, so the
 * statistics and the start time are shared under a lock.
 */
#include "modules/video_coding/codecs/h264/hardware/video_toolbox_encoder.h"

#include <algorithm>
#include <string>
#include <utility>

#include "modules/video_coding/codecs/h264/hardware/annex_b.h"
#include "modules/video_coding/codecs/h264/hardware/pixel_buffers.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kKeyFrameIntervalSeconds = 2;
constexpr int32_t kRateLimitSeconds = 2;
constexpr float kRateLimitFactor = 1.8f;
constexpr uint64_t kAimPercent = 95;

std::string TextOf(CFStringRef string) {
  // Text that doesn't fit in the 128 bytes, or can't be converted, is shown as an empty string.
  char text[128];
  return CFStringGetCString(string, text, sizeof(text), kCFStringEncodingUTF8) ? text : "";
}

// A failure is only logged.
void SetProperty(VTCompressionSessionRef session, CFStringRef key, CFTypeRef value,
                 const std::string& shown) {
  if (const OSStatus status = VTSessionSetProperty(session, key, value)) {
    VRTC_LOG(kLogError) << "VTSessionSetProperty failed to set: " << TextOf(key) << " to " << shown << ": "
                        << status;
  }
}

// The type of `value` selects the CreateNumber overload and so the width of the CFNumber. It must
// be int32_t or int64_t; a uint32_t would fit both overloads equally and not compile.
void SetNumber(VTCompressionSessionRef session, CFStringRef key, auto value) {
  SetProperty(session, key, CreateNumber(value).get(), std::to_string(value));
}

void SetSwitch(VTCompressionSessionRef session, CFStringRef key, bool value) {
  SetProperty(session, key, value ? kCFBooleanTrue : kCFBooleanFalse, std::to_string(value));
}

void SetPair(VTCompressionSessionRef session, CFStringRef key, int32_t first, int32_t second) {
  const ScopedCFType<CFNumberRef> numbers[] = {CreateNumber(first), CreateNumber(second)};
  CFTypeRef values[] = {numbers[0].get(), numbers[1].get()};
  // The array retains both numbers, so they outlast `numbers` for as long as the array needs them.
  const ScopedCFType<CFArrayRef> pair(CFArrayCreate(kCFAllocatorDefault, values, 2, &kCFTypeArrayCallBacks));
  SetProperty(session, key, pair.get(), std::to_string(first) + ", " + std::to_string(second));
}

bool IsKeyFrame(CMSampleBufferRef sample) {
  const CFArrayRef attachments = CMSampleBufferGetSampleAttachmentsArray(sample, false);
  if (!attachments || CFArrayGetCount(attachments) == 0) return false;
  const auto first = static_cast<CFDictionaryRef>(CFArrayGetValueAtIndex(attachments, 0));
  // Sync samples lack this key. A sample without attachments has already been taken for a delta
  // frame.
  return !CFDictionaryContainsKey(first, kCMSampleAttachmentKey_NotSync);
}

}  // namespace

int32_t H264VideoToolboxEncoder::InitEncode(const VideoCodec* codec, int32_t cores,
                                            uint32_t max_payload_size) {
  if (!codec) return kCodecParameterError;
  // A session keeps its size.
  CompleteFrames();
  // The next Encode creates a session again, from the values stored below.
  DestroyCompressionSession();
  width_ = codec->width;
  height_ = codec->height;
  frame_rate_ = codec->max_framerate;
  // The codec settings are in kbps: 500 becomes 500000. As both fields start equal, a later
  // SetRates with the same rate changes nothing.
  target_bps_ = current_bps_ = codec->start_bitrate * 1000;
  initialized_ = true;
  return kCodecOk;
}

void H264VideoToolboxEncoder::ResetCompressionSession() {
  DestroyCompressionSession();
  const auto on_output = [](void* self, void* source, OSStatus status, VTEncodeInfoFlags flags,
                            CMSampleBufferRef sample) {
    // Takes back the ownership that Encode gave up, so the frame is freed however OnEncodedFrame
    // returns.
    const std::unique_ptr<SourceFrame> owned(static_cast<SourceFrame*>(source));
    static_cast<H264VideoToolboxEncoder*>(self)->OnEncodedFrame(*owned, status, flags, sample);
  };
  VTCompressionSessionRef session = nullptr;
  if (const OSStatus status = VTCompressionSessionCreate(
          kCFAllocatorDefault, width_, height_, kCMVideoCodecType_H264, nullptr,
          CreatePixelBufferAttributes().get(), kCFAllocatorDefault, on_output, this, &session)) {
    // session_ stays empty: this Encode reports that it is uninitialized, and the next one tries
    // again.
    VRTC_LOG(kLogError) << "Failed to create compression session: " << status;
    return;
  }
  session_.reset(session);

  const CFStringRef profile = kVTProfileLevel_H264_High_AutoLevel;
  SetSwitch(session, kVTCompressionPropertyKey_RealTime, false);
  SetProperty(session, kVTCompressionPropertyKey_ProfileLevel, profile, TextOf(profile));
  // Without reordering, output comes in the order of input, so the frame numbers given there
  // follow that order too.
  SetSwitch(session, kVTCompressionPropertyKey_AllowFrameReordering, false);
  // Measured in presentation time, which Encode derives from the frame rate and not from a clock.
  SetNumber(session, kVTCompressionPropertyKey_MaxKeyFrameIntervalDuration, kKeyFrameIntervalSeconds);
  // Set directly, since current_bps_ already equals the target and SetBitrateBps would see no
  // change.
  SetEncoderBitrateBps(target_bps_);
  presentation_time_ms_ = 0;
}

void H264VideoToolboxEncoder::CompleteFrames() {
  if (session_) VTCompressionSessionCompleteFrames(session_.get(), kCMTimePositiveInfinity);
}

void H264VideoToolboxEncoder::DestroyCompressionSession() {
  if (session_) VTCompressionSessionInvalidate(session_.get());
  session_.reset();
}

int32_t H264VideoToolboxEncoder::Release() {
  // Pending pictures are finished while the callback is still set; after the next two steps they
  // could no longer be delivered.
  CompleteFrames();
  DestroyCompressionSession();
  callback_ = nullptr;
  return kCodecOk;
}

int32_t H264VideoToolboxEncoder::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                                        const std::vector<VideoFrameType>* frame_types) {
  if (!session_) ResetCompressionSession();
  {
    std::scoped_lock hold(statistics_lock_);
    ++statistics_.counts.input_frames;
    // Only the first picture since the last output starts the clock. With input at 100 and 110 ms
    // and output at 120 and 125, the first output adds 20 ms and the second nothing.
    if (!encode_start_ms_) encode_start_ms_ = TickTime::Milliseconds();
  }
  if (frame.IsZeroSize()) {
    VRTC_LOG(kLogWarning) << "Encode: ";
    return kCodecOk;
  }
  if (!callback_ || !session_) return kCodecUninitialized;
  const auto pixels = CreatePixelBuffer(frame);
  if (!pixels) return kCodecError;

  ScopedCFType<CFDictionaryRef> properties;
  // Otherwise `properties` stays null and the session itself decides on the frame type.
  if (frame_types && std::count(frame_types->begin(), frame_types->end(), kKeyFrame) > 0) {
    properties = CreateDictionary({{kVTEncodeFrameOptionKey_ForceKeyFrame, kCFBooleanTrue}});
  }
  auto source = std::make_unique<SourceFrame>();
  source->info = info ? *info : CodecSpecificInfo{.codec_type = kVideoCodecH264};
  source->image = {.encoded_width = static_cast<uint32_t>(width_),
                   .encoded_height = static_cast<uint32_t>(height_),
                   .timestamp = frame.timestamp(),
                   .capture_time_ms = frame.render_time_ms(),
                   .complete_frame = true};

  // Steps evenly by the nominal rate: 33 ms at 30 frames a second. A rate of 0 counts as 1, which
  // avoids dividing by zero. The picture's own timestamp travels in `source` instead.
  presentation_time_ms_ += 1000 / std::max(frame_rate_, 1u);
  if (const OSStatus status = VTCompressionSessionEncodeFrame(
          session_.get(), pixels.get(), CMTimeMake(presentation_time_ms_, 1000), kCMTimeInvalid,
          properties.get(), source.get(), nullptr)) {
    VRTC_LOG(kLogError) << "Failed to encode frame with code: " << status;
    // `source` is still owned here and is freed on return.
    return kCodecError;
  }
  // This only forgets the pointer and doesn't touch the object, which the callback may already
  // have run with and freed.
  source.release();  // the output callback's now
  return kCodecOk;
}

ScopedCFType<CVPixelBufferRef> H264VideoToolboxEncoder::CreatePixelBuffer(const I420VideoFrame& frame) {
  const CVPixelBufferPoolRef pool = VTCompressionSessionGetPixelBufferPool(session_.get());
  if (!pool) {
    VRTC_LOG(kLogError) << "Failed to get pixel buffer pool.";
    return nullptr;
  }
  CVPixelBufferRef created = nullptr;
  if (const CVReturn status = CVPixelBufferPoolCreatePixelBuffer(kCFAllocatorDefault, pool, &created)) {
    VRTC_LOG(kLogError) << "Failed to create pixel buffer: " << status;
    return nullptr;
  }
  // Owned before the copy, so a failed copy gives the buffer back. The pool belongs to the session
  // and isn't released here.
  ScopedCFType<CVPixelBufferRef> pixels(created);
  if (CopyVideoFrameToPixelBuffer(frame, created)) return pixels;
  VRTC_LOG(kLogError) << "Failed to copy frame data.";
  return nullptr;
}

void H264VideoToolboxEncoder::OnEncodedFrame(SourceFrame& source, OSStatus status, VTEncodeInfoFlags flags,
                                             CMSampleBufferRef sample) {
  if (status != noErr) {
    VRTC_LOG(kLogError) << "H264 encode failed.";
    return;
  }
  if (flags & kVTEncodeInfo_FrameDropped) {
    VRTC_LOG(kLogInformation) << "H264 encode dropped frame.";
    return;
  }
  const bool key_frame = IsKeyFrame(sample);
  // These positions fit annex_b_ only. The SEI goes into another buffer, output_, so the callback
  // gets the parser's units instead.
  RTPFragmentationHeader without_sei;
  if (!H264CMSampleBufferToAnnexBBuffer(sample, key_frame, &annex_b_, &without_sei)) return;

  // Taken after the failures above, so pictures that were dropped or not converted leave no gap in
  // the numbers.
  const uint32_t frame_number = next_frame_number_++;
  EncodedImage& image = source.image;
  image.length = image.size = parser_.AddRefSEI(&output_, annex_b_, frame_number);
  // Read after AddRefSEI, which fills output_. The next picture reuses that memory, so the callee
  // must copy what it wants to keep.
  image.buffer = output_.data();
  image.frame_type = key_frame ? kKeyFrame : kDeltaFrame;
  CountEncodedFrame();

  // Read once, so that the check and the call use the same pointer.
  EncodedImageCallback* callback = callback_;
  if (!callback) return;
  if (const int32_t result =
          callback->Encoded(image, &source.info, &parser_.nal_units(), frame_number, stream_)) {
    VRTC_LOG(kLogError) << "Encode callback failed: " << result;
  }
}

void H264VideoToolboxEncoder::CountEncodedFrame() {
  std::scoped_lock hold(statistics_lock_);
  ++statistics_.counts.encoded_frames;
  if (encode_start_ms_) statistics_.counts.encode_time_ms += TickTime::Milliseconds() - *encode_start_ms_;
  encode_start_ms_.reset();
  statistics_.target_kbps_sum += target_bps_ / 1000;
  statistics_.qp_sum += parser_.GetQp();
}

int32_t H264VideoToolboxEncoder::GetEncoderStatistics(EncoderStats* stats) {
  if (!initialized_ || !stats) return kCodecError;
  std::scoped_lock hold(statistics_lock_);
  // Starts again from zero, so each call reports what has happened since the one before.
  std::exchange(statistics_, {}).WriteTo(stats);
  return kCodecOk;
}

int32_t H264VideoToolboxEncoder::RegisterEncodeCompleteCallback(EncodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t H264VideoToolboxEncoder::SetRates(uint32_t kbps, uint32_t frame_rate) {
  // Only the bitrate is taken; `frame_rate` has its own setter below.
  target_bps_ = kbps * 1000;
  SetBitrateBps(target_bps_);
  return kCodecOk;
}

int32_t H264VideoToolboxEncoder::SetFrameRateToEncoder(uint32_t frame_rate) {
  // The session isn't told; the new rate shows in the time step of the next picture.
  frame_rate_ = frame_rate;
  return kCodecOk;
}

int32_t H264VideoToolboxEncoder::SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) {
  // A target of 0 leaves the rate as it is, and `max_kbps` has no effect.
  return target_kbps == 0 ? kCodecOk : SetRates(target_kbps, frame_rate_);
}

void H264VideoToolboxEncoder::SetBitrateBps(uint32_t bps) {
  // The session is given a little less than the target: 1000000 becomes 950000. current_bps_ keeps
  // the full value, so equal requests are recognized. kAimPercent is 64 bits wide, as the product
  // would overflow 32 bits above some 45 Mbps.
  if (std::exchange(current_bps_, bps) != bps) SetEncoderBitrateBps(bps * kAimPercent / 100);
}

void H264VideoToolboxEncoder::SetEncoderBitrateBps(uint32_t bps) {
  // Nothing is lost without a session: a new one starts from target_bps_.
  if (!session_) return;
  SetNumber(session_.get(), kVTCompressionPropertyKey_AverageBitRate, int64_t{bps});
  // The limit is in bytes over seconds, unlike the average, which is in bits per second. 950000
  // bps gives about 950000 * 1.8 / 8 * 2 = 427500 bytes in 2 seconds, which leaves room for bursts
  // such as key frames.
  SetPair(session_.get(), kVTCompressionPropertyKey_DataRateLimits,
          bps * kRateLimitFactor / 8 * kRateLimitSeconds, kRateLimitSeconds);
}

}  // namespace VoctaRTC
