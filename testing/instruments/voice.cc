/*
 * Plays a party that talks and listens in 16-bit samples. The frame observer and the simulated
 * devices both end in speak(), which fills the outgoing sound, and hear(), which records the
 * incoming one; only the devices pass a start time. With a room, what is heard is played into it
 * and can come back as echo when speak() captures. m_lock guards the state that the audio
 * callbacks share with the public methods.
 */
#include "testing/instruments/voice.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace std::chrono_literals;

namespace {

double secondsOf(uint64_t hostTime) {
  return static_cast<double>(AudioConvertHostTimeToNanos(hostTime)) / 1e9;
}

}  // namespace

Voice::Voice(Sound speech, int hearingRate) : m_speech(std::move(speech)) {
  m_heard.sound.sampleRate = hearingRate;
  // A ring of two seconds: at 48000 Hz it has 96000 places, and second 3, which is sample 144000,
  // falls on place 48000.
  m_soundOnItsWay.resize(2 * hearingRate);
}

// A device runs one more cycle after its stop.
Voice::~Voice() { unplugDevices(); }

void Voice::plugInDevices() {
  simulated_audio::Device microphone{.name = "Microphone", .inputChannels = 1};
  microphone.sampleRate = speakingRate();
  microphone.microphone = [this](std::span<float> samples, uint64_t hostTime) {
    std::vector<int16_t> sound(samples.size());
    speak(sound, secondsOf(hostTime));
    std::transform(sound.begin(), sound.end(), samples.begin(),
                   [](int16_t sample) { return sample / 32768.0f; });
  };
  m_devices.push_back(simulated_audio::plugIn(std::move(microphone)));

  simulated_audio::Device loudspeaker{.name = "Loudspeaker", .outputChannels = 1};
  loudspeaker.sampleRate = hearingRate();
  loudspeaker.loudspeaker = [this](std::span<const float> samples, uint64_t hostTime) {
    std::vector<int16_t> sound(samples.size());
    std::transform(samples.begin(), samples.end(), sound.begin(), [](float sample) {
      return static_cast<int16_t>(std::clamp(sample, -1.0f, 1.0f) * 32767);
    });
    hear(sound, secondsOf(hostTime));
  };
  m_devices.push_back(simulated_audio::plugIn(std::move(loudspeaker)));
}

void Voice::unplugDevices() {
  for (const AudioDeviceID device : std::exchange(m_devices, {})) simulated_audio::unplug(device);
}

void Voice::enterRoom(std::optional<double> echoLossDb, std::optional<double> noiseDbfs) {
  std::lock_guard lock(m_lock);
  m_room.emplace(sounds::Room::Settings{speakingRate(), hearingRate(), echoLossDb, noiseDbfs});
}

void Voice::startToSpeak() {
  std::lock_guard lock(m_lock);
  m_isSpeaking = true;
  m_turnStart = m_heard.sound.samples.size();
}

void Voice::stopSpeaking() {
  std::lock_guard lock(m_lock);
  m_isSpeaking = false;
  m_turnEnd = m_heard.sound.samples.size();
}

OwnEcho Voice::ownEcho(double roundTripMs) {
  std::lock_guard lock(m_lock);
  // What was said isn't stored but follows from the count: sample i is that of the speech at i
  // modulo its length.
  Sound said{.sampleRate = speakingRate(), .samples = std::vector<int16_t>(m_position)};
  for (size_t i = 0; i < m_position; ++i) said.samples[i] = m_speech.samples[i % m_speech.samples.size()];
  return measureOwnEcho(said, m_heard.sound, m_turnStart, m_turnEnd, roundTripMs);
}

std::vector<CallClock::time_point> Voice::takeTimesOfPieces() {
  std::lock_guard lock(m_lock);
  return std::exchange(m_timesOfPieces, {});
}

Recording Voice::heard() {
  std::lock_guard lock(m_lock);
  return m_heard;
}

double Voice::levelOfLastSecond() {
  std::lock_guard lock(m_lock);
  const std::span<const int16_t> all = m_heard.sound.samples;
  return levelOf(all.last(std::min<size_t>(all.size(), hearingRate())));
}

void Voice::forgetAllButLastSecond() {
  std::lock_guard lock(m_lock);
  std::vector<int16_t>& samples = m_heard.sound.samples;
  if (std::ssize(samples) > hearingRate()) samples.erase(samples.begin(), samples.end() - hearingRate());
  // Block starts count from the old front of the samples, so they can't outlive the erased part.
  m_heard.blocks.clear();
  m_timesOfPieces.clear();
}

bool Voice::onCapturedAudioFrame(AudioFrame& frame) {
  speak({frame.buffer, static_cast<size_t>(frame.samples)});
  return true;
}

bool Voice::onPlayedAudioFrame(AudioFrame& frame) {
  hear({frame.buffer, static_cast<size_t>(frame.samples)});
  return true;
}

void Voice::speak(std::span<int16_t> sound, std::optional<double> start) {
  std::lock_guard lock(m_lock);
  // Overwrites whatever the engine captured, so outside a turn the sound is silent but for the
  // room.
  std::ranges::fill(sound, 0);
  if (m_isSpeaking) say(sound);
  if (!m_room) return;
  // Without a start time hear() has already played its sound into the room.
  if (start) {
    const double length = static_cast<double>(sound.size()) / speakingRate();
    m_room->Play(takeSoundBetween(*start, *start + length));
  }
  m_room->Capture(sound);
}

// Runs under the lock that speak() holds. The position goes on across calls and pauses, so pieces
// keep their length wherever blocks end.
void Voice::say(std::span<int16_t> sound) {
  const size_t pieceLength = speakingRate() * kPieceOfSpeech / 1s;
  const CallClock::time_point now = CallClock::now();
  for (size_t i = 0; i < sound.size(); ++i, ++m_position) {
    // A piece can begin inside a block: at 16000 Hz, sample 80 is said 5 ms after the first.
    if (m_position % pieceLength == 0)
      m_timesOfPieces.push_back(now + CallClock::duration(1s) * i / speakingRate());
    sound[i] = m_speech.samples[m_position % m_speech.samples.size()];
  }
}

void Voice::hear(std::span<const int16_t> sound, std::optional<double> start) {
  std::lock_guard lock(m_lock);
  std::vector<int16_t>& samples = m_heard.sound.samples;
  m_heard.blocks.push_back({samples.size(), CallClock::now()});
  samples.insert(samples.end(), sound.begin(), sound.end());
  if (start) {
    // The two devices call independently, so the sound is filed by its time, for
    // takeSoundBetween() to fetch.
    for (size_t at = sampleAt(*start); const int16_t sample : sound)
      m_soundOnItsWay[at++ % m_soundOnItsWay.size()] = sample;
  } else if (m_room) {
    m_room->Play(sound);
  }
}

size_t Voice::sampleAt(double seconds) const { return std::llround(seconds * hearingRate()); }

std::vector<int16_t> Voice::takeSoundBetween(double start, double end) {
  // Both ends are rounded, not the length, so blocks that adjoin in time leave no sample out and
  // take none twice. A microphone block of 10 ms takes 160 samples at 16000 Hz.
  std::vector<int16_t> sound(sampleAt(end) - sampleAt(start));
  // Each place is cleared, or it could sound again two seconds later.
  for (size_t at = sampleAt(start); auto& sample : sound)
    sample = std::exchange(m_soundOnItsWay[at++ % m_soundOnItsWay.size()], 0);
  return sound;
}
