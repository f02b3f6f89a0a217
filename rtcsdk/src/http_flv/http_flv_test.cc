#include <event2/buffer.h>
#include <event2/http.h>
#include <gmock/gmock.h>

#include "context/call_context.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "http_flv/http_flv_client.h"
#include "http_flv/test_flv_sample.h"
#include "network/test_loop.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Ge;
using testing::IsEmpty;
using testing::Le;
using testing::NiceMock;
using testing::Not;
using testing::Pointwise;
using testing::SizeIs;
using testing::Truly;

using namespace std::string_literals;

struct Received {
  std::vector<AudioLinkPacket> audio;
  std::vector<VideoLinkPacket> video;

  // The kind of each frame and its units.
  std::vector<std::string> frames() const {
    std::vector<std::string> frames;
    // The first 12 bytes are 2 of fixed flags, 2 of frame number, 4 of time and 4 zeros. Then
    // comes the kind, 3 for a key frame and 2 for others, and then the units.
    for (const VideoLinkPacket& packet : video) frames.push_back(packet.payload.substr(12));
    return frames;
  }
};

// Keeps what the media engine would play.
class Player : public NiceMock<MockMediaEngine> {
 public:
  explicit Player(Received& received) : m_received(received) {}
  int onAudioPacket(AudioLinkPacket& packet) override {
    // A copy is needed, since the decoder's packet is a local variable that ends soon after this
    // call.
    m_received.audio.push_back(packet);
    return 0;
  }
  int onVideoPacket(VideoLinkPacket& packet) override {
    m_received.video.push_back(packet);
    return 0;
  }

 private:
  Received& m_received;
};

// Gives the lowest `bytes` bytes of the value, the highest of them first: `bigEndian(5, 4)` is 00
// 00 00 05.
std::string bigEndian(size_t value, int bytes) {
  std::string text;
  while (bytes-- > 0) text += static_cast<char>(value >> 8 * bytes);
  return text;
}

// Nine bytes of header and the four of the tag size that follows it. The suffix `s` keeps the zero
// bytes, at which a plain literal would end.
const std::string kFileHeader = "FLV\x01\x05\0\0\0\x09\0\0\0\0"s;

// The time is split as FLV wants it, the lower three bytes first and the highest behind them:
// 0x12345678 becomes 34 56 78 12. The size at the end counts the 11 bytes of the header too; the
// decoder skips it unread.
std::string tag(int type, const std::string& data, uint32_t timeMs = 0) {
  const std::string time = bigEndian(timeMs, 3) + static_cast<char>(timeMs >> 24);
  const std::string bytes = static_cast<char>(type) + bigEndian(data.size(), 3) + time + "\0\0\0"s + data;
  return bytes + bigEndian(bytes.size(), 4);
}
// The first byte is the same for all frames, as the decoder tells a key frame by the type of its
// units. The three zeros are the composition time, which it skips.
std::string video(char packetType, const std::string& packet, uint32_t timeMs = 0) {
  return tag(9, "\x17"s + packetType + "\0\0\0"s + packet, timeMs);
}
// The data has to bring its own two bytes of header: 0xaf, whose upper half 10 means AAC, then 0
// for a configuration or 1 for a frame.
std::string audio(const std::string& data, uint32_t timeMs = 0) { return tag(8, data, timeMs); }
// Makes a frame for each 100 ms.
std::string voice(uint32_t fromMs, uint32_t toMs) {
  std::string tags;
  // Both ends are included, so 100 to 1500 gives 15 frames.
  for (uint32_t ms = fromMs; ms <= toMs; ms += 100) tags += audio("\xaf\x01voice", ms);
  return tags;
}
std::string unit(const std::string& bytes) { return bigEndian(bytes.size(), 4) + bytes; }
std::string parameterSets(const std::string& sps, const std::string& pps) {
  // Behind the 5 bytes that `video` adds, these 6 put the length of the SPS at 11 and the SPS
  // itself at 13, where the decoder looks for them.
  return video(0, "\x01\x42\x00\x1e\xff\xe1"s + bigEndian(sps.size(), 2) + sps + "\x01" +
                      bigEndian(pps.size(), 2) + pps);
}

// Runs the decoder without any network. `decode` appends to what the last pass has left and makes
// exactly one more pass.
class HttpFlvDecoderTest : public testing::Test {
 protected:
  HttpFlvDecoderTest() {
    JsonValue result;
    // The answer isn't used. The request is made for its effect on `call`, before the first
    // packet: the decoder drops packets while the call has no media engine.
    call.getParameter("rtc.addref_media_engine", "", result);
    decoder.initialize(stream);
  }

  CallServices services() {
    CallServices services;
    services.mediaEngine = [this](CallContext&) { return std::make_unique<Player>(received); };
    return services;
  }

  HttpFlvDecoder::Result decode(const std::string& bytes) {
    stream.insert(stream.end(), bytes.begin(), bytes.end());
    return decoder.decode();
  }

  // Declared before `context` and `call` to outlive them, since the players made for them keep a
  // reference to it.
  Received received;
  TestContext context{services()};
  CallContext call{*context, ""};
  HttpFlvDecoder decoder{call};
  std::vector<uint8_t> stream;
};

TEST_F(HttpFlvDecoderTest, MakesMediaPacketsOfUser1) {
  // All tags have the time 0, so one pass takes them all. The literal of the delta frame is split
  // because `d` and `e` would count as further hex digits of `\x41`. Type 18 is neither sound nor
  // picture and is skipped.
  EXPECT_EQ(decode(kFileHeader + parameterSets("\x67s", "\x68p") + video(1, unit("\x65key")) +
                   video(1, unit("\x41"
                                 "delta")) +
                   video(2, "") + audio("\xaf\x01one") + tag(18, "about") + audio("\xaf\x01two")),
            HttpFlvDecoder::kConsumed);
  EXPECT_THAT(stream, IsEmpty());

  // The first bytes of the units show as letters: 0x67 is g, 0x68 h, 0x65 e and 0x41 A. A start
  // code has replaced each length, and the parameter sets go out once, with the frame after them.
  // Packet type 2 makes a frame without units.
  EXPECT_THAT(received.frames(),
              ElementsAre("\3\0\0\0\1gs\0\0\0\1hp\0\0\0\1ekey"s, "\2\0\0\0\1Adelta"s, "\2"));
  const VideoLinkPacket& key = received.video[0];
  const VideoLinkPacket& delta = received.video[1];
  EXPECT_EQ(key.payload.substr(0, 4), "\x80\xff\0\0"s);
  EXPECT_EQ(delta.payload.substr(0, 4), "\x80\xff\0\1"s);
  EXPECT_EQ(delta.frameNumber, 1u);
  EXPECT_THAT(
      (std::vector<int>{key.framePackets, key.packetIndex, key.frameKind, key.codec, key.flags, key.version}),
      ElementsAre(1, 0, 0, 2, 0xa0, 0));
  EXPECT_EQ(delta.flags, 0x20);

  ASSERT_THAT(received.audio, SizeIs(2));
  // No configuration has come, so the frame has no ADTS header and goes out with the default
  // payload type 77.
  EXPECT_EQ(received.audio[1].payload, "\x30\x30\x10two");
  EXPECT_EQ(received.audio[1].timestamp - received.audio[0].timestamp, 960u);
  EXPECT_EQ(received.audio[1].payloadType, 77);
  EXPECT_EQ(received.audio[1].uid + received.video[1].uid, 2u);
}

// Without this the player would fall behind by 2 ms with each frame.
TEST_F(HttpFlvDecoderTest, PacketsOfSoundLastAsLongAsTheirFrames) {
  decode(kFileHeader);
  for (int i = 0; i < 30; ++i) decode(audio("\xaf\x01sound"));
  // A frame has 1024 samples and a packet stands for 960. The 64 left over add up to a whole
  // packet after 15 frames, so 30 frames make 30 + 2 packets.
  ASSERT_THAT(received.audio, SizeIs(32));
  for (uint32_t i = 0; i < 32; ++i) {
    // The empty packet follows the 15th frame at index 15, and the next one is at 31.
    EXPECT_EQ(received.audio[i].payload, i % 16 == 15 ? "\x30\x30\x10" : "\x30\x30\x10sound");
    EXPECT_EQ(received.audio[i].timestamp - received.audio[0].timestamp, i * 960);
    // The cast keeps the difference right where the 16-bit number wraps around.
    EXPECT_EQ(static_cast<uint16_t>(received.audio[i].seq - received.audio[0].seq), i);
  }
}

// The kind with the later times sets the pace, and the other is played as it comes in the stream.
// With sound 5000 ms ahead, the lead is above the limit of 2000 ms, so the first sound is due at
// once and not 5 s later.
TEST_F(HttpFlvDecoderTest, SoundAndPicturesMayHaveClocksOfTheirOwn) {
  constexpr uint32_t kSeconds = 30;
  constexpr struct { uint32_t videoMs, audioMs; } kStarts[] = {{0, 0}, {5000, 0}, {0, 5000}, {0, 3'600'000}};
  for (const auto& start : kStarts) {
    SCOPED_TRACE(testing::Message() << start.videoMs << " " << start.audioMs);
    received = {};
    decoder.reset();
    decoder.initialize(stream);
    std::string recording = kFileHeader;
    for (uint32_t ms = 0; ms < kSeconds * 1000; ms += 1000)
      recording +=
          video(1, unit("\x65key"), start.videoMs + ms) + audio("\xaf\x01voice", start.audioMs + ms + 10);
    decode(recording);
    // These are 10 s in steps of 20 ms. With one frame of each kind a second, about 11 of the 30
    // are due by then.
    for (int i = 0; i < 500; ++i) {
      advance(context->networkEngine(), 20);
      decoder.decode();
    }
    EXPECT_THAT(received.video, SizeIs(AllOf(Ge(10u), Le(12u))));
    EXPECT_THAT(received.audio, SizeIs(AllOf(Ge(10u), Le(12u))));
    // About 20 s of the recording are still there, and the next round has to begin with a file
    // header.
    stream.clear();
  }
}

TEST_F(HttpFlvDecoderTest, WhatComesAfterAStallBridgesTheNextOne) {
  const auto wait = [this](int ms) {
    for (; ms > 0; ms -= 20) {
      advance(context->networkEngine(), 20);
      decoder.decode();
    }
  };
  decode(kFileHeader + audio("\xaf\x01voice"));
  // In 75 passes without new bytes the dry time grows to 1500 ms, far above the 200 ms that count
  // as a stall.
  wait(1500);
  decode(voice(100, 1500));
  // The frame of 100 ms is late and is played now, which moves the clock for the rest: the one of
  // 200 ms is due only 100 ms from here.
  EXPECT_THAT(received.audio, SizeIs(2));
  wait(1000);
  // Ten more frames at most have become due. Those from about 1200 ms on are still waiting, and
  // they are what bridges the next stall.
  EXPECT_THAT(received.audio, SizeIs(AllOf(Ge(11u), Le(12u))));
}

TEST_F(HttpFlvDecoderTest, APauseOfTheThreadDelaysNothingForGood) {
  decode(kFileHeader + audio("\xaf\x01voice"));
  // No pass runs in this time, so the next one counts only 50 ms of it as dry. That is no stall,
  // and the frames keep their old times.
  advance(context->networkEngine(), 1500);
  decode(voice(100, 1500));
  // All 16 frames are due at once. There may be more packets, as an empty one makes up for the
  // first 15 frames.
  EXPECT_THAT(received.audio, SizeIs(Ge(16u)));
}

// The player may still have the first one, and take what is older for late.
TEST_F(HttpFlvDecoderTest, TheNextStreamIsNewerThanTheOneBefore) {
  for (int i = 0; i < 2; ++i) {
    decode(kFileHeader + audio("\xaf\x01one") + audio("\xaf\x01two"));
    // Numbers start at the steady clock divided by 20 ms. After 100 ms the second stream starts 5
    // higher, above the 2 packets of the first; without the wait both would start alike.
    advance(context->networkEngine(), 100);
    decoder.reset();
    decoder.initialize(stream);
  }
  ASSERT_THAT(received.audio, SizeIs(4));
  EXPECT_GT(received.audio[2].timestamp, received.audio[1].timestamp);
}

// The player decodes what the header of each frame names, into packets of 20 ms.
TEST_F(HttpFlvDecoderTest, TellsThePlayerTheFormatOfTheSound) {
  // The first 5 bits of a configuration are the type, the next 4 the index of the rate and the
  // next 4 the channels: 0x1188 gives 2, 3 and 1. At 44.1 kHz a frame lasts 1024 / 44100 s, or
  // 1.161 packets, so 100 frames make 116. Each header tells a size of 11, its own 7 bytes and the
  // 4 of the frame.
  const struct {
    std::string config;
    int payloadType;
    size_t packets;  // for 100 frames of 1024 samples
    std::string header;
  } kCases[] = {
      {"\x11\x88"s, 75, 106, "\xff\xf1\x4c\x40\x01\x7f\xfc"s},        // 48 kHz mono
      {"\x12\x10"s, 74, 116, "\xff\xf1\x50\x80\x01\x7f\xfc"s},        // 44.1 kHz stereo
      {"\x2b\x8a\x08\0"s, 75, 232, "\xff\xf1\x5c\x40\x01\x7f\xfc"s},  // 22.05 kHz mono, high efficiency
  };
  decode(kFileHeader);
  for (const auto& c : kCases) {
    received.audio.clear();
    decode(audio("\xaf\0"s + c.config));
    EXPECT_THAT(received.audio, IsEmpty());
    for (int i = 0; i < 100; ++i)
      decode(
          audio("\xaf\x01"
                "song"));
    EXPECT_THAT(received.audio, SizeIs(c.packets));
    EXPECT_EQ(received.audio[0].payloadType, c.payloadType);
    EXPECT_EQ(received.audio[0].payload, "\x30\x30\x10" + c.header + "song");
  }
  // 96 kHz, 5.1 channels, another codec
  for (const std::string& config : {"\x10\x10"s, "\x11\xb0"s, "\xf8\xe8\x50\0"s, ""s}) {
    received.audio.clear();
    decode(audio("\xaf\0"s + config) + audio("\xaf\x01song"));
    // A refused configuration sets the payload type to 0, and frames are dropped until a good one
    // comes.
    EXPECT_THAT(received.audio, IsEmpty());
  }
  // A good configuration brings the sound back, and the tag of a single byte after it is refused
  // without touching the format.
  decode(audio("\xaf\0\x11\x88"s) + tag(8, "\xaf") + audio("\xaf\x01song"));
  EXPECT_THAT(received.audio, SizeIs(1));
}

TEST_F(HttpFlvDecoderTest, StreamsMayBeCutAnywhere) {
  for (const char byte :
       kFileHeader + parameterSets("s", "p") + video(1, unit("\x65key")) + audio("\xaf\x01one")) {
    // Until an item is complete, its bytes stay in the stream and are looked at again with the
    // next one.
    decode({byte});
  }
  EXPECT_THAT(stream, IsEmpty());
  EXPECT_THAT(received.frames(), ElementsAre("\3\0\0\0\1s\0\0\0\1p\0\0\0\1ekey"s));
  EXPECT_THAT(received.audio, SizeIs(1));
}

TEST_F(HttpFlvDecoderTest, DropsTagsThatContradictThemselves) {
  decode(kFileHeader + parameterSets("s", "p"));
  // Lengths are missing, zero or larger than the data, or a stray byte follows a good unit, which
  // then is dropped with the rest. Parameter sets end too soon, and sound has another codec or no
  // data.
  const std::string damaged[] = {
      tag(9, "\x17"),
      tag(9, "\x17\1"),
      video(1, ""),
      video(1, "\0\0\0"s),
      video(1, "\0\0\0\0"s),
      video(1, unit("")),
      video(1, bigEndian(5, 4) + "four"),
      video(1, bigEndian(0xffffffff, 4) + "four"),
      video(1, unit("\x65key") + "!"),
      tag(9, "\x17\0"s),
      video(0, "\1\2\3\4\5\6\xff\xff"),
      video(0, "\1\2\3\4\5\6\0\1s\1\0\2p"s),
      tag(8, "\xaf"),
      audio("\x2f\x01mp3"),
      tag(8, ""),
  };
  for (const std::string& bytes : damaged) {
    // The size in the tag's header still holds, so the decoder can step over the tag and find the
    // next one.
    EXPECT_EQ(decode(bytes), HttpFlvDecoder::kConsumed) << testing::PrintToString(bytes);
  }
  EXPECT_THAT(received.video, IsEmpty());
  EXPECT_THAT(received.audio, IsEmpty());
  // The parameter sets from the start must have survived all the damage, or this frame would go
  // out without them.
  decode(video(1, unit("\x65key")));
  EXPECT_THAT(received.frames(), ElementsAre("\3\0\0\0\1s\0\0\0\1p\0\0\0\1ekey"s));
}

// Runs the client against a server on this machine. The server keeps the request open in `viewer`,
// so that a test decides what is sent and when.
class HttpFlvClientTest : public testing::Test {
 protected:
  HttpFlvClientTest() {
    // Port 0 lets the system choose a free one, which `getsockname` then tells for the URL.
    evhttp_bound_socket* socket = evhttp_bind_socket_with_handle(server, "127.0.0.1", 0);
    SocketAddress address;
    socklen_t length = SocketAddress::capacity();
    getsockname(evhttp_bound_socket_get_fd(socket), address.data(), &length);
    url = "http://" + address.text() + "/live.flv";
    evhttp_set_gencb(
        server,
        [](evhttp_request* request, void* test) {
          evhttp_send_reply_start(request, HTTP_OK, "OK");
          static_cast<HttpFlvClientTest*>(test)->viewer = request;
        },
        this);
    call.signals().playStreamState.connect(&slots, [this](bool started) { states.push_back(started); });
  }
  ~HttpFlvClientTest() override {
    // This body runs before the members are destroyed, so the server is freed while the event base
    // in `context` still exists.
    endStream();
    evhttp_free(server);
  }

  CallServices services() {
    CallServices services;
    services.mediaEngine = [this](CallContext&) { return std::make_unique<Player>(received); };
    services.playStream = [](CallContext& call) { return std::make_unique<HttpFlvClient>(call); };
    return services;
  }

  // Returns when the server has been asked.
  void play() {
    set(R"({"rtc.api.video.start_play_stream": ")" + url + "\"}");
    // `publish` uses `viewer` without a check, so the request has to be there first.
    ASSERT_TRUE(runUntil(context->networkEngine(), [this] { return viewer != nullptr; }));
  }
  void stop() { set(R"({"rtc.api.video.stop_play_stream": true})"); }
  void set(const std::string& text) { context->parameterRegistry().setParameters(text.c_str(), true, false); }

  void publish(const std::string& bytes) {
    evbuffer* piece = evbuffer_new();
    evbuffer_add(piece, bytes.data(), bytes.size());
    evhttp_send_reply_chunk(viewer, piece);
    // The reply has taken the bytes out of the buffer, but the buffer itself still belongs to this
    // function.
    evbuffer_free(piece);
  }

  void endStream() {
    // Clears `viewer` too, so the destructor doesn't end a reply again that a test has ended.
    if (viewer) evhttp_send_reply_end(std::exchange(viewer, nullptr));
  }

  Received received;
  TestContext context{services()};
  CallContext call{*context, ""};
  SlotOwner slots;
  std::vector<bool> states;
  // Needs the loop of `context`, so it has to be declared after it.
  evhttp* server = evhttp_new(context->networkEngine().eventBase());
  evhttp_request* viewer = nullptr;
  std::string url;
};

TEST_F(HttpFlvClientTest, PlaysWhatAnotherProgramPublishes) {
  std::vector<Picture> pictures(5, Picture(kWidth * kHeight));
  for (int i = 0; i < 5; ++i) {
    for (int at = 0; at < kWidth * kHeight; ++at) {
      pictures[i][at] = static_cast<uint8_t>(50 + at / kWidth + at % kWidth + 10 * i);
    }
  }
  const FlvSample sample = makeFlvSample(pictures);

  play();
  constexpr size_t kPiece = 700;
  // Pieces of 700 bytes cut the stream without regard to where its tags begin.
  for (size_t at = 0; at < sample.stream.size(); at += kPiece) publish(sample.stream.substr(at, kPiece));
  endStream();
  ASSERT_TRUE(runUntil(context->networkEngine(), [&] {
    return received.audio.size() >= sample.aacFrames.size() && received.video.size() >= pictures.size();
  }));

  std::vector<std::string> frames = received.frames();
  // Without the kind in front, what remains is the byte stream that the H.264 decoder takes.
  for (std::string& frame : frames) frame.erase(0, 1);
  if (frames.back().empty()) frames.pop_back();  // the end of the sequence
  const std::vector<Picture> seen = decodeH264(frames);
  ASSERT_THAT(seen, SizeIs(pictures.size()));
  for (size_t i = 0; i < seen.size(); ++i) {
    // Coding loses a little. The limit of 8 is below the 10 by which one picture is brighter than
    // the last, so the order is checked too.
    EXPECT_THAT(
        seen[i],
        Pointwise(Truly([](const auto& pair) { return std::abs(std::get<0>(pair) - std::get<1>(pair)) < 8; }),
                  pictures[i]));
  }
  ASSERT_THAT(sample.aacFrames, Not(IsEmpty()));
  // Three bytes of voice packet header and seven of ADTS. Packet i holds frame i only until the
  // first empty packet is put in, so the sample has to stay short.
  constexpr size_t kHeaders = 10;
  for (size_t i = 0; i < sample.aacFrames.size(); ++i) {
    EXPECT_EQ(received.audio[i].payload.substr(kHeaders), sample.aacFrames[i]);
  }
}

// The player can't hold all of it. It is more than the sockets hold, so some waits at the server.
TEST_F(HttpFlvClientTest, PlaysARecordingAtItsOwnPace) {
  constexpr uint32_t kSeconds = 60;
  constexpr size_t kFrameSize = 200'000;
  // A jump far above the longest pause of 10 s, so the decoder goes on at once and doesn't wait
  // for it. It also fills all four bytes of the time.
  constexpr uint32_t kClockSet = 0x12345678;  // in the middle
  std::string recording = kFileHeader;
  for (uint32_t i = 0; i < kSeconds; ++i) {
    const uint32_t timeMs = 1000 * i + (i < kSeconds / 2 ? 0 : kClockSet);
    recording += video(1, unit(std::string(kFrameSize, 'v')), timeMs) + audio("\xaf\x01voice", timeMs);
  }
  play();
  publish(recording);
  endStream();
  ASSERT_TRUE(runUntil(context->networkEngine(), [&] { return !received.audio.empty(); }));
  advance(context->networkEngine(), 10'000);
  // One frame a second is due, the first at 0 s, which makes about 11 though the server has
  // already ended its reply.
  EXPECT_THAT(received.audio.size(), AllOf(Ge(10u), Le(12u)));
  advance(context->networkEngine(), 60'000);
  EXPECT_THAT(received.audio, SizeIs(Ge(kSeconds)));
}

TEST_F(HttpFlvClientTest, HearsNothingAfterTheStop) {
  play();
  publish(kFileHeader + audio("\xaf\x01one"));
  ASSERT_TRUE(runUntil(context->networkEngine(), [&] { return !received.audio.empty(); }));
  // The loop doesn't run between this and the stop, so the client hasn't read it yet.
  publish(audio("\xaf\x01two"));
  stop();
  advance(context->networkEngine(), 100);
  EXPECT_THAT(received.audio, SizeIs(1));
  EXPECT_THAT(states, ElementsAre(true, false));
}

TEST_F(HttpFlvClientTest, LeavesAServerThatSendsSomethingElse) {
  play();
  bool isClosed = false;
  evhttp_connection_set_closecb(
      evhttp_request_get_connection(viewer),
      [](evhttp_connection*, void* closed) { *static_cast<bool*>(closed) = true; }, &isClosed);
  // More than the 9 bytes the decoder needs before it can tell that this isn't FLV. The client
  // then drops its connection, which the server notices.
  publish("<html>no such stream");
  EXPECT_TRUE(runUntil(context->networkEngine(), [&] { return isClosed; }));
}

}  // namespace
}  // namespace vocta::rtc
