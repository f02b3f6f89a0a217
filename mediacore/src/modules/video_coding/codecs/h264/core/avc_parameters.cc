/*
 * Builds the parameters that an encoder is opened with, starting from x264's defaults. The common
 * settings come first and need the picture size, named parameters may then override them, and the
 * validation goes last because a named parameter can set what a usage can't work with. The usage
 * runs through these steps: it picks the references and key frame interval, then the limits, then
 * the width of the counters in the headers.
 */
#include "modules/video_coding/codecs/h264/core/avc_parameters.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr int kOpeningKbps = 128;
// The widest that H.264 allows for frame_num and the picture order, so they wrap after 65536
// instead of after a few pictures.
constexpr int kLongCounterBits = 16;

void SetAnalysis(x264_param_t& x264) {
  x264.analyse.i_me_method = X264_ME_HEX;
  x264.analyse.i_subpel_refine = 2;
  x264.analyse.b_mixed_references = 0;
  x264.analyse.i_trellis = 0;
  x264.analyse.i_weighted_pred = X264_WEIGHTP_SIMPLE;
  // With no scene cuts and an endless interval x264 doesn't place key frames by itself, so they
  // come on request or from the interval that a usage sets later.
  x264.i_scenecut_threshold = 0;
  x264.i_keyint_max = X264_KEYINT_MAX_INFINITE;
  x264.i_frame_reference = kMaxReferences;
  x264.i_bframe = 0;
  // 1280x720 gets several threads, but an upright 720x1280 gets one, as its width is below 1280.
  x264.i_threads = x264.i_width < 1280 || x264.i_height < 720 ? 1 : X264_THREADS_AUTO;
  // Threads share the slices of one picture. x264's frame threads would hold pictures back and
  // break the rule that a call returns its own picture.
  x264.b_sliced_threads = 1;
}

void SetRateControl(const config_t& config, x264_param_t& x264) {
  x264.rc.i_rc_method = X264_RC_ABR;
  x264.rc.i_bitrate = x264.rc.i_vbv_max_bitrate = x264.rc.i_vbv_buffer_size = kOpeningKbps;
  // Macroblock tree works on the lookahead, and a lookahead would delay the output.
  x264.rc.b_mb_tree = 0;
  x264.rc.i_lookahead = 0;
  x264.rc.f_qcompress = 0;
  // Half full at the start: 64 of the opening 128 kbit.
  x264.rc.f_vbv_buffer_init = 0.5;
  x264.rc.i_qp_max = config.max_qp;
  // A minimum above the maximum is ignored, so min 40 with max 35 gives the range 0 to 35.
  x264.rc.i_qp_min = config.min_qp <= config.max_qp ? config.min_qp : 0;
  // There is no second pass, and an open that fails would leak its copies of these names.
  x264.rc.psz_stat_in = x264.rc.psz_stat_out = nullptr;
  x264.b_vfr_input = 0;
  // The numerator is an integer, so 12.5 becomes 12, and a rate below 1 becomes 1.
  x264.i_fps_num = std::max(config.frame_rate, 1.0f);
  x264.i_fps_den = 1;
}

// The whole text has to be a number: "12a", "+3" and an empty text are bad values.
int ParseInteger(std::string_view text, int32_t* value) {
  const auto [end, error] = std::from_chars(text.begin(), text.end(), *value);
  return error == std::errc() && end == text.end() ? 0 : X264_PARAM_BAD_VALUE;
}

int ParseSwitch(std::string_view text, bool* value) {
  *value = text == "1" || text == "true" || text == "yes";
  // A false value can mean "no" or an unknown word; the second comparison tells them apart.
  return *value || text == "0" || text == "false" || text == "no" ? 0 : X264_PARAM_BAD_VALUE;
}

}  // namespace

void AVCEncoder_Config_Common_Param(AvcParameters* parameters, config_t* config) {
  x264_param_t& x264 = parameters->x264;
  x264.i_log_level = X264_LOG_NONE;
  SetAnalysis(x264);
  SetRateControl(*config, x264);
  // This must precede the copy on the next line, so that the caller's config and the encoder's
  // agree.
  config->min_frame_rate = std::min(config->min_frame_rate, config->frame_rate);
  parameters->config = *config;
  parameters->usage = config->usage;

  switch (config->usage) {
    case kUsageFeedback:
      parameters->bcm = {};
      break;
    case kUsageLowStream:
      x264.i_frame_reference = 1;
      break;
    case kUsageSmallP:
    case kUsageBroadcast:
      x264.i_frame_reference = 1;
      x264.i_keyint_min = X264_KEYINT_MIN_AUTO;
      x264.i_keyint_max = config->usage == kUsageSmallP ? 12 : 30;
      parameters->numsmallp = 0;
      break;
  }
}

// Our own keys are tried first and the rest goes to x264. A missing value counts as "true", as for
// x264's switches.
int ParseAvcParameter(AvcParameters* parameters, const char* name, const char* value) {
  const std::string_view key = name ? name : "";
  const std::string_view text = value ? value : "true";
  const std::pair<std::string_view, int32_t*> integers[] = {
      {"numsmallp", &parameters->numsmallp},
      {"syncinterval", &parameters->bcm.sync_interval},
      {"bcmltnum", &parameters->bcm.long_term_count},
      {"bcmltinterval", &parameters->bcm.long_term_interval},
  };
  for (const auto& [known, field] : integers) {
    if (key == known) return ParseInteger(text, field);
  }
  if (key == "pre-denoise") return ParseSwitch(text, &parameters->config.pre_denoise);
  if (key == "usage" || key == "broadcast") {
    // Either key can do one thing, choose kUsageSmallP: "usage" when the text contains
    // "broadcast", "broadcast" when it contains "smallp". Other text is accepted without effect.
    if (text.find(key == "usage" ? "broadcast" : "smallp") != text.npos) parameters->usage = kUsageSmallP;
    return 0;
  }
  return x264_param_parse(&parameters->x264, name, value);
}

void ValidateAvcParameters(AvcParameters* parameters) {
  x264_param_t& x264 = parameters->x264;
  const int32_t usage = parameters->usage;
  x264.i_bframe = 0;
  x264.i_frame_reference = std::clamp(x264.i_frame_reference, 1, kMaxReferences);
  if (usage == kUsageFeedback) {
    x264.i_frame_reference = kMaxReferences;
    parameters->bcm.sync_interval = std::max(parameters->bcm.sync_interval, 1);
    // At least one place stays free of long-term pictures.
    parameters->bcm.long_term_count = std::clamp(parameters->bcm.long_term_count, 1, kMaxReferences - 1);
  } else if (usage == kUsageSmallP) {
    parameters->numsmallp = std::max(parameters->numsmallp, 0);
    // With small P pictures two references are kept, the IDR picture and the latest reference;
    // without them the IDR picture is enough.
    x264.i_frame_reference = parameters->numsmallp > 0 ? 2 : 1;
  }
  // Must come before the choice of the picture order below, which depends on this count.
  if (!parameters->config.frame_rate_switch) parameters->config.max_consecutive_drops = 0;

  x264.b_one_reference = usage == kUsageFeedback || usage == kUsageSmallP;
  if (usage == kUsageFeedback || usage == kUsageLowStream) x264.i_log2_max_frame_num = kLongCounterBits;
  // A picture order that follows from frame_num allows no two pictures in a row that aren't references.
  if (usage == kUsageSmallP || parameters->config.max_consecutive_drops != 0) {
    x264.i_log2_max_poc_lsb = kLongCounterBits;
  }
}

// Levels 0 and 1 fall through, so they include what the levels up to 2 turn off. A level sets just
// its own differences and so needs the common settings as its base: applied after level 5, level 4
// would keep trellis 2.
void ApplyComplexity(int32_t level, x264_param_t* x264) {
  auto& analyse = x264->analyse;
  switch (level) {
    case 0:
      x264->b_cabac = 0;
      x264->rc.i_aq_mode = X264_AQ_NONE;
      [[fallthrough]];
    case 1:
      analyse.b_transform_8x8 = 0;
      [[fallthrough]];
    case 2:
      analyse.inter = level == 2 ? X264_ANALYSE_I8x8 | X264_ANALYSE_PSUB16x16 | X264_ANALYSE_BSUB16x16 : 0;
      analyse.i_subpel_refine = 1;
      analyse.i_me_method = X264_ME_DIA;
      break;
    case 4:
      analyse.i_subpel_refine = 3;
      break;
    case 5:
      // x264 lowers a refinement of 10 or more unless trellis is 2 and adaptive quantization is
      // on.
      analyse.i_subpel_refine = 11;
      analyse.i_trellis = 2;
      analyse.b_fast_pskip = 0;
      break;
  }
}

}  // namespace VoctaRTC
