// A mobile echo controller for one captured and one played channel. It lets the captured frames pass until
// the sound card's delay is steady and enough has been played; then it runs the core on them.
//
// One thread at a time. Unless they say otherwise, the functions return 0, or -1 and leave a CoreError for
// VrtcAecm_get_error_code. Frames have 80 or 160 samples of the lowest band. With the dump flag, each frame
// adds four 16-bit words about the buffering to "para_part0.bin" in the current directory.
#pragma once

#include <cstddef>
#include <cstdint>

struct MobileEchoInstance;

// The output's delay in samples, of both bands, once the frames no longer only pass.
inline constexpr size_t VrtcAecm_kDelay = 112;

struct MobileEchoConfig {
  int16_t comfort_noise_mode = 1;  // only stored: there is always comfort noise
  int16_t echo_mode = 3;           // a RoutingMode
  int16_t echo_detect_flag = 0;    // 1: no suppression while there seems to be no echo
  int16_t magic_id = 0;
};

int VrtcAecm_Create(MobileEchoInstance** aecm);
int VrtcAecm_Free(MobileEchoInstance* aecm);
// Starts anew with the default configuration.
int VrtcAecm_Init(MobileEchoInstance* aecm, int sample_rate_hz);
int VrtcAecm_set_config(MobileEchoInstance* aecm, MobileEchoConfig config);
// Gives everything but the magic id.
int VrtcAecm_get_config(MobileEchoInstance* aecm, MobileEchoConfig* config);

// Nothing depends on the played high band; it may be null.
int VrtcAecm_BufferFarend(MobileEchoInstance* aecm, const int16_t* far, int length, const int16_t* far_high,
                          int dump_flag);
// May work in place. The high band is optional, and so is the clean signal, which passes in the noisy one's
// place at the start. With kCoreDelayWarning, the frame was processed all the same.
int VrtcAecm_Process(MobileEchoInstance* aecm, const int16_t* near_noisy, const int16_t* near_clean,
                     int16_t* out, int length, int delay_ms, const int16_t* near_high, int16_t* out_high,
                     int dump_flag);

size_t VrtcAecm_echo_path_size_bytes();
int VrtcAecm_InitEchoPath(MobileEchoInstance* aecm, const void* echo_path, size_t size);
int VrtcAecm_GetEchoPath(MobileEchoInstance* aecm, void* echo_path, size_t size);

int VrtcAecm_get_echo_status(MobileEchoInstance* aecm, int* status);
// These return the value itself.
int VrtcAecm_get_db_suppressed(MobileEchoInstance* aecm);
int VrtcAecm_get_error_code(MobileEchoInstance* aecm);
// Whether the next frame goes through the core.
bool VrtcAecm_is_started(const MobileEchoInstance* aecm);
