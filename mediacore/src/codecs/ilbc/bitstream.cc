/*
 * Turns a frame's parameters into bits and back. Layout alone knows the order and the widths, and
 * both directions walk it with a different callable, so that they can't drift apart. PackBits
 * passes one that writes each piece, UnpackBits one that adds each piece to its parameter. The
 * index conversions are steps of their own: the encoder's belongs before packing, the decoder's
 * after unpacking.
 */
#include "codecs/ilbc/bitstream.h"

#include <algorithm>

#include "codecs/ilbc/tables.h"
#include "system_wrappers/containers/bit_buffer.h"
#include "system_wrappers/containers/bit_writer.h"

namespace ilbc {
namespace {

// The first kStages indices are those of the extension, so the whole subframe after it starts at
// kStages.
constexpr int kShortIndices[] = {kStages + 1, kStages + 2};

// Calls piece(value, its lowest bit, bits) in the order of the frame, for writing and for reading.
template <typename Parameters, typename Piece>
class Layout {
 public:
  Layout(const Mode& mode, Parameters& parameters, Piece piece)
      : mode_(mode), p_(parameters), piece_(piece) {}

  void Walk() {
    const int longer = mode_.lsf_sets - 1;
    const auto [first_class, second_class, third_class] = VrtcIlbcfix_kClassBits[longer];
    for (int i = 0; i < mode_.lsf_sets * kLsfSplits; ++i) {
      Put(p_.lsf_indices[i], 0, VrtcIlbcfix_kLsfBits[i % kLsfSplits]);
    }
    Put(p_.start_block, 0, VrtcIlbcfix_kStartBlockBits[longer]);
    Put(p_.state_at_start, 0, 1);
    Put(p_.state_scale_index, 0, VrtcIlbcfix_kScaleBits);
    FillClass(first_class);

    // A level's three bits are split: the top one goes here, the lower two into the third class.
    // Level 5, binary 101, gives 1 here and 01 there.
    for (int i = 0; i < mode_.state_samples; ++i) Put(p_.state_levels[i], 2, 1);
    FillClass(second_class);

    for (int i = 0; i < mode_.state_samples; ++i) Put(p_.state_levels[i], 0, 2);
    // One bit less, because the last bit of the frame is the mark for an empty one, which is
    // handled outside the walk.
    FillClass(third_class - 1);
  }

 private:
  void Put(auto& value, int lowest, int bits) {
    piece_(value, lowest, bits);
    bits_in_class_ += bits;
  }

  // All gain indices and then all codebook indices are one string of bits, which fills up class after class.
  void FillClass(int class_bits) {
    const int count = (mode_.cb_subblocks + 1) * kStages;
    while (bits_in_class_ < class_bits) {
      const bool gain = index_ < count;
      const int width =
          gain ? VrtcIlbcfix_kGainBits[index_ % kStages] : VrtcIlbcfix_kCodebookBits[index_ - count];
      // An index may straddle two classes, its upper bits first. With a width of 7 and room for 3,
      // bits 6 to 4 go out with `lowest` 4; the next class begins with the other four, from bit 0.
      const int bits = std::min(width - bits_of_index_, class_bits - bits_in_class_);
      bits_of_index_ += bits;
      Put(gain ? p_.gain_indices[index_] : p_.codebook_indices[index_ - count], width - bits_of_index_, bits);
      if (bits_of_index_ < width) continue;
      ++index_;
      bits_of_index_ = 0;
    }
    bits_in_class_ = 0;
  }

  const Mode& mode_;
  Parameters& p_;
  Piece piece_;
  int bits_in_class_ = 0;
  int index_ = 0;  // in that string
  int bits_of_index_ = 0;
};

}  // namespace

void VrtcIlbcfix_PackBits(const Mode& mode, const IlbcFrameParameters& parameters, std::span<uint8_t> frame) {
  VoctaRTC::BitWriter writer(frame);
  Layout(mode, parameters, [&](int value, int lowest, int bits) {
    // The value isn't masked: the lower piece of a split index still has the upper bits above it,
    // and only the lowest `bits` count.
    writer.WriteBits(value >> lowest, bits);
  }).Walk();
  writer.WriteBits(0, 1);
}

bool VrtcIlbcfix_UnpackBits(const Mode& mode, std::span<const uint8_t> frame,
                            IlbcFrameParameters& parameters) {
  VoctaRTC::BitBuffer reader(frame);
  // The pieces are combined by OR, so each parameter has to start from zero.
  parameters = {};
  Layout(mode, parameters, [&](int16_t& value, int lowest, int bits) {
    uint32_t piece = 0;
    reader.ReadBits(&piece, bits);
    value = static_cast<int16_t>(value | piece << lowest);
  }).Walk();
  return frame.back() & 1;
}

void VrtcIlbcfix_SwapBytes(std::span<uint8_t> frame) {
  for (size_t i = 0; i + 1 < frame.size(); i += 2) std::swap(frame[i], frame[i + 1]);
}

void VrtcIlbcfix_IndexConvEnc(IlbcFrameParameters& parameters) {
  for (const int place : kShortIndices) {
    int16_t& index = parameters.codebook_indices[place];
    // Moves 236 to 255 down to 108 to 127, and 108 to 171 down to 44 to 107; those below 44 stay.
    // The search must not choose 44 to 107 or 172 to 235, which the decoder couldn't tell apart
    // from the moved ones.
    if (index >= 236) {
      index -= 128;
    } else if (index >= 108 && index <= 171) {
      index -= 64;
    }
  }
}

void VrtcIlbcfix_IndexConvDec(IlbcFrameParameters& parameters) {
  for (const int place : kShortIndices) {
    int16_t& index = parameters.codebook_indices[place];
    // The comparison sees the index as it was read: 107 becomes 171, and 108 becomes 236.
    if (index >= 44) index += index >= 108 ? 128 : 64;
  }
}

}  // namespace ilbc
