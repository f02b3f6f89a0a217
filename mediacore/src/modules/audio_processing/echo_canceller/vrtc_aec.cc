#include "modules/audio_processing/echo_canceller/vrtc_aec.h"

#include <memory>
#include <new>

#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/echo_canceller/aec_core.h"
#include "modules/audio_processing/echo_canceller/aec_resampler.h"
#include "modules/audio_processing/echo_canceller/delay_correction.h"
#include "modules/audio_processing/echo_canceller/far_end_buffer.h"

using namespace VoctaRTC;
using namespace VoctaRTC::aec;

namespace {

constexpr KnownDelay::Rules kDelayRules = {
    .smoothing = 0.05, .min_lead = 128, .max_lead = 384, .patience = 25, .new_lead = 256};

// All that begins anew with an initialisation.
struct Stream {
  bool is_resampling() const { return skew_mode && std::abs(skew) >= 0.001f; }

  bool has_high_band = false;
  int rate_factor = 1;
  Partitioner partitioner = {};
  KnownDelay known_delay{kDelayRules};
  bool auto_delay = false;
  DelayCorrection correction = {};

  bool skew_mode = false;
  int skew_frames = 0;
  float skew = 0;
  AecResampler resampler = {};
};

EchoCancellation::Statistic Truncated(const EchoStatistic& statistic) {
  const bool has_minimum = statistic.minimum < -EchoStatistic::kUnknown;
  return {.instant = static_cast<int>(statistic.instant),
          .average = static_cast<int>(statistic.average),
          .maximum = static_cast<int>(statistic.maximum),
          .minimum = static_cast<int>(has_minimum ? statistic.minimum : EchoStatistic::kUnknown)};
}

}  // namespace

struct AecInstance : CoreStatus {
  ~AecInstance() { VrtcAec_FreeAec(core); }

  int UpdateSkew(int raw_skew, int length);
  void CorrectDelay(int sound_card_delay_ms);
  bool HearsFarEnd() const;
  int MeasureDelay(int sound_card_delay_ms);
  void EstimateDelay(int sound_card_delay_ms);

  AecCoreState* core = nullptr;
  Stream stream;
  int routing = kRoutingEarpiece;
  int previous_routing = kRoutingEarpiece;
};

int AecInstance::UpdateSkew(int raw_skew, int length) {
  float drift = 0;
  const int result = VrtcAec_GetSkew(&stream.resampler, raw_skew, &drift);
  const float device_samples = static_cast<float>(length * stream.resampler.device_sample_rate_hz) /
                               static_cast<float>(8000 * stream.rate_factor);
  stream.skew = std::clamp(drift / device_samples, -0.5f, 1.0f);
  return result == 0 ? 0 : Fail(kCoreParameterWarning);
}

void AecInstance::CorrectDelay(int sound_card_delay_ms) {
  int added_ms = stream.correction.IsMeasurementDue() ? MeasureDelay(sound_card_delay_ms) : 0;
  if (added_ms == 0 && stream.auto_delay && HearsFarEnd()) {
    int delay_ms = 0;
    const float match = VrtcAec_GetDelayAndMatch(core, &delay_ms);
    added_ms = stream.correction.BringIntoReach(delay_ms, match, VrtcAec_filter_attenuation_db(core));
  }
  if (added_ms == 0) return;
  stream.known_delay.Add(added_ms * 8 * stream.rate_factor);
  VrtcAec_ShiftDelayEstimate(core, added_ms);
}

// In a pause the estimate of the delay stands still, right or wrong, and there is no echo to be cancelled.
bool AecInstance::HearsFarEnd() const {
  constexpr float kSilenceDb = 30;
  float levels_db[2];  // far and near
  VrtcAec_GetInternalValue(core, levels_db);
  return levels_db[0] > kSilenceDb;
}

int AecInstance::MeasureDelay(int sound_card_delay_ms) {
  DelayCorrection::Measurement now;
  int in_range = 0;
  VrtcAec_GetDelayAndQuality(core, &now.delay_ms, &now.quality, &in_range);
  VrtcAec_GetDelayMetricsCore(core, &now.delay_ms, &now.deviation_ms, &now.poor_fraction);
  now.in_range = in_range != 0;
  EchoCancellation::Metrics metrics;
  VrtcAec_GetMetrics(this, &metrics);
  return stream.correction.Judge(now, {.enabled = stream.auto_delay,
                                       .routing = routing,
                                       .routing_changed = routing != previous_routing,
                                       .erl_db = metrics.echo_return_loss.average,
                                       .sound_card_delay_ms = sound_card_delay_ms});
}

// The part of the sound card's delay that the samples waiting in the core don't make up for.
void AecInstance::EstimateDelay(int sound_card_delay_ms) {
  const int delay_ms = sound_card_delay_ms + stream.correction.total_ms();
  int current = (8 * delay_ms + kFrameLength) * stream.rate_factor - VrtcAec_system_delay(core);
  if (stream.is_resampling()) --current;
  if (IsBlockToSpare(current, VrtcAec_system_delay(core), stream.rate_factor))
    current += kBlockLength * VrtcAec_MoveFarReadPtr(core, 1);
  stream.known_delay.Update(current);

  if (stream.correction.total_ms() <= DelayCorrection::kMaxTotalMs) return;
  stream.known_delay.Forget();
  VrtcAec_ShiftDelayEstimate(core, -stream.correction.total_ms());
  stream.correction = {};
}

int VrtcAec_Create(AecInstance** aec) {
  if (aec == nullptr) return -1;
  std::unique_ptr<AecInstance> created(new (std::nothrow) AecInstance);
  if (created == nullptr || VrtcAec_CreateAec(&created->core) != 0) return -1;
  *aec = created.release();
  return 0;
}

int VrtcAec_Free(AecInstance* aec) {
  if (aec == nullptr) return -1;
  delete aec;
  return 0;
}

int VrtcAec_Init(AecInstance* aec, int sample_rate_hz, int device_sample_rate_hz) {
  if (aec == nullptr) return -1;
  const int rate = CoreSampleRate(sample_rate_hz);
  if (rate == 0 || !IsDeviceRate(device_sample_rate_hz, 1)) {
    return aec->last_error = kCoreBadParameter;
  }
  if (VrtcAec_InitAec(aec->core, rate) != 0) return aec->last_error = kCoreUnspecified;
  aec->stream = {.has_high_band = rate == 32000, .rate_factor = RateFactor(rate)};
  aec->stream.resampler.device_sample_rate_hz = device_sample_rate_hz;
  aec->initialized = true;
  return VrtcAec_set_config(aec, {});
}

int VrtcAec_set_config(AecInstance* aec, const AecSettings& settings) {
  if (aec == nullptr || aec->CheckCall(true) != 0) return -1;
  if (!IsFlag(settings.skew_mode)) return aec->Fail(kCoreBadParameter);
  aec->stream.skew_mode = settings.skew_mode != 0;
  if (settings.nlp_level < 0 || settings.nlp_level > 2 || !IsFlag(settings.metrics_mode) ||
      !IsFlag(settings.delay_logging)) {
    return aec->Fail(kCoreBadParameter);
  }
  if (settings.auto_delay_mode != 0) aec->stream.auto_delay = true;
  VrtcAec_SetConfigCore(aec->core, settings.nlp_on != 0 ? settings.nlp_level : -1, settings.metrics_mode,
                        settings.delay_logging);
  return 0;
}

int VrtcAec_set_special_config(AecInstance* aec, int device_id, int routing, int hardware_flag,
                               int delay_offset_ms) {
  if (aec == nullptr) return -1;
  aec->routing = routing;
  return VrtcAec_SetSpecialConfig(aec->core, device_id, routing, hardware_flag);
}

int VrtcAec_BufferFarend(AecInstance* aec, const int16_t* farend, int length) {
  if (aec == nullptr || aec->CheckFrame(farend != nullptr, length) != 0) return -1;
  Stream& stream = aec->stream;
  int16_t resampled[AecResampler::kMaxOutput];
  if (stream.is_resampling()) {
    VrtcAec_ResampleLinear(&stream.resampler, farend, length, resampled, &length, stream.skew);
    farend = resampled;
  }
  VrtcAec_SetSystemDelay(aec->core, VrtcAec_system_delay(aec->core) + length);
  stream.partitioner.Add(std::span(farend, length), [&](const float* partition) {
    VrtcAec_BufferFarendPartition(aec->core, partition);
  });
  return 0;
}

int VrtcAec_Process(AecInstance* aec, const int16_t* nearend, const int16_t* nearend_high, int16_t* out,
                    int16_t* out_high, int length, int stream_delay_ms, int skew, float voice_probability) {
  constexpr int kUnsteadyFrames = 25;  // a device's first drifts say little
  if (aec == nullptr || aec->CheckFrame(nearend != nullptr && out != nullptr, length) != 0) return -1;
  Stream& stream = aec->stream;
  if (stream.has_high_band && (nearend_high == nullptr || out_high == nullptr))
    return aec->Fail(kCoreNullPointer);

  int result = aec->LimitDelay(stream_delay_ms, kCoreParameterWarning);
  if (stream.skew_mode && stream.skew_frames < kUnsteadyFrames) {
    ++stream.skew_frames;
  } else if (stream.skew_mode) {
    result = aec->UpdateSkew(skew, length);
  }
  const int sound_card_delay_ms = stream_delay_ms + 10;
  aec->CorrectDelay(sound_card_delay_ms);
  aec->EstimateDelay(sound_card_delay_ms);
  aec->previous_routing = aec->routing;

  for (int at = 0; at < length; at += kFrameLength) {
    VrtcAec_ProcessFrame(aec->core, nearend + at, FrameAt(nearend_high, at), stream.known_delay.samples(),
                         out + at, FrameAt(out_high, at), voice_probability);
  }
  return result;
}

int VrtcAec_GetMetrics(AecInstance* aec, EchoCancellation::Metrics* metrics) {
  constexpr int kUnknown = static_cast<int>(EchoStatistic::kUnknown);
  if (aec == nullptr || aec->CheckCall(metrics != nullptr) != 0) return -1;
  EchoStatistic erl, erle, a_nlp;
  VrtcAec_GetEchoStats(aec->core, &erl, &erle, &a_nlp);
  metrics->echo_return_loss = Truncated(erl);
  metrics->echo_return_loss_enhancement = Truncated(erle);
  metrics->a_nlp = Truncated(a_nlp);
  const int loss = metrics->echo_return_loss.average;
  const int enhancement = metrics->echo_return_loss_enhancement.average;
  const int residual = loss > kUnknown && enhancement > kUnknown ? loss + enhancement : kUnknown;
  metrics->residual_echo_return_loss = {residual, residual, residual, residual};
  return 0;
}

int VrtcAec_GetDelayMetrics(AecInstance* aec, int* median_ms, int* deviation_ms, float* poor_fraction) {
  if (aec == nullptr || aec->CheckCall(median_ms && deviation_ms && poor_fraction) != 0) return -1;
  const int result = VrtcAec_GetDelayMetricsCore(aec->core, median_ms, deviation_ms, poor_fraction);
  return result == 0 ? 0 : aec->Fail(kCoreUnsupported);
}

static int GetStatus(AecInstance* aec, int* status, int (*of)(const AecCoreState*)) {
  if (aec == nullptr || aec->CheckCall(status != nullptr) != 0) return -1;
  *status = of(aec->core);
  return 0;
}

int VrtcAec_get_echo_status(AecInstance* aec, int* status) {
  return GetStatus(aec, status, VrtcAec_echo_state);
}

int VrtcAec_get_far_signal_status(AecInstance* aec, int* status) {
  return GetStatus(aec, status, VrtcAec_far_signal_state);
}

int VrtcAec_get_near_signal_status(AecInstance* aec, int* status) {
  return GetStatus(aec, status, VrtcAec_near_signal_state);
}

int VrtcAec_get_db_suppressed(AecInstance* aec, float* gain, int* filter_resets) {
  return VrtcAec_GetDbSuppressed(VrtcAec_aec_core(aec), gain, filter_resets);
}

int VrtcAec_get_delay_and_quality(AecInstance* aec, int* delay_ms, int* quality, int* in_range) {
  return aec == nullptr ? -1 : VrtcAec_GetDelayAndQuality(aec->core, delay_ms, quality, in_range);
}

int VrtcAec_get_valid_delay_num(AecInstance* aec) {
  return aec == nullptr ? -1 : VrtcAec_GetValidDelayNum(aec->core);
}

int VrtcAec_get_far_read_status(AecInstance* aec) {
  return aec == nullptr ? -1 : VrtcAec_GetFarReadStatus(aec->core);
}

int VrtcAec_get_report_delay(AecInstance* aec) {
  return aec == nullptr ? 0 : aec->stream.correction.total_ms();
}

int VrtcAec_get_error_code(AecInstance* aec) { return aec == nullptr ? -1 : aec->last_error; }

AecCoreState* VrtcAec_aec_core(AecInstance* aec) { return aec == nullptr ? nullptr : aec->core; }
