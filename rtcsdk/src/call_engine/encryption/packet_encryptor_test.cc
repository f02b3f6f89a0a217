/*
 * Sends audio and video packets through a PacketEncryptor built on a test call, and checks what
 * comes out. A packet without a uid takes the outgoing way and is encrypted in place; a copy that
 * has been given a uid takes the incoming way and is decrypted, so one encryptor plays both sides.
 * Secret and mode are set before create(), and a test that changes either creates the encryptor
 * again. The last test gives packets to the PacketObserverAdapter instead, the other hook that
 * changes or drops packets.
 */
#include "call_engine/encryption/packet_encryptor.h"

#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include "call_engine/encryption/packet_observer_adapter.h"
#include "common/system_info.h"
#include "context/call_context.h"
#include "context/test_context.h"
#include "network/test_loop.h"
#include "rtc/packet_observer.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;

// Crypto comes in through this loader alone: with default services, as in WithoutCryptoTest, the
// encryptor finds no library.
CallServices withCrypto() {
  CallServices services;
  services.encryption = PluginEncryption::load;
  return services;
}

// The channel name and the secret both enter the key, so they are set before create(). Without a
// secret, create() would return null and the tests would have nothing to call.
class PacketEncryptorTest : public testing::Test {
 protected:
  explicit PacketEncryptorTest(CallServices services = withCrypto()) : context(std::move(services)) {
    context->start(getCachesDirectory(), "");
    call.session().channelName = "room";
    call.parameters().session.encryptionMasterKey.set("S3cret");
    encryptor = PacketEncryptor::create(call);
  }

  // Leaves uid at 0, which marks the packet as outgoing. Kind 1 keeps it from passing as silence,
  // and the creation time is where the counters start measuring.
  static AudioLinkPacket voice(std::string payload) {
    AudioLinkPacket packet;
    packet.kind = 1;
    packet.seq = 0x1234;
    packet.createTimeMs = steadyMs();
    packet.payload = std::move(payload);
    return packet;
  }
  // Returns the packet as it arrives at the other side.
  static AudioLinkPacket received(const AudioLinkPacket& sent, uint64_t timeMs = 100'000) {
    // Works on a copy, so that one sent packet can arrive many times. The uid turns it into an
    // incoming packet, and the receive time decides whether a failure is reported again.
    AudioLinkPacket packet = sent;
    packet.uid = 2002;
    packet.receiveTimeMs = timeMs;
    return packet;
  }

  TestContext context;
  CallContext call{*context, ""};
  std::unique_ptr<PacketEncryptor> encryptor;
};

TEST_F(PacketEncryptorTest, OnlySilenceTravelsInClear) {
  using namespace std::string_literals;
  // Every case claims silence with kind 0, but the claim alone is not enough: for payload types 85
  // and 127 the bytes decide too. The s suffix keeps the zero bytes that would end a plain C
  // string.
  const struct {
    uint8_t payloadType;
    std::string payload;
    bool isSilence;
  } cases[] = {
      {85, "\1\1\x10"s, true},         {85, "\1\1\x31\0\0\0"s, true}, {99, "\1\1\x10noise"s, true},
      {85, "\1\1\x10voice"s, false},   {85, "\1\1\x10\0\0"s, false},  {85, "\1\1\x20\0\1v"s, false},
      {127, "\1\1\x55\0\0\0"s, false},
  };
  for (const auto& [payloadType, payload, isSilence] : cases) {
    AudioLinkPacket sent = voice(payload);
    sent.kind = 0;
    sent.payloadType = payloadType;
    // Copied before the original is encrypted, so it arrives in clear. It gets in only if it
    // passes for silence; otherwise it is taken for ciphertext and dropped.
    AudioLinkPacket forged = received(sent);
    EXPECT_EQ(encryptor->onAudioPacket(forged) == 0, isSilence) << testing::PrintToString(payload);
    EXPECT_EQ(encryptor->onAudioPacket(sent), 0);
    EXPECT_EQ(sent.payload == payload, isSilence);
    // Encryption also changes the kind: had it stayed 0, the other side could take the ciphertext
    // for silence and not decrypt it.
    EXPECT_EQ(sent.kind == 0, isSilence);
  }
}

// How any other program would read a packet that was sent with this secret.
std::string decrypt(const EVP_CIPHER* cipher, const std::string& secret, const std::string& ciphertext) {
  std::string key, last;
  // Each round hashes the previous digest followed by the secret, as EVP_BytesToKey does with
  // SHA-1, no salt and one iteration. Four digests of 20 bytes make 80, just enough for the
  // longest case: 64 bytes of key and 16 of IV for aes-256-xts.
  while (key.size() < 80) {
    // Must be built before `last` is overwritten. In the first round `last` is empty, so the seed
    // is the secret alone.
    const std::string seed = last + secret;
    last.resize(SHA_DIGEST_LENGTH);
    SHA1(reinterpret_cast<const uint8_t*>(seed.data()), seed.size(), reinterpret_cast<uint8_t*>(last.data()));
    key += last;
  }
  const auto* bytes = reinterpret_cast<const uint8_t*>(key.data());
  std::string text(ciphertext.size(), '\0');
  int length = 0;
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  // The IV follows the key directly: bytes 32 to 47 for aes-128-xts, whose key is two AES keys of
  // 16 bytes, and bytes 64 to 79 for aes-256-xts.
  EVP_DecryptInit_ex(context, cipher, nullptr, bytes, bytes + EVP_CIPHER_key_length(cipher));
  // The whole ciphertext goes in at once, because XTS treats one call as one unit. The zeros that
  // filled the last block stay in the text.
  EVP_DecryptUpdate(context, reinterpret_cast<uint8_t*>(text.data()), &length,
                    reinterpret_cast<const uint8_t*>(ciphertext.data()), static_cast<int>(ciphertext.size()));
  EVP_CIPHER_CTX_free(context);
  return text;
}

TEST_F(PacketEncryptorTest, SpeaksTheFormatOfThePeers) {
  // An empty mode has to give the same result as aes-128-xts.
  const std::pair<const char*, const EVP_CIPHER*> modes[] = {
      {"", EVP_aes_128_xts()}, {"aes-128-xts", EVP_aes_128_xts()}, {"aes-256-xts", EVP_aes_256_xts()}};
  for (const auto& [mode, cipher] : modes) {
    call.parameters().session.encryptionMode.set(mode);
    encryptor = PacketEncryptor::create(call);
    // Together with the creation time of 5999 ms this gives 0x01020304 seconds and 999 ms, so the
    // test also shows that the part of a second is cut off, not rounded. The product needs 64
    // bits.
    encryptor->setServerClock(0x01020304 * int64_t{1000} - 5000);
    // The second packet begins as afresh as the first.
    for (const char* text : {"first\xff", "other\xff"}) {
      AudioLinkPacket packet = voice(text);
      packet.createTimeMs = 5999;
      ASSERT_EQ(encryptor->onAudioPacket(packet), 0);
      // Six bytes of text fill up to one block of 16, and the header adds 10.
      ASSERT_EQ(packet.payload.size(), 26u);
      EXPECT_EQ(packet.length, 26u);
      // The byte 0xff must count as 255, not as -1 as a signed char would. For "first\xff" the sum
      // is 807, or 0x0327, so both bytes of the field are in use.
      const uint16_t sum =
          text[0] == 'f' ? 'f' + 'i' + 'r' + 's' + 't' + 255 : 'o' + 't' + 'h' + 'e' + 'r' + 255;
      // Time, packet number 0x1234 and the length 6, which is that of the text before padding. The
      // explicit size is needed because of the zero byte.
      EXPECT_EQ(packet.payload.substr(0, 8), std::string("\x01\x02\x03\x04\x12\x34\x00\x06", 8));
      EXPECT_EQ(packet.payload.substr(8, 2), (std::string{char(sum >> 8), char(sum & 255)}));
      EXPECT_EQ(decrypt(cipher, "0123456789abcdefroomS3cret", packet.payload.substr(10)),
                std::string(text) + std::string(10, '\0'));
    }
  }
}

TEST_F(PacketEncryptorTest, EveryLengthThatFitsComesBack) {
  // Payload length and encrypted size, with 0 for a payload that is refused. 17 bytes take two
  // blocks: 32 + 10 = 42. The limit is 1416, which with the header and one more block makes 1442,
  // the size of the buffer; 1417 is refused although it would also pad to 1424.
  const std::pair<size_t, size_t> lengths[] = {{0, 0}, {1, 26}, {16, 26}, {17, 42}, {1416, 1434}, {1417, 0}};
  for (const auto& [length, encrypted] : lengths) {
    const std::string payload(length, 'v');
    AudioLinkPacket packet = voice(payload);
    // With this room the payload can grow where it is. The address is taken afterwards, since
    // reserving may itself move the bytes.
    packet.payload.reserve(length + kMaxEncryptionGrowth);
    const char* const place = packet.payload.data();
    EXPECT_EQ(encryptor->onAudioPacket(packet) == 0, encrypted > 0) << length;
    if (!encrypted) continue;
    EXPECT_EQ(packet.payload.size(), encrypted);
    EXPECT_EQ(packet.payload.data(), place);
    AudioLinkPacket heard = received(packet);
    EXPECT_EQ(encryptor->onAudioPacket(heard), 0) << length;
    EXPECT_EQ(heard.payload, payload);
    EXPECT_EQ(heard.length, length);
  }
  // The same object goes out and comes back: setting the uid between the calls is enough to turn
  // encryption into decryption.
  VideoLinkPacket picture;
  picture.payload = "picture";
  EXPECT_EQ(encryptor->onVideoPacket(picture), 0);
  picture.uid = 2002;
  EXPECT_EQ(encryptor->onVideoPacket(picture), 0);
  EXPECT_EQ(picture.payload, "picture");
}

TEST_F(PacketEncryptorTest, DropsWhatWasNotEncryptedWithTheSameSecret) {
  AudioLinkPacket sent = voice("voice");
  ASSERT_EQ(encryptor->onAudioPacket(sent), 0);
  // Spoils a fresh copy each time, so the cases don't add up and each one tests a single fault.
  const auto isHeard = [&](auto spoil) {
    AudioLinkPacket packet = received(sent);
    spoil(packet);
    return encryptor->onAudioPacket(packet) == 0;
  };
  EXPECT_TRUE(isHeard([](auto&) {}));
  // The number in the encrypted packet's header must match the packet's own, so a payload can't be
  // moved to another packet.
  EXPECT_FALSE(isHeard([](auto& packet) { ++packet.seq; }));
  EXPECT_FALSE(isHeard([](auto& packet) { packet.payload[20] ^= 1; }));  // ciphertext
  EXPECT_FALSE(isHeard([](auto& packet) { packet.payload[9] ^= 1; }));   // sum
  // Low byte of the length: 17 is more than the 16 bytes of ciphertext can hold.
  EXPECT_FALSE(isHeard([](auto& packet) { packet.payload[7] = 17; }));   // length
  // 0 and 9 are shorter than a header, 10 is a header with nothing after it, and 25 and 27 don't
  // hold whole blocks.
  for (size_t size : {0, 9, 10, 25, 27}) {
    EXPECT_FALSE(isHeard([&](auto& packet) { packet.payload.resize(size); })) << size;
  }
  // 1456 is 91 whole blocks, so it is the size of the buffer, 1442, that rules this one out.
  EXPECT_FALSE(isHeard([&](auto& packet) { packet.payload.resize(10 + 1456); }));
  call.parameters().session.encryptionMasterKey.set("another");
  encryptor = PacketEncryptor::create(call);
  EXPECT_FALSE(isHeard([](auto&) {}));
}

TEST_F(PacketEncryptorTest, TheApplicationHearsOfFailuresNowAndThen) {
  // The pause counts from the last report: 101'999 is 1999 ms after it and stays quiet, 102'000 is
  // 2000 ms after it and is told. The packet is dropped in all three cases.
  for (uint64_t timeMs : {100'000, 101'999, 102'000}) {
    AudioLinkPacket packet = received(voice("in clear"), timeMs);
    EXPECT_EQ(encryptor->onAudioPacket(packet), 1);
  }
  // Failures cross a queue to the engine thread, so its loop has to run before the events can be
  // seen.
  advance(context->networkEngine(), 10);
  EXPECT_THAT(context.takeEvents(), ElementsAre("error 120 null", "error 120 null"));
}

TEST_F(PacketEncryptorTest, SilencePassesInClearAndCountsNothing) {
  AudioLinkPacket silence = voice("silence");
  silence.kind = 0;
  silence.payloadType = 13;
  EXPECT_EQ(encryptor->onAudioPacket(silence), 0);
  EXPECT_EQ(silence.payload, "silence");
  AudioLinkPacket late = voice("voice");
  // Pretends that the packet was made 30 ms ago. The clock runs on during the test, hence "at
  // least 30" below.
  late.createTimeMs -= 30;
  encryptor->onAudioPacket(late);
  AudioLinkPacket clear = received(silence);
  // The same clear bytes no longer claim to be silence, so decryption is tried and fails.
  clear.kind = 1;
  encryptor->onAudioPacket(clear);
  // Only `late` counts here; the silence that went out before it left no trace.
  EXPECT_EQ(encryptor->outgoingAudio.processed, 1u);
  EXPECT_GE(encryptor->outgoingAudio.totalMs, 30u);
  EXPECT_EQ(encryptor->incomingAudio.processed, 0u);
  EXPECT_EQ(encryptor->incomingAudio.failed, 1u);
}

struct WithoutCryptoTest : PacketEncryptorTest {
  WithoutCryptoTest() : PacketEncryptorTest(CallServices()) {}
};

TEST_F(WithoutCryptoTest, WhatCannotBeEncryptedDoesNotLeave) {
  // There must be an encryptor even without crypto, because it is what stops the media. Null is
  // kept for a call without a secret, as the end of this test shows.
  ASSERT_TRUE(encryptor);
  AudioLinkPacket packet = voice("voice");
  EXPECT_EQ(encryptor->onAudioPacket(packet), 1);
  EXPECT_EQ(encryptor->outgoingAudio.failed, 0u);
  call.parameters().session.encryptionMasterKey.set("");
  EXPECT_FALSE(PacketEncryptor::create(call));
}

// Reverses the bytes of each packet, and drops the packet "x".
class Turner : public IPacketObserver {
 public:
  bool onSendAudioPacket(Packet& packet) override { return turn(packet); }
  bool onSendVideoPacket(Packet& packet) override { return turn(packet); }
  bool onReceiveAudioPacket(Packet& packet) override { return turn(packet); }
  bool onReceiveVideoPacket(Packet& packet) override { return turn(packet); }

 private:
  bool turn(Packet& packet) {
    // The answer points into this member, which has to outlive the call: the adapter copies the
    // bytes only after the observer has returned.
    m_turned.assign(packet.buffer, packet.buffer + packet.size);
    std::reverse(m_turned.begin(), m_turned.end());
    m_turned.push_back('.');
    packet = {m_turned.data(), static_cast<uint32_t>(m_turned.size())};
    // The added dot comes last, so "x" turns into "x." and still begins with x. It also means that
    // front() has a byte to read when the packet was empty.
    return m_turned.front() != 'x';
  }

  std::vector<uint8_t> m_turned;
};

TEST(PacketObserverAdapterTest, TheApplicationMayChangeAndDropPackets) {
  Turner turner;
  PacketObserverAdapter adapter(turner);
  AudioLinkPacket packet;
  packet.payload = "abc";
  // The kind is still 0, so the observer isn't asked and the packet isn't counted.
  EXPECT_EQ(adapter.onAudioPacket(packet), 0);
  EXPECT_EQ(packet.payload, "abc");
  packet.kind = 1;
  EXPECT_EQ(adapter.onAudioPacket(packet), 0);
  EXPECT_EQ(packet.payload, "cba.");
  EXPECT_EQ(packet.length, 4u);
  packet.uid = 2002;
  packet.payload = "x";
  EXPECT_EQ(adapter.onAudioPacket(packet), 1);
  EXPECT_EQ(adapter.outgoingAudio.processed, 1u);
  EXPECT_EQ(adapter.incomingAudio.failed, 1u);
}

}  // namespace
}  // namespace vocta::rtc
