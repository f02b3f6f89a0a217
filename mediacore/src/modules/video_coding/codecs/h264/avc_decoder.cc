#include "modules/video_coding/codecs/h264/avc_decoder.h"

#include <algorithm>

#include "modules/video_coding/codecs/codec_records.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace VoctaRTC {

struct AvcDecoder {
  ~AvcDecoder() {
    av_packet_free(&packet);
    av_frame_free(&frame);
    avcodec_free_context(&context);
  }

  const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_H264);
  AVCodecContext* context = avcodec_alloc_context3(codec);
  AVFrame* frame = av_frame_alloc();
  AVPacket* packet = av_packet_alloc();
  int32_t pictures = 0;
};

namespace {

// The decoder asks before it allocates anything for a new size.
AVPixelFormat ChooseFormat(AVCodecContext* context, const AVPixelFormat* offered) {
  if (int64_t{context->coded_width} * context->coded_height > kMaxDecodedPixels) return AV_PIX_FMT_NONE;
  while (*offered != AV_PIX_FMT_NONE && *offered != AV_PIX_FMT_YUV420P && *offered != AV_PIX_FMT_YUVJ420P)
    ++offered;
  return *offered;
}

}  // namespace

int AVCDecoder_Init(AvcDecoderHandle* handle) {
  handle->reset();
  AvcDecoderHandle decoder(new AvcDecoder);
  AVCodecContext* context = decoder->context;
  if (!decoder->codec || !context || !decoder->frame || !decoder->packet) return 0;

  // Without this, dozens of good pictures behind a recovery point are withheld.
  context->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
  context->thread_count = 1;
  context->get_format = ChooseFormat;
  // Our streams unmark pictures that are gone already, which it would report as errors.
  context->log_level_offset = AV_LOG_TRACE;
  if (avcodec_open2(context, decoder->codec, nullptr) < 0) return 0;
  *handle = std::move(decoder);
  return 1;
}

int AVCDecoder_DecodeOneFrame(AvcDecoder* handle, std::span<const uint8_t> access_unit, image_d_t* out) {
  // The copy has the padding that the decoder reads into.
  if (!handle || access_unit.empty() || av_new_packet(handle->packet, access_unit.size()) < 0) return -1;
  std::copy(access_unit.begin(), access_unit.end(), handle->packet->data);
  handle->packet->pts = handle->pictures++;  // comes back with the picture
  const int sent = avcodec_send_packet(handle->context, handle->packet);
  av_packet_unref(handle->packet);
  // Takes the picture also after a failure: one left behind would later pass for another.
  const int received = avcodec_receive_frame(handle->context, handle->frame);
  if (sent < 0) return -1;
  if (received < 0) return received == AVERROR(EAGAIN) ? 0 : -1;

  // AV_FRAME_FLAG_CORRUPT is no help: good pictures of a stream without IDR carry it.
  const AVFrame& frame = *handle->frame;
  *out = {.planes = {frame.data[0], frame.data[1], frame.data[2]},
          .strides = {frame.linesize[0], frame.linesize[1], frame.linesize[2]},
          .width = frame.width,
          .height = frame.height,
          .coded_picture_number = static_cast<int32_t>(frame.pts),
          .intra = frame.pict_type == AV_PICTURE_TYPE_I,
          .intact = frame.decode_error_flags == 0};
  return 1;
}

bool AVCDecoder_HoldsPicturesBack(const AvcDecoder* handle) { return handle->context->has_b_frames > 0; }

void AVCDecoder_Flush(AvcDecoder* handle) { avcodec_flush_buffers(handle->context); }

void AVCDecoder_Release(AvcDecoder* handle) { delete handle; }

}  // namespace VoctaRTC
