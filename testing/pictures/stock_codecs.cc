#include "testing/pictures/stock_codecs.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace pictures {
namespace {

void Open(AVCodecContext* context, const char* name, const std::string& options) {
  av_log_set_level(AV_LOG_FATAL);
  context->thread_count = 1;
  AVDictionary* unused = nullptr;
  av_dict_parse_string(&unused, options.c_str(), "=", " ", 0);
  if (avcodec_open2(context, nullptr, &unused) < 0 || av_dict_count(unused) > 0) {
    std::fprintf(stderr, "libavcodec can't open %s with \"%s\"\n", name, options.c_str());
    std::abort();
  }
  av_dict_free(&unused);
}

}  // namespace

StockEncoder::StockEncoder(const char* name, int width, int height, int frame_rate,
                           const std::string& options)
    : context_(Own(avcodec_alloc_context3(avcodec_find_encoder_by_name(name)), avcodec_free_context)),
      frame_(Own(av_frame_alloc(), av_frame_free)),
      packet_(Own(av_packet_alloc(), av_packet_free)) {
  frame_->width = context_->width = width;
  frame_->height = context_->height = height;
  frame_->format = context_->pix_fmt = AV_PIX_FMT_YUV420P;
  frame_->pts = 0;
  context_->time_base = {1, frame_rate};
  context_->framerate = {frame_rate, 1};
  Open(context_.get(), name, options);
}

std::vector<uint8_t> StockEncoder::Encode(const Picture& picture, bool force_key_frame) {
  for (int i = 0; i < 3; ++i) {
    frame_->data[i] = const_cast<uint8_t*>(picture.plane(i));
    frame_->linesize[i] = picture.plane_width(i);
  }
  // Lent, so that libavcodec doesn't copy it first.
  frame_->buf[0] = av_buffer_create(
      frame_->data[0], picture.bytes.size(), [](void*, uint8_t*) {}, nullptr, 0);
  frame_->pict_type = force_key_frame ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
  avcodec_send_frame(context_.get(), frame_.get());
  av_buffer_unref(&frame_->buf[0]);
  ++frame_->pts;

  if (avcodec_receive_packet(context_.get(), packet_.get()) < 0) return {};
  last_was_key_frame_ = packet_->flags & AV_PKT_FLAG_KEY;
  return {packet_->data, packet_->data + packet_->size};
}

StockDecoder::StockDecoder(const char* name, const std::string& options)
    : context_(Own(avcodec_alloc_context3(avcodec_find_decoder_by_name(name)), avcodec_free_context)),
      frame_(Own(av_frame_alloc(), av_frame_free)),
      packet_(Own(av_packet_alloc(), av_packet_free)) {
  Open(context_.get(), name, options);
}

bool StockDecoder::Feed(std::span<const uint8_t> frame) {
  if (frame.empty() || av_new_packet(packet_.get(), frame.size()) < 0) return false;
  std::copy(frame.begin(), frame.end(), packet_->data);
  avcodec_send_packet(context_.get(), packet_.get());
  av_packet_unref(packet_.get());
  return avcodec_receive_frame(context_.get(), frame_.get()) == 0;
}

std::optional<Picture> StockDecoder::Decode(std::span<const uint8_t> frame) {
  if (!Feed(frame)) return std::nullopt;
  return Picture(frame_->width, frame_->height, frame_->data, frame_->linesize);
}

}  // namespace pictures
