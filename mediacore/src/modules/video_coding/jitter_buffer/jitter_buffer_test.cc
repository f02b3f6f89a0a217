/*
 * Checks the way of a packet from a single frame up to the decoder: how a frame is put together,
 * whether it continues what was decoded, how the buffer orders frames and lists gaps, and when the
 * receiver hands a frame out. Packets are described by number, timestamp and flags, which Header
 * turns into an RTP header. Within a case the inserts build on each other, so their order is part
 * of what is tested. The receiver cases run on a fake clock that is set up before the objects that
 * use it.
 */
#include "modules/video_coding/jitter_buffer/jitter_buffer.h"

#include <gmock/gmock.h>

#include <set>
#include <thread>

#include "modules/video_coding/jitter_buffer/receiver.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Bytes = std::vector<uint8_t>;

// The values are bits to be combined: kWhole is kFirst and kLast together, and kMiddle is neither.
enum Flags { kMiddle = 0, kFirst = 1, kLast = 2, kWhole = 3, kKey = 4, kH264 = 8, kStapA = 16 };

VrtcRTPHeader Header(uint16_t number, uint32_t timestamp, int flags) {
  VrtcRTPHeader header = {
      .header = {.marker_bit = (flags & kLast) != 0, .sequence_number = number, .timestamp = timestamp},
      .frame_type = flags & kKey ? kVideoFrameKey : kVideoFrameDelta,
      .video = {.is_first_packet = (flags & kFirst) != 0,
                .codec = flags & kH264 ? kRtpVideoH264 : kRtpVideoVp8},
      .source_version = 10};
  if (flags & kStapA) header.video.codec_header.h264.packetization_type = kH264StapA;
  return header;
}

// Copies Length() bytes, since the memory behind the image may be larger than the frame.
Bytes BytesOf(const VCMEncodedFrame& frame) {
  return {frame.Image().buffer, frame.Image().buffer + frame.Length()};
}

class FrameBufferTest : public testing::Test {
 protected:
  // Every packet has the timestamp 90 and arrives at time 0, so the results depend on numbers,
  // flags, payloads and the policy alone.
  VCMFrameBufferEnum Insert(uint16_t number, int flags, const Bytes& payload) {
    return frame_.InsertPacket(VCMPacket(payload, Header(number, 90, flags)), 0, policy_);
  }

  VCMFrameBuffer frame_;
  DecodePolicy policy_;
};

TEST_F(FrameBufferTest, OrdersPacketsAcrossTheWrap) {
  EXPECT_EQ(Insert(1, kLast, {5}), kIncomplete);
  EXPECT_EQ(Insert(65535, kFirst, {1, 2}), kIncomplete);
  EXPECT_EQ(Insert(1, kLast, {9}), kDuplicatePacket);
  // 65534 lies before the packet marked as first, and 2 lies after the one marked as last, so
  // neither can belong to the frame.
  EXPECT_EQ(Insert(65534, kMiddle, {9}), kOutOfBoundsPacket);
  EXPECT_EQ(Insert(2, kMiddle, {9}), kOutOfBoundsPacket);
  // Packet 0 closes the gap between 65535 and 1, and the bytes come out in the order of the
  // numbers, not of arrival.
  EXPECT_EQ(Insert(0, kMiddle, {3, 4}), kCompleteSession);
  EXPECT_THAT(BytesOf(frame_), ElementsAre(1, 2, 3, 4, 5));
}

TEST_F(FrameBufferTest, UnpacksAggregationPacketsAndRefusesBadLengths) {
  // In turn: no payload at all, a length field cut short, a unit of three bytes with two present,
  // and a good unit followed by one that claims 65535 bytes.
  for (const Bytes& bad : {Bytes{}, {24, 0}, {24, 0, 3, 7, 7}, {24, 0, 1, 7, 0xFF, 0xFF}}) {
    EXPECT_EQ(Insert(5, kH264 | kStapA | kFirst, bad), kSizeError);
  }
  EXPECT_EQ(Insert(7, kH264 | kLast, {6}), kIncomplete);
  // Number 5 is accepted here and not taken for a duplicate, so the refused packets have left
  // nothing behind.
  EXPECT_EQ(Insert(5, kH264 | kStapA | kFirst, {24, 0, 2, 7, 7, 0, 1, 8}), kIncomplete);
  EXPECT_EQ(Insert(6, kH264 | kFirst, {5}), kCompleteSession);
  // Each unit's length field is replaced by the start code 0, 0, 0, 1. Packet 7 continues the unit
  // begun in 6 and gets none.
  EXPECT_THAT(BytesOf(frame_), ElementsAre(0, 0, 0, 1, 7, 7, 0, 0, 0, 1, 8, 0, 0, 0, 1, 5, 6));
}

TEST_F(FrameBufferTest, AggregationPacketMayGrowBeyondTheBufferStep) {
  Bytes units = {24};
  // Each unit takes three bytes in the packet and five in the frame, so 27001 bytes of payload
  // grow to 45000.
  for (int i = 0; i < 9000; ++i) units.insert(units.end(), {0, 1, 9});
  EXPECT_EQ(Insert(5, kH264 | kStapA | kWhole, units), kCompleteSession);
  EXPECT_EQ(frame_.Length(), 45000);
}

TEST_F(FrameBufferTest, HasLimits) {
  // The frame takes 800 packets, numbered 0 to 799, and refuses the next.
  for (int i = 0; i <= 800; ++i) EXPECT_EQ(Insert(i, kMiddle, {1}), i < 800 ? kIncomplete : kSizeError);
  frame_.Reset();
  // The second limit is on bytes: 4,000,000 still fit, but not one more.
  EXPECT_EQ(Insert(0, kFirst, Bytes(4'000'000)), kIncomplete);
  EXPECT_EQ(Insert(1, kLast, {1}), kSizeError);
}

TEST_F(FrameBufferTest, WhatFollowsAGapInAUnitIsCutOut) {
  policy_.error_mode = kWithErrors;
  // With errors allowed, a single packet without start or end is enough to make the frame
  // decodable.
  EXPECT_EQ(Insert(10, kH264, {1}), kDecodableSession);
  Insert(11, kH264 | kFirst, {2});
  // Packet 12 is missing, so 13 and 14 can't be joined to the unit that 11 began. Packet 10 goes
  // as well, because the start of its unit is not there. Packet 15 begins a new unit, which is
  // kept.
  Insert(13, kH264, {3});
  Insert(14, kH264, {4});
  Insert(15, kH264 | kFirst, {5});
  Insert(16, kH264, {6});
  frame_.PrepareForDecode(true);
  EXPECT_THAT(BytesOf(frame_), ElementsAre(0, 0, 0, 1, 2, 0, 0, 0, 1, 5, 6));
  EXPECT_TRUE(frame_.MissingFrame() && !frame_.Complete());
}

TEST_F(FrameBufferTest, SelectiveModeTakesLittleOrNearlyAll) {
  // With four packets to the average frame, the first three are not enough; the fourth makes the
  // frame decodable although its last packet has not been seen.
  policy_ = {.error_mode = kSelectiveErrors, .rtt_ms = 100, .average_packets_per_frame = 4};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(Insert(i, i == 0 ? kFirst : kMiddle, {1}), i < 3 ? kIncomplete : kDecodableSession);
  }
}

TEST_F(FrameBufferTest, FindsVp8Partitions) {
  // Packets 3 and 5 are missing. Partition 0 therefore ends after packet 2, at 20 bytes, partition
  // 1 is empty because its beginning is lost, and partition 2 starts at 40, behind the bytes of 4
  // and 6.
  for (const auto& [number, partition, begins] :
       {std::tuple(1, 0, true), {2, 0, false}, {4, 0, false}, {6, 1, false}, {7, 2, true}}) {
    VrtcRTPHeader header = Header(number, 90, kMiddle);
    header.video.codec_header.vp8 = {.partition_id = partition, .beginning_of_partition = begins};
    frame_.InsertPacket(VCMPacket(Bytes(10), header), 0, policy_);
  }
  RTPFragmentationHeader partitions;
  // The return value counts the usable bytes, 20 + 0 + 10, not the 50 that the frame holds.
  EXPECT_EQ(frame_.session().BuildVP8FragmentationHeader(&partitions), 30);
  using testing::FieldsAre;
  EXPECT_THAT(partitions.fragments,
              ElementsAre(FieldsAre(0, 20, 0, 0), FieldsAre(20, 0, 0, 0), FieldsAre(40, 10, 0, 0)));
}

TEST(DecodingStateTest, Continuity) {
  // All frames here have the sequence number 0, so the packet numbers can't make one follow
  // another, and the timestamps and VP8 fields have to decide.
  const auto frame = [](uint32_t timestamp, int flags, RTPVideoHeaderVP8 vp8) {
    VrtcRTPHeader header = Header(0, timestamp, flags | kWhole);
    header.video.codec_header.vp8 = vp8;
    VCMFrameBuffer buffer;
    buffer.InsertPacket(VCMPacket(Bytes(1), header), 0, {});
    return buffer;
  };
  struct Case {
    RTPVideoHeaderVP8 key, next;
    uint32_t ticks;
    bool continuous;
  };
  // Without picture ids, closeness in time decides, and the limit lies between 100000 and 130000
  // ticks. Picture ids may wrap after 7 or 15 bits. A base layer frame needs just the next
  // tl0_pic_idx, so 255 to 0 passes although the ids jump from 5 to 9. In the last case the ids
  // follow, but layer 1 refers to base picture 4 when 3 was the last decoded.
  const Case kCases[] = {
      {{}, {}, 100000, true},
      {{}, {}, 130000, false},
      {{.picture_id = 127}, {.picture_id = 0}, 130000, true},
      {{.picture_id = 127}, {.picture_id = 128}, 1, true},
      {{.picture_id = 0x7FFF}, {.picture_id = 0}, 1, true},
      {{.picture_id = 5}, {.picture_id = 7}, 1, false},
      {{.picture_id = 5, .tl0_pic_idx = 255, .temporal_idx = 0},
       {.picture_id = 9, .tl0_pic_idx = 0, .temporal_idx = 0},
       1,
       true},
      {{.picture_id = 5, .tl0_pic_idx = 3, .temporal_idx = 0},
       {.picture_id = 6, .tl0_pic_idx = 4, .temporal_idx = 1},
       1,
       false},
  };
  for (const Case& c : kCases) {
    VCMDecodingState state;
    // A state that has seen no frame accepts no delta frame.
    EXPECT_FALSE(state.ContinuousFrame(frame(c.ticks - 50, 0, c.next)));
    // The key frame lies 50 ticks before the timestamp wraps, so the cases with a large distance
    // cross the wrap.
    state.SetState(frame(-50, kKey, c.key));
    EXPECT_EQ(state.ContinuousFrame(frame(c.ticks - 50, 0, c.next)), c.continuous) << &c - kCases;
  }
}

TEST(DecodingStateTest, AnOvertakenH264FrameIsMissed) {
  const auto frame = [](uint32_t timestamp, int flags, uint32_t number) {
    VrtcRTPHeader header = Header(0, timestamp, flags | kWhole);
    header.video.codec = kRtpVideoH264;
    header.video.codec_header.h264.frame_number = number;
    VCMFrameBuffer buffer;
    buffer.InsertPacket(VCMPacket(Bytes(1), header), 0, {});
    return buffer;
  };
  VCMDecodingState state;
  state.SetState(frame(0, kKey, 7));
  // Frame number 8 follows 7, which outweighs the 130000 ticks between them. Number 9 shows that 8
  // is missing, however close the timestamps are.
  EXPECT_TRUE(state.ContinuousFrame(frame(130000, 0, 8)));
  EXPECT_FALSE(state.ContinuousFrame(frame(2, 0, 9)));
}

class JitterBufferTest : public testing::Test {
 protected:
  // Keeps a pointer to the event created last, so that a test can look at it. The event itself
  // belongs to the caller.
  struct Events : EventFactory {
    std::unique_ptr<EventWrapper> CreateEvent() override {
      auto event = EventWrapper::Create();
      frame = event.get();
      return event;
    }
    EventWrapper* frame = nullptr;
  };

  JitterBufferTest() { buffer_.Start(); }

  void EnableNack(const NackLimits& limits = {.max_list_size = 250, .max_packet_age = 450}) {
    buffer_.SetNackMode({.enabled = true});
    buffer_.SetNackSettings(limits);
  }
  // Frame n has the timestamp n * 3000, and TakeAll divides by the same number to get n back.
  VCMFrameBufferEnum Insert(uint16_t number, uint32_t frame, int flags) {
    return buffer_.InsertPacket(VCMPacket(Bytes(100), Header(number, frame * 3000, flags)), &retransmitted_);
  }
  // The frames that are complete, by number.
  std::vector<uint32_t> TakeAll() {
    std::vector<uint32_t> frames;
    // A wait of 0 ends the loop when nothing is ready. Each frame is taken before the next is
    // asked for, since taking it changes which one can follow.
    while (const auto timestamp = buffer_.NextCompleteTimestamp(0)) {
      FrameSlot frame = buffer_.ExtractAndSetDecode(*timestamp);
      memory_.insert(frame->Image().buffer);
      buffer_.ReleaseFrame(std::move(frame));
      frames.push_back(*timestamp / 3000);
    }
    return frames;
  }
  std::vector<uint16_t> NackList() { return buffer_.GetNackList(&wants_key_frame_); }

  // Must be declared before buffer_, which is constructed with it and has to be destroyed first.
  Events events_;
  VCMJitterBuffer buffer_{*Clock::GetRealTimeClock(), events_, 0, true};
  bool retransmitted_ = false;
  bool wants_key_frame_ = false;
  std::set<const uint8_t*> memory_;
};

TEST_F(JitterBufferTest, CompleteFrameAfterAGapComesOutAndMakesTheGapOld) {
  Insert(0, 1, kKey | kWhole);
  Insert(1, 2, kFirst);
  Insert(3, 3, kWhole);
  // Packet 2 is missing, but NACK has not been enabled, so it is not listed.
  EXPECT_THAT(NackList(), IsEmpty());
  EXPECT_THAT(TakeAll(), ElementsAre(1, 3));
  // Frame 3 has been taken, so the rest of frame 2 comes too late. The buffer puts up with 300
  // such packets in a row and flushes at the next.
  for (int i = 1; i <= 301; ++i) EXPECT_EQ(Insert(2, 2, kLast), i <= 300 ? kOldPacket : kFlushIndicator);
  EXPECT_EQ(buffer_.num_discarded_packets(), 301);
  EXPECT_THAT(buffer_.FrameStatistics(), testing::FieldsAre(1, 1));
}

// Both streams of a sender show the same pictures, but number their packets each for itself.
TEST_F(JitterBufferTest, TheStreamThatIsChangedToTakesOverWithAPicture) {
  const auto insert_small = [this](uint16_t number, uint32_t frame, int flags) {
    VrtcRTPHeader header = Header(number, frame * 3000, flags);
    header.video.simulcast_idx = 1;
    return buffer_.InsertPacket(VCMPacket(Bytes(10), header), &retransmitted_);
  };
  // The second stream delivers picture 3 as a key frame while the first has it complete or only
  // begun. In both cases the picture must come out exactly once.
  for (const int last_of_large : {kWhole, kFirst}) {
    Insert(10, 1, kKey | kWhole);
    Insert(11, 2, kWhole);
    Insert(12, 3, last_of_large);
    EXPECT_EQ(insert_small(2, 3, kKey | kLast), kIncomplete);
    EXPECT_EQ(insert_small(1, 3, kKey | kFirst), kCompleteSession);
    EXPECT_THAT(TakeAll(), ElementsAre(1, 2, 3));
    buffer_.Flush();
  }
  Insert(10, 1, kKey | kWhole);
  EXPECT_THAT(TakeAll(), ElementsAre(1));
  // Picture 1 has already been taken from the first stream, yet a key frame of the other stream
  // with the same timestamp is accepted. When it comes once more, it is old.
  insert_small(1, 1, kKey | kWhole);
  EXPECT_THAT(TakeAll(), ElementsAre(1));
  EXPECT_EQ(insert_small(1, 1, kKey | kWhole), kOldPacket);
}

TEST_F(JitterBufferTest, WarmBufferReusesItsMemory) {
  for (int i = 1; i < 100; i += 3) {
    for (int frame = i; frame < i + 3; ++frame) Insert(frame, frame, kKey | kWhole);
    EXPECT_EQ(TakeAll().size(), 3);
  }
  // In 33 rounds 99 frames pass through, but no more than three are held at a time, so three
  // pieces of memory serve them all.
  EXPECT_EQ(memory_.size(), 3);
}

TEST_F(JitterBufferTest, FullPoolGoesOnFromAKeyFrameOrAsksForOne) {
  // These 300 frames fill the pool. Frame 301 then drops 1 to 199 and goes on from key frame 200,
  // which makes room for 199 new frames, 301 to 499.
  for (int i = 1; i <= 300; ++i) ASSERT_EQ(Insert(2 * i, i, kFirst | (i == 200 ? kKey : 0)), kIncomplete);
  for (int i = 301; i < 500; ++i) ASSERT_EQ(Insert(2 * i, i, kFirst), kIncomplete);
  // The pool is full again. Key frame 200 is now in front and is dropped too, and as no other key
  // frame follows, everything goes and a new one is needed.
  EXPECT_EQ(Insert(1000, 500, kFirst), kFlushIndicator);
  EXPECT_EQ(Insert(1002, 501, kKey | kWhole), kCompleteSession);
  EXPECT_THAT(TakeAll(), ElementsAre(501));
}

TEST_F(JitterBufferTest, NackListIsWhatIsMissing) {
  EnableNack();
  Insert(65533, 1, kKey | kWhole);
  // Lists 65534, 65535 and 0, across the wrap; the next packet takes 65535 off again.
  Insert(1, 2, kLast);
  Insert(65535, 2, kMiddle);
  EXPECT_THAT(NackList(), ElementsAre(65534, 0));
  Insert(0, 2, kMiddle);
  EXPECT_EQ(Insert(65534, 2, kFirst), kCompleteSession);
  // The frame counts as retransmitted because it was completed by packets that were on the list.
  EXPECT_TRUE(retransmitted_);
  EXPECT_THAT(NackList(), IsEmpty());
  EXPECT_FALSE(wants_key_frame_);
}

TEST_F(JitterBufferTest, GivesUpOnTooManyOrTooOldPackets) {
  EnableNack();
  Insert(0, 1, kKey | kWhole);
  TakeAll();
  // Packets 1 to 300 are missing, more than the 250 allowed, and there is no key frame to go on
  // from.
  EXPECT_EQ(Insert(301, 2, kWhole), kFlushIndicator);
  EXPECT_THAT(NackList(), IsEmpty());

  // The frame that the last packet belongs to is itself given up, for the key frame after it.
  EnableNack({.max_list_size = 250, .max_packet_age = 10});
  Insert(302, 3, kKey | kFirst);
  Insert(305, 4, kKey | kFirst);
  // The oldest missing packet, 303, is now 11 behind, one more than allowed. Dropping frame 3
  // makes frame 4 the new start, at packet 305, which leaves 306 as the oldest, only 8 behind.
  EXPECT_EQ(Insert(314, 3, kMiddle), kNoError);
  EXPECT_THAT(NackList(), ElementsAre(306, 307, 308, 309, 310, 311, 312, 313));
}

TEST_F(JitterBufferTest, AsksForAKeyFrameAtTheStartAndAfterLongDamage) {
  EnableNack({.max_list_size = 250, .max_packet_age = 450, .max_incomplete_time_ms = 100});
  // An empty buffer is no reason to ask for a key frame; a delta frame without one before it is.
  NackList();
  EXPECT_FALSE(wants_key_frame_);
  Insert(0, 1, kWhole);
  NackList();
  EXPECT_TRUE(wants_key_frame_);

  Insert(1, 2, kKey | kWhole);
  TakeAll();
  // The span counts from frame 3: at frame 6 it is 9000 ticks, just the 100 ms allowed, and at
  // frame 7 it is 12000.
  for (int frame = 3; frame <= 7; ++frame) {
    Insert(2 * frame, frame, kFirst);
    EXPECT_EQ(NackList().empty(), frame == 7);
    EXPECT_EQ(wants_key_frame_, frame == 7);
  }
  // The key frame ends the damage, but its first packet is missing. Only the one before packet 20
  // is still worth asking for.
  Insert(20, 8, kH264 | kKey | kLast);
  EXPECT_THAT(NackList(), ElementsAre(19));
}

TEST_F(JitterBufferTest, WakesTheDecoderUnlessSomethingIsMissingBeforeTheFrame) {
  const auto wakes = [&](uint16_t number, uint32_t frame, int flags) {
    EXPECT_EQ(Insert(number, frame, flags), kCompleteSession);
    // Polls the event without waiting, so the insert itself must have signalled it.
    return events_.frame->Wait(0) == kEventSignalled;
  };
  EXPECT_FALSE(wakes(65534, 1, kH264 | kWhole));
  EXPECT_TRUE(wakes(65535, 2, kH264 | kKey | kWhole));
  EXPECT_THAT(TakeAll(), ElementsAre(1, 2));
  // So long after the key frame, only the packets' numbers tell.
  EXPECT_TRUE(wakes(0, 50, kH264 | kWhole));
  EXPECT_TRUE(wakes(1, 51, kH264 | kWhole));
  // Packet 2 is missing, so the frame is complete but does not wake the decoder.
  EXPECT_FALSE(wakes(3, 53, kH264 | kWhole));
}

TEST_F(JitterBufferTest, WaitingThreadIsWokenByAFrameAndByStop) {
  // The sender may run before or after the wait begins, and the frame must be found either way.
  std::jthread sender([&] { Insert(0, 1, kKey | kWhole); });
  EXPECT_EQ(buffer_.NextCompleteTimestamp(60'000), 3000);
  // Without this the frame would still be there, and the second wait would return at once instead
  // of being ended by Stop.
  TakeAll();
  std::jthread stopper([&] { buffer_.Stop(); });
  EXPECT_FALSE(buffer_.NextCompleteTimestamp(60'000));
}

TEST(ReceiverTest, HoldsEarlyFramesAndFlushesImplausibleOnes) {
  const ScopedFakeClock fake_clock(50'000);
  Clock& clock = *Clock::GetRealTimeClock();
  EventFactoryImpl events;
  VCMTiming timing(clock, 0);
  VCMReceiver receiver(timing, clock, events, 0, true);
  receiver.Initialize();
  timing.set_min_playout_delay(200);
  const Bytes payload(10);

  receiver.InsertPacket(VCMPacket(payload, Header(0, 90, kKey | kWhole)));
  // The frame is due at 50200, and neither way of asking hands it out at 50000.
  EXPECT_FALSE(receiver.FrameForDecodingEx(0));
  EXPECT_FALSE(receiver.FrameForDecoding(0, false, nullptr));
  // At 50150 the frame is close enough to its time to be handed out, and it keeps the render time
  // of 50200.
  TickTime::AdvanceFakeClock(150);
  const FrameSlot frame = receiver.FrameForDecodingEx(0);
  EXPECT_EQ(frame ? frame->RenderTimeMs() : 0, 50'200);

  EXPECT_EQ(receiver.SetMinReceiverDelay(10001), -1);
  timing.set_min_playout_delay(10'100);
  // A frame due about 10100 ms ahead is refused without extra delay and accepted with 500 ms of
  // it. It is inserted in each round because the refusal flushes the buffer.
  for (const int extra_delay : {0, 500}) {
    receiver.SetMinReceiverDelay(extra_delay);
    receiver.InsertPacket(VCMPacket(payload, Header(1, 90 + 150 * 90, kKey | kWhole)));
    EXPECT_EQ(receiver.FrameForDecoding(0, true, nullptr) != nullptr, extra_delay > 0);
  }
}

// A broadcast's lost packets are sent again.
class GapTest : public testing::Test {
 protected:
  // Frame 1 is inserted and taken first, so that each test starts with a decoder that has
  // something to continue from.
  GapTest() {
    receiver_.Initialize();
    Insert(1, kKey | kWhole);
    EXPECT_EQ(Next(), 1);
  }

  // Frame and packet share one number here, so a frame left out is also a packet missing. The
  // longer form sets the two apart.
  void Insert(uint32_t frame, int flags = kWhole) { Insert(static_cast<uint16_t>(frame), frame, flags); }
  void Insert(uint16_t number, uint32_t frame, int flags) {
    VrtcRTPHeader header = Header(number, frame * 6000, kH264 | flags);
    header.video.codec_header.h264.frame_number = frame;
    receiver_.InsertPacket(VCMPacket(Bytes(10), header));
  }
  // What the decoder gets now; 0 for nothing.
  uint32_t Next() {
    FrameSlot frame = receiver_.FrameForDecodingEx(0);
    const uint32_t number = frame ? frame->TimeStamp() / 6000 : 0;
    receiver_.ReleaseFrame(std::move(frame));
    return number;
  }

  // Declared first, so that the fake time is in force when the other members are constructed.
  const ScopedFakeClock fake_clock_{50'000};
  Clock& clock_ = *Clock::GetRealTimeClock();
  EventFactoryImpl events_;
  VCMTiming timing_{clock_, 0};
  VCMReceiver receiver_{timing_, clock_, events_, 0, true};
};

TEST_F(GapTest, AFrameWaitsForTheOneBeforeIt) {
  // Frame 3 is 12000 ticks, about 133 ms, after frame 1, so after 200 ms it is not the time but
  // the missing frame 2 that holds it back.
  TickTime::AdvanceFakeClock(200);
  Insert(3);
  EXPECT_EQ(Next(), 0);
  Insert(2);
  EXPECT_EQ(Next(), 2);
  EXPECT_EQ(Next(), 3);
}

// In a call nothing is sent again, but packets overtake each other.
TEST_F(GapTest, AFrameThatIsNotYetDueLetsALateOneComeFirst) {
  const auto next_in_call = [this] {
    const FrameSlot frame = receiver_.FrameForDecoding(0, true, nullptr);
    return frame ? frame->TimeStamp() / 6000 : 0;
  };
  timing_.set_min_playout_delay(200);
  // With a playout delay of 200 ms frame 3 is not yet due, which leaves frame 2 the time to
  // overtake it. Frame 3 then follows at once, though the clock has not moved.
  Insert(3);
  EXPECT_EQ(next_in_call(), 0);
  Insert(2);
  EXPECT_EQ(next_in_call(), 2);
  EXPECT_EQ(next_in_call(), 3);
  Insert(5);
  EXPECT_EQ(next_in_call(), 0);
  // Frame 5 is due about 467 ms after frame 1, 267 for its distance and 200 for the delay. By then
  // frame 4 is no longer waited for.
  TickTime::AdvanceFakeClock(500);
  EXPECT_EQ(next_in_call(), 5);
}

TEST_F(GapTest, AKeyFrameEndsTheWait) {
  TickTime::AdvanceFakeClock(200);
  Insert(3);
  Insert(4, kKey | kWhole);
  TickTime::AdvanceFakeClock(200);
  // Frame 3 is passed over: the key frame does not depend on the missing frame 2.
  EXPECT_EQ(Next(), 4);
}

TEST_F(GapTest, WhatWasMissedInALongSilenceIsNotAwaited) {
  Insert(2, kFirst);
  // Frame 20 belongs about 1267 ms after frame 1. The missing packets 3 to 19 would hold it back
  // after a short gap, but not after this long one.
  TickTime::AdvanceFakeClock(1300);
  Insert(20);
  TickTime::AdvanceFakeClock(50);
  EXPECT_EQ(Next(), 20);
}

// A sender may leave out frames, and count them.
TEST_F(GapTest, OnlyMissingPacketsLeaveAGap) {
  TickTime::AdvanceFakeClock(200);
  // Packet 2 follows packet 1 directly, so nothing was lost, although the frame number jumps from
  // 1 to 4.
  Insert(2, 4, kWhole);
  EXPECT_EQ(Next(), 4);
}

TEST_F(GapTest, WhatNeverComesIsGivenUp) {
  TickTime::AdvanceFakeClock(200);
  Insert(3);
  // The wait for frame 2 lasts longer than 900 ms, but is over by 1100.
  TickTime::AdvanceFakeClock(900);
  EXPECT_EQ(Next(), 0);
  TickTime::AdvanceFakeClock(200);
  EXPECT_EQ(Next(), 3);
}

}  // namespace
}  // namespace VoctaRTC
