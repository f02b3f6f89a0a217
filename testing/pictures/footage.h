#pragma once

#include <string>
#include <vector>

#include "testing/pictures/picture.h"

namespace pictures {

// A film in memory, at one size.
class Footage {
 public:
  // Two real recordings, which `make deps` fetches. Without them the program ends and says so.
  // A bird close to a hand-held camera: 1280 x 720, 280 pictures.
  static Footage Cockatoo(int width, int height, int max_pictures = 280);
  // A room: 320 x 240, 36 pictures.
  static Footage Short(int width, int height);

  // Any file that libavformat reads (MP4, Y4M), in 8-bit planar YUV. The footage is empty when the file can't
  // be read.
  Footage(const std::string& path, int width, int height, int max_pictures);

  int size() const { return pictures_.size(); }
  bool empty() const { return pictures_.empty(); }

  // Plays to and fro for ever, so that there is no cut.
  const Picture& operator[](int number) const;

 private:
  std::vector<Picture> pictures_;
};

}  // namespace pictures
