/*
 * Runs one fixed-point gain control per captured channel and joins their levels into the one that
 * the device gets. For each captured frame the engine gives the device's level,
 * AnalyzeCaptureAudio measures or scales the raw sound, and ProcessCaptureAudio compresses it and
 * updates channel_levels_, the state that both share. The played sound is fed to each channel's
 * control as a reference. Apart from that, frames to be played can be attenuated by a table of
 * devices or put through a compressor, neither of which uses the handles.
 */
#include "modules/audio_processing/gain_control/gain_control_impl.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "profile/device_profile.h"

namespace VoctaRTC {
namespace {

// Sets of routing modes.
constexpr unsigned kHeadset = 1 << kRoutingHeadset;
constexpr unsigned kEarpiece = 1 << kRoutingEarpiece;
constexpr unsigned kLoudEarpiece = 1 << kRoutingLoudEarpiece;
constexpr unsigned kSpeakerphone = 1 << kRoutingSpeakerphone;
constexpr unsigned kAnyRouting = ~0u;

struct Attenuation {
  std::array<int, 6> devices;  // filled up with 0, which is none
  // A set of the bits above, so that one row can serve several routings.
  unsigned routings;
  double factor;
  bool only_in_calls = false;
};

// The first row that fits wins. Device 7 on the earpiece fails the first row's routings and gets
// 0.5 from the second.
constexpr Attenuation kAttenuations[] = {
    {{6, 7, 19}, kHeadset | kLoudEarpiece | kSpeakerphone, 0.1},
    {{6, 7, 19}, kEarpiece, 0.5},
    {{8}, kSpeakerphone, 0.25},
    {{12}, kEarpiece | kSpeakerphone, 0.8},
    {{14, 20, 33, 135, 136, 139}, kSpeakerphone, 0.5},
    {{15}, kHeadset | kLoudEarpiece, 0.5},
    {{24}, kHeadset, 0.1},
    {{25, 30, 57, 4000, 4003}, kSpeakerphone, 0.3},
    {{48}, kSpeakerphone, 1.5},
    {{93, 94, 151}, kSpeakerphone, 0.2},
    {{179}, kSpeakerphone, 0.3, true},
    {{990}, kAnyRouting, 0.5},
    {{3001, 3002}, kAnyRouting, 0.1},
};

std::optional<double> AttenuationOf(int device, RoutingMode routing) {
  // The rows are padded with 0, so device 0 would otherwise match the first row with a free place.
  if (device == 0) return std::nullopt;
  // Shifting by 32 or more would be undefined. Larger values, and negative ones after the
  // conversion, share bit 31, which only the rows for kAnyRouting contain.
  const unsigned routing_bit = 1u << std::min<unsigned>(routing, 31);
  for (const Attenuation& row : kAttenuations) {
    if ((row.routings & routing_bit) == 0 || std::ranges::count(row.devices, device) == 0) continue;
    if (!row.only_in_calls || vocta::profile::get(vocta::profile::kApplicationMode) == 0) return row.factor;
  }
  return std::nullopt;
}

}  // namespace

int GainControlImpl::set_stream_analog_level(int level) {
  const auto hold = Lock();
  // Set before the range check: a refused level also counts as given, and ProcessCaptureAudio then
  // goes on with the former one.
  analog_level_given_ = true;
  if (level < level_min_ || level > level_max_) return kApmBadParameter;
  // Unless somebody else has moved the level, each channel goes on from its own.
  if (mode_ == kAgcAdaptiveAnalog && level != analog_level_) std::ranges::fill(channel_levels_, level);
  analog_level_ = level;
  return 0;
}

int GainControlImpl::set_mode(AgcModes mode) {
  return mode < kAgcAdaptiveAnalog || mode > kAgcFixedDigital ? kApmBadParameter : Reinitialize(mode_, mode);
}

int GainControlImpl::set_target_level_dbfs(int level) {
  return level < 0 || level > 31 ? kApmBadParameter : Reconfigure(target_level_dbfs_, level);
}

int GainControlImpl::set_compression_gain_db(int gain) {
  return gain < 0 || gain > 90 ? kApmBadParameter : Reconfigure(compression_gain_db_, gain);
}

int GainControlImpl::set_analog_level_limits(int minimum, int maximum) {
  if (minimum < 0 || minimum > maximum || maximum > 65535) return kApmBadParameter;
  const auto hold = Lock();
  level_min_ = minimum;
  level_max_ = maximum;
  // New limits make the old levels meaningless, so the stage starts anew in the middle of the
  // range.
  return Initialize();
}

int GainControlImpl::Initialize() {
  // On an error, or while the stage is off, the levels below stay untouched.
  if (const int error = Component::Initialize(); error != 0 || !get_enabled()) return error;
  // Limits of 0 and 255 give 127.
  analog_level_ = (level_min_ + level_max_) / 2;
  channel_levels_.assign(num_handles(), analog_level_);
  analog_level_given_ = false;
  return 0;
}

int GainControlImpl::ProcessRenderAudio(AudioBuffer& audio) {
  if (!is_enabled()) return 0;
  const int16_t* const samples = audio.MonoLowPassData().data();
  for (int i = 0; i < num_handles(); ++i) {
    if (VrtcAgc_AddFarend(handle(i), samples, audio.samples_per_split_channel()) != 0) return kApmFailed;
  }
  return 0;
}

int GainControlImpl::AnalyzeCaptureAudio(AudioBuffer& audio) {
  // The fixed digital mode steers no level, so it has no need of measurements.
  if (!is_enabled() || mode_ == kAgcFixedDigital) return 0;
  const int length = audio.samples_per_split_channel();
  for (int i = 0; i < num_handles(); ++i) {
    int16_t* const low = audio.low_pass_split_data(i).data();
    int16_t* const high = audio.high_pass_split_data(i).data();
    // In the digital mode the device's level is only watched for changes; the virtual level lands
    // in channel_levels_, from where ProcessCaptureAudio passes it on.
    const int result = mode_ == kAgcAdaptiveAnalog ? VrtcAgc_AddMic(handle(i), low, high, length)
                                                   : VrtcAgc_VirtualMic(handle(i), low, high, length,
                                                                        analog_level_, &channel_levels_[i]);
    if (result != 0) return kApmFailed;
  }
  return 0;
}

int GainControlImpl::ProcessCaptureAudio(AudioBuffer& audio) {
  if (!is_enabled()) return 0;
  // In the analog mode each frame needs its own call of set_stream_analog_level, since a processed
  // frame clears the flag at the end.
  if (mode_ == kAgcAdaptiveAnalog && !analog_level_given_) return kApmStreamParameterMissing;
  if (num_handles() == 0) return kApmNoHandle;
  is_saturated_ = false;
  const bool has_echo = HasEchoOrInterference();
  for (int i = 0; i < num_handles(); ++i) {
    int16_t* const low = audio.low_pass_split_data(i).data();
    int16_t* const high = audio.high_pass_split_data(i).data();
    uint8_t is_saturated = 0;
    if (VrtcAgc_Process(handle(i), low, high, audio.samples_per_split_channel(), low, high,
                        channel_levels_[i], &channel_levels_[i], apm_.get_routing_mode(), apm_.get_magicId(),
                        has_echo, &is_saturated, 0) != 0) {
      return kApmFailed;
    }
    if (is_saturated == 1) is_saturated_ = true;
  }
  if (mode_ == kAgcAdaptiveAnalog) {
    // A whole-number mean; the check for handles above keeps the divisor from being 0. In the
    // other modes the engine reads back the level that it gave.
    analog_level_ = std::reduce(channel_levels_.begin(), channel_levels_.end()) / num_handles();
  }
  analog_level_given_ = false;
  return 0;
}

bool GainControlImpl::HasEchoOrInterference() const {
  const EchoControlMobile& mobile = apm_.echo_control_mobile();
  const EchoCancellation& canceller = apm_.echo_cancellation();
  // While the mobile canceller is on, the other one isn't asked.
  const bool has_echo =
      mobile.is_enabled() ? mobile.echo_state() != 0 : canceller.is_enabled() && canceller.stream_has_echo();
  return has_echo || (apm_.bss().is_enabled() && apm_.bss().is_interference_signal());
}

void GainControlImpl::ProcessRenderFrame(AudioFrame& frame) const {
  // Keeps the factor of 1.5 within 16 bits: 25000 would become 37500 and is cut to 30000.
  constexpr double kLimit = 30000;
  const std::optional<double> factor = AttenuationOf(apm_.get_magicId(), apm_.get_routing_mode());
  if (!factor || frame.num_channels_ != 1) return;
  for (int16_t& sample : Samples(frame))
    sample = static_cast<int16_t>(std::clamp(sample * *factor, -kLimit, kLimit));
}

void GainControlImpl::SetCompressionParameters(float ratio) {
  if (ratio <= 1) return;
  // Once made, the compressor stays: a later ratio of 1 or less leaves it working with the last
  // valid one.
  if (compressor_ == nullptr) compressor_ = std::make_unique<Compressor>(ratio, Compressor::kWide);
  compressor_->SetCompressionRatio(ratio);
}

int GainControlImpl::ProcessCompressAudio(AudioBuffer& audio) {
  if (compressor_ == nullptr) return kApmFailed;
  compressor_->ProcessBlock(audio.data(0));
  return 0;
}

int GainControlImpl::InitializeHandle(AnalogAgcState* agc) const {
  // VrtcAgc_Init also puts the default configuration in place, so ConfigureHandle has to come
  // after it.
  return VrtcAgc_Init(agc, level_min_, level_max_, mode_, apm_.sample_rate_hz());
}

int GainControlImpl::ConfigureHandle(AnalogAgcState* agc) const {
  // The casts lose nothing, as the setters admit only 0 to 31 and 0 to 90.
  return VrtcAgc_set_config(agc, {.target_level_dbfs = static_cast<int16_t>(target_level_dbfs_),
                                  .compression_gain_db = static_cast<int16_t>(compression_gain_db_),
                                  .limiter_on = limiter_on_.load()});
}

}  // namespace VoctaRTC
