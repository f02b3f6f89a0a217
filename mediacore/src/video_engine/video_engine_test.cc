#include <atomic>
#include <map>
#include <mutex>
#include <thread>

#include "common_rtp/byte_order.h"
#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/h264/parser/nal_unit.h"
#include "modules/video_render/video_render.h"
#include "profile/device_profile.h"
#include "testing/pictures/footage.h"
#include "video_engine/frame_observer.h"
#include "video_engine/looped_video_test.h"
#include "video_engine/participants/participant_manager.h"
#include "voice_engine/shared/application_hooks.h"

namespace vocta::media {
namespace {

using namespace testing;
using VoctaRTC::TickTime;
using PacketInfo = IVideoListener::PacketInfo;
using enum IVideoEngine::VideoCodecType;

using VideoEngineTest = LoopedVideoTest;

struct Transport {
  const char* name;
  IVideoEngine::VideoCodecType type;
  int codec;
  int payloadType;
};
constexpr Transport kTransports[] = {{"EvpH264", kCodecE264, 4, 40},
                                     {"EvpVp8", kCodecEvp, 3, 36},
                                     {"StandardH264", kCodecH264, 2, 127},
                                     {"StandardVp8", kCodecVp8, 1, 100}};
void PrintTo(const Transport& transport, std::ostream* out) { *out << transport.name; }

struct EachTransportTest : LoopedVideoTest, WithParamInterface<Transport> {
  void SetUp() override {
    startCall();
    ASSERT_EQ(video()->setCodec(GetParam().type), 0);
  }
};
INSTANTIATE_TEST_SUITE_P(VideoEngine, EachTransportTest, ValuesIn(kTransports), PrintToStringParamName());

TEST_P(EachTransportTest, PicturesArrive) {
  ASSERT_TRUE(seesMore(7, 10));
  const pictures::Picture seen = video().seen(7).last.picture;
  const std::optional<int> number = ReadNumber(seen);
  ASSERT_TRUE(number);
  EXPECT_GT(Psnr(pictures::MovingBox(320, 180, *number), seen), 28);
  EXPECT_EQ(timesHeard("decoded 7"), 1);
  EXPECT_EQ(timesHeard("drawn 7"), 1);

  EXPECT_EQ(m_sent[0].info.frameKind, PacketInfo::kKeyFrame);
  for (const LoopedVideo::Packet& packet : m_sent) {
    EXPECT_EQ(packet.info.codec, GetParam().codec);
    EXPECT_EQ(packet.payloadType(), GetParam().payloadType);
    EXPECT_EQ(packet.info.flags, 1);
    EXPECT_EQ(packet.info.version, 1);
    EXPECT_EQ(packet.info.streamType, 0);
  }
}

// An application that stood still hands over all that has waited, and its clock may be set back.
TEST_P(EachTransportTest, PicturesOfTheSameMillisecondAreToldApart) {
  m_shoot = [shoot = m_shoot] {
    shoot();
    shoot();
  };
  ASSERT_TRUE(seesMore(7, 20));
  VoctaRTC::TickTime::AdvanceFakeClock(-2 * kFrameMs);
  ASSERT_TRUE(seesMore(7, 20));
  std::map<uint32_t, uint32_t> frames;  // by their RTP time
  for (const LoopedVideo::Packet& packet : m_sent) {
    const uint32_t time = VoctaRTC::RtpUtility::BufferToUWord32(&packet.bytes[4]);
    EXPECT_EQ(frames.emplace(time, packet.info.frameNumber).first->second, packet.info.frameNumber);
  }
}

TEST_P(EachTransportTest, RotationTravels) {
  m_rotation = 90;
  ASSERT_TRUE(runUntil([&] { return video().seen(7).last.rotation == 90; }));
  EXPECT_EQ(video().seen(7).last.picture.width, 320);
  if (VoctaRTC::g_tv_fec) {
    EXPECT_EQ(m_sent.back().payloadType(), GetParam().payloadType + 1);
  }
  video()->setRenderRotation(90);
  EXPECT_TRUE(runUntil([&] { return video().seen(7).last.rotation == 0; }));
}

TEST_P(EachTransportTest, BadPacketsAreDroppedAndTheCallGoesOn) {
  ASSERT_TRUE(seesMore(7));
  LoopedVideo::Packet bad = m_sent.back();
  bad.info.codec = VoctaRTC::g_tv_fec ? PacketInfo::kStandardH264 : PacketInfo::kEvpVp8;
  EXPECT_EQ(video()->receiveNetPacket(7, bad.record()), -1);
  bad = m_sent.back();
  EXPECT_EQ(video()->receiveNetPacket(0, bad.record()), -1);
  for (const size_t size : {11, 1, 0}) {
    bad.bytes.resize(size);
    bad.bytes.shrink_to_fit();
    EXPECT_EQ(video()->receiveNetPacket(7, bad.record()), -1) << size;
  }
  EXPECT_EQ(video()->receiveRtcpPacket(7, "junk", 4, false) > 0, false);
  EXPECT_TRUE(seesMore(7));
}

TEST_P(EachTransportTest, NothingLeavesWhileSendingIsOffAndPicturesReturnAtOnce) {
  ASSERT_TRUE(seesMore(7));
  video()->enableLocalVideoSend(false);
  EXPECT_TRUE(wasReported(VideoStatus::kSendingOff));
  m_sent.clear();
  for (int i = 0; i < 3; ++i) step();
  EXPECT_THAT(m_sent, IsEmpty());
  video()->enableLocalVideoSend(true);
  EXPECT_TRUE(seesMore(7));
  const auto isKeyFrame = [](const LoopedVideo::Packet& packet) {
    return packet.info.frameKind == PacketInfo::kKeyFrame;
  };
  // The encoder may still have had a few pictures from before.
  const auto first = std::span(m_sent).first(std::min<size_t>(5, m_sent.size()));
  EXPECT_TRUE(VoctaRTC::g_tv_fec || std::ranges::any_of(first, isKeyFrame));
}

TEST_F(VideoEngineTest, TheFirstKeyFrameIsDecoded) {
  startCall();
  m_shoot = [&] {
    if (m_sent.empty()) video().deliver(pictures::Noise(320, 180, 1));
  };
  ASSERT_TRUE(runUntil([&] { return timesHeard("decoded 7") == 1; }));
  EXPECT_GT(m_sent[0].info.framePackets, 1);
}

TEST_F(VideoEngineTest, EveryUserIdIsARemoteUser) {
  startCall();
  video().users = {4097, 4294967295};
  for (const uint32_t uid : video().users) video().show(uid);
  video()->checkUserOffline();
  EXPECT_TRUE(seesMore(4097));
  EXPECT_TRUE(seesMore(4294967295));
  video()->checkUserOffline();
  const LoopedVideo::Heard heard = video().heard();
  EXPECT_THAT(heard.events, IsSupersetOf({"drawn 4097", "drawn 4294967295"}));
  ASSERT_EQ(heard.remotes.size(), 2u);
  for (const auto& remote : heard.remotes) {
    EXPECT_GE(remote.renderedFrames, 3);
    EXPECT_GE(remote.decodedFrames, remote.renderedFrames);
    EXPECT_EQ(remote.width, 320);
  }
  EXPECT_GE(heard.local.high.bytes, heard.remotes[0].bytes);
  EXPECT_GE(heard.local.high.frames, 3);
  EXPECT_EQ(heard.local.capturedFrames, m_number);
  EXPECT_EQ(heard.local.intervalMs, m_number * kFrameMs);
  EXPECT_EQ(heard.local.low.height, 90);
}

TEST_F(VideoEngineTest, CodecsAndTransportsChangeInACall) {
  startCall();
  ASSERT_TRUE(seesMore(7));
  for (const int invalid : {-1, 2, 5, 8}) {
    EXPECT_EQ(video()->setCodec(static_cast<IVideoEngine::VideoCodecType>(invalid)), -1);
  }
  EXPECT_TRUE(VoctaRTC::g_tv_fec);
  for (const auto type : {kCodecEvp, kCodecH264, kCodecVp8, kCodecE264}) {
    video().carry();
    ASSERT_EQ(video()->setCodec(type), 0);
    const int before = m_number;
    EXPECT_TRUE(runUntil([&] { return ReadNumber(video().seen(7).last.picture) > before; })) << type;
  }
}

// Later builds send each H.264 unit as RFC 6184 has it.
TEST_F(VideoEngineTest, H264OfLaterBuildsIsShown) {
  constexpr size_t kHeaderSize = 12;
  startCall();
  ASSERT_EQ(video()->setCodec(kCodecH264), 0);
  video().users.clear();
  std::vector<uint8_t> frame;
  uint16_t number = 0;
  const auto sendAsLaterBuild = [&](LoopedVideo::Packet packet) {
    const size_t extension = 4 + 4 * packet.bytes[kHeaderSize + 3];
    frame.insert(frame.end(), packet.bytes.begin() + kHeaderSize + extension + 1, packet.bytes.end());
    if (!(packet.bytes[1] & 0x80)) return;
    std::span<const uint8_t> rest = frame;
    for (auto unit = VoctaRTC::TakeNalUnit(rest); !unit.empty(); unit = VoctaRTC::TakeNalUnit(rest)) {
      packet.bytes.resize(kHeaderSize);
      packet.bytes[0] = 0x80;
      packet.bytes[1] = rest.empty() ? 0xFF : 0x7F;
      VoctaRTC::RtpUtility::AssignUWord16ToBuffer(&packet.bytes[2], ++number);
      packet.bytes.insert(packet.bytes.end(), unit.begin(), unit.end());
      packet.info.version = 10;
      video()->receiveNetPacket(7, packet.record());
    }
    frame.clear();
  };
  EXPECT_TRUE(runUntil([&] {
    for (LoopedVideo::Packet& packet : std::exchange(m_sent, {})) sendAsLaterBuild(std::move(packet));
    return video().seen(7).frames >= 3;
  }));
}

TEST_F(VideoEngineTest, OddSizesAreSentAsEvenOnes) {
  startCall();
  EXPECT_EQ(video()->setCodecResolution(241, 137), 0);
  EXPECT_TRUE(runUntil([&] {
    const pictures::Picture& seen = video().seen(7).last.picture;
    return seen.width == 240 && seen.height == 136;
  }));
}

TEST_F(VideoEngineTest, ANewFrameRateKeepsTheSizeThatAStarvedEncoderChose) {
  startCall();
  video()->setCodecResolution(640, 360);
  video()->setMaxVideoBitrate(70'000);
  const pictures::Footage film = pictures::Footage::Cockatoo(640, 360, 60);
  m_shoot = [&] { video().deliver(film[m_number += 3]); };
  ASSERT_TRUE(seesMore(7));
  ASSERT_TRUE(runUntil([&] { return video().seen(7).last.picture.width < 640; }));
  EXPECT_EQ(video()->adjustCodecFrameRates(10), 0);
  EXPECT_TRUE(seesMore(7, 10));
  video()->setCodecRates(0, 12);
  EXPECT_EQ(video()->setCodec(kCodecE264), 0);
  EXPECT_TRUE(seesMore(7, 10));
}

TEST_F(VideoEngineTest, AFrameRateAboveTheLimitIsTheLimit) {
  startCall(R"("maxVideoFrameRate": 8)");
  ASSERT_TRUE(seesMore(7));
  const auto sentOfThirty = [&](int frameRate) {
    EXPECT_EQ(video()->adjustCodecFrameRates(frameRate), 0);
    const uint32_t before = m_sent.back().info.frameNumber;
    for (int i = 0; i < 30; ++i) step();
    return static_cast<int>(m_sent.back().info.frameNumber - before);
  };
  EXPECT_LE(sentOfThirty(3), 10);
  EXPECT_THAT(sentOfThirty(15), AllOf(Ge(12), Le(22)));
}

TEST_F(VideoEngineTest, TellsItsCodecs) {
  create();
  char text[16];
  ASSERT_EQ(video()->numOfCodecs(), 2);
  EXPECT_EQ(video()->getCodecInfo(0, text, sizeof(text)), 0);
  EXPECT_STREQ(text, "VP8");
  EXPECT_EQ(video()->getCodecInfo(256, text, sizeof(text)), -1);
  EXPECT_EQ(video()->getCodecSizeInfo(0, text, sizeof(text)), 0);
  EXPECT_THAT(text, MatchesRegex("[0-9]+\\*[0-9]+"));
  EXPECT_EQ(video()->getCodecSizeInfo(video()->numOfCodecSizes(), text, sizeof(text)), -1);
}

TEST_F(VideoEngineTest, SilentUsersAreInterruptedAndThenGone) {
  startCall();
  ASSERT_TRUE(seesMore(7));
  video()->checkUserOffline();
  for (const int waitMs : {4000, 1000, 2000}) {
    TickTime::AdvanceFakeClock(waitMs);
    video()->receiveRtcpPacket(7, "", 0, false);
    video()->checkUserOffline();
  }
  const auto interruptions = [&] {
    return std::ranges::count_if(video().heard().events,
                                 [](auto& event) { return event.starts_with("interr"); });
  };
  EXPECT_GE(interruptions(), 2);
  ASSERT_TRUE(runUntil([&] { return timesHeard("decoded 7") >= 2; }));

  TickTime::AdvanceFakeClock(4001);
  video()->checkUserOffline();
  EXPECT_FALSE(gParticipantsManager.hasPipelines());
  video()->checkUserOffline();
  EXPECT_THAT(video().heard().remotes, IsEmpty());
  video().forgetHeard();
  EXPECT_TRUE(runUntil([&] { return timesHeard("decoded 7") == 1; }));
}

TEST_F(VideoEngineTest, TheStandardTransportFindsNobodyOffline) {
  startCall(R"("standardVP8": true)");
  ASSERT_TRUE(seesMore(7));
  video()->checkUserOffline();
  TickTime::AdvanceFakeClock(10'000);
  video()->checkUserOffline();
  EXPECT_TRUE(gParticipantsManager.hasPipelines());
  EXPECT_EQ(video().heard().remotes.size(), 1u);
}

TEST_F(VideoEngineTest, TheSmallStreamIsSentOnceSomebodyAsks) {
  for (const auto type : {kCodecE264, kCodecEvp}) {
    startCall();
    video()->setCodec(type);
    ASSERT_TRUE(seesMore(7));
    video()->requestEncodeStreamByUser(7, kSmallStream);
    video().stream = kSmallStream;
    ASSERT_TRUE(runUntil([&] { return video().seen(7).last.picture.width <= 160; })) << type;
    EXPECT_EQ(m_sent.back().info.flags, 0);
    EXPECT_THAT(video()->getUserParams(7), ContainsRegex(" high 0 vedio 1.. x .. uid 7 connected 1 "));
  }
  // A web user comes. VP8 has no small stream there, so servers must not wait for one.
  ASSERT_EQ(video()->setCodec(kCodecVp8), 0);
  video().stream = kLargeStream;
  ASSERT_TRUE(seesMore(7));
  EXPECT_EQ(m_sent.back().info.flags, PacketInfo::kSingleStream);
}

TEST_F(VideoEngineTest, ViewsChangeInACall) {
  startCall();
  video().users = {7, 8};
  ASSERT_TRUE(seesMore(7));
  EXPECT_EQ(video().seen(8).frames, 0);
  video().show(8);
  ASSERT_TRUE(seesMore(8));

  // A new renderer shows the last picture that came, though nobody showed it then and no other comes.
  video()->EnableRemoteVideo(7, false);
  const LoopedVideo::Seen last = video().seen(7);
  ASSERT_TRUE(seesMore(8));
  EXPECT_EQ(video().seen(7).frames, last.frames);
  EXPECT_FALSE(wasReported(VideoStatus::kRemoteUserDisabled));  // by each of the user's packets
  video().users = {8};
  video()->EnableRemoteVideo(7, true);
  ASSERT_TRUE(
      runUntil([&] { return ReadNumber(video().seen(7).last.picture) > ReadNumber(last.last.picture); }));

  EXPECT_EQ(video()->SwitchViewByUid(5, 5), -22);
  EXPECT_TRUE(wasReported(VideoStatus::kViewSwitchWithItself));
  EXPECT_EQ(video()->SwitchViewByUid(7, 5), -22);
  EXPECT_TRUE(wasReported(VideoStatus::kViewSwitchWithUnknownUser));
  EXPECT_EQ(video()->SwitchViewByUid(7, 8), 0);
  const int before = m_number;
  EXPECT_TRUE(runUntil([&] { return ReadNumber(video().seen(7).last.picture) > before; }));

  video()->stopRemoteRender();
  EXPECT_FALSE(video()->isRemoteRendering());
}

TEST_F(VideoEngineTest, TheApplicationsViewsWaitForItsFactory) {
  startCall();
  ASSERT_TRUE(seesMore(7));
  setExternalVideoRenderFactory(nullptr);
  video()->EnableRemoteVideo(7, false);
  video()->EnableRemoteVideo(7, true);
  EXPECT_TRUE(wasReported(VideoStatus::kRemoteStreamNotAdded));
  setExternalVideoRenderFactory(&ownViewRenderers());
  video()->EnableRemoteVideo(7, true);
  EXPECT_TRUE(seesMore(7));
}

TEST_F(VideoEngineTest, AUserCanBeHiddenBeforeComing) {
  startCall();
  video()->EnableRemoteVideo(8, false);
  video().show(8);
  video().users = {7, 8};
  ASSERT_TRUE(seesMore(7, 10));
  EXPECT_EQ(video().seen(8).frames, 0);
  video()->EnableRemoteVideo(8, true);
  EXPECT_TRUE(seesMore(8));
}

TEST_F(VideoEngineTest, WhoeverHasLeftLeavesAPictureOnlyInAView) {
  startCall();
  video().users = {7, 8};
  const auto hasPicture = [](uint32_t uid) {
    return !gParticipantsManager.LockParameters(uid)->lastFrame.IsZeroSize();
  };
  ASSERT_TRUE(seesMore(7));
  ASSERT_TRUE(runUntil([&] { return hasPicture(8); }));
  for (const uint32_t uid : video().users) video()->stopRemoteVideo(uid);
  EXPECT_TRUE(hasPicture(7));
  EXPECT_FALSE(hasPicture(8));
  gParticipantsManager.UnBindUserView(7);
  EXPECT_FALSE(hasPicture(7));
}

TEST_F(VideoEngineTest, AUserWhoComesBackIsSeenWithNewPicturesAlone) {
  startCall();
  std::mutex lock;
  std::vector<int> seen;
  video().show(7, {640, 360, [&](const OwnView::Shown& shown) {
                     std::scoped_lock hold(lock);
                     if (const auto number = ReadNumber(shown.picture)) seen.push_back(*number);
                   }});
  const auto seesThree = [&] {
    std::scoped_lock hold(lock);
    return seen.size() >= 3;
  };
  ASSERT_TRUE(runUntil(seesThree));
  video()->stopRemoteVideo(7);
  const int before = m_number;
  seen.clear();
  ASSERT_TRUE(runUntil(seesThree));
  video()->terminate();
  EXPECT_THAT(seen, Each(Gt(before)));
}

TEST_F(VideoEngineTest, SmallViewsAskForSmallStreams) {
  startCall();
  video().users = {7, 8};
  video().show(8, 320, 180);
  EXPECT_TRUE(runUntil([&] { return timesHeard("stream 1 of 8") > 0; }));
  EXPECT_EQ(timesHeard("stream 1 of 7"), 0);
}

// While it lives, it is the application's observer.
struct FrameObserver : IVideoFrameObserver {
  explicit FrameObserver(bool keepsFrames) : keepsFrames(keepsFrames) {
    ExternalVideoFrameObserver.Set(this);
  }
  ~FrameObserver() { ExternalVideoFrameObserver.Set(nullptr); }
  bool deliverCapturedFrame(ExternalVideoFrame&) override { return ++captured > 0; }
  bool deliverRemoteFrame(uint32_t uid, ExternalVideoFrame& frame) override {
    const uint8_t* const planes[] = {frame.yBuffer, frame.uBuffer, frame.vBuffer};
    const int strides[] = {frame.yStride, frame.uStride, frame.vStride};
    ++(frame.width < 320 ? smallOnes : largeOnes);
    if (uid == 7) decoded = pictures::ReadNumber({frame.width, frame.height, planes, strides}).value_or(0);
    return keepsFrames;
  }
  const bool keepsFrames;
  std::atomic<int> captured = 0;
  std::atomic<int> decoded = 0;  // the last one's number
  std::atomic<int> smallOnes = 0;
  std::atomic<int> largeOnes = 0;
};

TEST_F(VideoEngineTest, TheObserverSeesAndDropsDecodedFrames) {
  const FrameObserver observer(false);
  startCall();
  EXPECT_TRUE(runUntil([&] { return observer.decoded >= 3; }));
  video()->terminate();
  EXPECT_EQ(observer.captured, 0);
  EXPECT_EQ(video().seen(7).frames, 0);
  EXPECT_EQ(timesHeard("decoded 7"), 0);
}

TEST_F(VideoEngineTest, InABroadcastAChangeOfStreamLosesNoPictureThatHasCome) {
  FrameObserver observer(true);
  startCall(R"("applicationMode": 1, "faultHwEncoder": true)");
  video()->setCodec(kCodecH264);
  video()->requestEncodeStreamByUser(7, kSmallStream);
  ASSERT_TRUE(seesMore(7));
  video()->setVideoMinimumPlayout(7, 1000);
  for (int i = 0; i < 30; ++i) step();
  const auto sent = std::ranges::count_if(m_sent, [](const LoopedVideo::Packet& packet) {
    return packet.info.stream() == kLargeStream && packet.info.packetIndex + 1 == packet.info.framePackets;
  });
  video().stream = kSmallStream;
  ASSERT_TRUE(runUntil([&] { return observer.smallOnes > 0; }));
  EXPECT_GE(observer.largeOnes, sent - 1) << "the last one may be shown small";
}

TEST_F(VideoEngineTest, ANewRendererShowsThePictureThatWaitedForTheVoice) {
  const FrameObserver observer(true);
  startCall();
  ASSERT_TRUE(seesMore(7));
  video()->setVideoMinimumPlayout(7, 1000);
  const int last = m_number + 1;
  m_shoot = [&] {
    if (m_number < last) video().deliver(pictures::MovingBox(320, 180, ++m_number));
  };
  ASSERT_TRUE(runUntil([&] { return observer.decoded == last; }));
  video()->EnableRemoteVideo(7, false);
  video()->EnableRemoteVideo(7, true);
  EXPECT_TRUE(runUntil([&] { return ReadNumber(video().seen(7).last.picture) == last; }));
  video()->terminate();
}

TEST_F(VideoEngineTest, ChangesOfRoleKeepListenerAndViews) {
  startCall();
  EXPECT_EQ(video()->init(), 0);
  ASSERT_TRUE(seesMore(7));

  profile::MergeProfile(
      R"({"audioEngine": {"applicationMode": 1, "standardVP8": true, "faultHwEncoder": true}})");
  video()->setClientRole(IChatEngine::kRoleBroadcaster, true);
  EXPECT_FALSE(video()->isCapturing());
  video()->setCodecResolution(330, 180);
  video()->startCapture(nullptr);
  m_rotation = 180;
  ASSERT_TRUE(runUntil([&] { return timesHeard("decoded 7") == 2; }));
  ASSERT_TRUE(seesMore(7));
  EXPECT_EQ(m_sent.back().info.codec, PacketInfo::kStandardH264);
  EXPECT_THAT(video()->getUserParams(), EndsWith("sizecfg 320 x 180 \n"));
  EXPECT_EQ(video().seen(7).last.rotation, 0);

  set(profile::kAudienceMode, true);
  video()->setClientRole(IChatEngine::kRoleAudience, true);
  EXPECT_FALSE(video()->isCapturing());
  EXPECT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_TRUE(wasReported(VideoStatus::kCaptureRefusedToAudience));
  set(profile::kAudienceMode, false);
  video()->setClientRole(IChatEngine::kRoleSingleBroadcaster, true);
  EXPECT_TRUE(video()->isCapturing());

  video()->stopCapture();
  for (const auto role : {IChatEngine::kRoleAudience, IChatEngine::kRoleBroadcaster}) {
    set(profile::kAudienceMode, role == IChatEngine::kRoleAudience);
    video()->setClientRole(role, true);
    EXPECT_FALSE(video()->isCapturing());
  }
}

TEST_F(VideoEngineTest, RatesKeepTheirLimits) {
  startCall(R"("maxBitRateSupported": 500000)");
  EXPECT_THAT(video()->getUserParams(), HasSubstr(" bpscfg 400000 "));
  for (const int unlimited : {600'000, 0}) {
    video()->setMaxVideoBitrate(unlimited);
    EXPECT_THAT(video()->getUserParams(), HasSubstr(" bpscfg 500000 "));
  }
  EXPECT_EQ(video()->getSendTargetBitRate(), 200);
  for (const int delayMs : {199, 10001}) EXPECT_EQ(video()->setDefaultLiveVideoDelay(delayMs), -1);
  for (const int delayMs : {200, 10000}) EXPECT_EQ(video()->setDefaultLiveVideoDelay(delayMs), 0);
  video()->terminate();
  EXPECT_EQ(video()->setMaxVideoBitrate(500'000), -1);
}

TEST_F(VideoEngineTest, OneApplicationFollowsTheSlowerNetwork) {
  create(R"("tovu_app": true)");
  video()->setCodecResolution(320, 180);
  video()->notifyNetworkType(7, 4);
  EXPECT_THAT(video()->getUserParams(), EndsWith(" bpscfg 240000 fpscfg 15 sizecfg 320 x 180 \n"));
  video()->notifyNetworkType(0, 3);
  video()->notifyNetworkType(0, 0);
  EXPECT_THAT(video()->getUserParams(), EndsWith(" bpscfg 80000 fpscfg 10 sizecfg 212 x 120 \n"));
}

TEST_F(VideoEngineTest, ARecordingServerGetsCodedFramesAndSendsNothing) {
  struct File : VoctaRTC::ICMFile {
    void Release() override { --open; }
    void StartVideo() override { ++open; }
    void OnReceivedVideoFrame(uint32_t, uint8_t, const uint8_t*, uint32_t, uint32_t) override { ++frames; }
    void OnSentVideoFrame(uint32_t, uint8_t, const uint8_t*, uint32_t) override { ++frames; }
    std::atomic<int> open = 0, frames = 0;
  };
  static struct Files : VoctaRTC::ICMFileObserver {
    VoctaRTC::ICMFile* CreateFile(uint32_t uid) override { return uid ? &remote : &local; }
    File local, remote;
  } files;
  files.local.frames = files.remote.frames = 0;  // when the test is repeated
  VoctaRTC::codingModuleFileObserver = &files;
  startCall();
  EXPECT_TRUE(runUntil([&] { return files.local.frames > 0 && files.remote.frames > 0; }));
  VoctaRTC::codingModuleFileObserver = nullptr;
  EXPECT_EQ(files.remote.open, 1);

  video()->SwitchServerMode(false);
  EXPECT_FALSE(video()->isCapturing());
  EXPECT_TRUE(get(profile::kVideoRecording) && get(profile::kAudienceMode) && get(profile::kStreamRawAudio));
  video()->stopRemoteVideo(7);
  EXPECT_EQ(files.remote.open, 0);
  video()->SwitchServerMode(true);
  EXPECT_TRUE(video()->isCapturing());
}

TEST_F(VideoEngineTest, BearsControlFromOtherThreadsWhilePacketsArrive) {
  startCall();
  video().users = {7, 8, 9};
  video().show(8);
  ASSERT_TRUE(seesMore(8));
  std::atomic<int> running = 2;
  std::thread control([&] {
    for (int round = 0; round < 6; ++round) {
      video()->SwitchViewByUid(7, 8);
      video()->stopRemoteVideo(7 + round % 3);
      video()->stopCapture();
      video()->setCodec(round % 2 ? kCodecE264 : kCodecVp8);
      video()->startCapture(nullptr);
      video()->terminate();
      video()->init();
      video()->setCodecResolution(320, 180);
    }
    video()->startCapture(nullptr);
    --running;
  });
  std::thread streaming([&] {
    for (int round = 0; running == 2; ++round) {
      video()->checkUserOffline();
      video()->SetUserStream(8, round % 2);
      video()->setVideoMinimumPlayout(7, round % 100);
      video()->setCodecRates(0, 12 + round % 4);
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    --running;
  });
  while (running > 0) step();
  control.join();
  streaming.join();
  const int before = m_number;
  EXPECT_TRUE(runUntil([&] { return ReadNumber(video().seen(7).last.picture) > before; }));
}

}  // namespace
}  // namespace vocta::media
