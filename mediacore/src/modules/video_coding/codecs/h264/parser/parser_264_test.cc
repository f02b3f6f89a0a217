/*
 * Tests the parser with two kinds of streams. Those from a stock x264 encoder show how losses,
 * tentative calls and the reference SEI work on real pictures. Those written bit by bit reach
 * marking commands, limits and malformed input that an encoder wouldn't give on demand. Judge and
 * NextP feed a parser that keeps its state between calls, so the order of the calls is part of
 * each test.
 */
#include "modules/video_coding/codecs/h264/parser/parser_264.h"

#include <gmock/gmock.h>

#include <bit>
#include <bitset>
#include <string_view>

#include "system_wrappers/containers/bit_writer.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/stock_codecs.h"

namespace VoctaRTC {
namespace {

using ::testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// With one reference the stream stays inside the parser's scope.
constexpr char kOneReference[] = "tune=zerolatency refs=1 weightp=1 qp=30";

std::vector<Bytes> StockStream(const std::string& options, size_t frames) {
  pictures::StockEncoder encoder("libx264", 64, 48, 15, options + " sc_threshold=0");
  std::vector<Bytes> stream;
  // The encoder may hold pictures back and return nothing for some inputs, so the loop counts its
  // outputs.
  for (int i = 0; stream.size() < frames; ++i) {
    if (Bytes frame = encoder.Encode(pictures::MovingBox(64, 48, i)); !frame.empty()) stream.push_back(frame);
  }
  return stream;
}

// '+' for each decodable frame and '-' for each other. `order` has a digit for each.
std::string Judge(Parser_264& parser, const std::vector<Bytes>& stream, std::string_view order,
                  bool tentative = false) {
  // A digit is both the index in the stream and the frame_id, which limits a stream to ten
  // pictures.
  std::string verdicts;
  for (char digit : order)
    verdicts += parser.IsDecodable(stream.at(digit - '0'), digit - '0', tentative) ? '+' : '-';
  return verdicts;
}

// A unit from its bits, written as text; spaces don't count.
Bytes Unit(uint8_t header, const std::string& bits) {
  // Room for the text's bits and the stop bit. The zeros that fill the buffer serve as alignment
  // bits. No emulation prevention is added, so the bits must not need any.
  Bytes rbsp(bits.size() / 8 + 1);
  BitWriter writer(rbsp);
  for (char bit : bits + '1') {
    if (bit != ' ') writer.WriteBits(bit == '1', 1);
  }
  Bytes unit = {0, 0, 1, header};
  unit.insert(unit.end(), rbsp.begin(), rbsp.begin() + (writer.WrittenBits() + 7) / 8);
  return unit;
}

std::string Repeat(const std::string& text, int times) {
  return times == 0 ? "" : text + Repeat(text, times - 1);
}

// IDR pictures are 0 and 6. The first 1 comes before any parameter sets. Then 2 is missing, so 3
// fails, also when it is offered again, and 4 and 5 fail with it.
TEST(Parser264, ALostReferenceSpoilsAllUpToTheNextIdr) {
  const auto stream = StockStream("tune=zerolatency refs=1 weightp=1 qp=30 g=6", 8);
  Parser_264 parser;
  EXPECT_EQ(Judge(parser, stream, "1013345"), "-++----");
  EXPECT_EQ(parser.GetQp(), -1);
  EXPECT_EQ(Judge(parser, stream, "67"), "++");
  EXPECT_EQ(parser.GetQp(), 30);
}

// 2 and 3 are refused while 1 is missing, and pass once it has come, since their refusal left no
// trace.
TEST(Parser264, ATentativeRefusalLeavesTheModelAlone) {
  const auto stream = StockStream(kOneReference, 4);
  Parser_264 parser;
  EXPECT_EQ(Judge(parser, stream, "023123", /*tentative=*/true), "+--+++");
}

TEST(Parser264, SeveralActiveReferencesAlwaysPass) {
  const auto stream = StockStream("tune=zerolatency refs=3", 6);
  Parser_264 parser;
  EXPECT_EQ(Judge(parser, stream, "035"), "+++");
  EXPECT_TRUE(parser.out_of_scope());
}

TEST(Parser264, TheSeiNamesTheReferenceAndReceiversCheckIt) {
  const auto stream = StockStream(kOneReference, 2);
  Parser_264 sender;
  std::array<Bytes, 2> sent;
  sender.AddRefSEI(&sent[0], stream[0], 0x010000);
  EXPECT_EQ(sent[0], stream[0]);
  // The 13 bytes are the start code, the header, type 99, size 4, five bytes for the number and
  // the stop bit's byte. The number 0x010000 is 0 0 1 0 with the lowest byte first, and its two
  // zeros call for a 3 before the 1.
  EXPECT_EQ(sender.AddRefSEI(&sent[1], stream[1], 0x010001), stream[1].size() + 13);
  EXPECT_THAT(std::span(sent[1]).first(13), ElementsAre(0, 0, 0, 1, 6, 99, 4, 0, 0, 3, 1, 0, 0x80));
  const auto& units = sender.nal_units().fragments;
  ASSERT_EQ(units.size(), 2u);
  EXPECT_THAT((std::array{units[0].offset, units[0].length, units[1].offset, units[1].length}),
              ElementsAre(4, 9, 17, stream[1].size() - 4));

  // The second receiver counts from one higher. Its frame_num fits just as well, but the SEI names
  // 0x010000 and its only reference is 0x010001.
  for (uint32_t id : {0x010000, 0x010001}) {
    Parser_264 receiver;
    EXPECT_TRUE(receiver.IsDecodable(sent[0], id, false));
    EXPECT_EQ(receiver.IsDecodable(sent[1], id + 1, false), id == 0x010000);
  }
}

TEST(Parser264, ABPictureNamesBothNeighbours) {
  // In coding order: I, P, B, P, B.
  const auto stream = StockStream("refs=1 weightp=0 bf=1 b_strategy=0 b-pyramid=none", 5);
  Parser_264 sender;
  Bytes sent;
  // Numbers without zero bytes keep emulation prevention out of the expected SEI.
  for (uint32_t i = 0; i < stream.size(); ++i) sender.AddRefSEI(&sent, stream[i], 0x11111110 + i);
  EXPECT_THAT(std::span(sent).subspan(5, 11),
              ElementsAre(99, 8, 0x11, 0x11, 0x11, 0x11, 0x13, 0x11, 0x11, 0x11, 0x80));
  Parser_264 receiver;
  // Picture 2 is a B picture that no other predicts from, so its loss does no harm.
  EXPECT_EQ(Judge(receiver, stream, "0134"), "++++");
}

// Baseline, 4 bits of frame_num, picture order type 2, 16 references, one macroblock.
class HandWrittenStream : public ::testing::Test {
 protected:
  // Exp-Golomb codes in these texts: 1 is 0, 010 is 1, 011 is 2, 00100 is 3, 000010001 is 16. The
  // stream starts with an SPS, a PPS and an IDR picture whose frame_num is 0.
  HandWrittenStream() {
    Bytes start = Unit(0x67, "01000010 11000000 00011110 1 1 011 000010001 0 1 1 1 1 0 0");
    for (const Bytes& unit :
         {Unit(0x68, "1 1 0 0 1 1 1 0 00 1 1 1 0 0 0"), Unit(0x65, "1 011 1 0000 1 00 1")}) {
      start.insert(start.end(), unit.begin(), unit.end());
    }
    EXPECT_TRUE(parser_.IsDecodable(start, 0, false));
  }

  // Sends a P slice with the next frame_num, which wraps at 16. Both kinds of commands get their
  // end code here: 00100 for the list, 1 for the marking. An empty text means that the flag before
  // them is 0.
  bool NextP(const std::string& list_commands, const std::string& marking) {
    const std::string frame_num = std::bitset<4>(++pictures_).to_string();
    const std::string list = list_commands.empty() ? "0" : "1" + list_commands + "00100";
    const std::string marks = marking.empty() ? "0" : "1" + marking + "1";
    return parser_.IsDecodable(Unit(0x41, "1 1 1" + frame_num + "0" + list + marks + "1"), pictures_, false);
  }

  Parser_264 parser_;
  int pictures_ = 0;
};

TEST_F(HandWrittenStream, FollowsEveryMarkingOperation) {
  // As a list command this picks long-term picture 1; the same bits as a marking command unmark
  // it.
  const std::string long_term_1 = "011 010";
  EXPECT_TRUE(NextP("", "00100 1 010"));       // the IDR picture becomes long-term 1
  EXPECT_TRUE(NextP(long_term_1, "011 010"));  // and goes
  EXPECT_FALSE(NextP(long_term_1, ""));
  EXPECT_TRUE(NextP("1 010", "00111 010"));      // from two back; becomes long-term 1
  EXPECT_TRUE(NextP(long_term_1, "00101 010"));  // only index 0 may stay
  EXPECT_FALSE(NextP(long_term_1, "010 1"));     // the one before goes
  EXPECT_FALSE(NextP("1 010", ""));
}

TEST_F(HandWrittenStream, PicturesPassWhereGapsAreAllowed) {
  // The result doesn't matter: an SPS alone is refused for want of a slice, but it is stored. The
  // next frame_num is then 4, straight after 0.
  parser_.IsDecodable(Unit(0x67, "01000010 11000000 00011110 1 1 011 000010001 1 1 1 1 1 0 0"), 0, false);
  pictures_ = 3;
  EXPECT_TRUE(NextP("", ""));
  EXPECT_TRUE(parser_.out_of_scope());
}

TEST_F(HandWrittenStream, RefusesEndlessCommands) {
  // The first command goes back by one picture. Each of the others adds 16, a full turn of
  // frame_num, and so names the same picture again.
  const std::string previous_picture = "1 1" + Repeat("010 000010000", 15);
  EXPECT_TRUE(NextP(previous_picture, Repeat("011 1", 66)));
  EXPECT_FALSE(NextP(previous_picture + "010 000010000", ""));
  // The refused picture never entered the model, so its frame_num has to be used again. Otherwise
  // the gap alone could explain the next refusal.
  --pictures_;
  EXPECT_FALSE(NextP("", Repeat("011 1", 67)));
}

TEST_F(HandWrittenStream, RefusesAPictureWhenAllPlacesAreLongTerm) {
  const auto exp_golomb = [](uint32_t value) {
    // Writes value + 1 in binary behind one zero fewer than it has digits: 4 becomes 00101.
    const std::string bits = std::bitset<8>(value + 1).to_string().substr(8 - std::bit_width(value + 1));
    return std::string(bits.size() - 1, '0') + bits;
  };
  EXPECT_TRUE(NextP("", "00111 1"));
  // Each picture predicts from long-term 0 and takes an index of its own, until all 16 places are
  // long-term. The last picture below has its reference, but no short-term picture can make room
  // for it.
  for (uint32_t index = 1; index < 16; ++index) EXPECT_TRUE(NextP("011 1", "00111" + exp_golomb(index)));
  EXPECT_FALSE(NextP("011 1", ""));
}

TEST_F(HandWrittenStream, RefusesMalformedUnits) {
  const Bytes malformed[] = {
      {},
      {0, 1, 0x41, 0xE2, 0x30},                       // no start code
      {0, 0, 1, 0x41, 0xE2, 0x30, 0, 0, 2, 1},        // two zeros without prevention
      {0, 0, 1, 0x41, 0xE2, 0x30, 0, 0, 3, 4},        // prevention of nothing
      {0, 0, 1, 6, 5, 0xFF, 0xFF},                    // an SEI without an end, and no slice
      Unit(0x41, "1 1 1 0001"),                       // cut
      Unit(0x41, "1 1 010 0001 0 0 0 1"),             // an unknown PPS
      Unit(0x41, "1 1 00000000100000001 0001 0001"),  // PPS 256
  };
  for (const Bytes& unit : malformed) EXPECT_FALSE(parser_.IsDecodable(unit, 1, false)) << &unit - malformed;
  // The same slice with proper prevention passes, so the refusals above left the model as it was.
  // The zeros at its end belong to no unit.
  EXPECT_TRUE(parser_.IsDecodable(Bytes{0, 0, 1, 0x41, 0xE2, 0x30, 0, 0, 3, 1, 0, 0}, 1, false));
}

}  // namespace
}  // namespace VoctaRTC
