// The simulated hardware, as an audio device sees it.
#include <AudioToolbox/AudioToolbox.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <future>
#include <numbers>
#include <thread>
#include <vector>

#include "platform/simulated_audio.h"

namespace {

constexpr double kPi = std::numbers::pi;

// A packet is one frame, so both byte counts are the sample's size times the channels: 4 for
// stereo here, 8 in floats.
AudioStreamBasicDescription shorts(double rate, UInt32 channels) {
  return {rate,
          kAudioFormatLinearPCM,
          kAudioFormatFlagIsSignedInteger | kAudioFormatFlagIsPacked,
          2 * channels,
          1,
          2 * channels,
          channels,
          16,
          0};
}

AudioStreamBasicDescription floats(double rate, UInt32 channels) {
  return {rate,
          kAudioFormatLinearPCM,
          kAudioFormatFlagIsFloat | kAudioFormatFlagIsPacked,
          4 * channels,
          1,
          4 * channels,
          channels,
          32,
          0};
}

// A 1 kHz tone in 16 bits, in pieces of odd lengths.
struct Tone {
  int channels;
  int rate;
  // Counts frames across calls, so the tone's phase goes on from piece to piece.
  int position = 0;
  int limit = 1 << 30;
  // The converter reads these after read has returned, so they live in the tone and last until the
  // next call.
  std::vector<int16_t> samples = {};

  static OSStatus read(AudioConverterRef, UInt32* packets, AudioBufferList* data,
                       AudioStreamPacketDescription**, void* client) {
    Tone& tone = *static_cast<Tone*>(client);
    // Looked at before a piece is made, so the last piece may pass the limit: with a limit of 100,
    // two pieces of 77 are given and the third call fails.
    if (tone.position >= tone.limit) {
      *packets = 0;
      return 1;
    }
    *packets = std::min<UInt32>(*packets, 77);
    tone.samples.clear();
    for (UInt32 i = 0; i < *packets; ++i, ++tone.position) {
      const double value = 10000 * std::sin(2 * kPi * 1000 * tone.position / tone.rate);
      // Each channel gets the same value, so averaging two channels leaves the tone as it was.
      tone.samples.insert(tone.samples.end(), tone.channels, static_cast<int16_t>(std::lround(value)));
    }
    const UInt32 channels = static_cast<UInt32>(tone.channels);
    data->mBuffers[0] = {channels, *packets * 2 * channels, tone.samples.data()};
    return 0;
  }
};

TEST(AudioConverterTest, KeepsAToneAtEachRateAndChannelCount) {
  struct Case {
    int fromRate, fromChannels, toRate, toChannels;
  };
  for (const Case& at : {Case{32000, 1, 48000, 2},
                         {32000, 2, 44100, 2},
                         {32000, 1, 32000, 1},
                         {48000, 2, 16000, 1},
                         {32000, 2, 96000, 6}}) {
    SCOPED_TRACE(testing::Message() << at.fromRate << "/" << at.fromChannels << " to " << at.toRate << "/"
                                    << at.toChannels);
    const auto source = shorts(at.fromRate, at.fromChannels), destination = floats(at.toRate, at.toChannels);
    AudioConverterRef converter;
    ASSERT_EQ(AudioConverterNew(&source, &destination, &converter), 0);
    Tone tone{at.fromChannels, at.fromRate};

    // 10 ms of output, such as 441 frames at 44100, in each of 50 calls.
    const int frames = at.toRate / 100;
    std::vector<float> all;
    for (int i = 0; i < 50; ++i) {
      std::vector<float> piece(frames * at.toChannels);
      AudioBufferList list = {
          1, {{destination.mChannelsPerFrame, static_cast<UInt32>(piece.size() * 4), piece.data()}}};
      UInt32 packets = static_cast<UInt32>(frames);
      ASSERT_EQ(AudioConverterFillComplexBuffer(converter, Tone::read, &tone, &packets, &list, nullptr), 0);
      ASSERT_EQ(packets, static_cast<UInt32>(frames));
      all.insert(all.end(), piece.begin(), piece.end());
      EXPECT_LE(tone.position, at.fromRate / 100 * (i + 1));  // what was recorded by then is enough
    }

    // Fit the tone to the first two channels, and see what is left.
    for (int channel = 0; channel < std::min(at.toChannels, 2); ++channel) {
      double sine = 0, cosine = 0, energy = 0;
      // The first 100 ms are left out, as the resampler has to settle. The other 400 ms hold 400
      // whole periods, so the sine and cosine sums don't mix with each other or with a constant
      // offset.
      const int first = 10 * frames, count = 40 * frames;
      for (int i = first; i < first + count; ++i) {
        const double x = all[i * at.toChannels + channel], phase = 2 * kPi * 1000 * i / at.toRate;
        sine += x * std::sin(phase);
        cosine += x * std::cos(phase);
        energy += x * x;
      }
      // A pure tone of amplitude A has a sum of squares of (A * count / 2)² here and an energy of
      // A² * count / 2, so this equals the energy when nothing but the tone is there.
      const double toneEnergy = 2 * (sine * sine + cosine * cosine) / count;
      EXPECT_NEAR(std::sqrt(2 * energy / count), 10000 / 32768.0, 0.002);
      // What isn't the tone must hold less than a millionth of the energy.
      EXPECT_LT(10 * std::log10((energy - toneEnergy) / energy), -60);
    }
    AudioConverterDispose(converter);
  }
}

// 480 frames at 48000 need 320 at 32000. Two reads bring 154, the third fails, and its status must
// come back with no frames, though some input had arrived.
TEST(AudioConverterTest, PassesTheInputsErrorOn) {
  const auto source = shorts(32000, 1), destination = floats(48000, 1);
  AudioConverterRef converter;
  ASSERT_EQ(AudioConverterNew(&source, &destination, &converter), 0);
  Tone tone{.channels = 1, .rate = 32000, .limit = 100};
  float samples[480];
  AudioBufferList list = {1, {{1, sizeof samples, samples}}};
  UInt32 packets = 480;
  EXPECT_EQ(AudioConverterFillComplexBuffer(converter, Tone::read, &tone, &packets, &list, nullptr), 1);
  EXPECT_EQ(packets, 0u);
  AudioConverterDispose(converter);
}

// A procedure that plays what it hears, stands still for ten cycles after the first, and ends itself.
struct Echo {
  AudioDeviceID device = 0;
  // Kept here so that the procedure can stop and destroy itself.
  AudioDeviceIOProcID id = nullptr;
  int cycles = 0;
  std::promise<void> done;

  static OSStatus run(AudioObjectID device, const AudioTimeStamp*, const AudioBufferList* input,
                      const AudioTimeStamp*, AudioBufferList* output, const AudioTimeStamp*, void* client) {
    Echo& echo = *static_cast<Echo*>(client);
    // Needs as many output channels as input channels, since the input's length is used for both.
    std::memcpy(output->mBuffers[0].mData, input->mBuffers[0].mData, input->mBuffers[0].mDataByteSize);
    // Ten cycles of 480 frames at 48000, which take 10 ms each.
    if (++echo.cycles == 1) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    if (echo.cycles == 20) {
      // Runs inside the cycle that stop would wait for. The cycle's lock is recursive, so the
      // device's own thread gets through.
      AudioDeviceStop(device, echo.id);
      AudioDeviceDestroyIOProcID(device, echo.id);
      echo.done.set_value();
    }
    return 0;
  }
};

TEST(AudioHardwareTest, AListenerMayWaitForAThreadThatAddsAndRemovesAnother) {
  static constexpr AudioObjectPropertyAddress kDevices = {kAudioHardwarePropertyDevices,
                                                          kAudioObjectPropertyScopeGlobal, 0};
  // Static, because a lambda must capture nothing to become a plain function pointer, and this one
  // has to name itself.
  static AudioObjectPropertyListenerProc listener;
  listener = [](AudioObjectID system, UInt32, const AudioObjectPropertyAddress*, void* runs) {
    // The listener blocks until another thread has gone through both calls, so the test would hang
    // if notify held the hardware lock meanwhile. The null client makes this a separate
    // registration, which leaves the running one alone.
    std::async(std::launch::async, [system] {
      AudioObjectAddPropertyListener(system, &kDevices, listener, nullptr);
      AudioObjectRemovePropertyListener(system, &kDevices, listener, nullptr);
    }).wait();
    ++*static_cast<int*>(runs);
    // Removes itself while it runs, which works because the registration's mutex is recursive.
    return AudioObjectRemovePropertyListener(system, &kDevices, listener, runs);
  };
  int runs = 0;
  AudioObjectAddPropertyListener(kAudioObjectSystemObject, &kDevices, listener, &runs);
  // Plugging in notifies once, and the listener is gone before unplugging notifies again, hence
  // one run.
  simulated_audio::unplug(simulated_audio::plugIn({.isDrivenByHand = true}));
  EXPECT_EQ(runs, 1);
}

TEST(AudioHardwareTest, MovesSoundInRealTimeUntilItsProcedureEnds) {
  // Atomic because the loudspeaker counts on the device's thread.
  std::atomic<int> silent = 0, loud = 0;
  const AudioDeviceID device = simulated_audio::plugIn({
      .inputChannels = 1,
      .outputChannels = 1,
      .microphone = [](std::span<float> samples, uint64_t) { std::ranges::fill(samples, 0.5f); },
      .loudspeaker = [&](std::span<const float> samples,
                         uint64_t) { (samples[0] == 0.5f ? loud : silent) += 1; },
  });
  Echo echo;
  ASSERT_EQ(AudioDeviceCreateIOProcID(device, Echo::run, &echo, &echo.id), 0);
  const AudioObjectPropertyAddress size = {kAudioDevicePropertyBufferSize, kAudioDevicePropertyScopeOutput,
                                           0};
  // 1920 bytes, which are 480 frames of one float channel.
  const UInt32 bytes = 480 * sizeof(float);
  ASSERT_EQ(AudioObjectSetPropertyData(device, &size, 0, nullptr, sizeof bytes, &bytes), 0);
  const UInt64 start = AudioGetCurrentHostTime();
  ASSERT_EQ(AudioDeviceStart(device, echo.id), 0);
  echo.done.get_future().wait();
  // The twentieth cycle that runs is due at least 20 * 10 ms after the start. Host time is in
  // nanoseconds.
  EXPECT_GE(AudioGetCurrentHostTime() - start, 200'000'000u);
  // Joins the device's thread, so the last cycle has reached the loudspeaker, though the promise
  // was fulfilled before that.
  simulated_audio::unplug(device);
  EXPECT_EQ(loud, 20);
  // After the sleep, cycles that are more than 30 ms late skip the procedure and play silence:
  // about six of the ten that fell due.
  EXPECT_GE(silent, 5);  // hardware doesn't wait, and makes up for nothing
  // The device is looked up first, so the destroyed ID isn't touched.
  EXPECT_EQ(AudioDeviceStop(device, echo.id), kAudioHardwareBadDeviceError);
}

}  // namespace
