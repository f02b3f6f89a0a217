#include "modules/audio_processing/echo_canceller/echo_cancellation_impl.h"

#include <algorithm>

#include "modules/audio_processing/core_status.h"

namespace VoctaRTC {

std::unique_ptr<EchoCancellationImplWrapper> EchoCancellationImplWrapper::Create(ComponentHost& apm) {
  return std::make_unique<EchoCancellationImpl>(apm);
}

int EchoCancellationImpl::Enable(bool enable) {
  const auto hold = Lock();
  if (enable && apm_.echo_control_mobile().is_enabled()) return kApmBadParameter;
  return EnableComponent(enable);
}

int EchoCancellationImpl::set_device_sample_rate_hz(int rate) {
  return IsDeviceRate(rate) ? Reinitialize(device_sample_rate_hz_, rate) : kApmBadParameter;
}

void EchoCancellationImpl::set_stream_drift_samples(int drift) {
  stream_drift_samples_ = drift;
  drift_given_ = true;
}

int EchoCancellationImpl::set_suppression_level(SuppressionLevel level) {
  if (level < kLowSuppression || level > kHighSuppression) return kApmBadParameter;
  return Reconfigure(suppression_level_, level);
}

int EchoCancellationImpl::enable_auto_delay(bool enable) {
  if (enable) delay_logging_ = true;
  return Reconfigure(auto_delay_, enable);
}

int EchoCancellationImpl::SetAECSpecialConfig(int magic_id, int hardware_processing, int delay_offset_ms) {
  const auto hold = Lock();
  if (!is_enabled()) return 0;
  if (num_handles() == 0) return kApmNoHandle;
  return VrtcAec_set_special_config(handle(0), magic_id, apm_.get_routing_mode(), hardware_processing,
                                    delay_offset_ms);
}

int EchoCancellationImpl::aec_total_delay() const {
  const auto hold = Lock();
  return num_handles() == 0 ? 0 : apm_.delay_offset_ms() + VrtcAec_get_report_delay(handle(0));
}

int EchoCancellationImpl::CheckReport(bool is_measured) const {
  if (!is_enabled() || !is_measured) return kApmNotEnabled;
  return num_handles() == 0 ? kApmNoHandle : 0;
}

int EchoCancellationImpl::GetMetrics(Metrics* metrics) {
  if (metrics == nullptr) return kApmNullPointer;
  const auto hold = Lock();
  if (const int error = CheckReport(metrics_)) return error;
  return Check(handle(0), VrtcAec_GetMetrics(handle(0), metrics));
}

int EchoCancellationImpl::GetDelayMetrics(int* median, int* deviation, float* poor_fraction) {
  if (median == nullptr || deviation == nullptr || poor_fraction == nullptr) return kApmNullPointer;
  const auto hold = Lock();
  if (const int error = CheckReport(delay_logging_)) return error;
  return Check(handle(0), VrtcAec_GetDelayMetrics(handle(0), median, deviation, poor_fraction));
}

int EchoCancellationImpl::GetAECReportMetrics(int* erl, int* erle, int* poor_delay_permille,
                                              int* delay_quality, int* suppression, int* filter_resets) {
  constexpr int kLowestDb = -50;
  const auto hold = Lock();
  if (const int error = CheckReport(metrics_ && delay_logging_)) {
    *erl = *erle = *poor_delay_permille = *delay_quality = -1;
    return error;
  }
  AecInstance* const aec = handle(0);
  int delay_ms, deviation_ms, quality, in_range;
  float poor_fraction, gain;
  Metrics metrics;
  if (VrtcAec_get_delay_and_quality(aec, &delay_ms, &quality, &in_range) != 0 ||
      VrtcAec_GetDelayMetrics(aec, &delay_ms, &deviation_ms, &poor_fraction) != 0 ||
      VrtcAec_GetMetrics(aec, &metrics) != 0 || VrtcAec_get_db_suppressed(aec, &gain, filter_resets) != 0) {
    return GetHandleError(aec);
  }
  *erl = std::max(metrics.echo_return_loss.average, kLowestDb);
  *erle = std::max(metrics.echo_return_loss_enhancement.average, kLowestDb);
  *poor_delay_permille = static_cast<int>(poor_fraction * 1000 + 1);
  *delay_quality = quality / 10;
  *suppression = static_cast<int>(gain * 100);
  return 0;
}

AecCoreState* EchoCancellationImpl::aec_core() const {
  const auto hold = Lock();
  return CheckReport(true) == 0 ? VrtcAec_aec_core(handle(0)) : nullptr;
}

int EchoCancellationImpl::Initialize() {
  delays_.assign(num_handles_required(), {});
  const int error = Component::Initialize();
  if (error == 0 && get_enabled()) drift_given_ = false;
  return error;
}

int EchoCancellationImpl::ProcessRenderAudio(AudioBuffer& audio) {
  if (!is_enabled()) return 0;
  return ForEachPair([&](AecInstance* aec, int captured, int played) {
    return Check(aec, VrtcAec_BufferFarend(aec, audio.low_pass_split_data(played).data(),
                                           audio.samples_per_split_channel()));
  });
}

int EchoCancellationImpl::ProcessCaptureAudio(AudioBuffer& audio, float voice_probability) {
  if (!is_enabled()) return 0;
  if (!apm_.was_stream_delay_set() || (drift_compensation_ && !drift_given_))
    return kApmStreamParameterMissing;
  has_echo_ = has_farend_signal_ = has_nearend_signal_ = false;
  const bool has_three_bands = audio.samples_per_channel() == AudioBuffer::kMaxFrameLength;
  auto delay = delays_.begin();
  const int result = ForEachPair([&](AecInstance* aec, int captured, int played) {
    int16_t* const low = audio.low_pass_split_data(captured).data();
    int16_t* const high = audio.high_pass_split_data(captured).data();
    const int error =
        Check(aec, VrtcAec_Process(aec, low, high, low, high, audio.samples_per_split_channel(),
                                   apm_.stream_delay_ms(), stream_drift_samples_, voice_probability));
    if (has_three_bands) delay++->Process(audio.extra_pass_split_data(captured));
    return error == 0 || error == kApmBadStreamParameter ? CollectFlags(aec) : error;
  });
  if (result == 0) drift_given_ = false;
  return result;
}

int EchoCancellationImpl::CollectFlags(AecInstance* aec) {
  int echo, far, near;
  if (VrtcAec_get_echo_status(aec, &echo) != 0 || VrtcAec_get_far_signal_status(aec, &far) != 0 ||
      VrtcAec_get_near_signal_status(aec, &near) != 0) {
    return GetHandleError(aec);
  }
  if (echo == 1) has_echo_ = true;
  if (far == 1) has_farend_signal_ = true;
  if (near == 1) has_nearend_signal_ = true;
  return 0;
}

int EchoCancellationImpl::InitializeHandle(AecInstance* aec) const {
  return VrtcAec_Init(aec, apm_.sample_rate_hz(), device_sample_rate_hz_);
}

int EchoCancellationImpl::ConfigureHandle(AecInstance* aec) const {
  return VrtcAec_set_config(aec, {.nlp_on = nlp_.load(),
                                  .auto_delay_mode = auto_delay_.load(),
                                  .nlp_level = static_cast<int16_t>(suppression_level_.load()),
                                  .skew_mode = drift_compensation_.load(),
                                  .metrics_mode = metrics_.load(),
                                  .delay_logging = delay_logging_.load()});
}

int EchoCancellationImpl::GetHandleError(AecInstance* aec) const {
  return ModuleErrorOf(VrtcAec_get_error_code(aec));
}

}  // namespace VoctaRTC
