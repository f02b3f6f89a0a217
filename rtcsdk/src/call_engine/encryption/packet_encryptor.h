#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>

#include "call_engine/encryption/packet_hook.h"
#include "common/queues/async_queue.h"
#include "plugin_manager/plugin_encryption.h"

namespace vocta::rtc {

class CallContext;

// Encrypts the media that leaves a call, and lets in only media encrypted with the same secret. A payload
// becomes, in network byte order:
//
//   [u32 server time in seconds][u16 packet number][u16 length][u16 sum of the bytes][ciphertext]
//
// The ciphertext has whole blocks of 16 bytes.
// Each medium and direction is worked on by a thread of its own.
class PacketEncryptor : public PacketHook {
 public:
  // Returns null when the call has no secret. Without a crypto library or a cipher no media passes: what was
  // to be encrypted never leaves in clear.
  static std::unique_ptr<PacketEncryptor> create(CallContext& context);

  // Packets carry the server's time: `offsetMs` is the server's clock less the steady one.
  void setServerClock(int64_t offsetMs) { m_serverOffsetMs = offsetMs; }

  int onAudioPacket(AudioLinkPacket& packet) override;
  int onVideoPacket(VideoLinkPacket& packet) override;

 private:
  static constexpr size_t kHeaderSize = 10;
  static constexpr size_t kBlockSize = 16;
  static constexpr size_t kBufferSize = 1442;

  // What one thread works with.
  struct Path {
    PluginEncryption::Cipher cipher;
    std::array<uint8_t, kBufferSize> buffer{};
  };

  PacketEncryptor(CallContext& context, const PluginEncryption* plugin, const PluginEncryption::Key& key);

  int process(LinkPacket& packet, Path& encryption, HookCounters& outgoing, Path& decryption,
              HookCounters& incoming);
  bool encrypt(LinkPacket& packet, Path& path) const;
  bool decrypt(LinkPacket& packet, Path& path);
  // Tells the application, unless it was told just before. Returns true when it was told now.
  bool reportFailure(const LinkPacket& packet);
  uint32_t serverSeconds(uint64_t localMs) const;

  const bool m_hasCipher;
  Path m_audioEncryption;
  Path m_audioDecryption;
  Path m_videoEncryption;
  Path m_videoDecryption;
  std::atomic<int64_t> m_serverOffsetMs = 0;
  std::atomic<uint64_t> m_lastReportMs = 0;
  async_queue<int> m_errors;  // to the engine thread
};

}  // namespace vocta::rtc
