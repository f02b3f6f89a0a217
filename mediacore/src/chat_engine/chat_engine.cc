/*
 * Builds the engines for voice and video from the factories, passes calls on to them and takes
 * them down again. The voice engine comes first, in init, because the video engine is built with
 * the sync object that the voice engine supplies. When two microphones are in use, initVideo
 * exchanges the voice engine before the video engine gets to see it. Parameters go through a
 * ChatEngineParameterHelper made for each call, so no state of theirs is kept here.
 */
#include "chat_engine/chat_engine.h"

#include <utility>

#include "chat_engine/chat_engine_parameter_helper.h"
#include "chat_engine/che_string.h"
#include "profile/device_profile.h"
#include "video_engine/participants/participant_manager.h"
#include "voice_engine/engine_event_data.h"

namespace vocta::media {

using profile::get;
using profile::set;

ChatEngine::ChatEngine(Factories factories) : m_factories(std::move(factories)) {
  if (!m_factories.streaming) return;
  m_streaming = m_factories.streaming(*this);
  m_streaming->enableLargeGroupCall(get(profile::kLargeGroupCallMode));
}

// Deletes the object itself, so the caller's pointer is dead afterwards. Terminating first takes
// the engines down in their proper order.
void ChatEngine::release() {
  terminate();
  delete this;
}

int ChatEngine::init(IChatEngineObserver* observer) {
  set(profile::kOriginalAudioSampleRate, get(profile::kAudioSampleRate));
  set(profile::kOriginalRecordingDevice, get(profile::kRecordingDevice));
  set(profile::kOriginalAudioMode, get(profile::kAudioMode));
  // Stored before createAudioEngine, which hands the observer to the new engine.
  m_observer = observer;
  if (!m_audioEngine) createAudioEngine();
  return m_audioEngine->init();
}

void ChatEngine::createAudioEngine() {
  m_audioEngine = std::make_unique<AudioEngineWrapper>(m_observer, m_factories.voiceEngine);
}

int ChatEngine::initVideo() {
  // Without a voice engine the exchange isn't reached, so calling this before init doesn't use up
  // the one try.
  if (!m_audioEngine || std::exchange(m_isVideoInitialized, true)) return -1;
  m_audioEngine->setEnableVideoInAudio();
  // Has to come before the video engine is made, for that one receives a pointer into the voice
  // engine.
  if (get(profile::kBssOn)) replaceAudioEngine();
  if (m_factories.videoEngine) {
    m_videoEngine = m_factories.videoEngine(m_observer, m_audioEngine->getVoEVideoSync());
  }
  if (!m_videoEngine) return -2;
  if (m_streaming) m_streaming->videoEngineWillStart();
  const int result = m_videoEngine->init();
  if (m_streaming) m_streaming->engineStarted();
  return result;
}

// Two microphones need a voice engine that was made for them. A call goes on.
void ChatEngine::replaceAudioEngine() {
  // The old engine lives to the end of this method, because its choices, its route and its mute
  // are still read after it has been terminated.
  const std::unique_ptr<AudioEngineWrapper> old = std::move(m_audioEngine);
  const bool wasInCall = old->isInCall();
  old->terminate();
  createAudioEngine();
  m_audioEngine->takeChoicesOf(*old);
  m_audioEngine->init();
  if (wasInCall) {
    m_audioEngine->startCall();
    m_audioEngine->setAudioOutputRouting(old->outputRouting());
  }
  if (old->isMuted()) m_audioEngine->setMuteStatus(true);
}

int ChatEngine::terminate() {
  if (m_streaming) m_streaming->willTerminate();
  // Video goes before voice, since it was given the voice engine's sync object.
  if (m_videoEngine) m_videoEngine->terminate();
  m_videoEngine.reset();
  m_audioEngine.reset();
  return 0;
}

int ChatEngine::stopCall() {
  gParticipantsManager.ForgetLastFrames();
  return m_audioEngine ? m_audioEngine->stopCall() : -1;
}

int ChatEngine::getEngineEvents(ChatEngineEventData& events) {
  events = CopyEngineEventData();
  return 0;
}

// --- Parameters

int ChatEngine::getParameters(const char* json, char* out, size_t* length) {
  return ChatEngineParameterHelper(*this).getParameters(json, out, length);
}

int ChatEngine::setBoolParameter(const char* key, bool value) {
  return ChatEngineParameterHelper(*this).setBoolParameter(key, value);
}

int ChatEngine::setIntParameter(const char* key, int value) {
  return ChatEngineParameterHelper(*this).setIntParameter(key, value);
}

int ChatEngine::setNumberParameter(const char* key, double value) {
  return ChatEngineParameterHelper(*this).setNumberParameter(key, value);
}

int ChatEngine::setStringParameter(const char* key, const char* value) {
  return ChatEngineParameterHelper(*this).setStringParameter(key, value);
}

int ChatEngine::setObjectParameter(const char* key, const char* value) {
  return ChatEngineParameterHelper(*this).setObjectParameter(key, value);
}

int ChatEngine::getParameter(const char* key, const char* arguments, util::AutoPtr<util::IString>& value) {
  std::string text;
  const int result = ChatEngineParameterHelper(*this).getParameter(key, arguments, text);
  // The text is handed over on success alone; after a failure the caller's value is left as it
  // was.
  if (result == 0) value.reset(new util::CheString(std::move(text)));
  return result;
}

}  // namespace vocta::media
