/*
 * Tests the RTP/RTCP module through its public interface, along with the RTCP sender's schedule,
 * the NACK throttle and the mapping from RTP to NTP time. ClosedLoop is the largest fixture: the
 * module's packets go through a lossy SendPacket into a real FEC decoder, and the reports that
 * come back steer the parity of later frames. The other tests use a module by itself or with
 * recording transports, and check return values and what was put on the wire.
 */
#include "modules/rtp_rtcp/rtp_rtcp.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <random>

#include "modules/rtp_rtcp/packet_fec/fec_decoder.h"
#include "modules/rtp_rtcp/rtcp/nack_throttle.h"
#include "modules/rtp_rtcp/rtcp/rtcp_sender.h"
#include "modules/rtp_rtcp/rtcp/rtp_to_ntp.h"
#include "testing/transport/rtp_ends.h"

namespace VoctaRTC::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// A sender, a network that loses packets, and the receiving side of one user, whose reports come back.
class ClosedLoop : public testing::Test, public Transport, public FecFrameReceiver {
 protected:
  static constexpr uint32_t kUid = 42;

  ClosedLoop() {
    // The sending manager is one instance for the whole process, so it is reset before and after
    // each test; otherwise one test's state would carry over into the next.
    sender_.Reset();
    user_.set_uid(kUid);
    user_.SetDecoderStatusHandler(decoder_.get());
    decoder_->set_bc_manager(&user_);
    decoder_->RegisterDecodeCallBack(this);
  }
  ~ClosedLoop() override { sender_.Reset(); }

  // Depends on the number alone, so the receiving end can rebuild the frame and compare it.
  static Bytes Frame(uint32_t number) { return CountingFrame(12000 + number); }

  // Returns how many of the frames had parity.
  int Send(int frames, bool wait = true) {
    int with_parity = 0;
    for (; frames > 0; --frames, ++frame_number_) {
      // The flag is handled before the frame is sent, so what the last reports changed already
      // applies to this frame.
      if (sender_.GetBandwidthSendFlag()) sender_.check_bandwidth(640 * 360);
      sender_.ResetBandwidthSendFlag();
      arrived_ = 0;
      // Frame 0 is the key frame. Timestamps step by 3600 ticks of the 90 kHz video clock, which
      // is 40 ms and matches the clock's advance below.
      module_->SendOutgoingData(frame_number_ == 0 ? kVideoFrameKey : kVideoFrameDelta, kVp8,
                                frame_number_ * 3600, 0, Frame(frame_number_), nullptr, nullptr,
                                frame_number_);
      with_parity += last_.m > 0;
      clock_.Advance(40);
      // When too few packets got through, the frame may never be delivered, and waiting for it
      // would fail the test.
      if (!wait || arrived_ < last_.k) continue;
      // Delivery is signalled through a condition variable, and waiting for it keeps sender and
      // receiver in step, one frame at a time. The minute is only a bound that turns a hang into a
      // failure.
      std::unique_lock hold(lock_);
      EXPECT_TRUE(
          delivered_.wait_for(hold, std::chrono::minutes(1), [&] { return newest_ == frame_number_; }));
    }
    return with_parity;
  }

  int32_t SendPacket(int32_t, std::span<const uint8_t> packet, const PacketPlace& place) override {
    // Read before the loss is decided, so `last_` describes the latest packet sent even if it gets
    // lost.
    FEC_RTP_get_info(packet, &last_);
    // With 10 percent, remainders 0 to 9 drop the packet. The generator has a fixed seed, so its
    // sequence of numbers is the same in each run. A lost packet still returns 0, since a sender
    // can't notice the loss.
    if (random_() % 100 < loss_percent_) return 0;
    ++arrived_;
    return decoder_->Decode(packet, place.frame_type == kVideoFrameKey);
  }

  int32_t SendRTCPPacket(int32_t channel, std::span<const uint8_t> datagram) override {
    EXPECT_EQ(channel, int32_t{kUid});
    return sender_.OnIncomingMessage(datagram);
  }

  int32_t OnReceivedPayloadData(uint32_t, std::span<const uint8_t> frame, const VrtcRTPHeader& header,
                                int) override {
    // Undoes the multiplication in Send: timestamp 7200 is frame 2.
    const uint32_t number = header.header.timestamp / 3600;
    Bytes sent = Frame(number);
    EXPECT_GT(frame.size(), sent.size());
    // The delivered frame is longer than the one sent. Growing the copy fills it with zeros, so
    // the comparison also demands that the extra bytes are zero.
    sent.resize(frame.size());
    EXPECT_TRUE(std::ranges::equal(frame, sent)) << number;
    user_.OnDecodingResult(number == 0, 0);
    std::scoped_lock hold(lock_);
    newest_ = number;
    delivered_.notify_all();
    return 0;
  }

  FakeClock clock_;
  std::mt19937 random_{1};
  unsigned loss_percent_ = 10;
  uint32_t frame_number_ = 0;
  RecvPacketInfo last_;
  int arrived_ = 0;
  std::mutex lock_;
  std::condition_variable delivered_;
  int64_t newest_ = -1;
  // Must be declared before `user_`, which is built from it.
  BcManager& sender_ = *BcManager::Instance();
  BcManager user_{sender_};
  std::unique_ptr<FecDecoder> decoder_ = std::make_unique<FecDecoder>(kUid);
  // Declared last and so destroyed first, before the decoder that its packets are fed to.
  std::unique_ptr<RtpRtcp> module_ = MakeVideoModule({.outgoing_transport = this});
};

TEST_F(ClosedLoop, ParityComesAndGoesWithTheLoss) {
  EXPECT_EQ(Send(5), 0);
  // The result isn't checked: over these 45 frames, 1.8 seconds of the fake clock, reports of the
  // loss may switch parity on at any point. The next 50 must all have it.
  Send(45);
  EXPECT_EQ(Send(50), 50);
  loss_percent_ = 0;
  // Gives the parity 150 frames, or 6 seconds, to fade once the loss has ended.
  Send(150);
  EXPECT_EQ(Send(20), 0);
  EXPECT_TRUE(sender_.GetGoodBadInfSend());

  // Without waiting, frames may still be in the decoder when it is torn down. The module goes
  // first so that no more packets come, then the user drops its pointer to the decoder, and only
  // then is the decoder destroyed.
  Send(20, false);
  module_.reset();
  user_.SetDecoderStatusHandler(nullptr);
  decoder_.reset();
}

TEST(RtpRtcp, KeepsItsMtuWhenTheOverheadChanges) {
  const auto module = MakeVideoModule({});
  EXPECT_EQ(module->SetMaxTransferUnit(1401), -1);
  EXPECT_EQ(module->SetMaxTransferUnit(127), -1);
  // An MTU of 1400 less 28 bytes for IPv4 and UDP and 12 for the RTP header.
  EXPECT_EQ(module->MaxDataPayloadLength(), 1360);
  // Done twice to show that the overhead is replaced and not added up: 1400 - 60 is 1340 both
  // times.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(module->SetTransportOverhead(true, true, 0), 0);
  EXPECT_EQ(module->MaxPayloadLength(), 1340);
  module->SetGenericFECStatus(true, 116, 117);
  module->SetRTXSendStatus(kRtxRetransmitted, false, 0);
  module->RegisterSendRtpHeaderExtension(kRtpExtensionVideoRotation, 4);
  EXPECT_EQ(module->SetCSRCs(std::vector<uint32_t>(16)), -1);
  EXPECT_EQ(module->SetCSRCs(std::vector<uint32_t>(2)), 0);
  // Apart from the fixed header of 12, two CSRCs take 4 bytes each and the RTX sequence number
  // takes 2; the rest is for FEC and the header extension. That leaves 1291.
  EXPECT_EQ(module->MaxDataPayloadLength(), 1340 - 12 - 19 - 2 - 8 - 8);
}

TEST(RtpRtcp, YieldsItsSsrcOnceInACollision) {
  const auto module = RtpRtcp::CreateRtpRtcp({});
  // Plays a remote side that uses the module's own SSRC, and tells whether the module gave way.
  const auto collides = [&] {
    const uint32_t before = module->SSRC();
    module->SetRemoteSSRC(before);
    return module->SSRC() != before;
  };
  EXPECT_TRUE(collides());
  EXPECT_FALSE(collides());
  module->SetSendingStatus(true);
  EXPECT_TRUE(collides());
  module->SetSSRC(5);
  module->SetSendingStatus(false);
  EXPECT_FALSE(collides());
  EXPECT_EQ(module->SSRC(), 5u);
}

TEST(RtpRtcp, HandsFramesToItsChildren) {
  StandardMode mode;
  RecordingTransport transports[3];
  const auto parent = MakeVideoModule({});
  // Declared after the parent so that the children are destroyed before it.
  std::vector<std::unique_ptr<RtpRtcp>> children;
  for (RecordingTransport& transport : transports) {
    children.push_back(MakeVideoModule({.default_module = parent.get(), .outgoing_transport = &transport}));
  }
  const auto send = [&](const RTPVideoHeader& header) {
    return parent->SendOutgoingData(kVideoFrameKey, kVp8, 0, 0, CountingFrame(10), nullptr, &header, 7);
  };
  children[0]->SetSendingMediaStatus(false);
  children[1]->SetMaxTransferUnit(540);
  // The second child has the smallest MTU: 540 - 28 - 12.
  EXPECT_EQ(parent->MaxDataPayloadLength(), 500);
  EXPECT_EQ(send({}), 0);

  parent->RegisterSendPayload(VideoCodec{.simulcast_stream_count = 2});
  // The first child is silent, so index 1 is the third child. Its transport thus ends with two
  // packets, this one and the one from the send before simulcast, while the second child's has
  // one.
  EXPECT_EQ(send({.simulcast_idx = 1}), 0);
  EXPECT_EQ(send({.simulcast_idx = 2}), -1);
  EXPECT_THAT(transports[0].packets, IsEmpty());
  EXPECT_THAT(transports[1].packets, SizeIs(1));
  EXPECT_THAT(transports[2].packets, SizeIs(2));
  EXPECT_EQ(transports[2].places[1].frame_number, 0xFFFFFFFF);

  children[2]->SetGenericFECStatus(true, 116, 117);
  bool protects = false;
  uint8_t payload_type;
  parent->GenericFECStatus(protects, payload_type, payload_type);
  EXPECT_TRUE(protects);
  // Destroys the second and third child, which leaves the silent one to answer for the parent.
  children.resize(1);
  EXPECT_FALSE(parent->SendingMedia());
}

TEST(RtpRtcp, RefusesWhatBelongsToTheOtherMedium) {
  RecordingTransport transport;
  for (const bool audio : {false, true}) {
    const auto module = RtpRtcp::CreateRtpRtcp({.audio = audio, .outgoing_transport = &transport});
    EXPECT_EQ(module->SetAudioLevel(30), audio ? 0 : -1);
    EXPECT_EQ(module->SetSendREDPayloadType(127), audio ? 0 : -1);
    EXPECT_EQ(module->SetGenericFECStatus(true, 116, 117), audio ? -1 : 0);
    EXPECT_EQ(module->RequestKeyFrame(), audio ? -1 : 0);
  }
}

TEST(RtpRtcp, SendsNoRtcpButTheIntraRequest) {
  RecordingTransport transport;
  const auto module = MakeVideoModule({.outgoing_transport = &transport});
  module->SetRTCPStatus(kRtcpCompound);
  // Succeeds although RTCP is on and nothing reaches the transport, as the empty `datagrams` below
  // confirms.
  EXPECT_EQ(module->SendRTCP(kRtcpReport), 0);
  EXPECT_EQ(module->SendNACK({}), 0);
  EXPECT_EQ(module->RequestKeyFrame(), 0);
  module->SetKeyFrameRequestMethod(kKeyFrameReqPliRtcp);
  EXPECT_EQ(module->RequestKeyFrame(), 0);
  // Only the first request left a packet, sent with the default method; the one by PLI added
  // nothing.
  EXPECT_THAT(transport.packets, ElementsAre(FromHex("80c00001 11223344")));
  EXPECT_THAT(transport.datagrams, IsEmpty());

  // SSRCs 0 to 14 fill the list, so adding 3 again is refused although it is there.
  for (uint32_t ssrc = 0; ssrc < 15; ++ssrc) EXPECT_EQ(module->AddMixedCNAME(ssrc, "name"), 0);
  EXPECT_EQ(module->AddMixedCNAME(3, "name"), -1);
  module->SetCNAME(std::string(300, 'a').c_str());
  EXPECT_THAT(module->CNAME(), SizeIs(255));
  EXPECT_EQ(module->SetCameraDelay(1001), -1);
  EXPECT_EQ(module->SetRTCPApplicationSpecificData(1, 2, Bytes(6)), -1);
}

TEST(RTCPSender, KnowsWhenAReportIsDue) {
  FakeClock clock(10000);
  RTCPSender sender(0, false, clock);
  EXPECT_FALSE(sender.TimeToSendRTCPReport());
  sender.SetRTCPStatus(kRtcpCompound);
  sender.SetSSRC(1);
  clock.Advance(500);
  // At 10500, exactly 500 ms after RTCP was switched on, the report isn't due yet; it is at 10501.
  // Passing true makes it due a little earlier.
  EXPECT_FALSE(sender.TimeToSendRTCPReport());
  EXPECT_TRUE(sender.TimeToSendRTCPReport(true));
  clock.Advance(1);
  EXPECT_TRUE(sender.TimeToSendRTCPReport());
  // Changing an SSRC already in use puts the next report off again.
  sender.SetSSRC(2);
  EXPECT_FALSE(sender.TimeToSendRTCPReport());
}

TEST(NackThrottle, RepeatsAListOnlyAfterItsWait) {
  using List = std::vector<uint16_t>;
  NackThrottle throttle;
  const auto select = [&](const List& list, uint16_t rtt, int64_t now) {
    const auto selected = throttle.Select(list, rtt, now);
    return List(selected.begin(), selected.end());
  };
  EXPECT_THAT(select({10, 11}, 0, 1000), ElementsAre(10, 11));
  EXPECT_THAT(select({10, 11}, 0, 1100), IsEmpty());
  // Only 12 is new. The others were requested at 1000, and with a round-trip time of 200 even 305
  // ms is too soon to repeat them.
  EXPECT_THAT(select({10, 11, 12}, 200, 1305), ElementsAre(12));
  // The wait still counts from 1000, as sending 12 alone didn't restart it: 306 ms is enough for
  // the whole list.
  EXPECT_THAT(select({10, 11, 12}, 200, 1306), ElementsAre(10, 11, 12));
  // A longer list is cut to 253 numbers.
  EXPECT_THAT(select(List(300, 1), 0, 2000), SizeIs(253));
}

TEST(RtpToNtp, FollowsTheLineThroughTwoMeasurements) {
  const struct {
    // Newest first, each with seconds, fraction and RTP timestamp.
    synchronization::RtcpList measurements;
    // Two measurements 90000 ticks and one second apart put 270000 at 3000 ms and 45000 at 500 ms.
    // The third case crosses the 32-bit wrap: 0x200 ticks a second, so 0x300 is one second past
    // the newer. The failures are time running backwards, a result before zero (1000 - 9000 ms),
    // two equal timestamps, and a single measurement, which gives no line.
    int64_t timestamp;
    int64_t ms;  // -1: fails
  } cases[] = {{{{2, 0, 180000}, {1, 0, 90000}}, 270000, 3000},
               {{{2, 0, 180000}, {1, 0, 90000}}, 45000, 500},
               {{{2, 0, 0x100}, {1, 0, 0xFFFFFF00}}, 0x300, 3000},
               {{{2, 0, 0xFFFFFF00}, {1, 0, 0x100}}, 0x300, -1},
               {{{2, 0, 900000}, {1, 0, 810000}}, 0, -1},
               {{{2, 0, 5}, {1, 0, 5}}, 5, -1},
               {{{2, 0, 180000}}, 180000, -1}};
  for (const auto& row : cases) {
    // Starts at -1 so that a failing call is also checked to leave it alone.
    int64_t ms = -1;
    EXPECT_EQ(synchronization::RtpToNtpMs(row.timestamp, row.measurements, &ms), row.ms != -1);
    EXPECT_EQ(ms, row.ms);
  }
}

}  // namespace
}  // namespace VoctaRTC::test
