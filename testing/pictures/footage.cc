#include "testing/pictures/footage.h"

#include <libyuv.h>

#include <cstdio>
#include <cstdlib>

#include "testing/pictures/av_owner.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
}

namespace pictures {
namespace {

bool IsPlanarYuv(const AVPixFmtDescriptor* format) {
  return format && format->nb_components == 3 && format->comp[0].depth == 8 && format->comp[2].plane == 2 &&
         !(format->flags & AV_PIX_FMT_FLAG_RGB);
}

Picture ToI420(const AVFrame& frame, const AVPixFmtDescriptor& format) {
  Picture picture(frame.width, frame.height);
  for (int i = 0; i < 3; ++i) {
    libyuv::ScalePlane(
        frame.data[i], frame.linesize[i], AV_CEIL_RSHIFT(frame.width, i ? format.log2_chroma_w : 0),
        AV_CEIL_RSHIFT(frame.height, i ? format.log2_chroma_h : 0), picture.plane(i), picture.plane_width(i),
        picture.plane_width(i), picture.plane_height(i), libyuv::kFilterBox);
  }
  return picture;
}

Footage Fetched(const std::string& name, int width, int height, int max_pictures) {
  Footage footage(FOOTAGE_DIR "/" + name, width, height, max_pictures);
  if (footage.empty()) {
    std::fprintf(stderr, "%s is missing. `make deps` fetches it.\n", name.c_str());
    std::abort();
  }
  return footage;
}

}  // namespace

Footage Footage::Cockatoo(int width, int height, int max_pictures) {
  return Fetched("cockatoo.mp4", width, height, max_pictures);
}

Footage Footage::Short(int width, int height) { return Fetched("realshort.mp4", width, height, 36); }

Footage::Footage(const std::string& path, int width, int height, int max_pictures) {
  av_log_set_level(AV_LOG_FATAL);  // the caller tells of a file that is none
  AVFormatContext* opened = nullptr;
  if (avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, nullptr) < 0) return;
  const auto file = Own(opened, avformat_close_input);
  const AVCodec* codec = nullptr;
  const int stream = av_find_best_stream(file.get(), AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
  if (stream < 0) return;
  const auto decoder = Own(avcodec_alloc_context3(codec), avcodec_free_context);
  avcodec_parameters_to_context(decoder.get(), file->streams[stream]->codecpar);
  if (avcodec_open2(decoder.get(), codec, nullptr) < 0) return;

  const auto packet = Own(av_packet_alloc(), av_packet_free);
  const auto frame = Own(av_frame_alloc(), av_frame_free);
  for (bool more = true; more && size() < max_pictures; av_packet_unref(packet.get())) {
    more = av_read_frame(file.get(), packet.get()) >= 0;
    if (more && packet->stream_index != stream) continue;
    avcodec_send_packet(decoder.get(), more ? packet.get() : nullptr);
    while (size() < max_pictures && avcodec_receive_frame(decoder.get(), frame.get()) == 0) {
      const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame->format));
      if (!IsPlanarYuv(format)) return;
      pictures_.push_back(CropAndScale(ToI420(*frame, *format), width, height));
    }
  }
}

const Picture& Footage::operator[](int number) const {
  const int last = size() - 1;
  return pictures_[last == 0 ? 0 : last - std::abs(number % (2 * last) - last)];
}

}  // namespace pictures
