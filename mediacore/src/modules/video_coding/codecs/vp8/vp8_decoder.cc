#include "modules/video_coding/codecs/vp8/vp8_decoder.h"

#include <utility>

#include "common_video/video_mode.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

// Beyond this the decoder fails, so that a key frame is asked for.
constexpr int kMaxDamagedFrames = 30;

// A picture's reference status.
constexpr int32_t kStartsStream = 1;
constexpr int32_t kRefersToOthers = 2;

void LogError(const char* text) { Trace::Add(kTraceError, kTraceVideoPipeline, -1, "%s", text); }

}  // namespace

std::unique_ptr<VP8Decoder> VP8Decoder::Create() { return std::make_unique<VP8DecoderImpl>(); }

int32_t VP8DecoderImpl::InitDecode(const VideoCodec* codec, int32_t cores) {
  if (!codec) return kCodecParameterError;
  Release();
  core_.emplace(g_tv_fec);
  if (const vpx_codec_err_t error = core_->Open()) {
    Trace::Add(
        kTraceError, kTraceVideoCoding, -1,
        "%s vpx_codec_dec_init failed settings %p cores %d params %p %p %p %d error %d abi %d face size %u",
        __func__, codec, cores, &*core_, vpx_codec_vp8_dx(), &vp8::DecoderCore::kConfig, 0, error,
        VPX_DECODER_ABI_VERSION, unsigned{sizeof(vpx_codec_ctx_t)});
    core_.reset();
    return kCodecMemory;
  }
  core_->SetPostProcessing(VP8_DEBLOCK | VP8_DEMACROBLOCK);
  codec_ = *codec;
  selects_references_ = codec_.type == kVideoCodecVP8 && codec_.vp8.feedback_mode;
  mfqe_on_ = false;
  propagation_count_.reset();
  return kCodecOk;
}

int32_t VP8DecoderImpl::RegisterDecodeCompleteCallback(DecodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t VP8DecoderImpl::Release() {
  core_.reset();
  last_key_frame_ = {};
  return kCodecOk;
}

int32_t VP8DecoderImpl::Reset() { return core_ ? InitDecode(&codec_, 1) : kCodecUninitialized; }

int32_t VP8DecoderImpl::GetDecodeTimeMs() { return std::exchange(decode_time_ms_, 0); }

int32_t VP8DecoderImpl::Decode(const EncodedImage& image, bool missing_frames,
                               const RTPFragmentationHeader* fragmentation, const CodecSpecificInfo* info,
                               int64_t render_time_ms) {
  // The two modes have different bitstreams.
  if (core_ && core_->feedback_mode() != g_tv_fec) Reset();
  if (!core_ || !callback_) {
    LogError("Decoder: uninited");
    return Fail(kCodecUninitialized);
  }
  if (!image.buffer && image.length > 0) {
    LogError("Decoder: null buffer");
    return Fail(kCodecParameterError);
  }
  if (info && info->vp8.temporal_idx != 0 && !std::exchange(mfqe_on_, true)) {
    core_->SetPostProcessing(VP8_DEBLOCK | VP8_DEMACROBLOCK | VP8_MFQE);
  }
  if (!selects_references_) CountDamage(image, missing_frames);

  if (const int32_t error = DecodeBytes(image, missing_frames)) return error;
  if (selects_references_) {
    if (const int32_t result = ReportForReferenceSelection(image, info)) return result;
  }
  if (propagation_count_ > kMaxDamagedFrames) return Fail(kCodecError);
  if (core_->feedback_mode()) bc_manager_->OnDecodingResult(core_->StartsStream(), kCodecOk);
  return ReturnFrame(image);
}

void VP8DecoderImpl::CountDamage(const EncodedImage& image, bool missing_frames) {
  if (image.frame_type == kKeyFrame && image.complete_frame) {
    propagation_count_.reset();
  } else if (propagation_count_ || !image.complete_frame || missing_frames) {
    propagation_count_ = propagation_count_.value_or(0) + 1;
  }
}

int32_t VP8DecoderImpl::DecodeBytes(const EncodedImage& image, bool missing_frames) {
  const int64_t start_ms = TickTime::Milliseconds();
  if (missing_frames) {
    if (core_->Decode({}) != VPX_CODEC_OK) {
      LogError("Decoder: vpx failed to decode one frame due to missed frames");
      return Fail(kCodecError);
    }
    core_->TakePicture();
    LogError("Decoder: frame missing, do not render");
  }

  switch (const vpx_codec_err_t error = core_->Decode({image.buffer, image.length})) {
    case VPX_CODEC_OK:
      break;
    case VPX_CODEC_REFERENCE_LOST:
      LogError("Decoder: failed to decode one frame, reference lost");
      return Fail(kCodecError);
    case VPX_CODEC_NOT_STARTED:
      LogError("Decoder: failed to decode one frame, decoder uninitialized");
      Fail(kCodecError);
      return kCodecBackChannelUninitialized;
    default:
      Trace::Add(kTraceError, kTraceVideoPipeline, -1, "Decoder: failed to decode one frame, code %d", error);
      return Fail(kCodecError);
  }
  decode_time_ms_ += TickTime::Milliseconds() - start_ms;
  if (image.frame_type == kKeyFrame && image.length > 0) {
    last_key_frame_.assign(image.buffer, image.buffer + image.length);
  }
  return kCodecOk;
}

int32_t VP8DecoderImpl::DecodePartitions(const EncodedImage& image,
                                         const RTPFragmentationHeader& fragmentation) {
  if (!core_) return kCodecError;
  for (const RTPFragmentationHeader::Fragment& fragment : fragmentation.fragments) {
    if (uint64_t{fragment.offset} + fragment.length > image.length ||
        core_->Decode({image.buffer + fragment.offset, fragment.length}) != VPX_CODEC_OK) {
      return kCodecError;
    }
  }
  return core_->Decode({}) == VPX_CODEC_OK ? kCodecOk : kCodecError;
}

int32_t VP8DecoderImpl::ReportForReferenceSelection(const EncodedImage& image,
                                                    const CodecSpecificInfo* info) {
  const std::optional<int> updated = core_->UpdatedReferences();
  const std::optional<bool> corrupted = core_->Corrupted();
  // An incomplete key frame has spoilt all references.
  if ((image.frame_type == kKeyFrame && !image.complete_frame) || !updated || !corrupted) {
    return Fail(kCodecError);
  }
  if (info && info->vp8.picture_id >= 0) {
    if ((*updated & (VP8_GOLD_FRAME | VP8_ALTR_FRAME)) && !*corrupted) {
      callback_->ReceivedDecodedReferenceFrame(info->vp8.picture_id);
    }
    callback_->ReceivedDecodedFrame(info->vp8.picture_id);
  }
  return *corrupted ? Fail(kCodecRequestSli) : kCodecOk;
}

int32_t VP8DecoderImpl::ReturnFrame(const EncodedImage& image) {
  const vpx_image_t* const decoded = core_->TakePicture();
  if (!decoded) return kCodecNoOutput;
  width_ = decoded->d_w;
  height_ = decoded->d_h;
  const int* const stride = decoded->stride;
  const int chroma_rows = (height_ + 1) / 2;
  if (picture_.CreateFrame(stride[kYPlane] * height_, decoded->planes[kYPlane], stride[kUPlane] * chroma_rows,
                           decoded->planes[kUPlane], stride[kVPlane] * chroma_rows, decoded->planes[kVPlane],
                           width_, height_, stride[kYPlane], stride[kUPlane], stride[kVPlane]) < 0) {
    return kCodecMemory;
  }
  picture_.set_timestamp(image.timestamp);
  picture_.set_rotation(image.rotation);
  picture_.set_reference_status(core_->StartsStream() ? kStartsStream : kRefersToOthers);

  const int32_t result = callback_->Decoded(uid_, picture_);
  if (result < 0) RestartDamageCount();
  return result;
}

int32_t VP8DecoderImpl::Fail(int32_t code) {
  RestartDamageCount();
  bc_manager_->OnDecodingResult(false, code);
  return code;
}

// A failure already leads to a request for a key frame.
void VP8DecoderImpl::RestartDamageCount() {
  if (propagation_count_) propagation_count_ = 0;
}

// The key frame gives the copy its size and probabilities.
std::unique_ptr<VideoDecoder> VP8DecoderImpl::Copy() {
  if (!core_ || width_ == 0 || last_key_frame_.empty()) return nullptr;
  auto copy = std::make_unique<VP8DecoderImpl>();
  if (copy->InitDecode(&codec_, 1) != kCodecOk || copy->core_->Decode(last_key_frame_) != VPX_CODEC_OK ||
      !core_->CopyReferencesTo(*copy->core_, width_, height_)) {
    return nullptr;
  }
  copy->last_key_frame_ = last_key_frame_;
  copy->width_ = width_;
  copy->height_ = height_;
  return copy;
}

}  // namespace VoctaRTC
