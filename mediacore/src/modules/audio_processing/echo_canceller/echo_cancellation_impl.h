#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/band_delay.h"
#include "modules/audio_processing/echo_canceller/vrtc_aec.h"
#include "modules/audio_processing/processing_component.h"

namespace VoctaRTC {

// The echo canceller as the module sees it.
class EchoCancellationImplWrapper
    : public Component<EchoCancellation, AecInstance, VrtcAec_Create, VrtcAec_Free> {
 public:
  static std::unique_ptr<EchoCancellationImplWrapper> Create(ComponentHost& apm);

  using Component::Component;

  virtual int ProcessRenderAudio(AudioBuffer& audio) = 0;
  // A voice probability of -1 means that none is known.
  virtual int ProcessCaptureAudio(AudioBuffer& audio, float voice_probability) = 0;
};

// One canceller for each pair of a captured and a played channel; the first speaks for all in the reports.
class EchoCancellationImpl : public EchoCancellationImplWrapper {
 public:
  using EchoCancellationImplWrapper::EchoCancellationImplWrapper;

  int Enable(bool enable) override;
  int enable_drift_compensation(bool enable) override { return Reconfigure(drift_compensation_, enable); }
  bool is_drift_compensation_enabled() const override { return drift_compensation_; }
  int set_device_sample_rate_hz(int rate) override;
  int device_sample_rate_hz() const override { return device_sample_rate_hz_; }
  void set_stream_drift_samples(int drift) override;
  int stream_drift_samples() const override { return stream_drift_samples_; }
  int enable_nlp(bool enable) override { return Reconfigure(nlp_, enable); }
  bool is_nlp_enabled() const override { return nlp_; }
  int set_suppression_level(SuppressionLevel level) override;
  SuppressionLevel suppression_level() const override { return suppression_level_; }
  bool stream_has_echo() const override { return has_echo_; }
  bool has_farend_signal() const override { return has_farend_signal_; }
  bool nearend_signal_on() const override { return has_nearend_signal_; }
  int enable_metrics(bool enable) override { return Reconfigure(metrics_, enable); }
  bool are_metrics_enabled() const override { return metrics_; }
  int db_suppressed() const override { return 0; }
  int GetMetrics(Metrics* metrics) override;
  int enable_delay_logging(bool enable) override { return Reconfigure(delay_logging_, enable); }
  bool is_delay_logging_enabled() const override { return delay_logging_; }
  int enable_auto_delay(bool enable) override;
  bool auto_delay_enabled() const override { return auto_delay_; }
  int aec_total_delay() const override;
  int SetAECSpecialConfig(int magic_id, int hardware_processing, int delay_offset_ms) override;
  int GetDelayMetrics(int* median, int* deviation, float* poor_fraction) override;
  int GetAECReportMetrics(int* erl, int* erle, int* poor_delay_permille, int* delay_quality, int* suppression,
                          int* filter_resets) override;
  AecCoreState* aec_core() const override;

  int Initialize() override;
  int ProcessRenderAudio(AudioBuffer& audio) override;
  int ProcessCaptureAudio(AudioBuffer& audio, float voice_probability) override;

 private:
  int InitializeHandle(AecInstance* aec) const override;
  int ConfigureHandle(AecInstance* aec) const override;
  int num_handles_required() const override { return num_channel_pairs(); }
  int GetHandleError(AecInstance* aec) const override;

  // Returns why there can be no report, or 0.
  int CheckReport(bool is_measured) const;
  int CollectFlags(AecInstance* aec);

  std::atomic<bool> drift_compensation_ = false;
  std::atomic<bool> metrics_ = false;
  std::atomic<bool> nlp_ = true;
  std::atomic<bool> delay_logging_ = true;
  std::atomic<bool> auto_delay_ = false;
  std::atomic<SuppressionLevel> suppression_level_ = kModerateSuppression;
  std::atomic<int> device_sample_rate_hz_ = 48000;
  std::atomic<int> stream_drift_samples_ = 0;
  std::atomic<bool> drift_given_ = false;
  std::atomic<bool> has_echo_ = false;
  std::atomic<bool> has_farend_signal_ = false;
  std::atomic<bool> has_nearend_signal_ = false;
  // One for each canceller. It delays the top band at 48 kHz, which the canceller doesn't take.
  std::vector<BandDelay<VrtcAec_kDelay>> delays_;
};

}  // namespace VoctaRTC
