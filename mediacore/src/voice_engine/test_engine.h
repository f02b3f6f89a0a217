#pragma once

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <numbers>
#include <string>
#include <utility>
#include <vector>

#include "modules/audio_device/audio_device_dummy.h"
#include "modules/audio_device/audio_device_module_impl.h"
#include "voice_engine/audio_engine_impl.h"

namespace VoctaRTC {

// A device with a loudspeaker and a microphone, both mono, that the test moves 10 ms at a time.
class TestDevice final : public AudioDeviceDummy {
 public:
  static constexpr uint32_t kSampleRateHz = 48000;
  static constexpr uint32_t kBlock = kSampleRateHz / 100;
  using Block = std::vector<int16_t>;

  void Capture(const Block& block) {
    buffer_->SetCurrentMicLevel(microphone_volume);
    buffer_->SetRecordedBuffer(block.data(), kBlock);
    buffer_->DeliverRecordedData();
  }
  Block Play() {
    Block block(kBlock);
    buffer_->RequestPlayoutData(kBlock);
    buffer_->GetPlayoutData(block.data());
    return block;
  }
  uint32_t WantedMicrophoneVolume() const { return buffer_->NewMicLevel(); }

  void AttachAudioBuffer(AudioDeviceBuffer* buffer) override { buffer_ = buffer; }
  int32_t Init() override {
    buffer_->SetRecordingSampleRate(kSampleRateHz);
    buffer_->SetPlayoutSampleRate(kSampleRateHz);
    buffer_->SetRecordingChannels(1);
    buffer_->SetPlayoutChannels(1);
    return init_result;
  }

  int32_t SetPlayoutDevice(uint16_t index) override {
    playout_device = index;
    return 0;
  }
  int32_t SetRecordingDevice(uint16_t index) override {
    recording_device = index;
    return 0;
  }
  int32_t SetPlayoutDevice(const char* id) override { return Choose(id, playout_device); }
  int32_t SetRecordingDevice(const char* id) override { return Choose(id, recording_device); }
  int32_t CurrentRecordingDevice(char* name) override {
    std::snprintf(name, AudioDeviceModule::kMaxDeviceNameSize, "%d", recording_device);
    return 0;
  }
  int32_t InitPlayout() override { return 0; }
  int32_t InitRecording() override { return 0; }
  int32_t StartPlayout() override {
    playing = true;
    return 0;
  }
  int32_t StopPlayout() override {
    playing = false;
    return 0;
  }
  bool Playing() const override { return playing; }
  int32_t StartRecording() override {
    recording = recording_result == 0;
    ++recording_starts;
    return recording_result;
  }
  int32_t StopRecording() override {
    recording = false;
    return 0;
  }
  bool Recording() const override { return recording; }
  int32_t SetAGC(bool enable) override {
    agc = enable;
    return 0;
  }

  int32_t SetSpeakerVolume(uint32_t volume) override {
    speaker_volume = volume;
    return 0;
  }
  int32_t SpeakerVolume(uint32_t& volume) const override {
    volume = speaker_volume;
    return 0;
  }
  int32_t MaxSpeakerVolume(uint32_t& volume) const override {
    volume = 100;
    return 0;
  }
  int32_t SetMicrophoneVolume(uint32_t volume) override {
    microphone_volume = volume;
    return 0;
  }
  int32_t MicrophoneVolume(uint32_t& volume) const override {
    volume = microphone_volume;
    return 0;
  }
  int32_t MaxMicrophoneVolume(uint32_t& volume) const override {
    volume = 100;
    return 0;
  }
  int32_t PlayoutDelay(uint16_t& delay_ms) const override {
    delay_ms = playout_delay_ms;
    return 0;
  }

  // Answers question 1 with the state, and any other with its value.
  int32_t SoundDeviceControl(uint32_t code, void*, uint32_t, void* out, uint32_t*) override {
    if (state == 0) return -1;
    std::memcpy(out, code == 1 ? &state : &state_value, sizeof(state));
    return 0;
  }

  int32_t init_result = 0;
  int32_t recording_result = 0;
  int32_t state = 0;
  int32_t state_value = 0;
  uint16_t playout_device = 99;
  uint16_t recording_device = 99;
  bool playing = false;
  bool recording = false;
  int recording_starts = 0;
  bool agc = false;
  uint32_t speaker_volume = 50;
  uint32_t microphone_volume = 50;
  uint16_t playout_delay_ms = 0;

  // The one device that has an id.
  static constexpr char kHeadsetId[] = "headset";
  static constexpr uint16_t kHeadset = 5;

 private:
  static int32_t Choose(const std::string& id, uint16_t& device) {
    if (id != kHeadsetId) return -1;
    device = kHeadset;
    return 0;
  }

  AudioDeviceBuffer* buffer_ = nullptr;
};

// A voice engine over a test device.
class TestEngine {
 public:
  explicit TestEngine(std::unique_ptr<AudioProcessing> near_end = AudioProcessing::Create(1),
                      const G7221cCodec* intro_codec = nullptr) {
    VoiceModules modules = VoiceModules::Create(1);
    modules.near_end = std::move(near_end);
    modules.intro_codec = intro_codec;
    auto* const module = new Module(device_);
    module->AddRef();
    modules.device.reset(module);
    engine_ = new AudioEngineImpl(1, std::move(modules));
    engine_->AddRef();
  }
  ~TestEngine() { engine_->Release(); }

  AudioEngineImpl* operator->() { return engine_; }
  AudioEngine* get() { return engine_; }
  TestDevice& device() { return *device_; }
  int LastError() { return engine_->base.LastError(); }

 private:
  class Module final : public AudioDeviceModuleImpl {
   public:
    explicit Module(TestDevice* device)
        : AudioDeviceModuleImpl(
              1, {std::make_unique<AudioDeviceUtilityDummy>(), std::unique_ptr<AudioDeviceGeneric>(device)}) {
    }
    int32_t AddRef() override { return ++references_; }
    int32_t Release() override {
      const int32_t left = --references_;
      if (left == 0) delete this;
      return left;
    }

   private:
    int32_t references_ = 0;
  };

  TestDevice* const device_ = new TestDevice;
  AudioEngineImpl* engine_;
};

// A file's name that no other test uses. The file goes with it.
class TestFile {
 public:
  explicit TestFile(const char* name)
      : path_(std::filesystem::temp_directory_path() / (std::to_string(getpid()) + "." + name)) {}
  ~TestFile() { std::filesystem::remove(path_); }
  const char* path() const { return path_.c_str(); }

 private:
  const std::filesystem::path path_;
};

// The `index`-th 10 ms of a tone.
inline TestDevice::Block Tone(double hz, int index, double amplitude = 10000) {
  TestDevice::Block block(TestDevice::kBlock);
  for (uint32_t i = 0; i < TestDevice::kBlock; ++i) {
    const double time = (index * TestDevice::kBlock + i) / double{TestDevice::kSampleRateHz};
    block[i] = static_cast<int16_t>(std::lround(amplitude * std::sin(2 * std::numbers::pi * hz * time)));
  }
  return block;
}

// How much of a signal is a tone, 0 to 1: the mean over windows of 50 ms, so that its phase may change.
inline double ShareOfTone(const std::vector<int16_t>& signal, double hz, int sample_rate_hz) {
  const size_t window = sample_rate_hz / 20;
  double sum = 0;
  int windows = 0;
  for (size_t start = 0; start + window <= signal.size(); start += window, ++windows) {
    double sine = 0;
    double cosine = 0;
    double energy = 1;
    for (size_t i = start; i < start + window; ++i) {
      const double phase = 2 * std::numbers::pi * hz * static_cast<double>(i) / sample_rate_hz;
      const double sample = signal[i];
      sine += sample * std::sin(phase);
      cosine += sample * std::cos(phase);
      energy += sample * sample;
    }
    sum += 2 * (sine * sine + cosine * cosine) / (energy * static_cast<double>(window));
  }
  return windows > 0 ? sum / windows : 0;
}

}  // namespace VoctaRTC
