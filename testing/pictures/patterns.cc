#include "testing/pictures/patterns.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <random>

namespace pictures {
namespace {

constexpr int kStampColumns = 8;
constexpr int kStampRows = 4;
constexpr int kStampBlocks = kStampColumns * kStampRows;
constexpr int kBlocksPerShortSide = 16;

struct Colour {
  uint8_t y, u, v;
};
constexpr Colour kBlack = {16, 128, 128};
constexpr Colour kWhite = {235, 128, 128};
constexpr Colour kOrange = {160, 60, 190};

void FillRectangle(int left, int top, int right, int bottom, Colour colour, Picture* picture) {
  const uint8_t values[] = {colour.y, colour.u, colour.v};
  for (int i = 0; i < 3; ++i) {
    const int shift = i == 0 ? 0 : 1;
    for (int y = top >> shift; y < bottom >> shift; ++y) {
      uint8_t* row = picture->plane(i) + y * picture->plane_width(i);
      std::fill(row + (left >> shift), row + (right >> shift), values[i]);
    }
  }
}

// Runs from 0 to `limit` and back.
int Bounce(int position, int limit) {
  return limit == 0 ? 0 : limit - std::abs(position % (2 * limit) - limit);
}

uint32_t StampBits(uint32_t number) {
  const uint32_t mixed = (number + 1) * 0x9E3779B1u;
  return number << 16 | ((mixed ^ mixed >> 15) * 0x85EBCA6Bu) >> 16;
}

// Where a stamp of blocks of `block` pixels lies; positions count in blocks.
struct StampGrid {
  int X(double column) const { return picture.width / 2.0 + (column - kStampColumns / 2) * block; }
  int Y(double row) const { return picture.height / 2.0 + (row - kStampRows / 2) * block; }

  const Picture& picture;
  double block;
};

std::optional<int> ReadStamp(const StampGrid& grid) {
  uint32_t bits = 0;
  for (int i = 0; i < kStampBlocks; ++i) {
    const int luma = grid.picture.plane(
        0)[grid.Y(i / kStampColumns + 0.5) * grid.picture.width + grid.X(i % kStampColumns + 0.5)];
    if (std::abs(luma - 126) < 20) return std::nullopt;
    bits |= static_cast<uint32_t>(luma > 126) << i;
  }
  if (StampBits(bits >> 16) != bits) return std::nullopt;
  return bits >> 16;
}

}  // namespace

Picture Flat(int width, int height, uint8_t y, uint8_t u, uint8_t v) {
  Picture picture(width, height);
  std::fill(picture.plane(0), picture.plane(1), y);
  std::fill(picture.plane(1), picture.plane(2), u);
  std::fill(picture.plane(2), picture.plane(3), v);
  return picture;
}

Picture Noise(int width, int height, uint32_t seed) {
  Picture picture(width, height);
  std::minstd_rand random(seed + 1);
  for (uint8_t& sample : picture.bytes) sample = random() >> 8;
  return picture;
}

Picture MovingBox(int width, int height, int number) {
  Picture picture = Flat(width, height, 0, 150, 110);
  // Slanted waves: each row is a piece of one long row.
  std::vector<uint8_t> waves(width + height);
  for (size_t i = 0; i < waves.size(); ++i) waves[i] = 60 + Bounce(i * 640 / width + number, 80);
  for (int y = 0; y < height; ++y) std::copy_n(&waves[y], width, picture.plane(0) + y * width);

  const int side = std::min(width, height) / 4;
  const int left = Bounce(number * std::max(width / 100, 1), width - side);
  const int top = Bounce(number * std::max(height / 90, 1), height - side);
  FillRectangle(left, top, left + side, top + side, kOrange, &picture);
  StampNumber(number, &picture);
  return picture;
}

void StampNumber(int number, Picture* picture) {
  const StampGrid grid = {*picture, 1.0 * std::min(picture->width, picture->height) / kBlocksPerShortSide};
  const uint32_t bits = StampBits(number & 0xFFFF);
  for (int i = 0; i < kStampBlocks; ++i) {
    const int column = i % kStampColumns;
    const int row = i / kStampColumns;
    FillRectangle(grid.X(column), grid.Y(row), grid.X(column + 1), grid.Y(row + 1),
                  bits >> i & 1 ? kWhite : kBlack, picture);
  }
}

std::optional<int> ReadNumber(const Picture& picture) {
  // Cropping hides how large the blocks are. Several sizes near the right one agree; a wrong one stands
  // alone.
  std::map<int, int> votes;
  const double largest = std::min(1.0 * picture.width / kStampColumns, 1.0 * picture.height / kStampRows);
  for (double block = largest; block >= 1.5; block *= 0.98) {
    if (const auto number = ReadStamp({picture, block})) ++votes[*number];
  }
  if (votes.empty()) return std::nullopt;
  return std::max_element(votes.begin(), votes.end(), [](auto a, auto b) { return a.second < b.second; })
      ->first;
}

}  // namespace pictures
