#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "chat_engine/chat_engine.h"
#include "profile/device_profile.h"
#include "voice_engine/test_engine.h"

namespace vocta::media {

struct SentPacket {
  std::vector<uint8_t> payload;
  uint32_t payloadType;
  int kind;
  uint32_t timestamp;
  uint16_t sequence;
};

// A media engine over a device that the test moves.
class EngineTest : public testing::Test, protected IAudioTransport {
 protected:
  // `settings` are the members of the profile's "audioEngine".
  void init(const std::string& settings,
            std::unique_ptr<VoctaRTC::AudioProcessing> nearEnd = VoctaRTC::AudioProcessing::Create(1)) {
    engine.reset();
    m_voice = std::make_unique<VoctaRTC::TestEngine>(std::move(nearEnd));
    profile::SetProfile((R"({"audioEngine":{)" + settings + "}}").c_str());
    engine.reset(new ChatEngine(factories));
    ASSERT_EQ(engine->init(nullptr), 0);
    engine->getAudioEngine()->registerTransport(this);
  }

  VoctaRTC::TestEngine& voice() { return *m_voice; }

  int sendPacket(const void* payload, uint16_t length, uint32_t payloadType, int kind, uint32_t timestamp,
                 uint16_t sequence) override {
    const auto* const bytes = static_cast<const uint8_t*>(payload);
    packets.push_back({{bytes, bytes + length}, payloadType, kind, timestamp, sequence});
    return 0;
  }

  std::vector<SentPacket> packets;
  ChatEngine::Factories factories{.voiceEngine = [this] {
    voice()->AddRef();
    return voice().get();
  }};
  util::AutoPtr<ChatEngine> engine;

 private:
  std::unique_ptr<VoctaRTC::TestEngine> m_voice;
};

}  // namespace vocta::media
