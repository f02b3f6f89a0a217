/*
 * Holds the packet format to its exact bytes and limits. Sample messages list their fields once;
 * the tests pack them with a Packer, read them back with an Unpacker and compare. Numbers go least
 * significant byte first, and texts, lists and maps start with a 16-bit count. A frame over the
 * limit comes out empty.
 */
#include "common/formats/packet.h"

#include <gmock/gmock.h>

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;

enum class Kind : uint8_t { kNone, kVoice };

struct Track {
  uint32_t uid = 0;
  uint16_t width = 0;

  // The order in this tie is the order on the wire, and `auto& m` binds to const and mutable
  // objects alike, so one list can serve writing and reading.
  static auto fields(auto& m) { return std::tie(m.uid, m.width); }
};

// The four bytes of the two numbers differ, so a wrong byte order shows: service 0x0102 must come
// out as 02 01 and uri 0x0304 as 04 03.
struct AllFields : Message<AllFields, 0x0102, 0x0304> {
  Kind kind = Kind::kNone;
  int32_t level = 0;
  uint64_t timeMs = 0;
  std::string text;
  std::array<uint8_t, 2> mark{};
  std::vector<Track> tracks;
  std::map<uint16_t, std::string> names;

  static auto fields(auto& m) {
    return std::tie(m.kind, m.level, m.timeMs, m.text, m.mark, m.tracks, m.names);
  }
};

struct Greeting : Message<Greeting, 1, 7> {
  std::string text;

  static auto fields(auto& m) { return std::tie(m.text); }
};

struct Farewell : Message<Farewell, 1, 8> {};

AllFields sample() {
  AllFields message;
  message.kind = Kind::kVoice;
  message.level = -2;
  // The lowest byte is 1 and the highest 8, so the frame must count up from 1 to 8.
  message.timeMs = 0x0807060504030201;
  message.text = "hi";
  message.mark = {0xAA, 0xBB};
  message.tracks = {{7, 640}};
  message.names = {{5, "x"}};
  return message;
}

TEST(PacketTest, EveryKindOfFieldHasItsLayoutAndComesBack) {
  Packer packer;
  const auto bytes = sample().pack(packer);
  const std::vector<uint8_t> expected = {
      40,   0,    0x02, 0x01, 0x04, 0x03,              // length, service, uri
      1,                                               // kind
      0xFE, 0xFF, 0xFF, 0xFF,                          // level
      1,    2,    3,    4,    5,    6,    7,    8,     // time
      2,    0,    'h',  'i',                           // text
      0xAA, 0xBB,                                      // mark
      1,    0,    7,    0,    0,    0,    0x80, 0x02,  // tracks
      1,    0,    5,    0,    1,    0,    'x',         // names
  };
  EXPECT_THAT(bytes, ElementsAreArray(expected));

  Unpacker unpacker(bytes);
  uint16_t service, uri;
  ASSERT_TRUE(unpacker.checkHeader(service, uri));
  EXPECT_EQ(service, 0x0102);
  EXPECT_EQ(uri, 0x0304);
  AllFields read;
  read.unmarshal(unpacker);
  EXPECT_TRUE(unpacker.ok());
  EXPECT_EQ(read.level, -2);
  EXPECT_EQ(read.tracks.at(0).width, 640);
  // Packing the copy again covers the fields that aren't compared one by one above.
  Packer again;
  EXPECT_THAT(read.pack(again), ElementsAreArray(bytes));
}

TEST(PacketTest, HeaderCheckWantsTheDeclaredLength) {
  // The first two bytes declare the length, header included. Five bytes can't hold the six-byte
  // header, 7 declared with 6 present fails, and bytes after the declared end are allowed.
  const struct {
    std::vector<uint8_t> bytes;
    bool accepted;
  } cases[] = {
      {{5, 0, 1, 0, 7}, false},
      {{6, 0, 1, 0, 7, 0}, true},
      {{7, 0, 1, 0, 7, 0}, false},
      {{6, 0, 1, 0, 7, 0, 99, 99}, true},
  };
  for (const auto& [bytes, accepted] : cases) {
    Unpacker unpacker(bytes);
    uint16_t service, uri;
    EXPECT_EQ(unpacker.checkHeader(service, uri), accepted) << bytes.size();
  }
}

TEST(PacketTest, LongValuesGrowTheFrameUpToItsLimit) {
  Greeting greeting;
  const size_t room = kMaxFrameSize - kFrameHeaderSize - sizeof(uint16_t);
  // With 6 bytes of header and 2 of text length, 1016 characters make a frame of 1024 bytes and
  // 1017 one of 1025; `room` fills the frame to its limit.
  for (size_t size : {size_t{1016}, size_t{1017}, size_t{5000}, room}) {
    greeting.text.assign(size, 'a');
    greeting.text.back() = 'z';
    Packer packer;
    Unpacker unpacker(greeting.pack(packer), 2);
    Greeting read;
    read.unmarshal(unpacker);
    EXPECT_EQ(read.text, greeting.text);
  }
  // In 16 bits 65536 would wrap to 0 and 70000 to 4464, so a check made after narrowing would let
  // them pass.
  for (size_t size : {room + 1, size_t{65536}, size_t{70000}}) {
    greeting.text.assign(size, 'a');
    Packer packer;
    EXPECT_TRUE(greeting.pack(packer).empty()) << size;
  }
}

TEST(PacketTest, ValuesThatFitOnlyOneByOneAreRefused) {
  AllFields message;
  // Two texts of 40,000 characters need over 80,000 bytes, more than the 16-bit frame length can
  // state.
  message.text.assign(40'000, 'a');
  message.names = {{1, message.text}};
  Packer packer;
  EXPECT_EQ(message.pack(packer).size(), 0u);
}

TEST(PacketTest, DispatchesWholeMessagesToTheFirstHandler) {
  std::vector<std::string> heard;
  PacketDispatcher dispatcher;
  dispatcher.registerHandler<Greeting>(
      [&](const Greeting& message, const SocketAddress& sender, uint8_t context) {
        heard.push_back(message.text + " from " + sender.text() + " in " + std::to_string(context));
      });
  // Registered second for the same message, so it must stay silent.
  dispatcher.registerHandler<Greeting>([&](const auto&...) { heard.push_back("second handler"); });

  const SocketAddress sender = SocketAddress::fromText("10.0.0.1", 80);
  const auto dispatch = [&](std::vector<uint8_t> bytes) {
    Unpacker unpacker(bytes);
    uint16_t service, uri;
    // A failed ASSERT leaves just this lambda, not the whole test.
    ASSERT_TRUE(unpacker.checkHeader(service, uri));
    dispatcher.dispatch(sender, unpacker, service, uri, 3);
  };
  dispatch({10, 0, 1, 0, 7, 0, 2, 0, 'h', 'o'});
  dispatch({10, 0, 1, 0, 7, 0, 3, 0, 'h', 'o'});  // the text ends early
  dispatch({9, 0, 1, 0, 7, 0, 0xFF, 0xFF, 'h'});
  dispatch({6, 0, 1, 0, 8, 0});  // nobody's uri
  EXPECT_THAT(heard, ElementsAre("ho from 10.0.0.1:80 in 3"));
}

}  // namespace
}  // namespace vocta::rtc
