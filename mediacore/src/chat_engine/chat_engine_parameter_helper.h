#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "chat_engine/chat_engine.h"
#include "mediacore/parameter_key.h"

namespace VoctaRTC {
class JsonWrapper;
}

namespace vocta::media {

// Null for a key that can't be set.
const ParameterKey* findParameterKey(std::string_view key);

// Carries out one "che." parameter: it changes the live profile, or tells the voice or video engine. Results
// are those of IChatEngine; -1 for a key of the voice engine before there is one.
class ChatEngineParameterHelper {
 public:
  explicit ChatEngineParameterHelper(ChatEngine& engine)
      : m_audio(engine.getAudioEngine()), m_video(engine.getVideoEngine()) {}

  int setBoolParameter(const char* key, bool value);
  int setIntParameter(const char* key, int value);
  int setNumberParameter(const char* key, double value);
  int setStringParameter(const char* key, const char* value);
  int setObjectParameter(const char* key, const char* value);

  // The answer is the JSON text of one value.
  int getParameter(const char* key, const char* arguments, std::string& answer);
  int getParameters(const char* query, char* out, size_t* length);

 private:
  int applyMediaEngineMode(const char* text);
  int getCameraParameter(const VoctaRTC::JsonWrapper& query, char* out, size_t* length);

  AudioEngineWrapper* const m_audio;
  VideoEngine* const m_video;
};

}  // namespace vocta::media
