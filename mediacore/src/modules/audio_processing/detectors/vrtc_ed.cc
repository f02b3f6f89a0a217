/*
 * Keeps played and captured sound in step for the core. VrtcEd_BufferFarend counts the played
 * samples and cuts them into partitions; VrtcEd_Process then works out from that count and the
 * reported delay how far the two are apart, and runs the core on the captured frame. Other calls
 * forward to the core or report that something isn't supported. VrtcEd_Init sets the rate and must
 * come before the sound.
 */
#include "modules/audio_processing/detectors/vrtc_ed.h"

#include <memory>
#include <new>

#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/detectors/ed_core.h"
#include "modules/audio_processing/echo_canceller/far_end_buffer.h"

using namespace VoctaRTC;
using namespace VoctaRTC::aec;

namespace {

constexpr KnownDelay::Rules kDelayRules = {
    .smoothing = 0.2, .min_lead = 96, .max_lead = 224, .patience = 50, .new_lead = 160};

}  // namespace

struct EdInstance : CoreStatus {
  ~EdInstance() { VrtcEd_FreeEd(core); }

  // Finds the lag between played and captured sound: the reported delay plus 10 ms, less what is
  // buffered. At 16 samples per ms, 50 ms reported and 800 samples buffered give 960 - 800 = 160.
  void Align(int delay_ms) {
    const int rate_factor = RateFactor(sample_rate_hz);
    const int samples_per_ms = 8 * rate_factor;
    int current = (delay_ms + 10) * samples_per_ms - VrtcEd_system_delay(core);
    // The lag was computed before the read pointer moves, so the blocks skipped are added to it
    // here.
    if (IsBlockToSpare(current, VrtcEd_system_delay(core), rate_factor))
      current += kBlockLength * VrtcEd_MoveFarReadPtr(core, 1);
    known_delay.Update(current);
    // Nothing is being played.
    if (VrtcEd_system_delay(core) < samples_per_ms) known_delay = KnownDelay(kDelayRules);
  }

  EdCore* core = nullptr;
  int sample_rate_hz = 0;
  Partitioner partitioner;
  KnownDelay known_delay{kDelayRules};
};

int VrtcEd_Create(EdInstance** ed) {
  std::unique_ptr<EdInstance> created(new (std::nothrow) EdInstance);
  // On failure the unique_ptr frees the instance and whatever core it has, and *ed isn't written.
  if (ed == nullptr || created == nullptr || VrtcEd_CreateEd(&created->core) != 0) return -1;
  *ed = created.release();
  return 0;
}

int VrtcEd_Free(EdInstance* ed) {
  if (ed == nullptr) return -1;
  delete ed;
  return 0;
}

int VrtcEd_Init(EdInstance* ed, int sample_rate_hz, int device_sample_rate_hz) {
  if (ed == nullptr) return -1;
  const int rate = CoreSampleRate(sample_rate_hz);
  if (rate == 0 || !IsDeviceRate(device_sample_rate_hz, 1)) return ed->Fail(kCoreBadParameter);
  if (VrtcEd_InitEd(ed->core, rate) != 0) return ed->Fail(kCoreUnspecified);
  // The core's rate, not the caller's: it sets the samples per millisecond in Align and tells
  // VrtcEd_Process whether a high band is required.
  ed->sample_rate_hz = rate;
  // Sound and delay from before the restart must not mix with the new.
  ed->partitioner = {};
  ed->known_delay = KnownDelay(kDelayRules);
  ed->initialized = true;
  return 0;
}

int VrtcEd_BufferFarend(EdInstance* ed, const int16_t* far, int length) {
  if (ed == nullptr || ed->CheckFrame(far != nullptr, length) != 0) return -1;
  // Counted at once, though the partitioner may hold back samples until a partition is full.
  VrtcEd_SetSystemDelay(ed->core, VrtcEd_system_delay(ed->core) + length);
  ed->partitioner.Add(std::span(far, length),
                      [ed](const float* partition) { VrtcEd_BufferFarendPartition(ed->core, partition); });
  return 0;
}

int VrtcEd_Process(EdInstance* ed, int16_t* near, int16_t* near_high, int length, int delay_ms, int dump_flag,
                   float voice_probability) {
  if (ed == nullptr || ed->CheckFrame(near != nullptr, length) != 0) return -1;
  if (ed->sample_rate_hz == 32000 && near_high == nullptr) return ed->Fail(kCoreNullPointer);
  const int result = ed->LimitDelay(delay_ms, kCoreParameterWarning);
  ed->Align(delay_ms);
  // Align ran once for the call, so 160 samples go through in two steps with the same known delay.
  for (int at = 0; at < length; at += kFrameLength) {
    VrtcEd_ProcessFrameCore(ed->core, near + at, FrameAt(near_high, at), ed->known_delay.samples(),
                            voice_probability);
  }
  return result;
}

int VrtcEd_set_config(EdInstance* ed, int auto_delay_mode, int delay_logging) {
  if (ed == nullptr || ed->CheckCall(true) != 0) return -1;
  return delay_logging == 0 || delay_logging == 1 ? 0 : ed->Fail(kCoreBadParameter);
}

int VrtcEd_get_valid_delay_num(EdInstance* ed) { return ed == nullptr ? -1 : 0; }

int VrtcEd_GetDelayMetrics(EdInstance* ed, int* median, int* deviation, int* quality) {
  // A null median or deviation is reported before the lack of support; the quality isn't looked
  // at. No result is written.
  if (ed == nullptr || ed->CheckCall(median != nullptr && deviation != nullptr) != 0) return -1;
  return ed->Fail(kCoreUnsupported);
}

int VrtcEd_get_delay_and_quality(EdInstance* ed, int* delay_ms, int* quality) {
  return ed == nullptr ? -1 : ed->Fail(kCoreUnsupported);
}

int VrtcEd_set_special_config(EdInstance* ed, int device_id, int routing) {
  // Unlike VrtcEd_set_config, this and the calls for echo and howling below reach the core without
  // CheckCall, so also before VrtcEd_Init.
  return ed == nullptr ? -1 : VrtcEd_SetSpecialConfig(ed->core, device_id, routing);
}

int VrtcEd_large_echo_probability(EdInstance* ed) {
  return ed == nullptr ? -1 : VrtcEd_LargeEchoProbability(ed->core);
}

int VrtcEd_set_howling_control(EdInstance* ed, bool enable) {
  return ed == nullptr ? -1 : VrtcEd_EnableHowlingControl(ed->core, enable);
}

int VrtcEd_howling_state(EdInstance* ed) { return ed == nullptr ? -1 : VrtcEd_GetHowlingState(ed->core); }

int VrtcEd_instant_howling_state(EdInstance* ed) {
  return ed == nullptr ? -1 : VrtcEd_GetInstantHowlingState(ed->core);
}

bool VrtcEd_howling_frequency(EdInstance* ed, float* hz) {
  return ed != nullptr && VrtcEd_GetHowlingFrequency(ed->core, hz);
}

int VrtcEd_set_farend_howling(EdInstance* ed, bool howling) {
  return ed == nullptr ? 0 : VrtcEd_SetFarendHowlingState(ed->core, howling);
}

int VrtcEd_get_error_code(EdInstance* ed) { return ed == nullptr ? -1 : ed->last_error; }

EdCore* VrtcEd_ed_core(EdInstance* ed) { return ed == nullptr ? nullptr : ed->core; }
