#pragma once

#include <cstdint>
#include <optional>

#include "testing/pictures/picture.h"

namespace pictures {

Picture Flat(int width, int height, uint8_t y, uint8_t u = 128, uint8_t v = 128);

// Every sample at random: as hard to code as a picture gets.
Picture Noise(int width, int height, uint32_t seed);

// Picture `number` of a film: a box that travels over a drifting background, with the number stamped on it.
Picture MovingBox(int width, int height, int number);

// Writes the low 16 bits of `number`, and 16 that check them, as black and white blocks in the picture's
// middle.
void StampNumber(int number, Picture* picture);

// Finds the stamp again after coding, scaling, and cropping around the middle.
std::optional<int> ReadNumber(const Picture& picture);

}  // namespace pictures
