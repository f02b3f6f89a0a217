#pragma once

#include <array>
#include <cstdint>

#include "modules/audio_processing/echo_control_mobile/aecm_energies.h"

namespace VoctaRTC::aecm {

// The room's gain for each bin, Q12.
using Channel = std::array<int16_t, kBins>;

// The channel of an average device.
const Channel& InitialChannel(int rate_factor);

// Returns mu: the adaptive channel moves by 2^-mu, or not at all if it is 0. The louder the far end, the
// faster.
int VrtcAecm_CalcStepSize(const Energies& energies, bool far_active, bool is_starting);

// Two estimates of the room: one that adapts all the time, and a stored one that takes it over when it has
// proved better. They tell the detectors how loud the echo should be.
struct Channels {
  Channel stored;
  Channel adaptive = {};
  std::array<int32_t, kBins> adaptive_q28 = {};
};

// Fills in the block's energies of the far end and of both echoes.
extern void (*VoctaRtcAecm_CalcLinearEnergies)(const Channels& channels, const Spectrum& far,
                                               BlockEnergies& block);
// The first lets the adaptive channel replace the stored one, the second does the opposite.
extern void (*VoctaRtcAecm_StoreAdaptiveChannel)(Channels& channels);
extern void (*VoctaRtcAecm_ResetAdaptiveChannel)(Channels& channels);

void VrtcAecm_UpdateChannel(Channels& channels, const Spectrum& far, const Spectrum& near, int mu);

// Keeps the better of the two channels.
class EchoPath {
 public:
  explicit EchoPath(const Channel& channel);

  // When the far end is first heard, scales the channel down until its echo is no louder than the near end.
  void ScaleAtFirst(BlockEnergies& block);
  // Once in a while, lets the better one replace the other. With `stores_now`, that is the adaptive one.
  void Validate(const BlockEnergies& block, bool stores_now);

  Channels& channels() { return channels_; }
  const Channel& stored() const { return channels_.stored; }

 private:
  struct Errors {
    int stored = 0;
    int adaptive = 0;
  };

  void Compare(Errors errors);

  Channels channels_;
  bool is_scaled_ = false;

  std::array<Errors, 20> block_errors_ = {};
  size_t oldest_ = 0;
  int blocks_ = 0;
  Errors previous_errors_ = {1000, 1000};
  int32_t error_limit_ = INT32_MAX;
};

}  // namespace VoctaRTC::aecm
