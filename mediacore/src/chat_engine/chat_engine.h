/*
 * Declares the engine that an application holds, with the voice and video engines it owns and the
 * factories they come from. The voice engine exists from init to terminate, the video engine from
 * initVideo to terminate, and outside that time calls are answered with -1, false or a null
 * pointer. The object ends through release and not through delete.
 */
#pragma once

#include <functional>
#include <memory>

#include "chat_engine/audio_engine_wrapper.h"
#include "mediacore/i_chat_engine.h"
#include "video_engine/group_conf_streaming.h"
#include "video_engine/video_engine.h"

namespace vocta::media {

// Owns the engines for voice and video and hands settings to them.
class ChatEngine final : public IChatEngine {
 public:
  using VideoEngineFactory =
      std::function<std::unique_ptr<VideoEngine>(IChatEngineObserver*, VoctaRTC::VoEVideoSync*)>;
  // Where the engines come from. A test of the voice alone leaves out the last two.
  struct Factories {
    AudioEngineWrapper::VoiceEngineFactory voiceEngine = [] { return VoctaRTC::AudioEngine::Create(); };
    VideoEngineFactory videoEngine = {};
    // An empty factory is allowed: the constructor then goes without streaming, and without one
    // for video initVideo returns -2.
    std::function<std::unique_ptr<GroupConfStreaming>(ChatEngine&)> streaming = {};
  };
  explicit ChatEngine(Factories factories);

  void release() override;
  int init(IChatEngineObserver* observer) override;
  int initVideo() override;
  int terminate() override;
  int startCall() override { return m_audioEngine ? m_audioEngine->startCall() : -1; }
  int stopCall() override;
  bool isCalling() override { return m_audioEngine && m_audioEngine->isCalling(); }

  // Not supported: returns -1.
  int setParameters(const char* json) override { return -1; }
  int getParameters(const char* json, char* out, size_t* length) override;
  // Not to be kept across initVideo, which may replace the engine and delete this one.
  AudioEngineWrapper* getAudioEngine() override { return m_audioEngine.get(); }
  VideoEngine* getVideoEngine() override { return m_videoEngine.get(); }
  int getEngineEvents(ChatEngineEventData& events) override;
  int setBoolParameter(const char* key, bool value) override;
  int setIntParameter(const char* key, int value) override;
  int setNumberParameter(const char* key, double value) override;
  int setStringParameter(const char* key, const char* value) override;
  int setObjectParameter(const char* key, const char* value) override;
  int getParameter(const char* key, const char* arguments, util::AutoPtr<util::IString>& value) override;

 private:
  // Private, so that nobody can delete the engine past release, which terminates it first.
  ~ChatEngine() = default;

  void createAudioEngine();
  void replaceAudioEngine();

  const Factories m_factories;
  bool m_isVideoInitialized = false;  // also after a failure, for there is only one try
  // Not owned. It is passed on to both engines, so it has to outlive them.
  IChatEngineObserver* m_observer = nullptr;
  std::unique_ptr<AudioEngineWrapper> m_audioEngine;
  std::unique_ptr<VideoEngine> m_videoEngine;
  std::unique_ptr<GroupConfStreaming> m_streaming;
};

}  // namespace vocta::media
