/*
 * Writes pictures to disk, as a Y4M film of raw frames behind a text header or as a grid of tiles
 * in one PNG.
 */
#include "testing/instruments/video/picture_files.h"

#include <libyuv.h>
#include <png.h>

#include <stdexcept>
#include <vector>

using pictures::Picture;

Y4mWriter::Y4mWriter(const std::string& path, const Film::Format& format)
    : m_format(format), m_file(path, std::ios::binary) {
  m_file << "YUV4MPEG2 W" << format.width << " H" << format.height << " F" << format.frameRate
         << ":1 Ip A1:1 C420jpeg\n";
  if (!m_file) throw std::runtime_error(path + " can't be written");
}

void Y4mWriter::add(const Picture& picture) {
  const Picture scaled = CropAndScale(picture, m_format.width, m_format.height);
  m_file << "FRAME\n";
  // Flushed each time, so that the pictures added so far are in the file even if the process dies.
  m_file.write(reinterpret_cast<const char*>(scaled.bytes.data()), std::ssize(scaled.bytes)).flush();
}

void writePng(const std::string& path, std::span<const Picture> tiles, int columns) {
  constexpr int kGap = 8, kBytesPerPixel = 3;
  // Rounds up: 7 tiles in 3 columns take 3 rows. There must be at least one tile, since the first
  // sets the size.
  const int rows = (static_cast<int>(tiles.size()) + columns - 1) / columns;
  const int stepX = tiles[0].width + kGap, stepY = tiles[0].height + kGap;
  png_image image = {};
  image.version = PNG_IMAGE_VERSION;
  image.format = PNG_FORMAT_RGB;
  image.width = columns * stepX - kGap;
  image.height = rows * stepY - kGap;

  const int stride = static_cast<int>(image.width) * kBytesPerPixel;
  // White shows in the gaps and in the cells that no tile fills.
  std::vector<uint8_t> pixels(PNG_IMAGE_SIZE(image), 0xFF);
  for (int i = 0; const Picture& tile : tiles) {
    uint8_t* const corner = &pixels[i / columns * stepY * stride + i % columns * stepX * kBytesPerPixel];
    // RAW is libyuv's name for bytes in the order R, G, B, which PNG_FORMAT_RGB asks for.
    libyuv::I420ToRAW(tile.plane(0), tile.width, tile.plane(1), tile.plane_width(1), tile.plane(2),
                      tile.plane_width(2), corner, stride, tile.width, tile.height);
    ++i;
  }
  if (!png_image_write_to_file(&image, path.c_str(), 0, pixels.data(), 0, nullptr)) {
    throw std::runtime_error(path + ": " + image.message);
  }
}
