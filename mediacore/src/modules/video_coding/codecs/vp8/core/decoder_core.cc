#include "modules/video_coding/codecs/vp8/core/decoder_core.h"

#include <algorithm>
#include <vector>

#include "modules/video_coding/codecs/codec_records.h"

namespace VoctaRTC::vp8 {
namespace {

// Returns the pixels that a frame announces after its tag and the start code, or 0 when it announces none.
int64_t AnnouncedPixels(std::span<const uint8_t> frame, bool inter_frames_too) {
  constexpr uint8_t kStartCode[] = {0x9D, 0x01, 0x2A};
  if (frame.size() < 10 || !std::ranges::equal(frame.subspan(3, 3), kStartCode)) return 0;
  if ((frame[0] & 1) != 0 && !inter_frames_too) return 0;
  const auto length_at = [&](size_t at) -> int64_t { return (frame[at] | frame[at + 1] << 8) & 0x3FFF; };
  return length_at(6) * length_at(8);
}

int WholeMacroblocks(int length) { return (length + 15) & ~15; }

}  // namespace

DecoderCore::DecoderCore(bool feedback_mode) {
  extension_.feedback_mode = feedback_mode;
  extension_.opaque = this;
  extension_.choose_reference = [](void* opaque) {
    DecoderCore& self = *static_cast<DecoderCore*>(opaque);
    self.extension_.ref_buffer = self.pool_.BeginFrame(self.extension_.numbers, self.extension_.key_frame);
  };
}

vpx_codec_err_t DecoderCore::Open() {
  const vpx_codec_err_t error = vpx_codec_dec_init(context_.get(), vpx_codec_vp8_dx(), &kConfig, 0);
  return error != VPX_CODEC_OK ? error : vpx_codec_control(context_.get(), VP8_SET_EXTENSION, &extension_);
}

void DecoderCore::SetPostProcessing(int flags) {
  vp8_postproc_cfg_t settings = {.post_proc_flag = flags, .deblocking_level = 3, .noise_level = 0};
  vpx_codec_control(context_.get(), VP8_SET_POSTPROC, &settings);
}

vpx_codec_err_t DecoderCore::Decode(std::span<const uint8_t> frame) {
  if (frame.empty()) return vpx_codec_decode(context_.get(), nullptr, 0, nullptr, 0);
  if (AnnouncedPixels(frame, feedback_mode()) > kMaxDecodedPixels) return VPX_CODEC_UNSUP_BITSTREAM;

  extension_.new_buffer = pool_.FreeBuffer();
  const vpx_codec_err_t error = vpx_codec_decode(context_.get(), frame.data(), frame.size(), nullptr, 0);
  if (error == VPX_CODEC_OK && feedback_mode()) {
    const bool is_reference = UpdatedReferences().value_or(0) & VP8_LAST_FRAME;
    pool_.FinishFrame(extension_.numbers, extension_.new_buffer, is_reference);
  }
  return error;
}

const vpx_image_t* DecoderCore::TakePicture() {
  vpx_codec_iter_t iterator = nullptr;
  return vpx_codec_get_frame(context_.get(), &iterator);
}

std::optional<int> DecoderCore::UpdatedReferences() {
  int references = 0;
  if (vpx_codec_control(context_.get(), VP8D_GET_LAST_REF_UPDATES, &references) != VPX_CODEC_OK) return {};
  return references;
}

std::optional<bool> DecoderCore::Corrupted() {
  int corrupted = 0;
  if (vpx_codec_control(context_.get(), VP8D_GET_FRAME_CORRUPTED, &corrupted) != VPX_CODEC_OK) return {};
  return corrupted != 0;
}

bool DecoderCore::CopyReferencesTo(DecoderCore& other, int width, int height) {
  if (feedback_mode()) return false;
  width = WholeMacroblocks(width);
  height = WholeMacroblocks(height);
  std::vector<uint8_t> samples(width * height * 3 / 2);
  vpx_ref_frame_t reference;
  vpx_img_wrap(&reference.img, VPX_IMG_FMT_I420, width, height, 1, samples.data());
  for (const vpx_ref_frame_type_t type : {VP8_LAST_FRAME, VP8_GOLD_FRAME, VP8_ALTR_FRAME}) {
    reference.frame_type = type;
    if (vpx_codec_control(context_.get(), VP8_COPY_REFERENCE, &reference) != VPX_CODEC_OK ||
        vpx_codec_control(other.context_.get(), VP8_SET_REFERENCE, &reference) != VPX_CODEC_OK) {
      return false;
    }
  }
  return true;
}

}  // namespace VoctaRTC::vp8
