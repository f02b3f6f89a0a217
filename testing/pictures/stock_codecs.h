#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "testing/pictures/av_owner.h"
#include "testing/pictures/picture.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

// The machine's own codecs, through libavcodec: the judges of our streams, and the peers in benchmarks.
// `options` are libavcodec's, as "key=value key=value". One that can't be opened ends the program.
namespace pictures {

class StockEncoder {
 public:
  // `name` is "libx264" or "libvpx". It uses one thread, unless the options ask for more.
  StockEncoder(const char* name, int width, int height, int frame_rate, const std::string& options);

  // Returns the next frame, which is empty while the encoder holds pictures back.
  std::vector<uint8_t> Encode(const Picture& picture, bool force_key_frame = false);
  bool last_was_key_frame() const { return last_was_key_frame_; }

 private:
  AvOwner<AVCodecContext> context_;
  AvOwner<AVFrame> frame_;
  AvOwner<AVPacket> packet_;
  bool last_was_key_frame_ = false;
};

class StockDecoder {
 public:
  // `name` is "h264", "vp8" or "libvpx".
  explicit StockDecoder(const char* name, const std::string& options = "");

  // Returns whether a picture came out.
  bool Feed(std::span<const uint8_t> frame);
  std::optional<Picture> Decode(std::span<const uint8_t> frame);

 private:
  AvOwner<AVCodecContext> context_;
  AvOwner<AVFrame> frame_;
  AvOwner<AVPacket> packet_;
};

}  // namespace pictures
