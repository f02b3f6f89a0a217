/*
 * Connects the mobile echo handles to the audio buffers: ProcessRenderAudio feeds them the played
 * channels, and ProcessCaptureAudio then changes the captured ones in place. Both go through
 * ForEachPair, which hands over a handle with its captured and played channel, and pass results
 * through Check to get module errors. Routing, comfort noise and a given echo path are kept here
 * as members, from which InitializeHandle and ConfigureHandle set up a handle.
 */
#include "modules/audio_processing/echo_control_mobile/echo_control_mobile_impl.h"

#include <cstring>

#include "modules/audio_processing/core_status.h"

namespace VoctaRTC {
namespace {

int CheckEchoPath(const void* echo_path, size_t size) {
  if (echo_path == nullptr) return kApmNullPointer;
  return size == EchoControlMobile::echo_path_size_bytes() ? 0 : kApmBadParameter;
}

}  // namespace

int EchoControlMobileImpl::Enable(bool enable) {
  const auto hold = Lock();
  // Only enabling is refused while the other canceller is on; disabling passes. The lock covers
  // both the check and the change.
  return enable && apm_.echo_cancellation().is_enabled() ? kApmBadParameter : EnableComponent(enable);
}

int EchoControlMobileImpl::set_routing_mode(RoutingMode mode) {
  return mode < kRoutingHeadset || mode > kRoutingLoudSpeakerphone ? kApmBadParameter
                                                                   : Reconfigure(routing_, mode);
}

int EchoControlMobileImpl::db_suppressed() const {
  const auto hold = Lock();
  // Without a handle there is nothing to ask, so the answer is 0.
  return num_handles() == 0 ? 0 : VrtcAecm_get_db_suppressed(handle(0));
}

int EchoControlMobileImpl::SetEchoPath(const void* echo_path, size_t size) {
  if (const int error = CheckEchoPath(echo_path, size)) return error;
  const auto hold = Lock();
  // The copy is kept, so handles initialised later start from the same path and the caller may
  // free its own.
  memcpy(given_echo_path_.emplace().data(), echo_path, size);
  return Initialize();
}

int EchoControlMobileImpl::GetEchoPath(void* echo_path, size_t size) const {
  if (const int error = CheckEchoPath(echo_path, size)) return error;
  const auto hold = Lock();
  if (!is_enabled()) return kApmNotEnabled;
  return num_handles() == 0 ? kApmNoHandle
                            : Check(handle(0), VrtcAecm_GetEchoPath(handle(0), echo_path, size));
}

int EchoControlMobileImpl::Initialize() {
  // ProcessCaptureAudio takes one delay per handle without checking for the end, so their number
  // has to match. This also empties them.
  delays_.assign(num_handles_required(), {});
  return Component::Initialize();
}

int EchoControlMobileImpl::ProcessRenderAudio(AudioBuffer& audio, bool dump) {
  if (!is_enabled()) return 0;
  return ForEachPair([&](MobileEchoInstance* aecm, int captured, int played) {
    return Check(aecm, VrtcAecm_BufferFarend(aecm, audio.low_pass_split_data(played).data(),
                                             audio.samples_per_split_channel(),
                                             audio.high_pass_split_data(played).data(), dump));
  });
}

int EchoControlMobileImpl::ProcessCaptureAudio(AudioBuffer& audio, bool dump) {
  if (!is_enabled()) return 0;
  if (!apm_.was_stream_delay_set()) return kApmStreamParameterMissing;
  const bool has_three_bands = audio.samples_per_channel() == AudioBuffer::kMaxFrameLength;
  auto delay = delays_.begin();
  int state = 0;
  const int result = ForEachPair([&](MobileEchoInstance* aecm, int captured, int played) {
    int16_t* const low = audio.low_pass_split_data(captured).data();
    int16_t* const high = audio.high_pass_split_data(captured).data();
    // Steps on even when the delay goes unused, so that delays and handles stay paired.
    BandDelay<VrtcAecm_kDelay>& top_delay = *delay++;
    if (has_three_bands && VrtcAecm_is_started(aecm))
      top_delay.Process(audio.extra_pass_split_data(captured));
    // The low and high bands are both input and output. The top band isn't passed in, which is why
    // it has a delay of its own.
    const int failure = VrtcAecm_Process(aecm, low, nullptr, low, audio.samples_per_split_channel(),
                                         apm_.stream_delay_ms(), high, high, dump);
    // The status is read only after a success. The last handle that reports one determines
    // echo_state_, and it is 0 if none does.
    return Check(aecm, failure != 0 ? failure : VrtcAecm_get_echo_status(aecm, &state));
  });
  echo_state_ = state;
  return result;
}

int EchoControlMobileImpl::InitializeHandle(MobileEchoInstance* aecm) const {
  if (VrtcAecm_Init(aecm, apm_.sample_rate_hz()) != 0) return -1;
  // Without a given path, the handle keeps the one it has after VrtcAecm_Init.
  return given_echo_path_ ? VrtcAecm_InitEchoPath(aecm, given_echo_path_->data(), given_echo_path_->size())
                          : 0;
}

int EchoControlMobileImpl::ConfigureHandle(MobileEchoInstance* aecm) const {
  return VrtcAecm_set_config(aecm, {.comfort_noise_mode = comfort_noise_.load(),
                                    .echo_mode = static_cast<int16_t>(routing_.load()),
                                    .echo_detect_flag = routing_ == kRoutingHeadset,
                                    .magic_id = static_cast<int16_t>(magic_id_)});
}

int EchoControlMobileImpl::GetHandleError(MobileEchoInstance* aecm) const {
  const int error = VrtcAecm_get_error_code(aecm);
  return error == kCoreNullPointer ? kApmNullPointer : ModuleErrorOf(error);
}

}  // namespace VoctaRTC
