/*
 * Runs one x264 encoder and steers it picture by picture. Encode first asks the frame rate control
 * whether to take a picture; x264 then calls back into the planner for the picture's type and
 * references, and the resulting QP goes back to the frame rate control, which can thin out
 * pictures or ask for another size. Set passes a setting to the planner, the frame rate control or
 * x264's live parameters. The functions at the end own the life cycle: a change of size opens a
 * new encoder, while the caller's config_t keeps the SPS ids already given out.
 */
#include "modules/video_coding/codecs/h264/core/avc_encoder.h"

#include <algorithm>
#include <tuple>

#include "modules/video_coding/codecs/h264/core/avc_parameters.h"
#include "modules/video_coding/codecs/h264/core/picture_planner.h"
#include "modules/video_coding/denoiser/smooth3d.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

// Open must succeed before any other method is called, because they use x264_ unchecked;
// AVCEncoder_Open sees to that. x264 holds this object's address from then on, so it must stay
// where it is.
class AvcEncoder {
 public:
  explicit AvcEncoder(const AvcParameters& validated) : parameters_(validated) {}
  // Closes x264 while the members that its hooks use still exist. The pointer is null if opening
  // failed.
  ~AvcEncoder() {
    if (x264_) x264_encoder_close(x264_);
  }

  bool Open();
  int Encode(const image_e_t& picture, std::vector<uint8_t>* out);
  int Set(int code, int value, const PictureFeedback* block);
  int Get(int code);

 private:
  // For these usages Encode takes every picture without asking limit_frames, and kAvcSetFrameRate
  // sets x264's rate directly.
  bool HasOwnClock() const {
    return parameters_.usage == kUsageSmallP || parameters_.usage == kUsageBroadcast;
  }
  bool SetFeedbackParameter(int code, int value, const PictureFeedback* block);
  void SetControlParameter(int code, int value);
  void SetX264Parameter(int code, int value, const x264_live_t& live);

  AvcParameters parameters_;  // its `x264` is as opened: the encoder has the live ones
  // These two are built from parameters_, and the planner from the frame rate control as well, so
  // the order of the members matters.
  FrameRateControl frame_rate_{parameters_.config};
  PicturePlanner planner_{parameters_, frame_rate_};
  smooth3d denoiser_;
  x264_t* x264_ = nullptr;

  int64_t time_stamp_ = 0;
  // One less than the count that callers see: setting 10 stores 9, and Get returns 10.
  int32_t caller_frame_ = 0;
  x264_plan_t last_plan_ = {};
  float last_qp_ = 0;
};

// The hooks are set before x264_encoder_open, which takes its own copy of the parameters; set
// later, they would not reach the encoder.
bool AvcEncoder::Open() {
  x264_param_t& x264 = parameters_.x264;
  x264.hook_opaque = this;
  x264.plan_picture = [](void* opaque, x264_plan_t* plan) {
    auto* self = static_cast<AvcEncoder*>(opaque);
    // Plan fills in the decisions, so the copy for Encode and Get is taken after it.
    self->planner_.Plan(*plan);
    self->last_plan_ = *plan;
  };
  // Larger pictures stay unfiltered even if pre_denoise is on. The product is taken in 64 bits so
  // that it can't overflow.
  if (parameters_.config.pre_denoise && int64_t{x264.i_width} * x264.i_height <= kMaxDenoisedPixels) {
    x264.filter_luma = [](void* opaque, uint8_t* plane, int stride) {
      // Filters in place: the plane is both source and target.
      x264_denoise_component(&static_cast<AvcEncoder*>(opaque)->denoiser_, 0, plane, plane, stride, stride);
    };
  }

  frame_rate_.wrapper_init_frame_rate_control();
  x264_ = x264_encoder_open(&x264);
  if (x264_ && x264.filter_luma) {
    video_denoiser_init(&denoiser_, x264.i_width, x264.i_height);
    video_denoiser_set_strength(&denoiser_, 12, 0, 8, 0);
  }
  return x264_;
}

// Returns the length of the coded picture, 0 if there is none, or -1 for an error. In the last two
// cases `out` is left empty.
int AvcEncoder::Encode(const image_e_t& picture, std::vector<uint8_t>* out) {
  out->clear();
  // A picture refused here never reaches x264 and takes no time stamp. A waiting key frame request
  // is passed along for the decision.
  if (!HasOwnClock() && frame_rate_.limit_frames(TickTime::Milliseconds(), planner_.key_frame_request))
    return 0;
  x264_param_t& live = *x264_encoder_live(x264_).param;
  // The frame rate control owns the rate, so x264 gets the current value before each picture, as
  // it does after each setting.
  live.i_fps_num = frame_rate_.fps_numerator();

  x264_picture_t input;
  x264_picture_init(&input);
  // Counts the pictures given to x264, not time: 1, 2, 3, whatever was refused between them. x264
  // needs time stamps that rise.
  input.i_pts = ++time_stamp_;
  input.img.i_csp = X264_CSP_I420;
  input.img.i_plane = picture.planes.size();
  for (int i = 0; i < input.img.i_plane; ++i) {
    input.img.plane[i] = const_cast<uint8_t*>(picture.planes[i]);  // x264 only copies them
    input.img.i_stride[i] = picture.strides[i];
  }

  x264_picture_t output;
  x264_nal_t* units = nullptr;
  int unit_count = 0;
  // The planner's hook runs inside this call, so last_plan_ describes this picture afterwards.
  const int length = x264_encoder_encode(x264_, &units, &unit_count, &input, &output);
  if (length <= 0) return length < 0 ? -1 : 0;
  last_qp_ = output.prop.f_qp_avg;
  // Comes before the check of b_skip_all, so that a picture whose bytes are thrown away still
  // counts in the QP and the rate.
  frame_rate_.FrameRate_Resolution_Control(IS_X264_TYPE_I(output.i_type), last_qp_, live.rc.i_bitrate);
  if (last_plan_.b_skip_all) return 0;

  // The units lie one after the other.
  out->assign(units[0].p_payload, units[0].p_payload + length);
  return length;
}

// A code is offered to three methods in turn, and those that don't know it ignore it. Only a
// refused feedback code gives -1; an unknown code changes no setting and returns 0.
int AvcEncoder::Set(int code, int value, const PictureFeedback* block) {
  if (!SetFeedbackParameter(code, value, block)) return -1;
  SetControlParameter(code, value);

  const x264_live_t live = x264_encoder_live(x264_);
  // Reads through the pointer, so a second call sees what SetX264Parameter has changed. For
  // example, going from SPS id 0 to 1 in a running stream asks for a key frame; before the first
  // picture there is no need, as that one brings the sets anyway.
  const auto parameter_sets = [&x264 = *live.param] {
    return std::tuple(x264.i_sps_id, x264.b_cabac, x264.analyse.b_transform_8x8);
  };
  const auto before = parameter_sets();
  SetX264Parameter(code, value, live);
  // Only a key frame brings receivers new parameter sets.
  if (parameter_sets() != before && last_plan_.i_type != kAvcNoPicture) planner_.key_frame_request = true;
  live.param->i_fps_num = frame_rate_.fps_numerator();
  // Values written to the live parameters are handed to the running encoder here, so this stays
  // behind all changes.
  x264_encoder_apply_live(x264_);
  return 0;
}

// Returns false for one of these codes that can't be taken.
bool AvcEncoder::SetFeedbackParameter(int code, int value, const PictureFeedback* block) {
  // With another usage these codes are refused, and nothing has been changed by then. Codes not
  // listed return true and go on to the other methods.
  const bool allowed = parameters_.usage == kUsageFeedback;
  switch (code) {
    case kAvcSetSyncInterval:
      if (allowed) planner_.long_term().SetSyncInterval(value);
      return allowed;
    case kAvcSetFeedback:
      // The count is checked before the block is read. A count of 0 is accepted.
      if (!allowed || !block || block->count < 0 || block->count > PictureFeedback::kCapacity) return false;
      planner_.long_term().AddFeedback(*block);
      return true;
    case kAvcSetRateControlRestart:
      if (allowed) parameters_.config.restart_rate_control = value;
      return allowed;
    case kAvcSetConnected:
      if (allowed) parameters_.config.connected = value;
      return allowed;
  }
  return true;
}

void AvcEncoder::SetControlParameter(int code, int value) {
  // clang-format off
  switch (code) {
    case kAvcRequestKeyFrame: planner_.key_frame_request = true; break;
    case kAvcSetFrameNum: planner_.frame_num = value; break;
    case kAvcSetDropByRequest: planner_.drop_by_request = value; break;
    case kAvcSetDropRequest: planner_.drop_request = value; break;
    case kAvcSetFastBitrate: frame_rate_.f_bitrate_fast = value; break;
    case kAvcSetSlowBitrate: frame_rate_.f_bitrate_slow = value; break;
    case kAvcSetResolutionHint: frame_rate_.i_resolution_hint = value; break;
    // Rates come in hundredths of a picture per second: 1250 means 12.5.
    case kAvcSetCurrentFrameRate: frame_rate_.SetCurrentRate(value * 0.01); break;
    case kAvcSetMinFrameRate: frame_rate_.SetMinimumRate(value * 0.01); break;
    case kAvcCountCallerFrame: ++caller_frame_; break;
    case kAvcSetCallerFrames: caller_frame_ = value - 1; break;
  }
  // clang-format on
}

void AvcEncoder::SetX264Parameter(int code, int value, const x264_live_t& live) {
  x264_param_t& x264 = *live.param;
  switch (code) {
    case kAvcSetBitrate:
      // The buffer holds one second at the full rate: 500 gives 500 kbit/s and 500 kbit. The floor
      // of 1 matters because x264 takes a zero here as no buffer limit at all.
      x264.rc.i_bitrate = x264.rc.i_vbv_max_bitrate = x264.rc.i_vbv_buffer_size = std::max(value, 1);
      break;
    case kAvcSetFrameRate:
      if (HasOwnClock()) {
        // The key frame interval is twice the numerator that the control has taken over, so 15
        // gives a key frame at least every 30 pictures.
        frame_rate_.set_fps_numerator(value);
        x264.i_keyint_max = 2 * frame_rate_.fps_numerator();
      } else {
        frame_rate_.SetConfiguredRate(value);
      }
      break;
    case kAvcSetKeyFrameInterval:
      x264.i_keyint_max = value;
      break;
    case kAvcSetConstantRate:
      // Zero makes x264 aim at a constant bitrate instead of constant quality. The value passed
      // with the code is not used.
      x264.rc.f_qcompress = 0;
      x264.rc.f_vbv_buffer_init = 0.5;
      break;
    case kAvcSetComplexity:
      parameters_.config.complexity = value;
      ApplyComplexity(value, &x264);
      break;
    // This and the input count are written straight into the encoder's own counters, so a newly
    // opened encoder can carry on from the numbers that Get returned for the old one.
    case kAvcSetPictureNumber:
      *live.pi_frame = value;
      break;
    case kAvcSetInputCount:
      *live.pi_input = value;
      break;
    case kAvcSetSpsId:
      // H.264 allows SPS ids up to 31.
      x264.i_sps_id = std::min(value, 31);
      break;
  }
}

// Fractions are cut off: a QP of 31.7 is returned as 31. An unknown code gives -1.
int AvcEncoder::Get(int code) {
  // clang-format off
  switch (code) {
    case kAvcPictureNumber: return *x264_encoder_live(x264_).pi_frame;
    case kAvcInputCount: return *x264_encoder_live(x264_).pi_input;
    // The size as opened is also the current one, because another size means another encoder.
    case kAvcWidth: return parameters_.x264.i_width;
    case kAvcHeight: return parameters_.x264.i_height;
    case kAvcNalType: return last_plan_.i_type == X264_TYPE_IDR ? NAL_SLICE_IDR : NAL_SLICE;
    case kAvcQp: return last_qp_;
    case kAvcLastFrameNum: return last_plan_.i_frame_num;
    case kAvcPictureType: return last_plan_.i_type;
    case kAvcResolutionRequest: return parameters_.config.resolution_request;
    case kAvcHasGoodReference: return planner_.HasGoodReference();
    case kAvcFrameNum: return planner_.frame_num;
    case kAvcCarriedValue: return parameters_.config.carried_value;
    case kAvcFastBitrate: return frame_rate_.f_bitrate_fast;
    case kAvcSlowBitrate: return frame_rate_.f_bitrate_slow;
    case kAvcSmoothedQp: return frame_rate_.f_qp_smoothed;
    case kAvcCallerFrames: return caller_frame_ + 1;
    case kAvcReserved: return 0;
    default: return -1;
  }
  // clang-format on
}

namespace {

// Get returns x264's picture type as it is, so the values that callers compare it with must be the
// same.
static_assert(kAvcIdrPicture == X264_TYPE_IDR && kAvcIPicture == X264_TYPE_I && kAvcPPicture == X264_TYPE_P);

// With all slots taken, further widths share the first id.
int32_t ClaimSpsId(config_t& config, int32_t width) {
  // A free slot takes the width with the next id and then matches it at once. Widths 640, 452, 640
  // thus get the ids 0, 1, 0, as AVCEncoder_Init has put the first width in with id 0.
  int32_t largest_id = 0;
  for (config_t::SpsSlot& slot : config.sps_slots) {
    if (slot.width == 0) slot = {width, largest_id + 1};
    if (slot.width == width) return slot.id;
    largest_id = std::max(largest_id, slot.id);
  }
  return 0;
}

}  // namespace

// Starts at the largest size, so the first rung of the ladder must be filled in.
int AVCEncoder_Init(AvcEncoderHandle* handle, config_t* config) {
  const config_t::Rung& top = config->ladder.front();
  config->ladder_level = config->ladder_base = 0;
  config->sps_slots.front() = {top.width, 0};
  return AVCEncoder_Init_Resize(handle, config, top.width, top.height);
}

int AVCEncoder_Init_Resize(AvcEncoderHandle* handle, config_t* config, int width, int height) {
  AvcParameters parameters;
  parameters.x264.i_width = width;
  parameters.x264.i_height = height;
  parameters.x264.i_sps_id = ClaimSpsId(*config, width);
  AVCEncoder_Config_Common_Param(&parameters, config);
  return AVCEncoder_Open(handle, parameters);
}

// The old encoder is closed before the new one opens, so counters that are to go on must be read
// out beforehand. After a failure the handle is empty, and the calls below answer -1.
int AVCEncoder_Open(AvcEncoderHandle* handle, const AvcParameters& parameters) {
  AvcParameters validated = parameters;
  ValidateAvcParameters(&validated);
  handle->reset(new AvcEncoder(validated));
  if ((*handle)->Open()) return 0;
  handle->reset();
  return -1;
}

int AVCEncoder_EncodeOneFrame(AvcEncoder* handle, std::vector<uint8_t>* out, const image_e_t& picture) {
  return handle ? handle->Encode(picture, out) : -1;
}

int AVCEncoder_SetParameters(AvcEncoder* handle, int code, int value, const PictureFeedback* block) {
  return handle ? handle->Set(code, value, block) : -1;
}

int AVCEncoder_GetParameters(AvcEncoder* handle, int code) { return handle ? handle->Get(code) : -1; }

// A null handle is fine here and returns 0 too.
int AVCEncoder_Release(AvcEncoder* handle) {
  delete handle;
  return 0;
}

}  // namespace VoctaRTC
