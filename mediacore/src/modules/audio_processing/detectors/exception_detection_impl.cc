/*
 * Connects the exception detector's instances to the module. Played audio is buffered in
 * ProcessRenderAudio and compared with the captured audio in ProcessCaptureAudio, once for each
 * channel pair. Settings are kept in atomic members, from which InitializeHandle and
 * ConfigureHandle bring the instances up to date.
 */
#include "modules/audio_processing/detectors/exception_detection_impl.h"

#include "modules/audio_processing/core_status.h"

namespace VoctaRTC {

int ExceptionDetectionImpl::set_device_sample_rate_hz(int rate) {
  return IsDeviceRate(rate) ? Reinitialize(device_sample_rate_hz_, rate) : kApmBadParameter;
}

int ExceptionDetectionImpl::enable_auto_delay(bool enable) {
  // It is set before Reconfigure, so that one pass of ConfigureHandle applies both. Turning auto
  // delay off leaves logging on.
  if (enable) delay_logging_ = true;
  return Reconfigure(auto_delay_, enable);
}

int ExceptionDetectionImpl::SetEDSpecialConfig(int magic_id, int routing) {
  // The id is kept even while the stage is off, for ConfigureHandle to read later.
  magic_id_ = magic_id;
  return OnFirst(VrtcEd_set_special_config, magic_id, routing);
}

int ExceptionDetectionImpl::GetDelayMetrics(int* median, int* deviation, int* quality) {
  if (median == nullptr || deviation == nullptr) return kApmNullPointer;
  const auto hold = Lock();
  if (!is_enabled() || !delay_logging_) return kApmNotEnabled;
  // OnFirst locks again, so the lock must be one that its holder can take twice.
  return OnFirst(
      [&](EdInstance* ed) { return Check(ed, VrtcEd_GetDelayMetrics(ed, median, deviation, quality)); });
}

EdCore* ExceptionDetectionImpl::ed_core() const {
  const auto hold = Lock();
  return is_enabled() && num_handles() > 0 ? VrtcEd_ed_core(handle(0)) : nullptr;
}

int ExceptionDetectionImpl::ProcessRenderAudio(AudioBuffer& audio) {
  if (!is_enabled()) return 0;
  return ForEachPair([&](EdInstance* ed, int captured, int played) {
    const AudioBuffer::Samples far = audio.low_pass_split_data(played);
    return Check(ed, VrtcEd_BufferFarend(ed, far.data(), static_cast<int>(far.size())));
  });
}

int ExceptionDetectionImpl::ProcessCaptureAudio(AudioBuffer& audio, float voice_probability) {
  if (!is_enabled()) return 0;
  if (!apm_.was_stream_delay_set()) return kApmStreamParameterMissing;
  return ForEachPair([&](EdInstance* ed, int captured, int played) {
    const int error = Check(
        ed, VrtcEd_Process(ed, audio.low_pass_split_data(captured).data(),
                           audio.high_pass_split_data(captured).data(), audio.samples_per_split_channel(),
                           apm_.stream_delay_ms(), 0, voice_probability));
    // This error is a warning that a value, such as a delay above 500 ms, was corrected. The frame
    // was processed all the same.
    return error == kApmBadStreamParameter ? 0 : error;
  });
}

int ExceptionDetectionImpl::InitializeHandle(EdInstance* ed) const {
  return VrtcEd_Init(ed, apm_.sample_rate_hz(), device_sample_rate_hz_);
}

int ExceptionDetectionImpl::ConfigureHandle(EdInstance* ed) const {
  // Auto delay has two modes, 1 with a magic id and 2 without; 0 turns it off.
  const int mode_for_device = magic_id_ != 0 ? 1 : 2;
  return VrtcEd_set_config(ed, auto_delay_ ? mode_for_device : 0, delay_logging_);
}

int ExceptionDetectionImpl::GetHandleError(EdInstance* ed) const {
  return ModuleErrorOf(VrtcEd_get_error_code(ed));
}

}  // namespace VoctaRTC
