#include "modules/video_coding/codecs/vp8/core/encoder_core.h"

#include <algorithm>

namespace VoctaRTC::vp8 {
namespace {

constexpr int kMaxQ = 127;
constexpr int kMaxQStep = 10;
constexpr int kLowStreamQOffset = 10;
constexpr int kMinKbps = 50;
constexpr int kMaxKbps = 1'000'000;
constexpr int kMaxDropsInARow = 2;
constexpr int kStronglyDenoisedPixels = 28672;
constexpr PlaneType kPlanes[] = {kYPlane, kUPlane, kVPlane};

constexpr vpx_enc_frame_flags_t kFeedbackFlags = VP8_EFLAG_NO_REF_GF | VP8_EFLAG_NO_REF_ARF |
                                                 VP8_EFLAG_NO_UPD_GF | VP8_EFLAG_NO_UPD_ARF |
                                                 VP8_EFLAG_NO_UPD_ENTROPY;

struct RateBounds {
  int from_pixels;
  int maximum_buffer_bits;
  int optimal_buffer_bits;
  int worst_q;
};
constexpr RateBounds kRateBounds[] = {
    {kMaxUsualPixels + 1, 300000, 150000, kMaxQ},
    {147457, 300000, 150000, 67},
    {57601, 300000, 150000, 59},
    {14401, 200000, 120000, 51},
    {0, 200000, 120000, 43},
};

// An older reference leaves more to code.
double CostOfDistance(int frames) {
  constexpr double kFactors[] = {1, 1, 1.18, 1.18 * 1.15, 1.18 * 1.15 * 1.2};
  return kFactors[std::min<size_t>(frames, std::size(kFactors) - 1)];
}

// The result points into the picture, which libvpx only reads.
vpx_image_t Wrap(const I420VideoFrame& picture) {
  vpx_image_t image;
  vpx_img_wrap(&image, VPX_IMG_FMT_I420, picture.width(), picture.height(), 1,
               const_cast<uint8_t*>(picture.buffer(kYPlane)));
  for (const PlaneType plane : kPlanes) {
    image.planes[plane] = const_cast<uint8_t*>(picture.buffer(plane));
    image.stride[plane] = picture.stride(plane);
  }
  return image;
}

}  // namespace

EncoderCore::EncoderCore(StreamMode mode) {
  extension_.feedback_mode = mode != StreamMode::kPlain;
  extension_.sizes_in_inter_frames = mode == StreamMode::kFeedbackWithSizes;
  extension_.inter_cost_factor = 1;
  extension_.opaque = this;
  extension_.choose_reference = [](void* self) { static_cast<EncoderCore*>(self)->ChooseReference(); };
  extension_.keep_frame = [](void* self, int bits) -> int {
    return static_cast<EncoderCore*>(self)->KeepFrame(bits);
  };
}

bool EncoderCore::Open(const vpx_codec_enc_cfg_t& config, const std::optional<Controls>& controls) {
  context_.reset();
  opened_width_ = opened_height_ = 0;
  VpxContext context(new vpx_codec_ctx_t());
  if (vpx_codec_enc_init(context.get(), vpx_codec_vp8_cx(), &config, 0) != VPX_CODEC_OK) return false;
  vpx_codec_control(context.get(), VP8_SET_EXTENSION, &extension_);
  if (controls) {
    vpx_codec_control(context.get(), VP8E_SET_STATIC_THRESHOLD, 1);
    vpx_codec_control(context.get(), VP8E_SET_CPUUSED, controls->cpu_speed);
    vpx_codec_control(context.get(), VP8E_SET_TOKEN_PARTITIONS, VP8_ONE_TOKENPARTITION);
    vpx_codec_control(context.get(), VP8E_SET_NOISE_SENSITIVITY, controls->denoising);
    vpx_codec_control(context.get(), VP8E_SET_MAX_INTRA_BITRATE_PCT, controls->max_intra_percent);
  }
  context_ = std::move(context);
  opened_width_ = config.g_w;
  opened_height_ = config.g_h;
  adaptation_.Restart(0);
  return true;
}

bool EncoderCore::Configure(const vpx_codec_enc_cfg_t& config) {
  if (!context_) return false;
  const vpx_codec_enc_cfg_t& current = *context_->config.enc;
  if (config.g_w != current.g_w || config.g_h != current.g_h) adaptation_.Restart(extension_.buffer_level);
  return vpx_codec_enc_config_set(context_.get(), &config) == VPX_CODEC_OK;
}

bool EncoderCore::Encode(const I420VideoFrame& picture, int64_t time, uint32_t duration,
                         vpx_enc_frame_flags_t flags, const Steering& steering) {
  steering_ = steering;
  extension_.min_q = previous_q_ == 0 ? 0 : previous_q_ - kMaxQStep;
  extension_.max_q = previous_q_ == 0 ? kMaxQ : previous_q_ + kMaxQStep;
  if (!Code(picture, time, duration, flags)) return false;
  previous_q_ = frame_.base_q;
  if (feedback()) Adapt(picture.width() * picture.height());
  return true;
}

bool EncoderCore::EncodeLowStream(const I420VideoFrame& picture, int64_t time, uint32_t duration,
                                  const EncoderCore& main) {
  main_frame_ = &main.frame_;
  steering_ = {.frame_rate = main.frame_.adaptation.frame_rate};
  extension_.min_q = extension_.max_q = std::min(main.frame_.base_q + kLowStreamQOffset, kMaxQ);
  const bool coded = Code(picture, time, duration, main.frame_.key ? VPX_EFLAG_FORCE_KF : 0);
  main_frame_ = nullptr;
  return coded;
}

bool EncoderCore::Code(const I420VideoFrame& picture, int64_t time, uint32_t duration,
                       vpx_enc_frame_flags_t flags) {
  if (feedback()) {
    SetRates(picture.width() * picture.height());
    flags = (flags & VPX_EFLAG_FORCE_KF) | kFeedbackFlags |
            (steering_.no_last_update ? VP8_EFLAG_NO_UPD_LAST : 0);
  }
  frame_.bytes.clear();
  frame_.key = false;
  const vpx_image_t image = Wrap(Denoised(picture));
  if (vpx_codec_encode(context_.get(), &image, time, duration, flags, VPX_DL_REALTIME) != VPX_CODEC_OK) {
    return false;
  }
  frame_.base_q = extension_.base_q;
  vpx_codec_iter_t iterator = nullptr;
  while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(context_.get(), &iterator)) {
    if (packet->kind != VPX_CODEC_CX_FRAME_PKT) continue;
    const auto* const data = static_cast<const uint8_t*>(packet->data.frame.buf);
    frame_.bytes.insert(frame_.bytes.end(), data, data + packet->data.frame.sz);
    frame_.key = packet->data.frame.flags & VPX_FRAME_IS_KEY;
    frame_.droppable = packet->data.frame.flags & VPX_FRAME_IS_DROPPABLE;
  }
  return true;
}

void EncoderCore::SetRates(int pixels) {
  const RateBounds& bounds =
      *std::ranges::find_if(kRateBounds, [&](const RateBounds& row) { return pixels >= row.from_pixels; });
  extension_.maximum_buffer_bits = bounds.maximum_buffer_bits;
  extension_.optimal_buffer_bits = bounds.optimal_buffer_bits;
  extension_.worst_q = bounds.worst_q;
  extension_.target_bps = 1000 * std::clamp(steering_.target_kbps, kMinKbps, kMaxKbps);
  extension_.frame_rate = steering_.frame_rate;
}

const I420VideoFrame& EncoderCore::Denoised(const I420VideoFrame& picture) {
  const int pixels = picture.width() * picture.height();
  if (pixels > kMaxDenoisedPixels || denoised_.CopyFrame(picture) < 0) return picture;
  if (denoiser_.width != picture.width() || denoiser_.height != picture.height()) {
    video_denoiser_init(&denoiser_, picture.width(), picture.height());
  }
  const bool strong = pixels <= kStronglyDenoisedPixels;
  video_denoiser_set_strength(&denoiser_, strong ? 17 : 12, 0, strong ? 12 : 8, 0);
  for (const PlaneType plane : kPlanes) {
    uint8_t* const samples = denoised_.buffer(plane);
    denoise_component(&denoiser_, plane, samples, samples, denoised_.stride(plane), denoised_.stride(plane));
  }
  return denoised_;
}

void EncoderCore::Adapt(int pixels) {
  frame_.adaptation = {.frame_rate = steering_.frame_rate};
  if (steering_.handshake) return;
  frame_.adaptation = adaptation_.Update({.base_q = frame_.base_q,
                                          .worst_q = extension_.worst_q,
                                          .dropped = frame_.dropped,
                                          .buffer_level = extension_.buffer_level,
                                          .maximum_buffer_bits = extension_.maximum_buffer_bits,
                                          .per_frame_bits = extension_.per_frame_bits,
                                          .pixels = pixels,
                                          .largest_size = steering_.largest_size},
                                         steering_.frame_rate);
  if (frame_.adaptation.resize_step < 0) previous_q_ = extension_.worst_q;
}

void EncoderCore::ChooseReference() {
  const bool key_frame = extension_.key_frame;
  const FramePlan& plan = frame_.plan = main_frame_ ? pool_.Follow(main_frame_->plan.numbers, key_frame)
                                                    : pool_.Plan({.key_frame = key_frame,
                                                                  .no_last_update = steering_.no_last_update,
                                                                  .loss_class = steering_.loss_class,
                                                                  .good_frames = steering_.good_frames});
  extension_.key_frame = plan.key();
  extension_.numbers = plan.numbers;
  extension_.new_buffer = plan.new_buffer;
  extension_.ref_buffer = plan.ref_buffer;
  extension_.inter_cost_factor = CostOfDistance(plan.numbers.frame_number - plan.numbers.ref_frame_number);
}

bool EncoderCore::KeepFrame(int bits) {
  const bool unaffordable = bits > int64_t{2} * extension_.per_frame_bits || extension_.buffer_level < 0;
  const bool drop = unaffordable && !main_frame_ && !frame_.plan.key() && frame_.dropped < kMaxDropsInARow;
  frame_.dropped = drop ? frame_.dropped + 1 : 0;
  if (drop) {
    pool_.Drop(frame_.plan, steering_.loss_class);
  } else {
    pool_.Keep(frame_.plan);
  }
  // For libvpx a frame of the handshake is a dropped one too: it costs nothing.
  return !drop && !steering_.handshake;
}

}  // namespace VoctaRTC::vp8
