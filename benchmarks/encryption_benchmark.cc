// What the encryption of a media packet costs, beside the bare cipher of the same size.

#include <benchmark/benchmark.h>

#include "benchmarks/comparison.h"
#include "call_engine/encryption/packet_encryptor.h"
#include "common/clock.h"
#include "common/system_info.h"
#include "context/call_context.h"
#include "rtc/rtc_engine_event_handler.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {
namespace {

constexpr size_t kPacketSize = 100;
constexpr size_t kPaddedSize = 112;

void libcrypto(benchmark::State& state) {
  const std::vector<uint8_t> key = {0, 1, 2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                    5, 8, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33};
  const std::vector<uint8_t> text(kPaddedSize);
  std::vector<uint8_t> out(kPaddedSize);
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  EVP_EncryptInit_ex(context, EVP_aes_128_xts(), nullptr, key.data(), key.data());
  int length = 0;
  for (auto _ : state) {
    EVP_EncryptUpdate(context, out.data(), &length, text.data(), static_cast<int>(text.size()));
    benchmark::DoNotOptimize(out.data());
  }
  EVP_CIPHER_CTX_free(context);
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kPacketSize));
}
BENCHMARK(libcrypto);

void pluginCipher(benchmark::State& state) {
  const std::shared_ptr<PluginEncryption> plugin = PluginEncryption::load("");
  const PluginEncryption::Key key = plugin->generateKeyAndIv("aes-128-xts", "S3cret");
  PluginEncryption::Cipher cipher = plugin->createCipher(key, PluginEncryption::Direction::kEncrypt);
  const std::vector<uint8_t> text(kPaddedSize);
  std::vector<uint8_t> out(kPaddedSize);
  for (auto _ : state) benchmark::DoNotOptimize(cipher.process(text, out.data()));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kPacketSize));
}
BENCHMARK(pluginCipher);

// Times the encryption with the header, the sum of the bytes, the clock and the counters.
void packetEncryptor(benchmark::State& state) {
  IRtcEngineEventHandler handler;
  CallServices services;
  services.encryption = PluginEncryption::load;
  RtcContext context(nullptr, {.eventHandler = &handler, .appId = "0123456789abcdef"}, services);
  context.start(getCachesDirectory(), "");
  CallContext call(context, "");
  call.parameters().session.encryptionMasterKey.set("S3cret");
  const std::unique_ptr<PacketEncryptor> encryptor = PacketEncryptor::create(call);
  AudioLinkPacket packet;
  packet.kind = 1;
  for (auto _ : state) {
    if (packet.seq++ % 256 == 0) packet.createTimeMs = steadyMs();  // just made
    packet.payload.assign(kPacketSize, 'v');
    encryptor->onAudioPacket(packet);
    benchmark::DoNotOptimize(packet.payload.data());
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kPacketSize));
}
BENCHMARK(packetEncryptor);

using namespace comparison;
const Rows kRows = {
    {"Cipher step / libcrypto", "pluginCipher", "libcrypto"},
    {"Encrypted packet / libcrypto", "packetEncryptor", "libcrypto"},
};

}  // namespace
}  // namespace vocta::rtc
