/*
 * Holds one channel's gain control in a Stream, which VrtcAgc_Init builds and the calls for
 * configuration and audio reach through StreamOf. A captured frame comes by twice. VrtcAgc_AddMic,
 * called directly or at the end of VrtcAgc_VirtualMic, boosts it if need be and queues its
 * measurements; VrtcAgc_Process later compresses the frame and lets the oldest measurement propose
 * a level. The level is thus steered by the sound as it was when measured, whatever has been done
 * to the samples since.
 */
#include "modules/audio_processing/gain_control/vrtc_agc.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <optional>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/gain_control/analog_agc.h"

using namespace VoctaRTC;

namespace {

constexpr int kUnityLevel = 127;  // of the virtual microphone
constexpr int kMaxVirtualLevel = 255;

template <size_t kSize>
std::array<int, kSize> PowersOfTen(int one, double first_exponent, double step) {
  std::array<int, kSize> table;
  for (size_t k = 0; k < kSize; ++k) {
    // Entry k is one * 10^(first_exponent + k * step), rounded. The last entry of the analog table
    // is 4096 * 10^(31 / 62), a gain of 3.16 or 10 dB in Q12.
    table[k] =
        static_cast<int>(std::lround(one * std::pow(10, first_exponent + step * static_cast<double>(k))));
  }
  return table;
}

const auto kGainTableAnalog = PowersOfTen<32>(4096, 0, 1 / 62.0);                // up to 10 dB
const auto kGainTableVirtualMic = PowersOfTen<128>(1024, 1.5 / 128, 1.5 / 128);  // up to 30 dB
const auto kSuppressionTableVirtualMic = PowersOfTen<128>(1024, 0, -1 / 127.0);  // down to -20 dB

// Returns the gain in Q10.
int VirtualGain(int level) {
  // Takes 0 to 255 only, or the index leaves its table. 127 gives 1024, which is a gain of 1; 128
  // is the first step up, 255 gives 30 dB and 0 gives -20 dB.
  return level > kUnityLevel ? kGainTableVirtualMic[level - kUnityLevel - 1]
                             : kSuppressionTableVirtualMic[kUnityLevel - level];
}

// Whether the sound is too quiet, or too much like hum or hiss, to set the level by.
bool IsLowLevel(std::span<const int16_t> samples, int energy_limit) {
  int energy = 0;
  int crossings = 0;
  for (size_t n = 0; n < samples.size(); ++n) {
    // Adding stops at the limit, which keeps the sum within an int however loud the frame is.
    if (energy < energy_limit) energy += samples[n] * samples[n];
    // The XOR is negative when the signs differ; 0 counts as positive.
    crossings += n > 0 && (samples[n] ^ samples[n - 1]) < 0;
  }
  // Five crossings or fewer are too few at any energy. From 6 to 15 an energy of 500 is enough,
  // from 16 to 19 it has to exceed the limit, and from 20 on the frame is always rejected.
  if (energy < 500 || crossings <= 5) return true;
  return crossings > 15 && (energy <= energy_limit || crossings >= 20);
}

// All that begins anew with an initialisation.
struct Stream {
  Stream(int min_level, int max_level, int mode, int sample_rate_hz)
      : mode(mode),
        sample_rate_hz(sample_rate_hz),
        control(min_level, max_level, mode == kAgcAdaptiveDigital),
        digital(mode),
        device_level(control.device_level()) {}

  int frame_length() const { return 80 * RateFactor(sample_rate_hz); }
  // `is_low_level` is set by the virtual microphone only, so in the analog mode each frame steers.
  bool steers() const { return mode != kAgcFixedDigital && !(mode == kAgcAdaptiveDigital && is_low_level); }
  bool has_high_band() const { return sample_rate_hz == 32000; }
  bool IsFrame(const int16_t* low, int length) const {
    return low != nullptr && (length == frame_length() || length == 2 * frame_length());
  }
  bool IsMicrophoneFrame(const int16_t* low, const int16_t* high, int length) const {
    return IsFrame(low, length) && (!has_high_band() || (high != nullptr && length == frame_length()));
  }

  void Boost(int16_t* low, int16_t* high, int length);
  MicrophoneFrame Measure(std::span<const int16_t> frame);

  const int mode;
  const int sample_rate_hz;
  AgcConfiguration config;
  MicrophoneLevelControl control;
  DigitalAgcState digital;

  AgcVadState microphone_vad;
  std::array<int32_t, 8> downsampler = {};
  // The oldest comes first. A slot keeps its contents after use, so a call of VrtcAgc_Process with
  // nothing queued works from the last measurement again.
  std::array<MicrophoneFrame, 2> measured;  // until VrtcAgc_Process comes for them
  int queued_frames = 0;
  int boost_index = 0;
  // Has to stay below `control` in this list, since its initial value is read from there.
  int device_level;  // behind the virtual microphone
  bool is_low_level = false;
};

void Stream::Boost(int16_t* low, int16_t* high, int length) {
  if (!control.is_beyond_device()) {
    boost_index = 0;
    return;
  }
  // One step for each call, about 0.3 dB, so that the boost sets in and changes gradually. It is
  // dropped at once when the device's own range is enough again. The index has to stay below 32,
  // the size of the table.
  boost_index += std::clamp(control.DigitalBoostIndex() - boost_index, -1, 1);
  const auto boost = [gain = kGainTableAnalog[boost_index]](int16_t x) {
    return spl::Sat16((x * gain) >> 12);
  };
  std::transform(low, low + length, low, boost);
  if (has_high_band()) std::transform(high, high + length, high, boost);
}

MicrophoneFrame Stream::Measure(std::span<const int16_t> frame) {
  constexpr int kBlockLength = 16;
  MicrophoneFrame result = {.envelope = VrtcAgc_Envelope(frame)};
  int16_t downsampled[80];
  const int16_t* block = frame.data();
  // Halving the rate makes a block of 16 samples last 2 ms, as it does at 8 kHz. The filter's
  // state carries over from frame to frame, so frames have to be measured in order.
  if (sample_rate_hz == 16000) {
    VrtcSpl_DownsampleBy2(frame.data(), 160, downsampled, downsampler.data());
    block = downsampled;
  }
  for (int32_t& energy : result.block_energies) {
    // Scaling down by 4 bits makes room for 16 full-scale squares: their sum of 2^34 becomes 2^30.
    energy = VrtcSpl_DotProductWithScale(block, block, kBlockLength, 4);
    block += kBlockLength;
  }
  // This goes into running figures, not into the result: the level is proposed with the speech
  // figures of the newest frame, even if an older one is first in the queue.
  VrtcAgc_ProcessVad(microphone_vad, frame);
  return result;
}

// Returns how far below full scale speech is expected to arrive, in dB.
int VrtcAgc_UpdateAgcThresholds(Stream& stream, int gain_db) {
  stream.control.ResetTargetRange();
  // The default gain of 9 dB gives 4 + 50 / 11 = 8. A negative gain can't bring it below 4.
  return stream.mode == kAgcFixedDigital ? gain_db : 4 + std::max((5 * gain_db + 5) / 11, 0);
}

// Replaces the level by the one that the oldest measured frame asks for.
int VrtcAgc_ProcessAnalog(Stream& stream, bool has_echo, int& level, bool& is_saturated) {
  level = stream.control.Propose(level, stream.measured[0], stream.microphone_vad, has_echo, is_saturated);
  // A negative proposal is an error, not a level.
  return level < 0 ? -1 : 0;
}

}  // namespace

struct AnalogAgcState {
  // Empty until VrtcAgc_Init has succeeded.
  std::optional<Stream> stream;
};

// Returns null both for a missing handle and for one without a stream, so that callers need a
// single check.
static Stream* StreamOf(AnalogAgcState* agc) {
  return agc != nullptr && agc->stream ? &*agc->stream : nullptr;
}

int VrtcAgc_Create(AnalogAgcState** agc) {
  if (agc == nullptr) return -1;
  *agc = new (std::nothrow) AnalogAgcState;
  return *agc == nullptr ? -1 : 0;
}

int VrtcAgc_Free(AnalogAgcState* agc) {
  // Deleting a null pointer does nothing, so null is accepted here.
  delete agc;
  return 0;
}

int VrtcAgc_Init(AnalogAgcState* agc, int min_level, int max_level, int mode, int sample_rate_hz) {
  if (agc == nullptr || mode < kAgcUnchanged || mode > kAgcFixedDigital ||
      CoreSampleRate(sample_rate_hz) == 0) {
    return -1;
  }
  if (mode == kAgcAdaptiveDigital) {
    min_level = 0;
    max_level = kMaxVirtualLevel;
  }
  if (min_level < 0 || min_level >= max_level || max_level >= 1 << 26) return -1;
  // Replaces the whole stream: the queue, the speech figures and the gain reached so far are gone.
  // Arguments refused above leave the old stream as it was.
  agc->stream.emplace(min_level, max_level, mode, CoreSampleRate(sample_rate_hz));
  return VrtcAgc_set_config(agc, {});
}

int VrtcAgc_set_config(AnalogAgcState* agc, AgcConfiguration config) {
  Stream* const stream = StreamOf(agc);
  if (stream == nullptr || config.limiter_on > 1 || config.target_level_dbfs < 0 ||
      config.target_level_dbfs > 31) {
    return -1;
  }
  // In the fixed mode the target is added to the gain: the defaults make 9 + 3 = 12 dB.
  const int gain_db =
      config.compression_gain_db + (stream->mode == kAgcFixedDigital ? config.target_level_dbfs : 0);
  const int analog_target = VrtcAgc_UpdateAgcThresholds(*stream, gain_db);
  if (VrtcAgc_CalculateGainTable(stream->digital.gain_table, gain_db, config.target_level_dbfs,
                                 config.limiter_on != 0, analog_target) != 0) {
    return -1;
  }
  // Stored only when the table could be calculated, so VrtcAgc_get_config keeps returning the last
  // accepted configuration.
  stream->config = config;
  return 0;
}

int VrtcAgc_get_config(AnalogAgcState* agc, AgcConfiguration* config) {
  const Stream* const stream = StreamOf(agc);
  if (stream == nullptr || config == nullptr) return -1;
  *config = stream->config;
  return 0;
}

int VrtcAgc_AddFarend(AnalogAgcState* agc, const int16_t* samples, int length) {
  Stream* const stream = StreamOf(agc);
  if (stream == nullptr || !stream->IsFrame(samples, length)) return -1;
  // The speech detector takes 10 ms at a time, so a frame of 20 ms counts as two.
  for (int at = 0; at < length; at += stream->frame_length()) {
    VrtcAgc_ProcessVad(stream->digital.far_vad, std::span(samples + at, stream->frame_length()));
  }
  return 0;
}

int VrtcAgc_AddMic(AnalogAgcState* agc, int16_t* low, int16_t* high, int length) {
  Stream* const stream = StreamOf(agc);
  if (stream == nullptr || !stream->IsMicrophoneFrame(low, high, length)) return -1;
  stream->Boost(low, high, length);
  // The two halves of a 20 ms frame need both slots, so whatever is still waiting is dropped.
  if (length > stream->frame_length()) stream->queued_frames = 0;
  for (int at = 0; at < length; at += stream->frame_length()) {
    // The first frame goes to slot 0 and the second to slot 1; a third that comes before
    // VrtcAgc_Process overwrites slot 1.
    const int row = std::min(stream->queued_frames, 1);
    stream->measured[row] = stream->Measure(std::span(low + at, stream->frame_length()));
    stream->queued_frames = row + 1;
  }
  return 0;
}

int VrtcAgc_VirtualMic(AnalogAgcState* agc, int16_t* low, int16_t* high, int length, int device_level,
                       int* virtual_level) {
  Stream* const stream = StreamOf(agc);
  if (stream == nullptr || !stream->IsMicrophoneFrame(low, high, length)) return -1;
  // Judged before the scaling, so the virtual level has no influence on the result. The limit
  // grows with the number of samples: 11000 at 16 kHz.
  stream->is_low_level = IsLowLevel(std::span(low, length), 5500 * RateFactor(stream->sample_rate_hz));
  // Somebody has moved the real microphone, so what was learnt at its former level no longer
  // holds.
  if (device_level != stream->device_level) {
    stream->device_level = device_level;
    stream->control.set_level(kUnityLevel);
  }
  int level = std::min(stream->control.device_level(), kMaxVirtualLevel);
  for (int n = 0; n < length; ++n) {
    const int scaled = (low[n] * VirtualGain(level)) >> 10;
    low[n] = spl::Sat16(scaled);
    // Each clipped sample takes the level down by one for the samples after it. At 150, samples of
    // 20000 clip five times, until 145 lets them through as 32500. It can't fall below 127 this
    // way, because from there down the gain is at most 1.
    if (low[n] != scaled) --level;
    if (stream->has_high_band()) high[n] = spl::Sat16((high[n] * VirtualGain(level)) >> 10);
  }
  *virtual_level = level;
  // `control` hasn't heard of the lowered level yet: the caller has to pass *virtual_level on to
  // VrtcAgc_Process.
  return VrtcAgc_AddMic(agc, low, high, length);
}

int VrtcAgc_Process(AnalogAgcState* agc, const int16_t* low, const int16_t* high, int length,
                    int16_t* low_out, int16_t* high_out, int level, int* level_out, int routing,
                    int device_id, int has_echo, uint8_t* saturation_warning, int dump_flag) {
  Stream* const stream = StreamOf(agc);
  if (stream == nullptr || !stream->IsFrame(low, length) || (stream->has_high_band() && high == nullptr))
    return -1;
  *saturation_warning = 0;
  *level_out = level;
  if (low_out != low) std::copy_n(low, length, low_out);
  // The high band is only copied; the compressor's gain goes to the low band alone.
  if (stream->has_high_band() && high_out != high) std::copy_n(high, length, high_out);

  bool is_saturated = false;
  for (int at = 0; at < length; at += stream->frame_length()) {
    // Compressing before the level is proposed does no harm, since the proposal rests on
    // measurements already taken.
    VrtcAgc_ProcessDigital(stream->digital, std::span(low_out + at, stream->frame_length()),
                           stream->is_low_level);
    // On a failure *level_out still holds the level that was given, though the samples have been
    // changed.
    if (stream->steers() && VrtcAgc_ProcessAnalog(*stream, has_echo == 1, level, is_saturated) != 0)
      return -1;
    // Moves the second measurement up, so that the next 10 ms, in this call or a later one, find
    // theirs in slot 0.
    if (stream->queued_frames > 1) stream->measured[0] = stream->measured[1];
    stream->queued_frames = std::max(stream->queued_frames - 1, 0);
  }
  *level_out = level;
  *saturation_warning = is_saturated;
  return 0;
}
