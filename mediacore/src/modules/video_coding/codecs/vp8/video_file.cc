#include "modules/video_coding/codecs/vp8/video_file.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::vp8 {
namespace {

// Takes the digits off the end of `text`, and one character before them. Returns 0 without a number.
int TakeLastNumber(std::string_view& text) {
  const size_t start = text.find_last_not_of("0123456789") + 1;
  int number = 0;
  std::from_chars(text.data() + start, text.data() + text.size(), number);
  text = text.substr(0, start > 0 ? start - 1 : 0);
  return number;
}

}  // namespace

void VideoFile::Start(const char* path) {
  if (reading() || !path) return;
  file_.open(path, std::ios::binary | std::ios::ate);
  if (!reading()) return;
  file_bytes_ = file_.tellg();
  file_.seekg(0);

  std::string_view name = path;
  name.remove_prefix(name.rfind('/') + 1);
  name = name.substr(0, name.find('.'));
  height_ = TakeLastNumber(name);
  width_ = TakeLastNumber(name);
  Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "Start reading video from file %s, width = %d, height = %d\n",
             path, static_cast<int>(width_), static_cast<int>(height_));
}

void VideoFile::Stop() {
  if (!reading()) return;
  file_.close();
  Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "Stop reading video from file\n");
}

const I420VideoFrame* VideoFile::Next(int width, int height, VideoQualityListener* listener) {
  const int64_t chroma_width = (width_ + 1) / 2;
  const int64_t chroma_bytes = chroma_width * ((height_ + 1) / 2);
  const int64_t picture_bytes = width_ * height_ + 2 * chroma_bytes;
  bool legal = width_ >= width && height_ >= height && picture_bytes <= file_bytes_;
  if (legal) samples_.resize(picture_bytes);
  if (legal && !ReadPicture()) {
    file_.clear();
    file_.seekg(0);
    if (listener) listener->onReportVideoFile();
    legal = ReadPicture();
  }
  if (!legal) {
    Trace::Add(kTraceError, kTraceVideoCoding, -1, "The input video file's resolution is not legal\n");
    file_.close();
    return nullptr;
  }

  picture_.CreateEmptyFrame(width, height, width, (width + 1) / 2, (width + 1) / 2);
  const auto copy_plane = [&](PlaneType plane, int64_t start, int64_t file_stride, int rows) {
    const int stride = picture_.stride(plane);
    for (int row = 0; row < rows; ++row) {
      std::copy_n(&samples_[start + row * file_stride], stride, picture_.buffer(plane) + row * stride);
    }
  };
  const int64_t u_start = width_ * height_ + (width_ - width) / 4;
  copy_plane(kYPlane, (width_ - width) / 2, width_, height);
  copy_plane(kUPlane, u_start, chroma_width, (height + 1) / 2);
  copy_plane(kVPlane, u_start + chroma_bytes, chroma_width, (height + 1) / 2);
  return &picture_;
}

bool VideoFile::ReadPicture() {
  return file_.read(reinterpret_cast<char*>(samples_.data()), samples_.size()).good();
}

}  // namespace VoctaRTC::vp8
