/*
 * Turns Annex B access units into I420 pictures. Decode first follows parameter sets at hand,
 * making a new session if the format changed, then asks the parser whether the unit can be
 * decoded, and only then submits it. The session's output callback converts the picture, puts it
 * in showing order with the help of held_, and passes one on. Parser and session must agree on
 * which references exist, so the parser is told whenever a picture fails or a session goes.
 */
#include "modules/video_coding/codecs/h264/hardware/video_toolbox_decoder.h"

#include "modules/video_coding/codecs/h264/hardware/annex_b.h"
#include "modules/video_coding/codecs/h264/hardware/pixel_buffers.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

// `access_unit` begins with an SPS.
bool HasAcceptableFormat(std::span<const uint8_t> access_unit) {
  NALU_264 unit;
  if (!unit.Read(TakeNalUnit(access_unit))) return false;
  VLC_264 in(unit.rbsp);
  SPS_264 sps;
  if (sps.Parse(in) == ParseResult::kMalformed) return false;
  // Counts whole macroblocks, before cropping. 120 across and 68 map units of frames give 256 *
  // 120 * 68 = 2088960; with field coding 34 map units are doubled to the same 68. The 64-bit
  // start keeps large values from overflowing.
  const int64_t pixels =
      int64_t{256} * sps.width_in_mbs * sps.height_in_map_units * (2 - sps.frame_mbs_only_flag);
  return pixels <= kMaxDecodedPixels && sps.chroma_format_idc == 1 && sps.bit_depth_luma == 8 &&
         sps.bit_depth_chroma == 8;
}

}  // namespace

int32_t H264VideoToolboxDecoder::Decode(const EncodedImage& image, bool missing_frames,
                                        const RTPFragmentationHeader* fragmentation,
                                        const CodecSpecificInfo* info, int64_t render_time_ms) {
  // A null buffer becomes an empty span, whatever the length says.
  const std::span<const uint8_t> access_unit(image.buffer, image.buffer ? image.length : 0);
  if (H264AnnexBBufferHasVideoFormatDescription(access_unit) && !FollowFormat(access_unit))
    return kCodecError;
  if (!format_) {
    VRTC_LOG(kLogWarning) << "Missing video format. Frame with sps/pps required.";
    return kCodecError;
  }
  if (!parser_.IsDecodable(access_unit, info ? info->h264.frame_number : 0, /*tentative=*/true))
    return kCodecError;
  if (Submit(access_unit, {image.timestamp, image.rotation, parser_.slice().type})) return kCodecOk;
  // The parser judged the unit tentatively; as it never got through the session, that is taken
  // back.
  parser_.Revert();
  return kCodecError;
}

// Returns false for pictures that we don't decode.
bool H264VideoToolboxDecoder::FollowFormat(std::span<const uint8_t> access_unit) {
  if (!HasAcceptableFormat(access_unit)) return false;
  auto format = CreateVideoFormatDescription(access_unit);
  // Without a session even an equal format goes on, so a creation that failed is tried again with
  // the next parameter sets. A session implies a format, so format_ isn't null in the comparison.
  if (format && (!session_ || !CMFormatDescriptionEqual(format.get(), format_.get()))) {
    format_ = std::move(format);
    ResetDecompressionSession();
  }
  return true;
}

void H264VideoToolboxDecoder::ResetDecompressionSession() {
  DestroyDecompressionSession();
  if (!format_) return;
  const auto on_output = [](void* self, void* source, OSStatus status, VTDecodeInfoFlags,
                            CVImageBufferRef image, CMTime, CMTime) {
    static_cast<H264VideoToolboxDecoder*>(self)->OnDecodedFrame(*static_cast<SourceFrame*>(source), status,
                                                                image);
  };
  const VTDecompressionOutputCallbackRecord output = {on_output, this};
  VTDecompressionSessionRef session = nullptr;
  if (VTDecompressionSessionCreate(kCFAllocatorDefault, format_.get(), nullptr,
                                   CreatePixelBufferAttributes().get(), &output, &session) == noErr) {
    session_.reset(session);
    // Size zero marks that nothing is held yet, so no picture of the former session is shown in
    // the new one.
    held_.ResetSize();
  }
}

void H264VideoToolboxDecoder::DestroyDecompressionSession() {
  if (session_) VTDecompressionSessionInvalidate(session_.get());
  session_.reset();
  // The reference pictures went with the session, so later units must not count on them.
  parser_.MarkAllDamaged();
}

bool H264VideoToolboxDecoder::Submit(std::span<const uint8_t> access_unit, SourceFrame source) {
  ScopedCFType<CMSampleBufferRef> sample;
  if (!session_ || !H264AnnexBBufferToCMSampleBuffer(access_unit, format_.get(), &sample)) return false;
  // Without flags the output comes inside the call, while `source` lives.
  const OSStatus status =
      VTDecompressionSessionDecodeFrame(session_.get(), sample.get(), 0, &source, nullptr);
  if (status != noErr) VRTC_LOG(kLogError) << "Failed to decode frame with code: " << status;
  return status == noErr;
}

void H264VideoToolboxDecoder::OnDecodedFrame(const SourceFrame& source, OSStatus status,
                                             CVImageBufferRef image) {
  if (status != noErr) {
    VRTC_LOG(kLogError) << "Failed to decode frame. Status: " << status;
    // Submitting may have succeeded all the same, so this is where the parser learns that the
    // picture can't serve as a reference.
    parser_.MarkDamaged();
    return;
  }
  if (!image || !VideoFrameBufferForPixelBuffer(image, &frame_)) return;
  frame_.set_timestamp(source.timestamp);
  frame_.set_rotation(source.rotation);

  if (source.slice_type == SliceType::kB) {
    // This picture comes before the held one, so it takes the earlier of the two times.
    frame_.set_timestamp(held_.timestamp());
    held_.set_timestamp(source.timestamp);
  } else {
    frame_.SwapFrame(&held_);
  }
  // A copy, since the callee may swap the picture away.
  if (frame_.IsZeroSize()) frame_.CopyFrame(held_);
  if (callback_) callback_->Decoded(uid_, frame_);
}

int32_t H264VideoToolboxDecoder::RegisterDecodeCompleteCallback(DecodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t H264VideoToolboxDecoder::Release() {
  // Waiting comes first, while the callback is still set, so that outstanding output can reach it.
  FlushRemainmingFrames();
  DestroyDecompressionSession();
  format_.reset();
  callback_ = nullptr;
  return kCodecOk;
}

int32_t H264VideoToolboxDecoder::Reset() {
  // The format is kept, so a session can start without new parameter sets.
  ResetDecompressionSession();
  return kCodecOk;
}

void H264VideoToolboxDecoder::FlushRemainmingFrames() {
  if (session_) VTDecompressionSessionWaitForAsynchronousFrames(session_.get());
}

}  // namespace VoctaRTC
