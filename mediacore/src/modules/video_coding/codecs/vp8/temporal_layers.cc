#include "modules/video_coding/codecs/vp8/temporal_layers.h"

#include <vpx/vp8cx.h>

#include <algorithm>
#include <array>
#include <optional>

#include "modules/video_coding/codecs/layer_rates.h"

namespace VoctaRTC {
namespace {

constexpr int kNoRefGolden = VP8_EFLAG_NO_REF_GF;
constexpr int kNoRefAlt = VP8_EFLAG_NO_REF_ARF;
constexpr int kUpdateLast = VP8_EFLAG_NO_UPD_GF | VP8_EFLAG_NO_UPD_ARF;
constexpr int kUpdateGolden = VP8_EFLAG_NO_UPD_LAST | VP8_EFLAG_NO_UPD_ARF;
constexpr int kUpdateAlt = VP8_EFLAG_NO_UPD_LAST | VP8_EFLAG_NO_UPD_GF;
constexpr int kUpdateNone = kUpdateLast | VP8_EFLAG_NO_UPD_LAST | VP8_EFLAG_NO_UPD_ENTROPY;

struct ReferenceCode {
  int flags;
  bool layer_sync = false;  // it depends on the base layer alone
};
constexpr ReferenceCode kCodes[] = {
    /* 0 */ {kUpdateLast | kNoRefGolden | kNoRefAlt},
    /* 1 */ {kUpdateGolden | kNoRefGolden | kNoRefAlt, true},
    /* 2 */ {kUpdateGolden | kNoRefAlt},
    /* 3 */ {kUpdateAlt | kNoRefGolden | kNoRefAlt, true},
    /* 4 */ {kUpdateAlt},
    /* 5 */ {kUpdateNone},
    /* 6 */ {kUpdateNone | kNoRefAlt},
    /* 7 */ {kUpdateNone | kNoRefGolden, true},
    /* 8 */ {kUpdateLast | kNoRefGolden},
    /* 9 */ {kUpdateGolden | kNoRefGolden, true},
    /* 10 */ {kUpdateGolden},
    /* 11 */ {VP8_EFLAG_NO_UPD_ARF | kNoRefGolden},
    /* 12 */ {kUpdateLast},
};

// The patterns by the number of layers less one. The layer ids repeat after 2 ^ (layers - 1) frames.
struct Pattern {
  std::array<uint8_t, 8> layer_ids;
  size_t length;
  std::array<uint8_t, 16> codes;
};
constexpr Pattern kPatterns[kMaxTemporalLayers] = {
    {{0}, 1, {12}},
    {{0, 1}, 8, {11, 9, 8, 10, 8, 10, 8, 5}},
    {{0, 2, 1, 2}, 8, {11, 7, 9, 5, 8, 5, 10, 5}},
    {{0, 3, 2, 3, 1, 3, 2, 3}, 16, {0, 5, 3, 5, 1, 5, 4, 5, 0, 5, 4, 5, 2, 5, 4, 5}},
};

class DefaultTemporalLayers : public TemporalLayers {
 public:
  DefaultTemporalLayers(int layers, uint8_t tl0_pic_idx)
      : layers_(std::max(layers, 1)), tl0_pic_idx_(tl0_pic_idx) {}

  int EncodeFlags(uint32_t timestamp) override {
    ++index_;
    return code().flags;
  }

  bool ConfigureBitrates(int kbps, int max_kbps, int frame_rate, vpx_codec_enc_cfg_t* config) override {
    if (layers_ > kMaxTemporalLayers) return false;
    config->ts_number_layers = layers_;
    config->ts_periodicity = period();
    std::copy_n(pattern().layer_ids.begin(), period(), config->ts_layer_id);
    for (int layer = 0; layer < layers_; ++layer) {
      config->ts_target_bitrate[layer] = kbps * kVp8LayerRateAlloction[layers_ - 1][layer];
      config->ts_rate_decimator[layer] = period() >> layer;
    }
    return true;
  }

  void PopulateCodecSpecific(bool base_layer_sync, CodecSpecificInfoVP8* info, uint32_t timestamp) override {
    if (layers_ == 1) {
      info->temporal_idx = kNoTemporalIdx;
      info->layer_sync = false;
      info->tl0_pic_idx = kNoTl0PicIdx;
      return;
    }
    const int layer = base_layer_sync ? 0 : CurrentLayerId();
    const bool top_of_four = layers_ == 4 && code().flags == kUpdateNone;
    if (layer == 0 && timestamp != base_timestamp_) {
      base_timestamp_ = timestamp;
      ++tl0_pic_idx_;
    }
    info->temporal_idx = layer;
    info->layer_sync =
        base_layer_sync || code().layer_sync || top_of_four || (after_base_sync_ && layer != 0);
    info->tl0_pic_idx = tl0_pic_idx_;
    after_base_sync_ = base_layer_sync;
  }

  int CurrentLayerId() const override { return pattern().layer_ids[index_ % period()]; }

 protected:
  int layers_;

 private:
  int period() const { return 1 << (layers_ - 1); }
  const Pattern& pattern() const { return kPatterns[layers_ - 1]; }
  const ReferenceCode& code() const { return kCodes[pattern().codes[index_ % pattern().length]]; }

  uint8_t index_ = 255;  // of the current frame
  uint8_t tl0_pic_idx_;
  std::optional<uint32_t> base_timestamp_;
  bool after_base_sync_ = false;
};

class RealTimeTemporalLayers final : public DefaultTemporalLayers {
 public:
  RealTimeTemporalLayers(int max_layers, uint8_t tl0_pic_idx)
      : DefaultTemporalLayers(1, tl0_pic_idx), max_layers_(std::max(max_layers, 1)) {}

  bool ConfigureBitrates(int kbps, int max_kbps, int frame_rate, vpx_codec_enc_cfg_t* config) override {
    // A layer that is in use stays down to a lower frame rate than it took to add it.
    const bool three = frame_rate >= (layers_ > 2 ? 20 : 24);
    const bool two = frame_rate >= (layers_ > 1 ? 9 : 10);
    layers_ = std::min(1 + two + three, max_layers_);
    return DefaultTemporalLayers::ConfigureBitrates(kbps, max_kbps, frame_rate, config);
  }

 private:
  const int max_layers_;
};

}  // namespace

std::unique_ptr<TemporalLayers> TemporalLayers::Factory::Create(int layers,
                                                                uint8_t initial_tl0_pic_idx) const {
  return std::make_unique<DefaultTemporalLayers>(layers, initial_tl0_pic_idx);
}

std::unique_ptr<TemporalLayers> RealTimeTemporalLayersFactory::Create(int max_layers,
                                                                      uint8_t initial_tl0_pic_idx) const {
  return std::make_unique<RealTimeTemporalLayers>(max_layers, initial_tl0_pic_idx);
}

}  // namespace VoctaRTC
