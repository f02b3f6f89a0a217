/*
 * Drives a receiving module through its public calls and checks the pictures it shows, the
 * requests it makes and the reports it gives. A sending module in the fixture encodes pictures
 * into transport_.frames; these reach a Viewer either whole, as g_tv_fec demands, or cut into
 * packets by StandardStream, which turns that flag off. In the whole-frame mode receiving already
 * decodes, while packets need a later Decode or PumpFrame. Patience and delays are tested on a
 * fake clock, so limits can be checked to the millisecond. The last test uses real threads and
 * checks no pictures.
 */
#include <random>
#include <thread>

#include "modules/video_coding/module/test_module.h"
#include "profile/device_profile.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC::module_testing {
namespace {

using pictures::Picture;
using testing::_;
using testing::Return;

constexpr uint32_t kUid = 0xF0000007;

// Methods without an expectation return 0, which is gMock's default for integers.
class MockDecoder : public VideoDecoder {
 public:
  MOCK_METHOD(int32_t, InitDecode, (const VideoCodec*, int32_t), (override));
  MOCK_METHOD(int32_t, Decode,
              (const EncodedImage&, bool, const RTPFragmentationHeader*, const CodecSpecificInfo*, int64_t),
              (override));
  MOCK_METHOD(int32_t, RegisterDecodeCompleteCallback, (DecodedImageCallback*), (override));
  MOCK_METHOD(int32_t, Release, (), (override));
  MOCK_METHOD(int32_t, Reset, (), (override));
  MOCK_METHOD(void, SetUid, (uint32_t), (override));
  MOCK_METHOD(void, RegisterBcManager, (BcManager*), (override));
};

// The input of one IncomingPacket call: a whole frame or a part of one, depending on g_tv_fec.
struct Packet {
  VrtcRTPHeader rtp;
  Bytes payload;
};

// A receiving module, and what it shows and asks for.
struct Viewer : VCMReceiveCallback, VCMFrameTypeCallback, VCMPacketRequestCallback {
  // Both codecs are registered, so a test can change the payload type in mid-stream without
  // further setup.
  Viewer() {
    module->InitializeReceiver();
    for (const VideoCodecType type : {kVideoCodecVP8, kVideoCodecH264}) {
      const VideoCodec codec = BuiltIn(type);
      module->RegisterReceiveCodec(&codec, 1);
    }
    module->RegisterReceiveCallback(this);
    module->RegisterFrameTypeCallback(this);
    module->RegisterPacketRequestCallback(this);
    module->RegisterDecoderBcManager(&manager);
    module->SetNackSettings(250, 450, 0);
  }

  // In the whole-frame mode kVcmOk says nothing about decoding, so tests have to look at `shown`
  // or at the mock for that.
  void Receive(const Packet& packet) {
    EXPECT_EQ(module->IncomingPacket(packet.payload.data(), packet.payload.size(), packet.rtp), kVcmOk);
  }
  // Only the lack of a frame ends the loop; a frame that fails to decode doesn't. The wait of 0
  // keeps it from blocking on the fake clock.
  void DecodeAll() {
    while (module->Decode(0) != kVcmFrameNotReady) continue;
  }
  // Resend requests are made from Process, so the clock is moved on and Process is run first. The
  // list is emptied on return, and a call without a new request yields an empty one.
  std::vector<uint16_t> Missing() {
    TickTime::AdvanceFakeClock(10);
    module->Process();
    return std::exchange(missing, {});
  }

  int32_t FrameToRender(uint32_t uid, I420VideoFrame& frame) override {
    EXPECT_EQ(uid, kUid);
    shown.push_back(pictures::FromFrame(frame));
    return 0;
  }
  int32_t RequestKeyFrame(uint32_t uid) override {
    ++key_frame_requests;
    return 0;
  }
  int32_t ResendPackets(const uint16_t* numbers, uint16_t count) override {
    // A request replaces the one before it, so Missing returns the latest full list and not a sum.
    missing.assign(numbers, numbers + count);
    return 0;
  }

  // Declared before the module so as to outlive it: members are destroyed in reverse order, and
  // the module has been given a pointer to this one.
  BcManager manager{kUid};
  const ModulePointer module = CreateModule(kUid);
  std::vector<Picture> shown;
  std::vector<uint16_t> missing;
  // Atomic because in the threads test both the receiving and the decoding thread can ask for a
  // key frame.
  std::atomic<int> key_frame_requests = 0;
};

// The frame number travels in the H264 header whatever the codec, since the receiver reads it from
// there for VP8 frames too.
Packet WholeFrame(const Transport::SentFrame& frame) {
  Packet packet = {.rtp = {.header = {.payload_type = frame.payload_type, .timestamp = frame.timestamp}},
                   .payload = frame.bytes};
  packet.rtp.video.codec_header.h264.frame_number = frame.number;
  return packet;
}

class VideoReceiverTest : public ModuleTest {
 protected:
  // A VP8 stream over standard RTP, four packets to a frame, whose sequence numbers wrap.
  std::vector<Packet> StandardStream(int frames, int temporal_layers = 1) {
    // The flag stays off after this call, so what the test receives later takes the packet path as
    // well.
    g_tv_fec = false;
    VideoCodec codec = BuiltIn(kVideoCodecVP8);
    codec.vp8.temporal_layers = temporal_layers;
    codec.vp8.key_frame_interval = 0;
    sender_.RegisterSendCodec(&codec, 1, 0);
    for (int i = 0; i < frames; ++i) SendPicture();

    std::vector<Packet> packets;
    for (const Transport::SentFrame& frame : transport_.frames) {
      for (size_t part = 0; part < 4; ++part) {
        Packet packet = WholeFrame(frame);
        // The sum is cut to 16 bits: packet 35 gets 65535 and packet 36 gets 0. It takes ten
        // frames to pass the wrap.
        packet.rtp.header.sequence_number = 65500 + packets.size();
        packet.rtp.header.marker_bit = part == 3;
        // Only the first part carries the type of the frame; the others count as delta, even in a
        // key frame.
        packet.rtp.frame_type = part == 0 ? frame.type : kVideoFrameDelta;
        packet.rtp.video = *frame.header;
        packet.rtp.video.is_first_packet = part == 0;
        const size_t size = frame.bytes.size();
        // Multiplying before dividing leaves no byte out: 10 bytes are cut at 0, 2, 5, 7 and 10.
        packet.payload.assign(frame.bytes.begin() + size * part / 4,
                              frame.bytes.begin() + size * (part + 1) / 4);
        packets.push_back(packet);
      }
    }
    return packets;
  }

  // Gives the reference for the loss tests: what a fresh viewer shows when each packet comes once
  // and in order.
  static std::vector<Picture> WithoutLoss(const std::vector<Packet>& packets) {
    Viewer viewer;
    for (const Packet& packet : packets) viewer.Receive(packet);
    viewer.DecodeAll();
    EXPECT_EQ(viewer.shown.size(), packets.size() / 4);
    return viewer.shown;
  }

  // Frames go to `decoder_`, at once.
  void UseMockDecoder() { viewer_.module->RegisterExternalDecoder(&decoder_, 100, true); }
  // Needs the whole-frame mode, where the mock's Decode has run by the time this returns. Payload
  // type 100 is the one `decoder_` is registered for.
  void ReceiveAnyFrame() { viewer_.Receive({.rtp = {.header = {.payload_type = 100}}, .payload = {1}}); }

  // Stands before the viewer so that it is destroyed after the module that has been given its
  // address.
  testing::NiceMock<MockDecoder> decoder_;
  Viewer viewer_;
};

// The checks have an order: a module that isn't initialized says so first, then one without a
// codec, and only then does a missing frame count.
TEST_F(VideoReceiverTest, DecodeSaysWhatIsLacking) {
  const ModulePointer module = CreateModule(1);
  EXPECT_EQ(module->Decode(0), kVcmUninitialized);
  module->InitializeReceiver();
  EXPECT_EQ(module->PumpFrame(0), kVcmNoCodecRegistered);
  EXPECT_EQ(module->ReceiveCodec(), kVideoCodecUnknown);
  EXPECT_EQ(viewer_.module->Decode(0), kVcmFrameNotReady);
  EXPECT_EQ(module->SetVideoProtection(kProtectionKeyOnLoss, false), kVcmParameterError);
  EXPECT_EQ(module->SetReceiverRobustnessMode(ReceiverRobustness::kDualDecoder, kNoErrors),
            kVcmParameterError);
}

TEST_F(VideoReceiverTest, EvpFramesOfEitherCodecAreShownAtOnce) {
  for (const VideoCodecType type : {kVideoCodecH264, kVideoCodecVP8}) {
    const VideoCodec codec = BuiltIn(type);
    // The manager lives for one round, while the sender's encoder lives on, hence the
    // deregistration at the end of the round.
    BcManager manager(1);
    ASSERT_EQ(sender_.RegisterSendCodec(&codec, 1, 0), kVcmOk);
    sender_.WithEncoder([&](auto& encoder) { encoder.codec().RegisterBcManager(1, &manager); });
    viewer_.shown.clear();
    for (int i = 0; i < 12; ++i) {
      SendPicture();
      for (const Transport::SentFrame& frame : std::exchange(transport_.frames, {})) {
        viewer_.Receive(WholeFrame(frame));
        ASSERT_FALSE(viewer_.shown.empty());
        // The newest picture must be on show right after its frame was received, without a Decode
        // call and without delay.
        EXPECT_EQ(pictures::ReadNumber(viewer_.shown.back()), pictures_sent_ - 1);
        codec_testing::ReportPicture(manager, frame.number, true);
      }
    }
    // Up to three of the twelve pictures may yield nothing to show.
    EXPECT_GE(viewer_.shown.size(), 9);
    EXPECT_EQ(viewer_.module->ReceiveCodec(), type);
    sender_.WithEncoder([](auto& encoder) { encoder.codec().DeRegisterBcManager(); });
  }
}

TEST_F(VideoReceiverTest, EveryPictureComesOnceTheMissingPacketsAreResent) {
  const std::vector<Packet> packets = StandardStream(24);
  viewer_.module->SetVideoProtection(kProtectionNack, true);
  std::mt19937 random(3);
  // The first and the last packet come in their places, so that all losses can be noticed.
  std::vector<Packet> arriving(packets.begin() + 1, packets.end() - 1);
  std::vector<uint16_t> lost;
  // About one packet in five is dropped. The numbers are noted in stream order, across the wrap,
  // and the later comparison expects the request in that same order.
  std::erase_if(arriving, [&](const Packet& packet) {
    if (random() % 5 != 0) return false;
    lost.push_back(packet.rtp.header.sequence_number);
    return true;
  });
  // Moves packets up to five places ahead. The bound on `i` keeps the largest index, i + 5, inside
  // the vector.
  for (size_t i = 0; i + 5 < arriving.size(); i += 2) std::swap(arriving[i], arriving[i + random() % 6]);

  viewer_.Receive(packets.front());
  for (const Packet& packet : arriving) {
    // Some packets arrive twice, which must change neither the list of missing numbers nor the
    // pictures.
    for (int copies = 1 + random() % 2; copies > 0; --copies) viewer_.Receive(packet);
  }
  viewer_.Receive(packets.back());
  EXPECT_EQ(viewer_.Missing(), lost);

  // Cutting to 16 bits undoes the wrap: number 0 minus 65500 becomes 36, the index of that packet.
  for (const uint16_t number : lost) viewer_.Receive(packets[static_cast<uint16_t>(number - 65500)]);
  EXPECT_THAT(viewer_.Missing(), testing::IsEmpty());
  viewer_.DecodeAll();
  EXPECT_TRUE(viewer_.shown == WithoutLoss(packets));
  EXPECT_EQ(viewer_.key_frame_requests, 0);
}

TEST_F(VideoReceiverTest, DualDecoderRepairsThePicturesAfterALatePacket) {
  // With two layers, frame 3 is a reference of frames 5 and 7.
  const std::vector<Packet> packets = StandardStream(8, 2);
  const std::vector<Picture> expected = WithoutLoss(packets);
  // Packet 15, the last of frame 3 counted from 0. It is handed over after frame 4, when the main
  // decoder has already been run past the gap.
  constexpr size_t kLate = 3 * 4 + 3;
  for (const bool dual : {false, true}) {
    Viewer viewer;
    viewer.module->SetReceiverRobustnessMode(
        dual ? ReceiverRobustness::kDualDecoder : ReceiverRobustness::kNone, kWithErrors);
    for (size_t i = 0; i < packets.size(); ++i) {
      if (i != kLate) viewer.Receive(packets[i]);
      if (i % 4 == 3) viewer.DecodeAll();
      if (i != 4 * 4 + 3) continue;
      if (dual)
        EXPECT_THAT(viewer.Missing(), testing::ElementsAre(packets[kLate].rtp.header.sequence_number));
      // The late packet completes frame 3 for the dual receiver. The loop then decodes until there
      // is no further frame, so that the dual decoder can catch up and replace the main one before
      // frame 5 arrives.
      viewer.Receive(packets[kLate]);
      while (viewer.module->DecodeDualFrame(0) == 1) continue;
    }
    ASSERT_GE(viewer.shown.size(), 7);
    // Compares frames 5, 6 and 7. Without the dual decoder they must differ from the lossless
    // ones, which proves that the loss does damage.
    EXPECT_EQ(std::equal(expected.end() - 3, expected.end(), viewer.shown.end() - 3), dual);
  }
}

// The frame is due after 200 ms. At 149 ms it is refused and at 150 ms it is taken, so the pump
// gets it 50 ms ahead.
TEST_F(VideoReceiverTest, PumpTakesAFrameOnlyShortlyBeforeItIsDue) {
  viewer_.module->SetMinimumPlayoutDelay(200);
  for (const Packet& packet : StandardStream(1)) viewer_.Receive(packet);
  TickTime::AdvanceFakeClock(149);
  EXPECT_EQ(viewer_.module->PumpFrame(0), kVcmFrameNotReady);
  TickTime::AdvanceFakeClock(1);
  EXPECT_EQ(viewer_.module->PumpFrame(0), kVcmOk);
  EXPECT_EQ(viewer_.shown.size(), 1);
}

TEST_F(VideoReceiverTest, ReportsRatesDelaysAndWaitingFramesOnceASecond) {
  struct Reports : VCMReceiveStatisticsCallback, VCMDecoderTimingCallback, VCMRenderBufferSizeCallback {
    MOCK_METHOD(int32_t, OnReceiveStatisticsUpdate, (uint32_t, uint32_t), (override));
    MOCK_METHOD(void, OnDecoderTiming, (int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t),
                (override));
    MOCK_METHOD(void, RenderBufferSizeMs, (int32_t), (override));
  } reports;
  viewer_.module->RegisterReceiveStatisticsCallback(&reports);
  viewer_.module->RegisterDecoderTimingCallback(&reports);
  viewer_.module->RegisterRenderBufferSizeCallback(&reports);
  viewer_.module->SetMinimumPlayoutDelay(200);
  viewer_.module->SetRenderDelay(15);
  g_tv_fec = false;
  // Ten frames of 1000 bytes, 100 ms apart.
  for (uint16_t i = 0; i < 10; ++i) {
    viewer_.module->Process();
    // Each frame is a single packet, both first and marked as last, so it is complete on arrival.
    // None is decoded, so all ten keep waiting.
    viewer_.Receive({.rtp = {.header = {.marker_bit = true,
                                        .payload_type = 100,
                                        .sequence_number = i,
                                        .timestamp = i * 9000u},
                             .frame_type = kVideoFrameKey,
                             .video = {.is_first_packet = true, .codec = kRtpVideoVp8}},
                     .payload = Bytes(1000)});
    TickTime::AdvanceFakeClock(100);
  }
  // The frame rate is averaged with that of the second before.
  EXPECT_CALL(reports, OnReceiveStatisticsUpdate(80'000, 5));
  EXPECT_CALL(reports, OnDecoderTiming(0, 0, 0, 200, 0, 200, 15));
  EXPECT_CALL(reports, RenderBufferSizeMs(900));
  viewer_.module->Process();
  // No time has passed since the call before, so a second round of reports would break the
  // expectations of one call each.
  viewer_.module->Process();
}

TEST_F(VideoReceiverTest, LastingErrorsAskForOneKeyFrameExceptInABroadcast) {
  UseMockDecoder();
  for (const auto& [error, patience_ms, live] : {std::tuple(kCodecBackChannelUninitialized, 300, false),
                                                 {kCodecError, 2000, false},
                                                 {kCodecError, 2000, true}}) {
    gApplicationMode = live ? kApplicationModeLive : 0;
    viewer_.key_frame_requests = 0;
    // The first frame succeeds, which ends any run of failures left from the round before and
    // makes the 2000 ms patience apply to kCodecError. The back channel error keeps to 300 ms even
    // so.
    EXPECT_CALL(decoder_, Decode).WillOnce(Return(kCodecOk)).WillRepeatedly(Return(error));
    // Success, first error, an error exactly at the limit, one a millisecond later that sends the
    // request, and one more that starts a new run and must not ask again.
    for (const auto& [wait_ms, requests] : {std::pair(0, 0), {0, 0}, {patience_ms, 0}, {1, 1}, {1, 1}}) {
      TickTime::AdvanceFakeClock(wait_ms);
      ReceiveAnyFrame();
      EXPECT_EQ(viewer_.key_frame_requests, live ? 0 : requests);
    }
  }
  // The mode is global, so it is put back for the tests that follow.
  gApplicationMode = 0;
}

TEST_F(VideoReceiverTest, ADecoderWithoutAPictureSoonAsksForAKeyFrame) {
  UseMockDecoder();
  EXPECT_CALL(decoder_, Decode).WillRepeatedly(Return(kCodecError));
  for (int start = 1; start <= 2; ++start) {
    // Errors come at 0, 300 and 301 ms, and only the last is past the limit. With no picture
    // decoded yet, even kCodecError has the short patience.
    for (const int wait_ms : {0, 300, 1}) {
      EXPECT_EQ(viewer_.key_frame_requests, start - 1);
      TickTime::AdvanceFakeClock(wait_ms);
      ReceiveAnyFrame();
    }
    EXPECT_EQ(viewer_.key_frame_requests, start);
    viewer_.module->ResetDecoder();
  }
}

TEST_F(VideoReceiverTest, EachNewDecoderGetsTheBackChannelOnce) {
  UseMockDecoder();
  // One call for the first frame, none for the second, and one more when payload type 100 returns
  // after 107 has replaced the decoder.
  EXPECT_CALL(decoder_, RegisterBcManager(&viewer_.manager)).Times(2);
  ReceiveAnyFrame();
  ReceiveAnyFrame();
  viewer_.Receive({.rtp = {.header = {.payload_type = 107}}, .payload = {1}});
  ReceiveAnyFrame();
}

TEST_F(VideoReceiverTest, RecordingReplacesDecoding) {
  struct File : VCMVideoFileCallback {
    MOCK_METHOD(void, OnReceivedVideoFrame, (uint32_t, uint8_t, const uint8_t*, uint32_t, uint32_t),
                (override));
    MOCK_METHOD(void, OnSentVideoFrame, (uint32_t, uint8_t, const uint8_t*, uint32_t), (override));
  } file;
  UseMockDecoder();
  viewer_.module->RegisterVideoFileCallback(&file);
  // The setting is shared by the whole process, so the profile is set anew at the end.
  vocta::profile::set(vocta::profile::kVideoRecording, true);
  EXPECT_CALL(file, OnReceivedVideoFrame(TickTime::Milliseconds() * 90, 100, _, 1, 0));
  EXPECT_CALL(decoder_, Decode).Times(0);
  ReceiveAnyFrame();
  EXPECT_EQ(viewer_.key_frame_requests, 1);
  vocta::profile::SetProfile("{}");
}

// For the thread sanitizer.
TEST(ModuleThreadsTest, EncodingDecodingAndChangesAtOnce) {
  // Feeds what the sender puts out into the receiver, on the thread that delivers it.
  struct Loop : VCMPacketizationCallback {
    int32_t SendData(FrameType type, uint8_t payload_type, uint32_t timestamp, int64_t,
                     const uint8_t* payload, uint32_t size, const RTPFragmentationHeader&,
                     const RTPVideoHeader* video, uint32_t, int32_t) override {
      VrtcRTPHeader rtp = {
          .header = {.marker_bit = true, .payload_type = payload_type, .timestamp = timestamp},
          .frame_type = type,
          .video = video ? *video : RTPVideoHeader{.codec = kRtpVideoH264}};
      // Each frame is one packet, so the count of frames also serves as the sequence number.
      rtp.header.sequence_number = frames++;
      rtp.video.is_first_packet = true;
      return viewer.module->IncomingPacket(payload, size, rtp);
    }
    Viewer viewer;
    std::atomic<int> frames = 0;
  };

  for (const bool evp : {false, true}) {
    g_tv_fec = evp;
    // The order of declarations matters: the threads are destroyed, and so joined, first, then the
    // sender, and last the loop they both use. This holds for an early return from ASSERT_EQ too.
    Loop loop;
    VideoCodingModule& receiver = *loop.viewer.module;
    receiver.SetVideoProtection(kProtectionDualDecoder, true);
    const ModulePointer sender = CreateModule(0);
    sender->RegisterTransportCallback(&loop);
    const auto repeat = [](auto step) {
      return std::jthread([step](std::stop_token stop) mutable {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(2))) step();
      });
    };
    const std::jthread camera = repeat([&, count = 0]() mutable {
      I420VideoFrame frame;
      pictures::ToFrame(pictures::MovingBox(64, 48, count), &frame);
      // 180 ticks of the 90 kHz clock are 2 ms, the pause between two steps.
      frame.set_timestamp(++count * 180);
      sender->AddVideoFrame(frame);
    });
    const std::jthread decoding = repeat([&] {
      receiver.Decode(1);
      receiver.DecodeDualFrame(0);
    });
    const std::jthread settings = repeat([&] {
      sender->SetListener(nullptr);
      sender->StopVideoFile();
      sender->IntraFrameRequest(0);
      sender->SetChannelParameters(300'000, 10, 50);
      receiver.Process();
      receiver.FlushDecoderFrames();
    });
    for (int round = 0; round < 6; ++round) {
      const VideoCodec codec = BuiltIn(round % 2 ? kVideoCodecVP8 : kVideoCodecH264, 64, 48);
      ASSERT_EQ(sender->RegisterSendCodec(&codec, 1, 0), kVcmOk);
      receiver.RegisterReceiveCodec(&codec, 1);
      // Waits for two more frames from the sender, so that each codec is in real use before the
      // reset and the next change.
      for (const int start = loop.frames; loop.frames < start + 2;) SleepMs(1);
      receiver.ResetDecoder();
    }
  }
}

}  // namespace
}  // namespace VoctaRTC::module_testing
