// The mobile echo controller's signal processing, in blocks of 64 samples. It subtracts nothing: it finds the
// echo's delay, and lowers the bins in which the near end is like the far end. Functions with an int result
// that is no measurement return 0 or -1.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "modules/audio_processing/echo_control_mobile/aecm_echo_path.h"

struct MobileEchoCore;

// The last played samples, through which each frame passes on its way into the core.
struct MobileFarHistory {
  static constexpr int kLength = 256;

  std::array<int16_t, kLength> samples = {};
  int write_position = 0;
  int read_position = 0;
  int previous_known_delay = 0;
};

void VrtcAecm_BufferFarFrame(MobileFarHistory& history, std::span<const int16_t> frame);
// Reads on, `known_delay` samples behind what was written.
void VrtcAecm_FetchFarFrame(MobileFarHistory& history, std::span<int16_t> frame, int known_delay);

int VrtcAecm_CreateCore(MobileEchoCore** core);
int VrtcAecm_FreeCore(MobileEchoCore* core);
// The rate is 8000 or 16000 Hz; of 32000 it takes the low band. Starts anew, for a speakerphone.
int VrtcAecm_InitCore(MobileEchoCore* core, int sample_rate_hz);
void VrtcAecm_InitEchoPathCore(MobileEchoCore* core, const VoctaRTC::aecm::Channel& echo_path);
const VoctaRTC::aecm::Channel& VrtcAecm_stored_channel(const MobileEchoCore* core);

// With detection, nothing is suppressed while there seems to be no echo. Each call starts the detection anew.
void VrtcAecm_SetEchoDetection(MobileEchoCore* core, bool enable);
void VrtcAecm_SetDevice(MobileEchoCore* core, int routing, int magic_id);
// A delay of 0 to 249 blocks replaces the estimate, a negative one doesn't. The flag isn't used. Returns 0.
int VrtcAecm_Control(MobileEchoCore* core, int delay, int suppression_flag);

// Takes 80 samples; may work in place. The high band is worked on where both of its pointers are given.
// Without it, the output is made of `near_clean` if that is given: the near signal without its noise.
int VrtcAecm_ProcessFrame(MobileEchoCore* core, const int16_t* far, const int16_t* near_noisy,
                          const int16_t* near_clean, int16_t* out, const int16_t* near_high,
                          int16_t* out_high);

// Returns an EchoState.
int VrtcAecm_echo_state(const MobileEchoCore* core);
// Returns by how much the gains have lately lowered the band up to 5 kHz; each unit is about 4 dB.
int VrtcAecm_GetDbSuppressed(const MobileEchoCore* core);
