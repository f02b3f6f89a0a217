#pragma once

#include <cstdint>
#include <fstream>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "modules/video_coding/codecs/video_quality_listener.h"

namespace VoctaRTC::vp8 {

// A file of raw I420 pictures that stand in for the camera's, for measurements. Its name gives their size, as
// in "street_640x360.yuv".
class VideoFile {
 public:
  // A file that is open stays.
  void Start(const char* path);
  void Stop();
  bool reading() const { return file_.is_open(); }

  // Returns the middle of the top of the next picture, at this size; valid until the next call. At the end of
  // the file it tells `listener`, which may be null, and begins again. Returns null, and stops reading, when
  // the pictures are smaller than that or there is no whole one.
  const I420VideoFrame* Next(int width, int height, VideoQualityListener* listener);

 private:
  bool ReadPicture();

  std::ifstream file_;
  int64_t width_ = 0;
  int64_t height_ = 0;
  int64_t file_bytes_ = 0;
  std::vector<uint8_t> samples_;
  I420VideoFrame picture_;
};

}  // namespace VoctaRTC::vp8
