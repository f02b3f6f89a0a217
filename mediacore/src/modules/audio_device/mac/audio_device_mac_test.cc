/*
 * These tests run AudioDeviceMac against simulated hardware and judge it by the sound that comes
 * out at either end. A transport stands in for the engine, supplying a 1 kHz tone and keeping what
 * was recorded, while a simulated device does the same on the hardware's side. Gaps and repeats
 * then show as energy outside the tone. The engine's threads run in real time, so results are
 * mostly polled for with WaitUntil, and whatever those threads share with the test is locked or
 * atomic. A second transport plays numbered blocks instead, to measure delay.
 */
#include "modules/audio_device/mac/audio_device_mac.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <numbers>
#include <string>
#include <vector>

#include "platform/simulated_audio.h"
#include "platform/simulated_desktop.h"
#include "platform/simulated_host.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr double kTwoPi = 2 * std::numbers::pi;

// Writes the same value to all channels of a frame and moves position on by one per frame, so that
// successive calls join without a jump in phase.
void SetTone(float* samples, size_t frames, size_t channels, double rate, int64_t& position) {
  for (size_t i = 0; i < frames; ++i, ++position) {
    const double value = 0.5 * std::sin(kTwoPi * 1000 * static_cast<double>(position) / rate);
    std::fill_n(samples + i * channels, channels, static_cast<float>(value));
  }
}

// How far all that is not the 1 kHz tone lies below it, in dB. A single gap or repeated sample shows.
double ToneClarityDb(const std::vector<float>& mono, double rate) {
  double sine = 0, cosine = 0, energy = 0;
  for (size_t i = 0; i < mono.size(); ++i) {
    const double phase = kTwoPi * 1000 * static_cast<double>(i) / rate;
    sine += mono[i] * std::sin(phase);
    cosine += mono[i] * std::cos(phase);
    energy += mono[i] * mono[i];
  }
  const double tone = 2 * (sine * sine + cosine * cosine) / static_cast<double>(mono.size());
  // The floor keeps a perfect tone from dividing by zero. Silence gives minus infinity and so
  // fails every comparison with 50 dB.
  return 10 * std::log10(tone / std::max(energy - tone, 1e-12));
}

// Plays a tone, keeps what is recorded.
class ToneTransport final : public AudioTransport {
 public:
  int32_t RecordedDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t, uint8_t channels,
                                  uint32_t rate, uint32_t, int32_t, uint32_t mic_level, bool key_pressed,
                                  uint32_t& new_mic_level) override {
    std::scoped_lock hold(lock_);
    // Only the first channel is kept, so sizes of recorded count frames and not samples of all
    // channels.
    for (uint32_t i = 0; i < frames; ++i) recorded.push_back(samples[i * channels] / 32768.0f);
    last_mic_level = mic_level;
    // Counts the blocks that came with a key press, not the presses themselves.
    keys += key_pressed;
    new_mic_level = wanted_mic_level;
    return 0;
  }
  int32_t NeedMorePlayData(uint32_t frames, uint8_t, uint8_t channels, uint32_t rate, int16_t* samples,
                           uint32_t& written) override {
    std::vector<float> tone(frames * channels);
    SetTone(tone.data(), frames, channels, rate, position_);
    for (size_t i = 0; i < tone.size(); ++i) samples[i] = static_cast<int16_t>(std::lround(tone[i] * 32767));
    written = frames;
    // Says how far the engine has asked ahead: position_ counts frames, so 640 of them at 32000 Hz
    // are 0.02 seconds.
    supplied_seconds = static_cast<double>(position_) / rate;
    return 0;
  }
  int32_t LoopbackDataIsAvailable(const int16_t*, uint32_t, uint8_t, uint8_t, uint32_t) override {
    return -1;
  }

  // Returns a copy, because the engine may be adding to the vector while the test examines it.
  std::vector<float> Recorded() {
    std::scoped_lock hold(lock_);
    return recorded;
  }

  std::vector<float> recorded;
  std::atomic<uint32_t> last_mic_level = 0;
  std::atomic<uint32_t> wanted_mic_level = 0;
  std::atomic<int> keys = 0;
  std::atomic<double> supplied_seconds = 0;

 private:
  std::mutex lock_;
  int64_t position_ = 0;
};

// A simulated device whose microphone hears a tone and whose loudspeaker keeps what it plays.
class ToneDevice {
 public:
  explicit ToneDevice(uint32_t inputs, uint32_t outputs, double rate = 48000, std::string name = "Tone",
                      bool by_hand = false)
      : id(simulated_audio::plugIn({
            .name = std::move(name),
            .sampleRate = rate,
            .inputChannels = inputs,
            .outputChannels = outputs,
            .isDrivenByHand = by_hand,
            .microphone =
                [this, inputs, rate](std::span<float> samples, uint64_t) {
                  // The tone is continued from where the last cycle ended, with position_ counting
                  // frames whatever the number of inputs.
                  SetTone(samples.data(), samples.size() / inputs, inputs, rate, position_);
                },
            .loudspeaker =
                [this](std::span<const float> samples, uint64_t) {
                  std::scoped_lock hold(lock_);
                  played_.insert(played_.end(), samples.begin(), samples.end());
                },
        })) {}
  // Unplugging happens in the body, while the members that the two callbacks use still exist.
  ~ToneDevice() { simulated_audio::unplug(id); }

  std::vector<float> Played() {
    std::scoped_lock hold(lock_);
    return played_;
  }
  // Counts frames per channel, so dividing by the rate gives the time the hardware has run.
  int64_t captured() const { return position_; }
  // The loudest sample on one side of a stereo loudspeaker.
  float Loudest(size_t channel) {
    std::scoped_lock hold(lock_);
    float loudest = 0;
    // The samples are interleaved in pairs: 0 picks the left side and 1 the right.
    for (size_t i = channel; i < played_.size(); i += 2) loudest = std::max(loudest, played_[i]);
    return loudest;
  }

 private:
  std::mutex lock_;
  std::vector<float> played_;
  int64_t position_ = 0;

 public:
  // Declared last so that it is initialized last: plugIn() hands out callbacks that use the lock
  // and both other members, which must be constructed by then.
  const AudioDeviceID id;
};

// Asks every 10 ms for up to a minute. The limit is taken from the steady clock, so it also runs
// out in a test that has put a fake clock into TickTime.
bool WaitUntil(const std::function<bool()>& condition) {
  const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (std::chrono::steady_clock::now() < limit) {
    if (condition()) return true;
    SleepMs(10);
  }
  return false;
}

// Whether the last 50 ms hold the tone and nothing else, though the hardware's buffers are shorter. A busy
// machine makes gaps of its own, so this is waited for.
bool EndsWithTheTone(const std::vector<float>& signal, double rate, size_t channels = 1, size_t channel = 0) {
  // At 44100 Hz this is 2205 frames, 50 whole periods of the tone, as ToneClarityDb needs. A
  // signal that is still shorter counts as not yet good.
  const size_t length = static_cast<size_t>(rate / 20) * channels;
  if (signal.size() < length) return false;
  std::vector<float> end;
  for (size_t i = signal.size() - length + channel; i < signal.size(); i += channels)
    end.push_back(signal[i]);
  // 50 dB means that all else together has at most a 100000th of the tone's energy.
  return ToneClarityDb(end, rate) > 50;
}

class AudioDeviceMacTest : public testing::Test {
 protected:
  AudioDeviceMacTest() {
    buffer_.RegisterAudioCallback(&transport_);
    device_.AttachAudioBuffer(&buffer_);
  }
  // The clock is shared by the whole process, so a fake one must not last into the next test.
  ~AudioDeviceMacTest() override {
    TickTime::UseRealClock();
    host::simulateModel("");
  }

  // Both directions are initialized before either starts. On one device the recording then takes
  // over the procedure made for playing, and joins it when it is already running. A failed
  // assertion leaves only this helper, not the test that called it.
  void Run(uint16_t playout_index, uint16_t recording_index) {
    ASSERT_EQ(device_.Init(), 0);
    ASSERT_EQ(device_.SetPlayoutDevice(playout_index), 0);
    ASSERT_EQ(device_.SetRecordingDevice(recording_index), 0);
    ASSERT_EQ(device_.InitPlayout(), 0);
    ASSERT_EQ(device_.InitRecording(), 0);
    ASSERT_EQ(device_.StartPlayout(), 0);
    ASSERT_EQ(device_.StartRecording(), 0);
  }

  ToneTransport transport_;
  AudioDeviceBuffer buffer_;
  // Declared last and so destroyed first, before the buffer and the transport that its threads may
  // still be calling.
  AudioDeviceMac device_{1};
};

TEST_F(AudioDeviceMacTest, ListsTheDefaultDeviceFirst) {
  char name[AudioDeviceModule::kMaxDeviceNameSize];
  char id[AudioDeviceModule::kMaxDeviceNameSize];
  EXPECT_EQ(device_.PlayoutDevices(), 0);
  EXPECT_EQ(device_.SetPlayoutDevice(uint16_t{0}), -1);

  ToneDevice speakers(0, 2, 48000, "Speakers");
  ToneDevice headset(1, 2, 48000, "Headset");
  ToneDevice microphone(1, 0, 48000, "Microphone");
  simulated_audio::change(kAudioObjectSystemObject,
                          {kAudioHardwarePropertyDefaultOutputDevice, kAudioObjectPropertyScopeGlobal, 0},
                          headset.id);
  // The microphone has no outputs and isn't counted. The headset appears just once, as the default
  // at 0, which leaves 1 for the speakers.
  EXPECT_EQ(device_.PlayoutDevices(), 2);
  EXPECT_EQ(device_.PlayoutDeviceName(0, name, id), 0);
  EXPECT_STREQ(name, "default (Headset)");
  // The ID is the device's number in decimal, and the same text selects the device below.
  EXPECT_EQ(id, std::to_string(headset.id));
  EXPECT_EQ(device_.PlayoutDeviceName(1, name, nullptr), 0);
  EXPECT_STREQ(name, "Speakers");

  EXPECT_EQ(device_.SetPlayoutDevice(uint16_t{2}), -1);
  EXPECT_EQ(device_.SetPlayoutDevice(""), -1);
  EXPECT_EQ(device_.SetPlayoutDevice(std::to_string(speakers.id).c_str()), 0);
  EXPECT_EQ(device_.CurrentPlayoutDevice(name), 0);
  EXPECT_STREQ(name, "Speakers");
}

TEST_F(AudioDeviceMacTest, KeepsTheChosenDeviceWhileOthersComeAndGo) {
  ToneDevice standard(1, 1, 48000, "Standard");
  auto unplugged = std::make_unique<ToneDevice>(1, 1, 48000, "Unplugged");
  auto chosen = std::make_unique<ToneDevice>(1, 1, 48000, "Chosen");
  ToneDevice last(1, 1, 48000, "Last");
  ASSERT_EQ(device_.Init(), 0);
  // The list is the default, Unplugged, Chosen, Last, so 2 means Chosen. Once Unplugged has gone,
  // 2 would be Last: the choice must hold to the device and not to the index.
  ASSERT_EQ(device_.SetPlayoutDevice(uint16_t{2}), 0);
  unplugged.reset();
  char name[AudioDeviceModule::kMaxDeviceNameSize];
  EXPECT_EQ(device_.CurrentPlayoutDevice(name), 0);
  EXPECT_STREQ(name, "Chosen");
  ASSERT_EQ(device_.InitPlayout(), 0);
  ASSERT_EQ(device_.StartPlayout(), 0);
  EXPECT_TRUE(WaitUntil([&] { return !chosen->Played().empty(); }));
  device_.StopPlayout();

  // With the chosen device gone, the selection falls back to the default.
  chosen.reset();
  EXPECT_EQ(device_.CurrentPlayoutDevice(name), 0);
  EXPECT_STREQ(name, "default (Standard)");
}

// The hardware moves on only when the engine's threads have done their part, so any gap is the engine's.
TEST_F(AudioDeviceMacTest, PlaysAndRecordsWithoutAGap) {
  constexpr double kRate = 44100;
  constexpr double kHalfABlock = 0.005;  // a block is in place once the one after it is asked for
  ToneDevice hardware(1, 1, kRate, "Tone", /*by_hand=*/true);
  Run(0, 0);
  // A first guess, replaced below by the length of the cycle that the hardware really ran.
  double cycle_seconds = 0.01;
  for (double now = 0; now < 1.3;) {
    ASSERT_TRUE(WaitUntil([&] {
      // Before the first cycle the engine must have been asked for more than 0 + 0.01 + 0.005
      // seconds, which takes two blocks of 10 ms. Recording may lag by 30 ms: the bound is
      // negative at first, and at 1.03 seconds it asks for 32000 samples.
      return transport_.supplied_seconds > now + cycle_seconds + kHalfABlock &&
             transport_.Recorded().size() >= (now - 0.03) * 32000;
    })) << now;
    simulated_audio::runCycle(hardware.id);
    // The microphone has been asked for exactly what the cycle took, so the difference from the
    // time before is the cycle's length.
    cycle_seconds = hardware.captured() / kRate - now;
    now += cycle_seconds;
  }
  // The start-up is left out: of at least 1.3 seconds only the last one is judged, which is 1000
  // whole periods.
  const auto last_second = [](const std::vector<float>& all, int rate) {
    return std::vector(all.end() - rate, all.end());
  };
  EXPECT_GT(ToneClarityDb(last_second(hardware.Played(), kRate), kRate), 50);
  EXPECT_GT(ToneClarityDb(last_second(transport_.Recorded(), 32000), 32000), 50);
  device_.StopPlayout();
  device_.StopRecording();
  EXPECT_EQ(device_.Terminate(), 0);
}

TEST_F(AudioDeviceMacTest, RunsInRealTimeWithLittleDelay) {
  struct Case {
    const char* name;
    double rate;
    bool is_one_device;
    uint16_t buffer_ms;
  };
  for (const Case& at : {Case{"one device", 48000, true, 20}, {"two devices", 44100, false, 100}}) {
    SCOPED_TRACE(at.name);
    // As one device this has the inputs too and is the default for both directions. Without inputs
    // it leaves recording to the second device, with a procedure of its own.
    ToneDevice first(at.is_one_device ? 2 : 0, 2, at.rate);
    ToneDevice second(1, 0, at.rate);
    // The vector is cleared without its lock, which is possible because no stream is running here.
    transport_.recorded.clear();
    // This has to come before Run(), as InitPlayout reads the length when it opens the stream.
    device_.SetPlayoutBuffer(AudioDeviceModule::kFixedBufferSize, at.buffer_ms);
    Run(0, 0);
    EXPECT_TRUE(WaitUntil([&] {
      const std::vector<float> played = first.Played();
      return EndsWithTheTone(played, at.rate, 2, 0) && EndsWithTheTone(played, at.rate, 2, 1);
    }));
    EXPECT_TRUE(WaitUntil([&] { return EndsWithTheTone(transport_.Recorded(), 32000); }));
    EXPECT_TRUE(WaitUntil([&] {
      uint16_t playout_ms, recording_ms;
      device_.PlayoutDelay(playout_ms);
      device_.RecordingDelay(recording_ms);
      // Allows two buffers and 20 ms more: 60 ms for a buffer of 20 ms, 220 ms for one of 100 ms.
      return playout_ms <= 2 * at.buffer_ms + 20 && recording_ms <= 50;
    }));

    // One direction goes on without the other.
    const size_t recorded = transport_.Recorded().size();
    EXPECT_EQ(device_.StopPlayout(), 0);
    // 3200 samples are another 100 ms, more than a block that was already on its way when playing
    // stopped. On the shared device this shows that its procedure went on.
    EXPECT_TRUE(WaitUntil([&] { return transport_.Recorded().size() > recorded + 3200; }));
    EXPECT_EQ(device_.StopRecording(), 0);
    EXPECT_EQ(device_.Terminate(), 0);
  }
}

TEST_F(AudioDeviceMacTest, SurvivesTheRemovalOfItsDevices) {
  ToneDevice remaining(1, 1);
  {
    // The inner scope unplugs the device while both streams are running on it.
    ToneDevice removed(2, 2);
    Run(1, 1);
    EXPECT_TRUE(WaitUntil([&] { return !transport_.Recorded().empty(); }));
  }
  EXPECT_TRUE(device_.RecordingError());
  EXPECT_TRUE(device_.PlayoutError());
  device_.ClearRecordingError();
  // Plugging in another device brings a new notification about the list. The removed device must
  // not raise its error a second time.
  ToneDevice unrelated(1, 1);
  EXPECT_FALSE(device_.RecordingError());

  EXPECT_EQ(device_.StopRecording(), 0);
  EXPECT_EQ(device_.StopPlayout(), 0);
  // No device is chosen again: the removal has cleared the selection, so this opens the default,
  // which is the one remaining.
  ASSERT_EQ(device_.InitRecording(), 0);
  ASSERT_EQ(device_.StartRecording(), 0);
  const size_t recorded = transport_.Recorded().size();
  EXPECT_TRUE(WaitUntil([&] { return transport_.Recorded().size() > recorded; }));
}

TEST_F(AudioDeviceMacTest, FollowsAChangeOfTheFormat) {
  ToneDevice device(2, 2);
  Run(0, 0);
  // 9600 samples are 100 ms of stereo at 48000 Hz, so the old format was truly in use.
  EXPECT_TRUE(WaitUntil([&] { return device.Played().size() > 9600; }));
  // The device keeps its 2 inputs but has 1 output from now on, at twice the rate.
  simulated_audio::changeFormat(device.id, 96000, 2, 1);
  const size_t before = transport_.Recorded().size();
  const size_t played = device.Played().size();
  // Nothing waits here, so the conversion must have been renewed by the time changeFormat()
  // returns.
  EXPECT_EQ(buffer_.PlayoutChannels(), 1);
  // The count was taken after the change, so these are mono samples: 48000 of them are half a
  // second at 96000 Hz.
  EXPECT_TRUE(WaitUntil([&] { return device.Played().size() > played + 96000 / 2; }));
  EXPECT_TRUE(WaitUntil([&] { return EndsWithTheTone(device.Played(), 96000); }));
  EXPECT_TRUE(WaitUntil([&] { return transport_.Recorded().size() > before + 32000; }));
}

// The device does what a wireless headset does when its microphone is opened. Its buffer keeps its frames,
// and so grows longer.
TEST_F(AudioDeviceMacTest, PlaysWithoutAGapAfterTheRateFalls) {
  ToneDevice device(1, 1);
  Run(0, 0);
  // At a third of the rate an unchanged number of frames lasts three times as long, which the
  // render ring has to bear until the buffer is set anew.
  simulated_audio::changeFormat(device.id, 16000, 1, 1);
  const size_t played = device.Played().size();
  EXPECT_TRUE(WaitUntil([&] { return device.Played().size() > played + 16000 / 2; }));
  EXPECT_TRUE(WaitUntil([&] { return EndsWithTheTone(device.Played(), 16000); }));
}

TEST_F(AudioDeviceMacTest, PlaysWithoutAGapWhereTheBufferCannotBeShort) {
  ToneDevice loudspeaker(0, 1);
  ToneDevice microphone(1, 0);
  // The least buffer is 4096 frames, about 85 ms at 48000 Hz. It is set before Run(), because the
  // range is read while the stream opens.
  simulated_audio::change(loudspeaker.id,
                          {kAudioDevicePropertyBufferSizeRange, kAudioDevicePropertyScopeOutput, 0},
                          AudioValueRange{4096 * sizeof(float), 8192 * sizeof(float)});
  Run(0, 0);
  EXPECT_TRUE(WaitUntil([&] { return EndsWithTheTone(loudspeaker.Played(), 48000); }));
}

// Plays numbered blocks, and hears in each sample when that was recorded.
class DelayTransport final : public AudioTransport {
 public:
  // Pairs the time carried by a recorded block with the number of the block that will be played
  // next, and with the delay the engine was told for the two.
  struct Block {
    int recorded_ms;
    int16_t next_played;
    int delay_ms;
  };

  int32_t RecordedDataIsAvailable(const int16_t* samples, uint32_t, uint8_t, uint8_t, uint32_t,
                                  uint32_t total_delay_ms, int32_t, uint32_t, bool, uint32_t&) override {
    std::scoped_lock hold(lock);
    recorded.push_back({samples[0], next_played, static_cast<int>(total_delay_ms)});
    return 0;
  }
  int32_t NeedMorePlayData(uint32_t frames, uint8_t, uint8_t, uint32_t, int16_t* samples,
                           uint32_t& written) override {
    std::scoped_lock hold(lock);
    // Fills one sample per frame, which is enough as the devices in this test have a single
    // channel.
    std::fill_n(samples, frames, next_played++);
    written = frames;
    return 0;
  }
  int32_t LoopbackDataIsAvailable(const int16_t*, uint32_t, uint8_t, uint8_t, uint32_t) override {
    return -1;
  }

  std::mutex lock;
  std::vector<Block> recorded;
  // Starts at 1 so that silence, which is 0, can't pass for a block.
  int16_t next_played = 1;
};

// The echo canceller looks for the echo where these tell it to.

TEST_F(AudioDeviceMacTest, KnowsHowLongAnEchoTakes) {
  constexpr int kRate = 32000;  // the engine's, so that each sample arrives as it was
  struct Case {
    int buffer_ms, latency_ms;
  };
  for (const Case& at : {Case{20, 0}, Case{20, 100}, Case{128, 0}}) {
    SCOPED_TRACE(testing::Message() << at.buffer_ms << " + " << at.latency_ms << " ms");
    DelayTransport transport;
    buffer_.RegisterAudioCallback(&transport);
    const auto start = static_cast<int64_t>(AudioGetCurrentHostTime());
    // Times count from the start of the case, because a 16-bit sample can carry no more than 32767
    // ms. Sample 320 of a buffer lies 10 ms after its beginning.
    const auto ms_at = [start](uint64_t host_time, size_t sample) {
      return static_cast<int>((static_cast<int64_t>(host_time) - start) / 1'000'000 + sample * 1000 / kRate);
    };
    const auto plug_in = [&](UInt32 scope, simulated_audio::Device device) {
      device.sampleRate = kRate;
      device.latencyFrames = at.latency_ms * kRate / 1000;
      const AudioDeviceID id = simulated_audio::plugIn(std::move(device));
      // The range forces the hardware's buffer to at least this length: 20 ms are 640 frames or
      // 2560 bytes, 128 ms are 4096 frames or 16384 bytes.
      const double least_bytes = at.buffer_ms * kRate / 1000 * sizeof(float);
      simulated_audio::change(id, {kAudioDevicePropertyBufferSizeRange, scope, 0},
                              AudioValueRange{least_bytes, 2 * least_bytes});
      return id;
    };
    std::map<int16_t, int> sounds_at_ms;
    const AudioDeviceID loudspeaker =
        plug_in(kAudioDevicePropertyScopeOutput,
                {.outputChannels = 1, .loudspeaker = [&](std::span<const float> samples, uint64_t host_time) {
                   // The transport's lock guards the map as well, so that the condition below sees
                   // both at one moment. Since emplace() doesn't overwrite, each number keeps the
                   // time of its first sample.
                   std::scoped_lock hold(transport.lock);
                   for (size_t i = 0; i < samples.size(); ++i)
                     sounds_at_ms.emplace(std::lround(samples[i] * 32768), ms_at(host_time, i));
                 }});
    const AudioDeviceID microphone =
        plug_in(kAudioDevicePropertyScopeInput,
                {.inputChannels = 1, .microphone = [&](std::span<float> samples, uint64_t host_time) {
                   // Dividing by 32768 lets the conversion to 16 bits give back the whole number
                   // of milliseconds.
                   for (size_t i = 0; i < samples.size(); ++i) samples[i] = ms_at(host_time, i) / 32768.0f;
                 }});
    Run(0, 0);
    // The engine may be given more to play while a recorded block is on its way to it, so not all are exact.
    EXPECT_TRUE(WaitUntil([&] {
      std::scoped_lock hold(transport.lock);
      int known = 0, exact = 0;
      for (const DelayTransport::Block& block : transport.recorded) {
        const auto sounds = sounds_at_ms.find(block.next_played);
        // A block that was supplied but hasn't sounded yet can't be compared and is left for a
        // later poll.
        if (sounds == sounds_at_ms.end()) continue;
        ++known;
        // If a block was recorded at 500 ms and the next one played sounds at 560 ms, the delay
        // told must be 58 to 62 ms.
        exact += std::abs(sounds->second - block.recorded_ms - block.delay_ms) <= 2;
      }
      return known > 50 && exact > known / 2;
    }));
    // Both streams must end before the local transport and the map go, as the callbacks use them.
    device_.StopPlayout();
    device_.StopRecording();
    EXPECT_EQ(device_.Terminate(), 0);
    simulated_audio::unplug(loudspeaker);
    simulated_audio::unplug(microphone);
  }
}

TEST_F(AudioDeviceMacTest, CountsEachLatencyOnce) {
  ToneDevice wireless(0, 1);
  const AudioStreamID stream = wireless.id;  // the simulated device is its own stream
  simulated_audio::change(wireless.id, {kAudioDevicePropertyLatency, kAudioDevicePropertyScopeOutput, 0},
                          UInt32{4800});
  simulated_audio::change(wireless.id, {kAudioDevicePropertyStreams, kAudioDevicePropertyScopeOutput, 0},
                          stream);
  simulated_audio::change(stream, {kAudioStreamPropertyLatency, kAudioObjectPropertyScopeGlobal, 0},
                          UInt32{480});
  ASSERT_EQ(device_.Init(), 0);
  ASSERT_EQ(device_.SetPlayoutDevice(uint16_t{0}), 0);
  ASSERT_EQ(device_.InitPlayout(), 0);
  uint16_t delay_ms;
  device_.PlayoutDelay(delay_ms);
  // 4800 + 480 frames at 48000 Hz are 110 ms. The stream was never started, so no buffered sound
  // adds to the latency.
  EXPECT_EQ(delay_ms, 110);
}

TEST_F(AudioDeviceMacTest, PlaysOnTheRightOfALaptopsOwnSpeakers) {
  // The clock stands still, so all changes of the source below fall into the same millisecond.
  TickTime::UseFakeClock(100'000);
  host::simulateModel("MacBookPro11,3");
  ToneDevice device(1, 2);
  const AudioObjectPropertyAddress source = {kAudioDevicePropertyDataSource, kAudioDevicePropertyScopeOutput,
                                             0};
  simulated_audio::change(device.id, source, UInt32{'ispk'});
  Run(0, 0);
  RoutingMode mode;
  // The first mode is reported although the source hasn't changed since the start. Asking takes
  // the report away, so the second call finds none.
  EXPECT_TRUE(device_.DataSourceChange(mode));
  EXPECT_EQ(mode, kRoutingSpeakerphone);
  EXPECT_FALSE(device_.DataSourceChange(mode));
  EXPECT_TRUE(WaitUntil([&] { return device.Loudest(1) > 0.4; }));
  // Exactly 0, not just quiet: nothing of the tone may reach the left side.
  EXPECT_EQ(device.Loudest(0), 0);

  simulated_audio::change(device.id, source, UInt32{1});  // headphones
  EXPECT_TRUE(device_.DataSourceChange(mode));
  EXPECT_EQ(mode, kRoutingHeadset);
  simulated_audio::change(device.id, source, UInt32{'ispk'});
  // No time has passed since the headphones were reported, so this change falls within the minimum
  // interval and isn't.
  EXPECT_FALSE(device_.DataSourceChange(mode));

  // A headset has no sources to choose from, and both ears.
  ToneDevice headset(0, 2);
  ASSERT_EQ(device_.StopPlayout(), 0);
  ASSERT_EQ(device_.SetPlayoutDevice(uint16_t{1}), 0);
  // Opening the stream ends the panning that was on for the laptop's speakers. Otherwise the left
  // ear would stay silent.
  ASSERT_EQ(device_.InitPlayout(), 0);
  ASSERT_EQ(device_.StartPlayout(), 0);
  EXPECT_TRUE(WaitUntil([&] { return headset.Loudest(1) > 0.4; }));
  EXPECT_GT(headset.Loudest(0), 0.4);
}

TEST_F(AudioDeviceMacTest, LetsTheTransportSteerTheMicrophone) {
  ToneDevice device(1, 1);
  device_.SetAGC(true);
  transport_.wanted_mic_level = 100;
  // The key is already down when recording starts and stays down until the level has been read
  // back.
  simulated_desktop::pressKey(4, true);
  Run(0, 0);
  EXPECT_TRUE(WaitUntil([&] { return transport_.last_mic_level == 100; }));  // read again after a second
  // Holding a key counts once: one block reports it, and the blocks after it don't.
  EXPECT_EQ(transport_.keys, 1);
  simulated_desktop::pressKey(4, false);

  // One without a volume is fully open, whatever the last one's level was.
  ToneDevice headset(1, 0);
  // Without this property there is no level to read or set. The transport still asks for 100, yet
  // the level it is given must be 255.
  simulated_audio::remove(headset.id, {kAudioDevicePropertyVolumeScalar, kAudioDevicePropertyScopeInput, 0});
  ASSERT_EQ(device_.StopRecording(), 0);
  ASSERT_EQ(device_.SetRecordingDevice(uint16_t{1}), 0);
  ASSERT_EQ(device_.InitRecording(), 0);
  ASSERT_EQ(device_.StartRecording(), 0);
  EXPECT_TRUE(WaitUntil([&] { return transport_.last_mic_level == 255; }));
}

}  // namespace
}  // namespace VoctaRTC
