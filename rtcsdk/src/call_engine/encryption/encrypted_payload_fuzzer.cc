/*
 * Feeds arbitrary payloads to the decrypting side of a `PacketEncryptor`, and takes its first
 * examples from the encrypting side of the same class.
 */
#include "call_engine/encryption/packet_encryptor.h"
#include "common/system_info.h"
#include "context/call_context.h"
#include "rtc/rtc_engine_event_handler.h"
#include "rtc/rtc_engine_ex.h"
#include "testing/fuzzing/fuzzer.h"

// This fuzzer takes any bytes as the payload of a received packet of an encrypted call.
namespace vocta::rtc {
namespace {

class EncryptedCall {
 public:
  EncryptedCall() {
    m_context.start(getCachesDirectory(), "");
    // Must be set before `create`, which returns null without a key.
    m_call.parameters().session.encryptionMasterKey.set("S3cret");
    m_encryptor = PacketEncryptor::create(m_call);
  }

  FuzzInput encrypted(size_t size) {
    AudioLinkPacket packet;
    // Marks the packet as encrypted already, which skips the test for silence; otherwise the
    // payload of 3 bytes would stay in clear.
    packet.kind = 1;
    packet.payload.assign(size, 'v');
    m_encryptor->onAudioPacket(packet);
    return {packet.payload.begin(), packet.payload.end()};
  }

  void receive(std::string payload) {
    constexpr size_t kSeqPosition = 4;
    AudioLinkPacket packet;
    packet.uid = 7;
    packet.kind = 1;
    // The number that the payload expects: what has another one isn't looked at any further.
    if (payload.size() > kSeqPosition + 1) {
      // The bytes 0x12 and 0x34 give 0x1234. The inner casts keep a byte from 0x80 on from
      // becoming negative.
      packet.seq = static_cast<uint16_t>(static_cast<uint8_t>(payload[kSeqPosition]) << 8 |
                                         static_cast<uint8_t>(payload[kSeqPosition + 1]));
    }
    packet.payload = std::move(payload);
    m_encryptor->onAudioPacket(packet);
  }

 private:
  static CallServices services() {
    CallServices services;
    services.encryption = PluginEncryption::load;
    return services;
  }

  IRtcEngineEventHandler m_handler;
  // The handler stands before the context, the context before the call and the encryptor last, so
  // each outlives what uses it.
  RtcContext m_context{nullptr, {.eventHandler = &m_handler, .appId = "0123456789abcdef"}, services()};
  CallContext m_call{m_context, ""};
  std::unique_ptr<PacketEncryptor> m_encryptor;
};

}  // namespace
}  // namespace vocta::rtc

std::vector<FuzzInput> RealInputs() {
  vocta::rtc::EncryptedCall call;
  return {call.encrypted(3), call.encrypted(16), call.encrypted(100)};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Built once, since the setup is slow next to one input. The state of the encryptor therefore
  // carries over from input to input.
  static vocta::rtc::EncryptedCall call;
  call.receive({reinterpret_cast<const char*>(data), size});
  return 0;
}
