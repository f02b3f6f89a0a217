/*
 * Separates a target from other sound in stereo frames, band by band. The core's result overwrites
 * the first channel, the bands that it doesn't delay are held back to match the low one, and the
 * outcome is copied to the second channel.
 */
#include "modules/audio_processing/detectors/bss_impl.h"

#include <algorithm>

namespace VoctaRTC {

bool BssImpl::is_interference_signal() const {
  const auto hold = Lock();
  return is_enabled() && VrtcBss_GetTargetSignalProb(handle(0)) < 0.3f;
}

int BssImpl::Initialize() {
  // Samples still waiting from the old stream must not come out in the new one.
  delays_ = {};
  return Component::Initialize();
}

int BssImpl::ProcessCaptureAudio(AudioBuffer& audio) {
  if (!is_enabled() || audio.num_channels() != 2 ||
      audio.samples_per_split_channel() != AudioBuffer::kBandLength) {
    return 0;
  }
  const AudioBuffer::Samples low = audio.low_pass_split_data(0);
  const AudioBuffer::Samples high = audio.high_pass_split_data(0);
  const AudioBuffer::Samples other_low = audio.low_pass_split_data(1);
  const AudioBuffer::Samples other_high = audio.high_pass_split_data(1);
  if (VrtcBss_Process(handle(0), low.data(), high.data(), other_low.data(), other_high.data(), low.data(),
                      high.data()) != 0) {
    return kApmFailed;
  }
  // The delay works in place, so it has to come before the copy to the other channel.
  delays_[0].Process(high);
  std::ranges::copy(low, other_low.begin());
  std::ranges::copy(high, other_high.begin());
  if (audio.samples_per_channel() == AudioBuffer::kMaxFrameLength) {
    delays_[1].Process(audio.extra_pass_split_data(0));
    std::ranges::copy(audio.extra_pass_split_data(0), audio.extra_pass_split_data(1).begin());
  }
  return 0;
}

}  // namespace VoctaRTC
