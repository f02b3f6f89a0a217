#pragma once

#include <cstdint>

#include "modules/video_coding/media_optimization/qm_method.h"

// The ways to protect a stream against loss, and what each costs.
namespace VoctaRTC::media_optimization {

enum VCMProtectionMethodEnum : int32_t { kNack = 0, kFec = 1, kNackFec = 2, kNoProtection = 3 };

struct VCMProtectionParameters {
  uint32_t rtt_ms = 0;
  float loss_probability = 0;
  float bitrate_kbps = 0;
  float packets_per_frame = 0;
  float packets_per_key_frame = 0;
  float frame_rate = 0;  // above 0
  float key_frame_bytes = 0;
  float residual_loss = 0;
  uint16_t width = 0;
  uint16_t height = 0;
  int32_t layers = 1;  // 1 to 4
};

class VCMProtectionMethod {
 public:
  virtual ~VCMProtectionMethod() = default;

  // Computes what the operations below answer.
  virtual bool UpdateParameters(const VCMProtectionParameters& parameters) = 0;

  // The cost in kbit/s.
  float RequiredBitRate() const { return required_kbps_; }
  // The loss that the encoder should prepare for: none, with any of the methods.
  uint8_t RequiredPacketLossER() const { return 0; }
  // Parity packets for 255 source packets, of key and of delta frames.
  uint8_t RequiredProtectionFactorK() const { return key_factor_; }
  uint8_t RequiredProtectionFactorD() const { return delta_factor_; }
  // Whether the first partition gets more protection than the rest.
  bool RequiredUepProtectionK() const { return key_uep_; }
  bool RequiredUepProtectionD() const { return delta_uep_; }
  // How many frames one parity block may span.
  virtual int32_t MaxFramesFec() const { return 1; }

  virtual VCMProtectionMethodEnum Type() const = 0;
  void UpdateContentMetrics(const VideoContentMetrics* metrics) { robustness_.UpdateContent(metrics); }

 protected:
  VCMQmRobustness robustness_;
  float required_kbps_ = 0;
  uint8_t key_factor_ = 0;
  uint8_t delta_factor_ = 0;
  bool key_uep_ = false;
  bool delta_uep_ = true;
};

class VCMNackMethod final : public VCMProtectionMethod {
 public:
  bool UpdateParameters(const VCMProtectionParameters& parameters) override;
  VCMProtectionMethodEnum Type() const override { return kNack; }
};

class VCMFecMethod : public VCMProtectionMethod {
 public:
  bool UpdateParameters(const VCMProtectionParameters& parameters) override;
  VCMProtectionMethodEnum Type() const override { return kFec; }

 protected:
  // Leaves both factors as shares of all packets, which the next two expect.
  void ComputeProtectionFactors(const VCMProtectionParameters& parameters);
  float ResidualLoss(const VCMProtectionParameters& parameters) const;
  float ParityKbps(const VCMProtectionParameters& parameters) const;
  void ConvertFactorsToSourcePackets();

 private:
  // Less than 1 where frames are so small that the packetizer often makes no parity packet.
  float cost_correction_ = 1;
};

// Retransmission alone below the low round-trip time, FEC alone from the high one, both in between.
class VCMNackFecMethod final : public VCMFecMethod {
 public:
  static constexpr int32_t kNoThreshold = -1;

  VCMNackFecMethod(int32_t low_rtt_ms, int32_t high_rtt_ms)
      : low_rtt_ms_(low_rtt_ms), high_rtt_ms_(high_rtt_ms) {}

  bool UpdateParameters(const VCMProtectionParameters& parameters) override;
  int32_t MaxFramesFec() const override { return max_frames_; }
  VCMProtectionMethodEnum Type() const override { return kNackFec; }

 private:
  const int32_t low_rtt_ms_;
  const int32_t high_rtt_ms_;
  int32_t max_frames_ = 1;
};

}  // namespace VoctaRTC::media_optimization
