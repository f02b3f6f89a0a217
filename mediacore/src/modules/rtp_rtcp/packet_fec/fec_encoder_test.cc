/*
 * Checks the packet code at each level: whole packets against fixed bytes, checksums and a second
 * encoder, the matrix kernels against polynomial division, and both decoders against damaged
 * input. The kernel test reads its weights from encode_rs, and the codeword test encodes with it
 * before it does damage. The random generators have constant seeds, so the same build meets the
 * same bytes in each run.
 */
#include "modules/rtp_rtcp/packet_fec/fec_encoder.h"

#include <gmock/gmock.h>
#include <zlib.h>

#include <numeric>
#include <random>

#include "modules/rtp_rtcp/packet_fec/matrix_product.h"
#include "modules/rtp_rtcp/packet_fec/packet_code.h"
#include "modules/rtp_rtcp/packet_fec/reed_solomon.h"
#include "testing/transport/isal_judge.h"
#include "testing/transport/transport_tools.h"

namespace VoctaRTC::test {
namespace {

// Each byte is the low part of one draw. The reference makes the caller's generator advance; a
// copy would give the same bytes at the next call.
Bytes RandomBytes(size_t size, std::mt19937& random) {
  Bytes bytes(size);
  std::ranges::generate(bytes, std::ref(random));
  return bytes;
}

// A byte holds each number, so count is at most 256. The tests go up to 255.
Bytes Shuffled(size_t count, std::mt19937& random) {
  Bytes order(count);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::shuffle(order, random);
  return order;
}

TEST(FecEncoder, WritesEvpPackets) {
  // The sequence number wraps from ffff to 0000 inside the frame. The parity is 2 times the first
  // body plus 4 times the second in GF(256): 02 ^ 1c = 1e for the first byte. The last data body
  // is filled up with zeros, so the parity ends in 2 * 05 = 0a and 2 * 06 = 0c.
  const Packets packets = EvpPackets(FromHex("0102030405060708090a"), {7, 90000, 0x11223344, 65535}, 2);
  EXPECT_THAT(packets,
              testing::ElementsAre(FromHex("80a4ffff00015f90112233440000000702010000 010203040506"),
                                   FromHex("8024000000015f90112233440000000702010100 0708090a0000"),
                                   FromHex("8024000100015f90112233440000000702010200 1e2422200a0c")));
}

TEST(FecEncoder, CutsFramesByLevel) {
  // The lengths include a header of 20 bytes, and a body has size / k + 1 bytes: 2000 / 20 + 1 +
  // 20 = 121. The frame of 30 bytes is the exception, with bodies of 4 instead of 2. Levels -1, 0
  // and 10 give no parity, nor do the frames of 250 and 255 data packets at levels 1 and 3.
  const struct {
    size_t size;
    int level, k, m;
    size_t length;
  } cases[] = {{1363, 1, 1, 1, 1384},      {2000, 9, 20, 1, 121},     {30, 9, 20, 1, 24},
               {5000, 0, 4, 0, 1271},      {5000, 10, 4, 0, 1271},    {5000, -1, 4, 0, 1271},
               {174000, 1, 128, 64, 1380}, {340000, 1, 250, 0, 1381}, {347565, 3, 255, 0, 1384}};
  // One encoder serves all rows, so anything left over from a larger or smaller frame would show.
  FecEncoder encoder;
  for (const auto& row : cases) {
    ASSERT_EQ(encoder.Encode(CountingFrame(row.size), 0, 0, row.level), row.k + row.m) << row.size;
    EXPECT_EQ(encoder.data_packet_count(), row.k);
    EXPECT_EQ(encoder.GetPacket(0).size(), row.length);
  }
  // The row before is the largest frame that fits, 255 * 1363 = 347565 bytes. One byte more yields
  // no packets.
  EXPECT_EQ(encoder.Encode(CountingFrame(347566), 0, 0, 0), 0);
}

TEST(FecEncoder, ComputesTheParityThatPeersExpect) {
  const struct {
    size_t size;
    int level, k, m, length;
    uint32_t crc;
  } cases[] = {{5000, 2, 4, 2, 1271, 0xc6c3d86c},
               {20000, 3, 15, 5, 1354, 0xc3284448},
               {231710, 2, 170, 85, 1384, 0x1b642f17}};
  for (const auto& row : cases) {
    const Packets packets = EvpPackets(CountingFrame(row.size), {}, row.level);
    ASSERT_EQ(std::ssize(packets), row.k + row.m);
    ASSERT_EQ(std::ssize(packets.back()), row.length);
    uLong crc = 0;
    // The checksum runs on from packet to packet and covers only the parity bodies, without their
    // headers.
    for (int i = row.k; i < row.k + row.m; ++i) crc = crc32(crc, &packets[i][20], row.length - 20);
    EXPECT_EQ(crc, row.crc);

    // The second encoder works in place on a copy, so the comparison covers its parity as well as
    // the data it was given.
    Packets judged = packets;
    std::vector<uint8_t*> bodies;
    for (Bytes& packet : judged) bodies.push_back(&packet[20]);
    IsalEncoder(row.k, row.m).Encode(bodies.data(), row.length - 20);
    EXPECT_TRUE(judged == packets);
  }
}

TEST(MatrixProduct, EveryKernelAgreesWithTheDivider) {
  std::mt19937 random(1);
  // The lengths surround the vector sizes of 16, 32 and 64: 5 is shorter than each of them, 17, 33
  // and 130 leave a remainder, and 64 leaves none. The m of 8, 11 and 10 need a full group of six
  // rows and a smaller one.
  for (const auto& [k, m, length] :
       {std::tuple{1, 1, 5}, {9, 8, 17}, {5, 3, 33}, {12, 11, 130}, {20, 10, 64}}) {
    const GeneratorPolynomial generator = gen_poly(m);
    const auto parity_of = [&, m = m](const Bytes& message) {
      Bytes parity(m);
      encode_rs(message, parity, generator);
      return parity;
    };
    Bytes weights(k * m);
    // The code is linear, so the parity of a message with a single 1 at one place is that column
    // of the weight matrix.
    for (int column = 0; column < k; ++column) {
      Bytes unit(k);
      unit[column] = 1;
      for (int row = 0; row < m; ++row) weights[row * k + column] = parity_of(unit)[row];
    }
    for (const gf::MatrixKernel kernel : gf::MatrixKernels()) {
      Packets bodies;
      std::vector<uint8_t*> rows;
      // The parity rows start with random bytes too, so a kernel that adds to its outputs without
      // clearing them fails.
      for (int i = 0; i < k + m; ++i) rows.push_back(bodies.emplace_back(RandomBytes(length, random)).data());
      kernel({weights.data(), {rows.data(), size_t(k)}, std::span(rows).last(m), size_t(length)});
      for (int offset = 0; offset < length; ++offset) {
        Bytes word;
        // The bytes at one offset of all bodies form one codeword, data first and parity last.
        for (const Bytes& body : bodies) word.push_back(body[offset]);
        ASSERT_EQ(parity_of(Copy(std::span(word).first(k))), Copy(std::span(word).last(m)));
      }
    }
  }
}

TEST(ReedSolomon, CorrectsErrorsBesideErasures) {
  std::mt19937 random(2);
  // An erasure costs one parity byte and an unknown error two. Most rows use up m exactly, such as
  // 27 + 2 * 50 = 127; the last needs 4 + 2 * 12 = 28 of 20 and must fail.
  for (const auto& [m, erased, wrong] :
       {std::tuple{1, 1, 0}, {2, 0, 1}, {9, 3, 3}, {16, 0, 8}, {85, 85, 0}, {127, 27, 50}, {20, 4, 12}}) {
    std::array<uint8_t, kCodewordLength> sent;
    std::ranges::generate(sent, std::ref(random));
    // Here the parity stands in the first m bytes and the message behind it.
    encode_rs(std::span(sent).subspan(m), std::span(sent).first(m), gen_poly(m));
    auto word = sent;
    EXPECT_EQ(eras_dec_rs(word, {}, m), 0);
    const Bytes positions = Shuffled(kCodewordLength, random);
    // The XOR value is 1 to 255, never 0, so each chosen byte really changes.
    for (int i = 0; i < erased + wrong; ++i) word[positions[i]] ^= 1 + random() % 255;
    const auto damaged = word;
    const bool correctable = erased + 2 * wrong <= m;
    // Only the erased positions are told to the decoder. Its result counts them together with the
    // errors that it found itself, and a failure must leave the word as it was.
    EXPECT_EQ(eras_dec_rs(word, std::span(positions).first(erased), m), correctable ? erased + wrong : -1);
    EXPECT_EQ(word, correctable ? sent : damaged);
  }
}

TEST(PacketCode, RebuildsLostBodiesAndCorrectsWrongOnes) {
  std::mt19937 random(3);
  constexpr size_t kLength = 70;
  for (const auto& [k, m, lost, wrong] : {std::tuple{1, 1, 1, 0},
                                          {15, 5, 5, 0},
                                          {15, 5, 2, 0},
                                          {15, 5, 1, 2},
                                          {15, 5, 0, 1},
                                          {128, 127, 127, 0}}) {
    // Behind the k + m bodies there is room for m more, which FEC_decode gets as scratch.
    Bytes bodies = RandomBytes((k + 2 * m) * kLength, random);
    const PacketBlock block{bodies.data(), kLength, kLength, k, m};
    FEC_encode(block);
    const Bytes frame = Copy(std::span(bodies).first(k * kLength));
    const Bytes order = Shuffled(k + m, random);
    std::bitset<kMaxEvpPackets> received;
    for (int i = 0; i < k + m; ++i) {
      // The first packets of the shuffled order are lost. The next ones are overwritten as well
      // but still count as received, so the decoder has to find them by itself.
      received[order[i]] = i >= lost;
      if (i < lost + wrong) std::fill_n(block.body(order[i]), kLength, 0x55);
    }
    FEC_decode(block, received, block.body(k + m));
    // Only the data bodies are compared, because the decoder doesn't restore lost parity.
    EXPECT_TRUE(std::equal(frame.begin(), frame.end(), bodies.begin())) << k << " " << lost << " " << wrong;
  }
}

}  // namespace
}  // namespace VoctaRTC::test
