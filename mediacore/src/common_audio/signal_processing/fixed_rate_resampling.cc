// Converters between fixed rates: chains of the half-band filters and the fractional kernels.
#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace {

// The fractional kernels read past their own inputs, so each call starts with the last call's last samples.
constexpr int kHistory = 8;

// `joined` holds `length` new samples behind the room for the history.
void JoinHistory(int32_t* history, int32_t* joined, int length) {
  std::copy_n(history, kHistory, joined);
  std::copy_n(joined + length, kHistory, history);
}

}  // namespace

void VrtcSpl_ResetResample48khzTo16khz(VrtcSpl_Resample48khzTo16khzState* state) { *state = {}; }
void VrtcSpl_ResetResample16khzTo48khz(VrtcSpl_Resample16khzTo48khzState* state) { *state = {}; }
void VrtcSpl_ResetResample48khzTo8khz(VrtcSpl_Resample48khzTo8khzState* state) { *state = {}; }
void VrtcSpl_ResetResample8khzTo48khz(VrtcSpl_Resample8khzTo48khzState* state) { *state = {}; }
void VrtcSpl_ResetResample22khzTo16khz(VrtcSpl_Resample22khzTo16khzState* state) { *state = {}; }
void VrtcSpl_ResetResample16khzTo22khz(VrtcSpl_Resample16khzTo22khzState* state) { *state = {}; }
void VrtcSpl_ResetResample22khzTo8khz(VrtcSpl_Resample22khzTo8khzState* state) { *state = {}; }
void VrtcSpl_ResetResample8khzTo22khz(VrtcSpl_Resample8khzTo22khzState* state) { *state = {}; }

void VrtcSpl_Resample48khzTo16khz(const int16_t* in, int16_t* out, VrtcSpl_Resample48khzTo16khzState* state,
                                  int32_t* scratch) {
  VrtcSpl_LPBy2ShortToInt(in, 480, scratch + kHistory, state->low_pass_48);
  JoinHistory(state->history_48_to_32, scratch, 480);
  VrtcSpl_Resample48khzTo32khz(scratch, scratch, 160);
  VrtcSpl_DownBy2IntToShort(scratch, 320, out, state->half_32_to_16);
}

void VrtcSpl_Resample16khzTo48khz(const int16_t* in, int16_t* out, VrtcSpl_Resample16khzTo48khzState* state,
                                  int32_t* scratch) {
  VrtcSpl_UpBy2ShortToInt(in, 160, scratch + kHistory, state->double_16_to_32);
  JoinHistory(state->history_32_to_24, scratch, 320);
  VrtcSpl_Resample32khzTo24khz(scratch, scratch, 80);
  VrtcSpl_UpBy2IntToShort(scratch, 240, out, state->double_24_to_48);
}

void VrtcSpl_Resample48khzTo8khz(const int16_t* in, int16_t* out, VrtcSpl_Resample48khzTo8khzState* state,
                                 int32_t* scratch) {
  int32_t* const at_24khz = scratch + kHistory + 240;
  VrtcSpl_DownBy2ShortToInt(in, 480, at_24khz, state->half_48_to_24);
  VrtcSpl_LPBy2IntToInt(at_24khz, 240, scratch + kHistory, state->low_pass_24);
  JoinHistory(state->history_24_to_16, scratch, 240);
  VrtcSpl_Resample48khzTo32khz(scratch, scratch, 80);
  VrtcSpl_DownBy2IntToShort(scratch, 160, out, state->half_16_to_8);
}

void VrtcSpl_Resample8khzTo48khz(const int16_t* in, int16_t* out, VrtcSpl_Resample8khzTo48khzState* state,
                                 int32_t* scratch) {
  int32_t* const at_24khz = scratch + 120;
  VrtcSpl_UpBy2ShortToInt(in, 80, scratch + kHistory, state->double_8_to_16);
  JoinHistory(state->history_16_to_12, scratch, 160);
  VrtcSpl_Resample32khzTo24khz(scratch, scratch, 40);
  VrtcSpl_UpBy2IntToInt(scratch, 120, at_24khz, state->double_12_to_24);
  VrtcSpl_UpBy2IntToShort(at_24khz, 240, out, state->double_24_to_48);
}

// The blocks of 22.05 kHz are converted in parts, which keeps the scratch small.

void VrtcSpl_Resample22khzTo16khz(const int16_t* in, int16_t* out, VrtcSpl_Resample22khzTo16khzState* state,
                                  int32_t* scratch) {
  for (int part = 0; part < 5; ++part, in += 44, out += 32) {
    VrtcSpl_UpBy2ShortToInt(in, 44, scratch + kHistory, state->double_22_to_44);
    JoinHistory(state->history_44_to_32, scratch, 88);
    VrtcSpl_Resample44khzTo32khz(scratch, scratch, 8);
    VrtcSpl_DownBy2IntToShort(scratch, 64, out, state->half_32_to_16);
  }
}

void VrtcSpl_Resample16khzTo22khz(const int16_t* in, int16_t* out, VrtcSpl_Resample16khzTo22khzState* state,
                                  int32_t* scratch) {
  for (int part = 0; part < 4; ++part, in += 40, out += 55) {
    VrtcSpl_UpBy2ShortToInt(in, 40, scratch + kHistory, state->double_16_to_32);
    JoinHistory(state->history_32_to_22, scratch, 80);
    VrtcSpl_32khzTo22khzIntToInt(scratch, scratch, 5);
    std::transform(scratch, scratch + 55, out, [](int32_t q15) { return spl::Sat16(q15 >> 15); });
  }
}

void VrtcSpl_Resample22khzTo8khz(const int16_t* in, int16_t* out, VrtcSpl_Resample22khzTo8khzState* state,
                                 int32_t* scratch) {
  for (int part = 0; part < 2; ++part, in += 110, out += 40) {
    VrtcSpl_LPBy2ShortToInt(in, 110, scratch + kHistory, state->low_pass_22);
    JoinHistory(state->history_22_to_16, scratch, 110);
    VrtcSpl_Resample44khzTo32khz(scratch, scratch, 10);
    VrtcSpl_DownBy2IntToShort(scratch, 80, out, state->half_16_to_8);
  }
}

void VrtcSpl_Resample8khzTo22khz(const int16_t* in, int16_t* out, VrtcSpl_Resample8khzTo22khzState* state,
                                 int32_t* scratch) {
  for (int part = 0; part < 2; ++part, in += 40, out += 110) {
    VrtcSpl_UpBy2ShortToInt(in, 40, scratch + kHistory, state->double_8_to_16);
    JoinHistory(state->history_16_to_11, scratch, 80);
    VrtcSpl_32khzTo22khzIntToInt(scratch, scratch, 5);
    VrtcSpl_UpBy2IntToShort(scratch, 55, out, state->double_11_to_22);
  }
}
