#pragma once

#include <vpx/vp8cx.h>
#include <vpx/vpx_encoder.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "modules/video_coding/codecs/vp8/core/frame_rate_adaptation.h"
#include "modules/video_coding/codecs/vp8/core/reference_pool.h"
#include "modules/video_coding/codecs/vp8/core/vpx_context.h"
#include "modules/video_coding/denoiser/smooth3d.h"

namespace VoctaRTC::vp8 {

enum class StreamMode {
  kPlain,              // RFC 6386
  kFeedback,           // numbered frames, each predicted from one that the receivers are likely to have
  kFeedbackWithSizes,  // and a change of size needs no key frame
};

// Larger pictures, such as a shared screen, have rules of their own: by those of the others, a narrow line
// would carry hardly any of them.
constexpr int kMaxUsualPixels = 640 * 480;

// One VP8 stream: libvpx with our rules for references, quantizer, dropping and frame rate.
class EncoderCore {
 public:
  struct Controls {
    int cpu_speed = 0;
    bool denoising = false;  // libvpx's own
    uint32_t max_intra_percent = 0;
  };

  // What the feedback mode needs for each frame.
  struct Steering {
    int loss_class = 0;
    std::span<const uint32_t> good_frames = {};
    bool no_last_update = false;
    int target_kbps = 0;
    double frame_rate = 12;
    // Key frames alone are sent, a few in a second: they say nothing of the rate, and would drain the buffer.
    // A receiver that joined later would then see four pictures a second at first.
    bool handshake = false;
    bool largest_size = false;  // a request for a larger one would be in vain
  };

  struct Frame {
    std::vector<uint8_t> bytes;  // empty when libvpx skipped the picture
    bool key = false;
    bool droppable = false;
    int base_q = 0;
    // What follows is set in the feedback mode.
    FramePlan plan;
    int dropped = 0;  // in a row, with this one; when not 0 it must not be sent
    FrameRateAdaptation::Decision adaptation;
  };

  explicit EncoderCore(StreamMode mode);
  EncoderCore(const EncoderCore&) = delete;
  EncoderCore& operator=(const EncoderCore&) = delete;

  // Without `controls` libvpx keeps its defaults. Opened again, it goes on from a key frame with the next
  // number.
  bool Open(const vpx_codec_enc_cfg_t& config, const std::optional<Controls>& controls);
  // Whether Configure can take it to this size.
  bool Fits(int width, int height) const { return width <= opened_width_ && height <= opened_height_; }
  bool Configure(const vpx_codec_enc_cfg_t& config);
  bool in_error() const { return !context_ || context_->err != VPX_CODEC_OK; }

  // Times are at 90 kHz. The feedback mode heeds only VPX_EFLAG_FORCE_KF of the flags. The result is frame().
  bool Encode(const I420VideoFrame& picture, int64_t time, uint32_t duration, vpx_enc_frame_flags_t flags,
              const Steering& steering);
  // Feedback mode: the same picture as `main` has just coded, smaller and coarser. No frame is dropped.
  bool EncodeLowStream(const I420VideoFrame& picture, int64_t time, uint32_t duration,
                       const EncoderCore& main);

  Frame& frame() { return frame_; }
  const EncoderPool& pool() const { return pool_; }

 private:
  bool feedback() const { return extension_.feedback_mode; }
  void SetRates(int pixels);
  const I420VideoFrame& Denoised(const I420VideoFrame& picture);
  bool Code(const I420VideoFrame& picture, int64_t time, uint32_t duration, vpx_enc_frame_flags_t flags);
  void Adapt(int pixels);

  // The hooks of libvpx.
  void ChooseReference();
  bool KeepFrame(int bits);

  VpxCodecExtension extension_ = {};
  VpxContext context_;
  int opened_width_ = 0;
  int opened_height_ = 0;

  EncoderPool pool_;
  FrameRateAdaptation adaptation_;
  int previous_q_ = 0;
  smooth3d denoiser_;
  I420VideoFrame denoised_;

  // These are used while a picture is coded.
  Steering steering_;
  const Frame* main_frame_ = nullptr;
  Frame frame_;
};

}  // namespace VoctaRTC::vp8
