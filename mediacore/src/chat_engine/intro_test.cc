// An intro, from the keys that an application sets to the microphone and the loudspeaker.
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <future>
#include <memory>

#include "mediacore/entries.h"
#include "platform/simulated_audio.h"
#include "testing/codec_checks/codec_checks.h"
#include "testing/sounds/sounds.h"
#include "voice_engine/test_engine.h"

namespace vocta::media {
namespace {

constexpr int kRate = 48000;
constexpr int kPitchHz = 200;
constexpr auto kPatience = std::chrono::seconds(60);

// Says a vowel for a second, and listens for it.
class Speaker {
 public:
  Speaker()
      : m_device(
            simulated_audio::plugIn({.inputChannels = 1,
                                     .outputChannels = 1,
                                     .microphone = [this](auto samples, uint64_t) { say(samples); },
                                     .loudspeaker = [this](auto samples, uint64_t) { hear(samples); }})) {}
  ~Speaker() { simulated_audio::unplug(m_device); }

  bool hasSpoken() { return m_spoken.get_future().wait_for(kPatience) == std::future_status::ready; }
  bool hasHeardItself() { return m_recognised.get_future().wait_for(kPatience) == std::future_status::ready; }

 private:
  void say(std::span<float> samples) {
    for (float& sample : samples) {
      sample = static_cast<float>(m_vowel[m_said % m_vowel.size()]) / 32768;
      if (++m_said == kRate) m_spoken.set_value();
    }
  }

  void hear(std::span<const float> samples) {
    if (m_isRecognised) return;
    for (const float sample : samples) m_heard.push_back(static_cast<int16_t>(sample * 32767));
    if (m_heard.size() < kRate / 25) return;
    constexpr int kLag = kRate / kPitchHz;
    m_isRecognised = sounds::Level(m_heard) > 300 && codec_checks::Periodicity(m_heard, kLag) > 0.9 &&
                     codec_checks::Periodicity(m_heard, kLag / 2) < 0;
    m_heard.clear();
    if (m_isRecognised) m_recognised.set_value();
  }

  const codec_checks::Signal m_vowel = sounds::Vowel(kRate / kPitchHz, kPitchHz, kRate);
  size_t m_said = 0;
  std::promise<void> m_spoken;
  codec_checks::Signal m_heard;
  bool m_isRecognised = false;
  std::promise<void> m_recognised;
  const AudioDeviceID m_device;
};

TEST(IntroTest, IsRecordedAndPlayedBack) {
  Speaker speaker;
  const VoctaRTC::TestFile file("intro.pcm");
  util::AutoPtr<IChatEngine> engine(createChatEngine(nullptr));
  ASSERT_EQ(engine->init(nullptr), 0);

  ASSERT_EQ(engine->setStringParameter("che.audio.start_record_intro", file.path()), 0);
  ASSERT_TRUE(speaker.hasSpoken());
  ASSERT_EQ(engine->setBoolParameter("che.audio.stop_record_intro", true), 0);
  EXPECT_EQ(std::filesystem::file_size(file.path()) % 120, 0u);

  ASSERT_EQ(engine->setStringParameter("che.audio.start_playout_intro", file.path()), 0);
  EXPECT_TRUE(speaker.hasHeardItself());
  EXPECT_EQ(engine->setBoolParameter("che.audio.stop_playout_intro", true), 0);
}

}  // namespace
}  // namespace vocta::media
