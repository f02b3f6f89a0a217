// What the voice engine does as it's told, where that takes more than a call.
#include <limits>

#include "chat_engine/application_mode.h"
#include "chat_engine/audio_engine_wrapper.h"
#include "chat_engine/log.h"
#include "profile/device_profile.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

// The device is added to what is there: whoever reads the setting gets the first choice, which modes replace.
template <class Value>
void noteDevice(void (JsonWrapper::*add)(const char*, Value), const char* key, Value device) {
  // The setter comes in as a member pointer, so `Value` follows it: an index goes in through
  // `setIntValue` and an id through `setStringValue`. Both use the same key, whose entries may
  // therefore be numbers or strings.
  const auto profile = profile::GetProfile();
  (profile->getObject("audioEngine", true).*add)(key, device);
}

}  // namespace

// --- Sound

int AudioEngineWrapper::setMuteOutput(bool mute) {
  // Nothing here remembers the wish. Without a voice engine the answer is still 0, and a mute
  // asked for before `init` has to be asked for again.
  if (m_voice) m_voice->base->SetMuteOutput(mute);
  log(kTraceInfo, "setMuteOutput, muted: %s", mute ? "true" : "false");
  return 0;
}

// --- Playing remote voices

int AudioEngineWrapper::setNetEQMaximumPlayoutDelay(int delayMs) {
  log(kTraceInfo, "setNetEQMaximumPlayoutDelay delay(%d)", delayMs);
  // Uid 0 goes to the same engine call that `setNetEQMaxPlayoutDelayWithUid` makes for one user,
  // so that method called with uid 0 does exactly this.
  return m_voice ? m_voice->base->SetNetEQMaximumPlayoutDelay(0, delayMs) : 0;
}

int AudioEngineWrapper::setNetEQMinimumPlayoutDelay(int delayMs) {
  log(kTraceInfo, "setNetEQMinimumPlayoutDelay delay(%d)", delayMs);
  return m_voice ? m_voice->base->SetNetEQMinimumPlayoutDelay(0, delayMs) : 0;
}

int AudioEngineWrapper::setNetEQMaxPlayoutDelayWithUid(uint32_t uid, int delayMs) {
  log(kTraceInfo, "setNetEQMaxPlayoutDelayWithUid delay(%d) uid %u", delayMs, uid);
  return m_voice ? m_voice->base->SetNetEQMaximumPlayoutDelay(uid, delayMs) : 0;
}

int AudioEngineWrapper::setNetEQMinPlayoutDelayWithUid(uint32_t uid, int delayMs) {
  log(kTraceInfo, "setNetEQMinPlayoutDelayWithUid delay(%d) uid %u", delayMs, uid);
  return m_voice ? m_voice->base->SetNetEQMinimumPlayoutDelay(uid, delayMs) : 0;
}

// In a live broadcast the voice waits for a picture that comes later.
int AudioEngineWrapper::setExternalJitterInfo(uint32_t uid, int audioJitterMs, int videoJitterMs,
                                              bool hasVideo) {
  if (!m_voice) return 0;
  // With live video, audio 80 and video 200 give 200, while video 60 leaves the 80, so the voice's
  // own delay is never shortened. The check against 0 matters when both are negative: -1 and -1
  // would pass the comparison, but the audio value is kept.
  const bool waits = profile::get(profile::kApplicationMode) == kLiveBroadcasting && hasVideo &&
                     videoJitterMs >= audioJitterMs && videoJitterMs >= 0;
  return m_voice->base->SetExternalJitterInfo(uid, waits ? videoJitterMs : audioJitterMs, hasVideo);
}

int AudioEngineWrapper::getPlayoutTS(uint32_t uid, int* timestamp) {
  uint32_t value = 0;
  // The answer is 1 in every case, and `*timestamp` is written only on success, so the caller must
  // give it a value beforehand to notice a failure. The upper half of the unsigned range comes out
  // negative: 4294967295 becomes -1.
  if (m_voice && m_voice->base->GetPlayoutTimestampNir(uid, value) == 0) *timestamp = static_cast<int>(value);
  return 1;
}

// --- Files that are played

int AudioEngineWrapper::startPlayoutNearendAudioFile(const char* file, int) {
  return m_voice ? m_voice->base->StartFileAsInput(file) : -1;
}

int AudioEngineWrapper::startPlayoutFarendAudioFile(const char* file, int cycles, bool send, bool replace) {
  if (!m_voice) return -1;
  // No cycles means nothing to play, which counts as success without asking the engine. The
  // missing voice engine is checked first, so 0 cycles before `init` still give -1.
  return cycles == 0 ? 0 : m_voice->base->StartRenderFarendAudioFile(file, cycles, send, replace);
}

// --- Tests of the devices. A call with sound refuses them, also one without a microphone. Both directions
// may be tested at once, so what the tests have set up stays until the next call.

int AudioEngineWrapper::beginDeviceTest(bool playout) {
  // `m_hasStreams` is asked rather than `m_isCalling`, since a call that failed to start may still
  // hold the devices until `stopCall`.
  if (!m_voice || m_hasStreams) return -1;
  // Set before `InitHWTest` and kept even if that fails, so that the next `beginCall` clears away
  // a half-made test with `TerminateTest`. The stop methods leave it set for the same reason.
  m_hasDeviceTest = true;
  return m_voice->base->InitHWTest(playout);
}

int AudioEngineWrapper::startMicrophoneTest(int reportInterval) {
  return beginDeviceTest(false) == 0 ? m_voice->base->StartTestSend(reportInterval) : -1;
}

int AudioEngineWrapper::stopMicrophoneTest() {
  if (!m_voice || m_hasStreams) return -1;
  m_voice->base->StopTestSend();
  return 0;
}

// Shares its whole path with `startDecodeRecording` and differs by the fixed rate. The two ways to
// stop differ only by the flag that `stopPlayoutTest` hands on.
int AudioEngineWrapper::startSpeakerTest(const char* file) { return startDecodeRecording(file, -1); }

int AudioEngineWrapper::stopSpeakerTest() { return stopPlayoutTest(false); }

int AudioEngineWrapper::startDecodeRecording(const char* file, int rate) {
  return beginDeviceTest(true) == 0 ? m_voice->base->StartTestPlayout(file, rate) : -1;
}

int AudioEngineWrapper::stopDecodeRecording() { return stopPlayoutTest(true); }

int AudioEngineWrapper::stopPlayoutTest(bool decoding) {
  if (!m_voice || m_hasStreams) return -1;
  m_voice->base->StopTestPlayout(decoding);
  return 0;
}

int AudioEngineWrapper::startRecordIntro(const char* file, int sampleRate, int interval) {
  if (const int error = beginDeviceTest(false)) {
    log(kTraceError, "AudioEngine startRecordIntro  failed, ret = %d", error);
    return error;
  }
  if (m_voice->base->StartRecordIntro(file, sampleRate, interval) != 0) return -1;
  // The recording runs on top of a microphone test. `interval` has gone to the recording, and the
  // test gets the largest int as its report interval, which puts its own reports practically out
  // of reach. `stopRecordIntro` ends both.
  return m_voice->base->StartTestSend(std::numeric_limits<int>::max());
}

int AudioEngineWrapper::stopRecordIntro() {
  if (!m_voice || m_hasStreams) return -1;
  m_voice->base->StopRecordIntro();
  m_voice->base->StopTestSend();
  return 0;
}

// --- Devices

// A running call goes on over the other device.
int AudioEngineWrapper::setAudioExternalDevice(bool enable) {
  // Read before the settings are overwritten; afterwards `enable` would always equal the stored
  // value and a running call would never restart. The settings are stored even without a voice
  // engine, so a later `init` finds them although this call answers -1.
  const bool wasExternal = profile::get(profile::kUseAudioExternalDevice);
  set(profile::kAudioSampleRate, enable ? 32000 : 0);
  set(profile::kUseAudioExternalDevice, enable);
  if (!m_voice) return -1;
  // Turning it on during a call that already uses the external device goes straight to the
  // hardware. Only a real change during a call is worth the gap in sound that a restart brings.
  return m_isCalling && enable != wasExternal ? restart() : m_voice->hardware->SetAudioExternalDevice(enable);
}

// A choice is noted only when it works, since each restart goes back to it.

int AudioEngineWrapper::setRecordingDevice(int index) {
  const int result = m_voice ? m_voice->hardware->SetRecordingDevice(index, kStereoBoth, m_hasDualMic) : -1;
  if (result != 0) return result;
  noteDevice(&JsonWrapper::setIntValue, "recordingDevice", index);
  // Assigning a whole new choice also empties the id, just as choosing by id puts the index back
  // to -1. So at most one of the two is ever set, and a reader can tell which way was used.
  m_chosenRecordingDevice = {.index = index};
  return 0;
}

int AudioEngineWrapper::setRecordingDevice(const char* id) {
  const bool usesBoth = m_hasDualMic && profile::get(profile::kBssOn);
  // A missing voice engine counts as error -1, so past this check `m_voice` is known to exist. The
  // id becomes a `std::string` further down and must not be null.
  if (const int error = m_voice ? m_voice->hardware->SetRecordingDevice(id, kStereoBoth, usesBoth) : -1)
    return error;
  noteDevice(&JsonWrapper::setStringValue, "recordingDevice", id);
  m_chosenRecordingDevice = {.id = id};
  m_voice->base->NotifyRecordingDevice(id);
  return 0;
}

int AudioEngineWrapper::setPlayoutDevice(int index) {
  const int result = m_voice ? m_voice->hardware->SetPlayoutDevice(index) : -1;
  if (result != 0) return result;
  noteDevice(&JsonWrapper::setIntValue, "playoutDevice", index);
  m_chosenPlayoutDevice = {.index = index};
  return 0;
}

int AudioEngineWrapper::setPlayoutDevice(const char* id) {
  if (const int error = m_voice ? m_voice->hardware->SetPlayoutDevice(id) : -1) return error;
  noteDevice(&JsonWrapper::setStringValue, "playoutDevice", id);
  m_chosenPlayoutDevice = {.id = id};
  m_voice->base->NotifyPlayoutDevice(id);
  return 0;
}

int AudioEngineWrapper::setSpeakerStatus(bool enable) {
  // `m_isCalling` is enough to know that `m_voice` exists: it turns true only in `beginCall`, and
  // `terminate` stops the call before it lets the engine go.
  return m_isCalling ? m_voice->hardware->SetLoudspeakerStatus(enable) : -1;
}

}  // namespace vocta::media
