/*
 * Tests ULPFEC from sender to receiver: media packets go through ProducerFec, and the RED packets
 * that come out go, with some media left out, into a FecReceiver whose output is recorded. Other
 * cases compare masks and whole packets with bytes written out by hand, or feed broken input. The
 * fixture's producer and receiver keep their state between calls, so loops over several losses
 * start each round with NewReceiver.
 */
#include <gmock/gmock.h>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "modules/rtp_rtcp/ulpfec/fec_receiver.h"
#include "modules/rtp_rtcp/ulpfec/producer_fec.h"
#include "testing/transport/rtp_ends.h"

namespace VoctaRTC::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

Bytes Media(uint16_t number, bool marker, const Bytes& payload) {
  Bytes packet(12);
  RtpUtility::WriteRtpHeader({.marker_bit = marker,
                              .payload_type = 96,
                              .sequence_number = number,
                              .timestamp = 0x1000,
                              .ssrc = kSsrc},
                             packet.data());
  packet.insert(packet.end(), payload.begin(), payload.end());
  return packet;
}

// One frame, with packets of different lengths.
Packets Frame(const std::vector<uint16_t>& numbers) {
  Packets packets;
  for (const uint16_t number : numbers) {
    packets.push_back(Media(number, number == numbers.back(), Bytes(1 + number % 7, number + 1)));
  }
  return packets;
}

class Ulpfec : public testing::Test {
 protected:
  Packets Protect(const Packets& media, const FecProtectionParams& params, int important = 0) {
    producer_.SetFecParameters(params, important);
    for (const Bytes& packet : media) producer_.AddRtpPacketAndGenerateFec(packet);
    Packets fec;
    // FEC packets are numbered on from the last media packet. When the group isn't full yet, there
    // are none, and its packets stay for the next call.
    uint16_t number = HeaderOf(media.back()).sequence_number;
    while (auto red = producer_.GetFecPacket(116, 117, ++number, 12)) fec.push_back(Copy(red->data()));
    return fec;
  }
  std::vector<std::string> Masks(const Packets& media, const FecProtectionParams& params, int important = 0) {
    std::vector<std::string> masks;
    // The mask starts at byte 25: 12 for the RTP header, 1 for RED, 10 for the FEC header and 2
    // for the protection length. Bit 0x40 of the first FEC byte selects the long mask of 6 bytes.
    for (const Bytes& fec : Protect(media, params, important))
      masks.push_back(Hex({&fec[25], fec[13] & 0x40 ? 6u : 2u}));
    return masks;
  }

  static Bytes Red(const Bytes& media) { return Copy(ProducerFec::BuildRedPacket(media, 12, 116).data()); }
  int32_t Receive(const Bytes& red) {
    return receiver_->AddReceivedRedPacket(HeaderOf(red), red, 117) | receiver_->ProcessReceivedFec();
  }
  void NewReceiver() {
    output_.recovered.clear();
    receiver_ = FecReceiver::Create(0, &output_);
  }

  const Packets pair_ = {Media(10, false, FromHex("030102")), Media(11, true, FromHex("0104"))};
  // Base number 000a is 10, the payload lengths 3 and 2 XOR to 1, mask c000 has the first two
  // bits, and the payload is 030102 XOR 010400, the shorter one padded with zero.
  const std::string pair_fec_ = "0080000a000000000001 0003c000 020502";
  const std::string red_header_ = "8074000c0000100011223344";
  ForwardErrorCorrection codec_{0};
  ProducerFec producer_{&codec_};
  RecordingReceiver output_;
  std::unique_ptr<FecReceiver> receiver_ = FecReceiver::Create(0, &output_);
};

TEST_F(Ulpfec, OnePacketRebuildsEitherOfTwo) {
  const Bytes fec = FromHex(red_header_ + "75" + pair_fec_);
  EXPECT_THAT(Protect(pair_, {128}), ElementsAre(fec));
  for (const int kept : {0, 1}) {
    NewReceiver();
    Receive(Red(pair_[kept]));
    Receive(fec);
    EXPECT_THAT(output_.recovered, ElementsAre(pair_[kept], pair_[1 - kept]));
  }
  NewReceiver();
  // e0 is the more-blocks bit with payload type 96, and 000003 is timestamp offset 0 and length 3,
  // so the FEC block starts after 030102.
  Receive(FromHex("8074000a0000100011223344 e0000003 75 030102" + pair_fec_));
  EXPECT_EQ(output_.recovered, pair_) << "in one packet with two blocks";
}

TEST_F(Ulpfec, WritesMasksBySequenceNumber) {
  EXPECT_THAT(Masks(Frame({1, 2, 3, 4}), {192}), ElementsAre("c000", "b000", "6000"));
  EXPECT_THAT(Masks(Frame({1, 2, 3, 4}), {128, false, 1, kFecMaskBursty}), ElementsAre("a000", "d000"));
  // Half of the two masks, so one, covers only the 2 important packets. With a single mask, as in
  // the next case, half rounds down to none.
  EXPECT_THAT(Masks(Frame({1, 2, 3, 4}), {128, true}, 2), ElementsAre("c000", "f000"));
  EXPECT_THAT(Masks(Frame({1, 2, 3, 4}), {64, true}, 2), ElementsAre("f000"));
  EXPECT_THAT(Masks(Frame({10, 11, 13}), {1}), ElementsAre("d000"));
  // Counted from 65535, the others are at 1, 16 and 48. Bit 16 calls for the long mask, and 48 is
  // past its last bit, 47.
  EXPECT_THAT(Masks(Frame({65535, 0, 15, 47}), {1}), ElementsAre("c00080000000"));
  EXPECT_THAT(Masks(Frame({1, 2}), {0}), IsEmpty());
  EXPECT_THAT(Protect({Media(1, true, Bytes(1342))}, {1}), SizeIs(1));
  EXPECT_THAT(Protect({Media(1, true, Bytes(1343))}, {1}), IsEmpty());
}

TEST_F(Ulpfec, WaitsForEnoughPacketsOrFrames) {
  std::vector<size_t> counts;
  for (uint16_t number = 0; number < 4; ++number)
    counts.push_back(Protect(Frame({number}), {128, false, 9}).size());
  // At factor 20, one FEC packet for 1, 2 or 3 packets is an excess of 236, 108 or 65, so only the
  // limit of three frames ends the group.
  for (uint16_t number = 4; number < 7; ++number)
    counts.push_back(Protect(Frame({number}), {20, false, 3}).size());
  EXPECT_THAT(counts, ElementsAre(0, 0, 0, 2, 0, 0, 1));
}

TEST(PacketMasks, CoverEveryPacketAndNoneIsEmpty) {
  for (const FecMaskType type : {kFecMaskRandom, kFecMaskBursty}) {
    for (int k = 1; k <= 48; ++k) {
      for (int m = 1; m <= k; ++m) {
        const internal::PacketMasks masks = internal::PacketMaskTable(type, k).Masks(k, m);
        uint64_t covered = 0;
        for (const uint64_t mask : masks) covered |= mask;
        ASSERT_EQ(covered, (uint64_t{1} << k) - 1);
        // The array has 48 entries whatever m is, so exactly the unused ones are zero.
        ASSERT_EQ(std::ranges::count(masks, 0), 48 - m);
      }
    }
  }
}

TEST_F(Ulpfec, RebuildsRunsAndChainsOfLosses) {
  const struct {
    int k;
    FecProtectionParams params;
    int run;
  } cases[] = {
      {12, {85, false, 1, kFecMaskBursty}, 4}, {4, {255, false, 1, kFecMaskBursty}, 4}, {40, {64}, 5}};
  for (const auto& [k, params, run] : cases) {
    std::vector<uint16_t> numbers;
    for (int i = 0; i < k; ++i) numbers.push_back(65530 + i);
    const Packets media = Frame(numbers);
    const Packets fec = Protect(media, params);
    for (int first_lost = 0; first_lost + run <= k; ++first_lost) {
      NewReceiver();
      for (int i = 0; i < k; ++i) {
        if (i < first_lost || i >= first_lost + run) Receive(Red(media[i]));
      }
      // In reverse, the FEC packet that starts a chain can come last. Of the 4 bursty masks for 4
      // packets only 80 covers a single one, so the other three must be kept until it arrives.
      for (auto packet = fec.rbegin(); packet != fec.rend(); ++packet) Receive(*packet);
      ASSERT_TRUE(std::ranges::is_permutation(output_.recovered, media)) << k << " from " << first_lost;
    }
  }
}

TEST_F(Ulpfec, KeepsItsWindowWhenTheNumbersWrap) {
  for (uint16_t number = 65486; number < 65534; ++number) Receive(Red(Media(number, true, Bytes(1))));
  output_.recovered.clear();
  const Packets media = Frame({65534, 65535, 0, 1});
  const Packets fec = Protect(media, {1});
  for (const int received : {1, 2, 3}) Receive(Red(media[received]));
  for (const Bytes& packet : fec) Receive(packet);
  // 65534 is the oldest of its frame but comes last, once the FEC packet rebuilds it.
  EXPECT_THAT(output_.recovered, ElementsAre(media[1], media[2], media[3], media[0]));
}

TEST_F(Ulpfec, DropsWhatDoesNotFitAndGoesOn) {
  // In turn: no RED header, a cut one, timestamp offset 1, a third block, a length of 2 with one
  // byte left, and a payload of 1389 bytes, which is too long.
  for (const std::string& red :
       {std::string(), std::string("e00000"), std::string("e0000401 75 aa"), std::string("e0000001 f5 aa"),
        std::string("e0000002 75 aa"), "60" + std::string(2 * 1389, 'a')}) {
    EXPECT_EQ(Receive(FromHex(red_header_ + red)), -1) << red;
  }
  output_.accepts = false;
  EXPECT_EQ(Receive(Red(pair_[0])), -1);
  output_.accepts = true;
  // A cut header, a protection length of 4 with 3 bytes there, an empty mask, and a length field
  // that would rebuild 0fff XOR 3 = 4092 bytes. The RED around them is valid, hence 0.
  for (const char* fec : {"0080000a", "0080000a000000000001 0004c000 020502",
                          "0080000a000000000001 00030000 020502", "0080000a000000000fff 0003c000 020502"}) {
    EXPECT_EQ(Receive(FromHex(red_header_ + "75" + fec)), 0);
  }
  EXPECT_THAT(output_.recovered, SizeIs(1));
  Receive(FromHex(red_header_ + "75" + pair_fec_));
  EXPECT_EQ(output_.recovered, pair_);
}

}  // namespace
}  // namespace VoctaRTC::test
