#include "modules/video_coding/media_optimization/protection_methods.h"

#include <algorithm>
#include <cmath>

#include "modules/video_coding/codecs/layer_rates.h"
#include "modules/video_coding/media_optimization/fec_tables.h"

namespace VoctaRTC::media_optimization {
namespace {

constexpr int kMaxPayloadBytes = 1460;
constexpr int kMaxFactor = 128;
constexpr int kFirstPartitionFactor = 51;  // 20 %
constexpr int kKeyFrameScale = 2;

int Loss255(const VCMProtectionParameters& parameters) {
  return static_cast<int>(255 * parameters.loss_probability);
}

float BaseLayerFrameRate(const VCMProtectionParameters& parameters) {
  return parameters.frame_rate / (1 << (parameters.layers - 1));
}

// Only the base layer is protected.
int KbitPerFrame(const VCMProtectionParameters& parameters) {
  const float kbps = parameters.bitrate_kbps * kVp8LayerRateAlloction[parameters.layers - 1][0];
  return static_cast<int>(kbps / BaseLayerFrameRate(parameters));
}

float PacketsPerFrame(int kbit) { return 1 + (kbit * 1000.0f / (8 * kMaxPayloadBytes) + 0.5f); }

// The tables are made for 704 x 576: the same bits in a smaller picture count for more.
int EffectiveKbit(const VCMProtectionParameters& parameters, int kbit) {
  const float pixels = std::max(static_cast<float>(parameters.width) * parameters.height, 1.0f);
  return static_cast<int>(std::min(kbit / std::pow(pixels / (704 * 576), 0.3f), 65535.0f));
}

int RateRow(int effective_kbit, int rows_up) {
  return std::clamp(rows_up + (effective_kbit - 5) / 5, 0, kFecRateRows - 1);
}

int KeyFrameBoost(const VCMProtectionParameters& parameters) {
  const int delta_packets = static_cast<int>(parameters.packets_per_frame + 0.5f);
  const int key_packets = static_cast<int>(parameters.packets_per_key_frame + 0.5f);
  return delta_packets > 0 ? std::max(2, key_packets / delta_packets) : 2;
}

float CostCorrection(int delta_factor, float packets_per_frame) {
  if (delta_factor >= 85) return 1;
  const float fec_packets = 0.5f + delta_factor * packets_per_frame / 255;
  if (fec_packets < 0.9f) return 0;
  return fec_packets < 1.1f ? 0.5f : 1;
}

// Waiting for the parity of later frames should take no longer than a retransmission.
int MaxFramesInBlock(const VCMProtectionParameters& parameters) {
  if (parameters.layers > 2) return 1;
  const float frames = 2 * BaseLayerFrameRate(parameters) * parameters.rtt_ms / 1000 + 0.5f;
  return static_cast<int>(std::clamp(frames, 1.0f, 6.0f));
}

bool BitrateTooLowForFec(const VCMProtectionParameters& parameters) {
  const int64_t pixels = int64_t{parameters.width} * parameters.height;
  const int min_bytes = pixels <= 352 * 288 ? 400 : pixels <= 640 * 480 ? 700 : 1000;
  return int64_t{KbitPerFrame(parameters)} * 125 < min_bytes && parameters.layers < 3 &&
         parameters.rtt_ms < 200;
}

}  // namespace

bool VCMNackMethod::UpdateParameters(const VCMProtectionParameters& parameters) {
  required_kbps_ = parameters.bitrate_kbps * parameters.loss_probability / (1 + parameters.loss_probability);
  return true;
}

bool VCMFecMethod::UpdateParameters(const VCMProtectionParameters& parameters) {
  ComputeProtectionFactors(parameters);
  required_kbps_ = ParityKbps(parameters);
  ConvertFactorsToSourcePackets();
  return true;
}

void VCMFecMethod::ComputeProtectionFactors(const VCMProtectionParameters& parameters) {
  const int loss = std::min(Loss255(parameters), kMaxTableLoss);
  if (loss == 0) {
    key_factor_ = delta_factor_ = 0;
    return;
  }
  const int kbit = KbitPerFrame(parameters);
  const int effective_kbit = EffectiveKbit(parameters, kbit);
  const float packets = PacketsPerFrame(kbit);

  int delta = CodeRateXor(RateRow(effective_kbit, 0), loss);
  if (packets >= 2) delta = std::max(delta, kFirstPartitionFactor);
  if (parameters.layers == 1) {
    delta *= robustness_.AdjustFecFactor(delta, parameters.bitrate_kbps, parameters.frame_rate,
                                         parameters.rtt_ms, loss);
  }
  const int key = CodeRateXor(RateRow(KeyFrameBoost(parameters) * effective_kbit, 1), loss);

  delta_factor_ = std::min(delta, kMaxFactor);
  key_factor_ = std::min(std::max({loss, kKeyFrameScale * delta, key}), kMaxFactor);
  cost_correction_ = CostCorrection(delta_factor_, packets);
  key_uep_ = robustness_.SetUepProtection(key_factor_, parameters.bitrate_kbps, loss, false);
  delta_uep_ = robustness_.SetUepProtection(delta_factor_, parameters.bitrate_kbps, loss, true);
}

float VCMFecMethod::ResidualLoss(const VCMProtectionParameters& parameters) const {
  const int kbit = static_cast<int>(parameters.bitrate_kbps / parameters.frame_rate);
  const int packets = static_cast<int>(PacketsPerFrame(kbit));
  const int fec_packets = static_cast<int>(delta_factor_ / 255.0f * packets);
  const int source_packets = packets - fec_packets;
  int recovered = 0;
  if (fec_packets > 0 && source_packets > 0) {
    const int loss = static_cast<int>(255 * parameters.loss_probability + 0.5f);
    recovered =
        AvgFecRecoveryXor(std::min(fec_packets, kMaxFecBlockPackets),
                          std::min(source_packets, kMaxFecBlockPackets), std::min(loss, kMaxTableLoss));
  }
  return (Loss255(parameters) - recovered) / 255.0f;
}

float VCMFecMethod::ParityKbps(const VCMProtectionParameters& parameters) const {
  return parameters.bitrate_kbps * delta_factor_ / 255 * cost_correction_;
}

void VCMFecMethod::ConvertFactorsToSourcePackets() {
  for (uint8_t* factor : {&key_factor_, &delta_factor_}) {
    *factor = static_cast<uint8_t>(std::min(255.0, 0.5 + 255.0 * *factor / (255 - *factor)));
  }
}

bool VCMNackFecMethod::UpdateParameters(const VCMProtectionParameters& parameters) {
  const auto rtt_below = [&](int64_t threshold) {
    return threshold == kNoThreshold || parameters.rtt_ms < threshold;
  };
  ComputeProtectionFactors(parameters);
  if (rtt_below(low_rtt_ms_)) delta_factor_ = 0;
  const float residual_loss = ResidualLoss(parameters);
  max_frames_ = MaxFramesInBlock(parameters);
  if (BitrateTooLowForFec(parameters)) key_factor_ = delta_factor_ = 0;

  required_kbps_ = ParityKbps(parameters);
  if (rtt_below(high_rtt_ms_))
    required_kbps_ += parameters.bitrate_kbps * residual_loss / (1 + residual_loss);
  ConvertFactorsToSourcePackets();
  return true;
}

}  // namespace VoctaRTC::media_optimization
