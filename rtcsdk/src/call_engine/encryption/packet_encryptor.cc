/*
 * Encrypts outgoing and decrypts incoming media packets in place. `create` derives the key, and
 * the constructor makes one cipher for each direction of audio and video. Both packet hooks end in
 * `process`, which picks the direction and returns 0 for a packet that is ready and 1 for one that
 * isn't. An encrypted payload is a clear header with time, sequence number, length and checksum,
 * followed by whole cipher blocks; `decrypt` checks the header against the packet and the
 * decrypted text.
 */
#include "call_engine/encryption/packet_encryptor.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "network/network_engine.h"
#include "plugin_manager/plugin_manager.h"

namespace vocta::rtc {
namespace {

void writeBig(uint8_t* to, uint32_t value, int bytes) {
  // Highest byte first: 0x1234 in two bytes becomes 0x12, 0x34. Higher bits that don't fit are
  // dropped.
  for (int i = 0; i < bytes; ++i) to[i] = static_cast<uint8_t>(value >> (8 * (bytes - 1 - i)));
}

uint32_t readBig(const uint8_t* from, int bytes) {
  uint32_t value = 0;
  for (int i = 0; i < bytes; ++i) value = value << 8 | from[i];
  return value;
}

std::span<const uint8_t> bytesOf(const std::string& text) {
  // Only a view: it ends when the string is changed or resized.
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

uint16_t sumOf(const std::string& text) {
  const auto bytes = bytesOf(text);
  // The sum wraps at 65536: 300 bytes of 255 make 76500, which is kept as 10964.
  return static_cast<uint16_t>(std::accumulate(bytes.begin(), bytes.end(), 0u));
}

// Returns false for empty frames and comfort noise. A voice packet has three bytes of header; where it has
// several frames, each stands behind its length.
bool holdsCodedSound(const AudioLinkPacket& packet) {
  constexpr size_t kVoiceHeaderSize = 3;
  constexpr int kComfortNoiseTypes[] = {13, 98, 99};
  constexpr int kRedundancyType = 127;
  const auto bytes = bytesOf(packet.payload);
  const int type = packet.payloadType & 0x7f;
  // Also guards the read of the third byte below.
  if (bytes.size() <= kVoiceHeaderSize || std::ranges::count(kComfortNoiseTypes, type)) return false;
  // The upper half of the third byte decides: 0x20 gives 2, so lengths are expected, and if all
  // bytes behind the header are zero, the frames are empty. Without lengths, any byte behind the
  // header counts as sound.
  const bool hasLengths = type != kRedundancyType && bytes[2] >> 4 > 1;
  return !hasLengths || std::ranges::any_of(bytes.subspan(kVoiceHeaderSize), std::identity());
}

}  // namespace

std::unique_ptr<PacketEncryptor> PacketEncryptor::create(CallContext& context) {
  const SessionParameters& settings = context.parameters().session;
  // Null means a call without encryption. If there is a key but no plugin, an encryptor is still
  // made; it turns packets down instead of letting sound out in clear.
  if (settings.encryptionMasterKey.empty()) return nullptr;
  const PluginManager* plugins = context.engineContext().pluginManager();
  const PluginEncryption* plugin = plugins ? plugins->encryption() : nullptr;
  const std::string& mode = settings.encryptionMode();
  PluginEncryption::Key key;
  if (plugin) {
    // Both ends must agree on the mode and on all three parts of this text. The channel name
    // therefore has to be set in the session before `create` is called.
    key = plugin->generateKeyAndIv(
        mode.empty() ? "aes-128-xts" : mode.c_str(),
        context.engineContext().appId() + context.session().channelName + settings.encryptionMasterKey());
  }
  return std::unique_ptr<PacketEncryptor>(new PacketEncryptor(context, plugin, key));
}

PacketEncryptor::PacketEncryptor(CallContext& context, const PluginEncryption* plugin,
                                 const PluginEncryption::Key& key)
    : m_hasCipher(key.cipher != nullptr),
      m_errors(context.engineContext().networkEngine().eventBase(), EventPriority::kAudioTask,
               [&context](int& error) { context.engineContext().eventNotifier().onError(error, nullptr); }) {
  if (!m_hasCipher) return;
  using Direction = PluginEncryption::Direction;
  // Every path has its own cipher and buffer, so audio and video don't overwrite each other's
  // text.
  for (Path* path : {&m_audioEncryption, &m_videoEncryption}) {
    path->cipher = plugin->createCipher(key, Direction::kEncrypt);
  }
  for (Path* path : {&m_audioDecryption, &m_videoDecryption}) {
    path->cipher = plugin->createCipher(key, Direction::kDecrypt);
  }
}

int PacketEncryptor::onAudioPacket(AudioLinkPacket& packet) {
  // Silence travels in clear, and anybody could have written it.
  if (!packet.kind) {
    if (!holdsCodedSound(packet)) return 0;
    // Sound that arrives in clear is turned down, though the call is encrypted and silence may
    // pass. Outgoing sound is marked and goes on to the cipher.
    if (isIncoming(packet)) return 1;
    packet.kind = 1;
  }
  return process(packet, m_audioEncryption, outgoingAudio, m_audioDecryption, incomingAudio);
}

int PacketEncryptor::onVideoPacket(VideoLinkPacket& packet) {
  // Video has no exception for silence: each packet goes through the cipher.
  return process(packet, m_videoEncryption, outgoingVideo, m_videoDecryption, incomingVideo);
}

int PacketEncryptor::process(LinkPacket& packet, Path& encryption, HookCounters& outgoing, Path& decryption,
                             HookCounters& incoming) {
  if (!m_hasCipher) return 1;
  const bool isReceived = isIncoming(packet);
  // An outgoing packet is timed from its creation, a received one from here.
  const uint64_t startMs = isReceived ? steadyMs() : packet.createTimeMs;
  const bool ok = isReceived ? decrypt(packet, decryption) : encrypt(packet, encryption);
  (isReceived ? incoming : outgoing).count(ok, startMs);
  return ok ? 0 : 1;
}

bool PacketEncryptor::encrypt(LinkPacket& packet, Path& path) const {
  const size_t length = packet.payload.size();
  // Rounding up adds less than one block, so this leaves room for the padded text.
  if (length + kHeaderSize + kBlockSize > kBufferSize) return false;
  const uint16_t sum = sumOf(packet.payload);
  // If a block has 16 bytes, 20 become 32, and 32 stay 32.
  const size_t padded = (length + kBlockSize - 1) / kBlockSize * kBlockSize;
  uint8_t* text = path.buffer.data();
  // The clear text moves to the buffer first, because the payload is resized and then receives the
  // header and the ciphertext.
  std::memcpy(text, packet.payload.data(), length);
  std::memset(text + length, 0, padded - length);

  packet.payload.resize(kHeaderSize + padded);
  packet.length = static_cast<uint32_t>(packet.payload.size());
  auto* header = reinterpret_cast<uint8_t*>(packet.payload.data());
  writeBig(header, serverSeconds(packet.createTimeMs), 4);
  writeBig(header + 4, packet.seq, 2);
  // The length without padding, by which the receiver cuts off the zeros.
  writeBig(header + 6, static_cast<uint32_t>(length), 2);
  writeBig(header + 8, sum, 2);
  const size_t written = path.cipher.process({text, padded}, header + kHeaderSize);
  // An empty payload pads to 0 bytes and counts as a failure. On failure the payload is already
  // overwritten, so the packet can't be sent as it was.
  if (written == padded && written) return true;
  log(kLogError, "packet encrypt error: roundup_length/encrypt_length: %d/%d", static_cast<int>(padded),
      static_cast<int>(written));
  return false;
}

bool PacketEncryptor::decrypt(LinkPacket& packet, Path& path) {
  const auto received = bytesOf(packet.payload);
  // There must be at least one block behind the header, and no partial one.
  if (received.size() <= kHeaderSize || (received.size() - kHeaderSize) % kBlockSize) {
    reportFailure(packet);
    return false;
  }
  const std::span<const uint8_t> ciphertext = received.subspan(kHeaderSize);
  const uint32_t seconds = readBig(received.data(), 4);
  const uint32_t seq = readBig(received.data() + 4, 2);
  const uint32_t length = readBig(received.data() + 6, 2);
  const uint32_t sum = readBig(received.data() + 8, 2);
  // Checked before any decryption. The time in the header decides nothing and only goes to the
  // log.
  if (seq != packet.seq) {
    if (reportFailure(packet)) {
      log(kLogError, "packet decrypt error: verify failed, seq: %d %d, server ts: %u %u",
          static_cast<int>(seq), packet.seq, seconds, serverSeconds(steadyMs()));
    }
    return false;
  }
  // The first test protects the buffer that the cipher writes to, the second keeps `assign` below
  // from reading beyond the decrypted text.
  if (ciphertext.size() > path.buffer.size() || length > ciphertext.size()) {
    reportFailure(packet);
    return false;
  }
  const size_t written = path.cipher.process(ciphertext, path.buffer.data());
  if (written != ciphertext.size()) {
    if (reportFailure(packet)) {
      log(kLogInfo, "packet decrypt error: len0/len1: %d %d", static_cast<int>(ciphertext.size()),
          static_cast<int>(written));
    }
    return false;
  }
  // Taken now, because `received` looks into the payload that the next line replaces.
  const int receivedSize = static_cast<int>(received.size());
  packet.payload.assign(reinterpret_cast<const char*>(path.buffer.data()), length);
  packet.length = length;
  const uint16_t actualSum = sumOf(packet.payload);
  // The padding is cut off before, as the sender's sum doesn't include it. On a mismatch the
  // payload already holds the wrongly decrypted text.
  if (actualSum == sum) return true;
  if (reportFailure(packet)) {
    log(kLogInfo, "packet decrypt error: packet %d len %d len0/len1 %d/%d checksum exp/act %u/%u", packet.seq,
        static_cast<int>(packet.payload.size()), static_cast<int>(length), receivedSize, sum, actualSum);
  }
  return false;
}

bool PacketEncryptor::reportFailure(const LinkPacket& packet) {
  constexpr uint64_t kReportIntervalMs = 2000;
  // Audio and video share this limit: after a report at 10000 the next can come at 12000. Callers
  // use the result to keep their log lines to the same pace.
  if (packet.receiveTimeMs < m_lastReportMs + kReportIntervalMs) return false;
  m_lastReportMs = packet.receiveTimeMs;
  m_errors.push(kErrorDecrypt);
  return true;
}

uint32_t PacketEncryptor::serverSeconds(uint64_t localMs) const {
  // Added as signed numbers, since the offset may be negative: 5500 with an offset of -2000 gives
  // 3 seconds.
  return static_cast<uint32_t>((static_cast<int64_t>(localMs) + m_serverOffsetMs) / 1000);
}

}  // namespace vocta::rtc
