#include "http_flv/test_flv_sample.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <cstring>
#include <functional>
#include <memory>
#include <stdexcept>

namespace vocta::rtc {
namespace {

template <auto kFree>
struct Free {
  void operator()(auto* object) const { kFree(&object); }
};
using ContextPtr = std::unique_ptr<AVCodecContext, Free<avcodec_free_context>>;
using FramePtr = std::unique_ptr<AVFrame, Free<av_frame_free>>;
using PacketPtr = std::unique_ptr<AVPacket, Free<av_packet_free>>;

void check(int result) {
  if (result < 0) throw std::runtime_error("libav: " + std::to_string(result));
}

ContextPtr open(const AVCodec* codec, const std::function<void(AVCodecContext&)>& configure) {
  ContextPtr context(avcodec_alloc_context3(codec));
  configure(*context);
  check(avcodec_open2(context.get(), codec, nullptr));
  return context;
}

ContextPtr openVideoEncoder() {
  return open(avcodec_find_encoder_by_name("libx264"), [](AVCodecContext& context) {
    context.width = kWidth;
    context.height = kHeight;
    context.pix_fmt = AV_PIX_FMT_YUV420P;
    context.time_base = {1, 25};
    context.flags = AV_CODEC_FLAG_GLOBAL_HEADER;
    check(av_opt_set(context.priv_data, "tune", "zerolatency", 0));
    check(av_opt_set(context.priv_data, "x264-params", "qp=10:slices=3:log=-1", 0));
  });
}

ContextPtr openAudioEncoder() {
  return open(avcodec_find_encoder(AV_CODEC_ID_AAC), [](AVCodecContext& context) {
    context.sample_rate = 48000;
    context.sample_fmt = AV_SAMPLE_FMT_FLTP;
    context.ch_layout = AV_CHANNEL_LAYOUT_MONO;
    context.flags = AV_CODEC_FLAG_GLOBAL_HEADER;
  });
}

// Writes a live stream into memory.
class FlvWriter {
 public:
  FlvWriter() {
    constexpr int kBufferSize = 65536;
    check(avformat_alloc_output_context2(&m_format, nullptr, "flv", nullptr));
    m_format->pb = avio_alloc_context(static_cast<uint8_t*>(av_malloc(kBufferSize)), kBufferSize, 1,
                                      &m_stream, nullptr, append, nullptr);
  }
  ~FlvWriter() {
    av_free(m_format->pb->buffer);
    avio_context_free(&m_format->pb);
    avformat_free_context(m_format);
  }

  void addStream(const AVCodecContext& encoder) {
    check(avcodec_parameters_from_context(avformat_new_stream(m_format, nullptr)->codecpar, &encoder));
  }
  void begin() { check(avformat_write_header(m_format, nullptr)); }
  void write(AVPacket& packet, int stream, AVRational timeBase) {
    packet.stream_index = stream;
    av_packet_rescale_ts(&packet, timeBase, m_format->streams[stream]->time_base);
    check(av_interleaved_write_frame(m_format, &packet));
  }
  std::string finish() {
    check(av_write_trailer(m_format));
    return m_stream;
  }

 private:
  // Newer versions of libavformat give constant bytes.
  static int append(void* stream, auto* bytes, int size) {
    static_cast<std::string*>(stream)->append(bytes, bytes + size);
    return size;
  }

  std::string m_stream;
  AVFormatContext* m_format = nullptr;
};

FramePtr videoFrame(const Picture& picture) {
  FramePtr frame(av_frame_alloc());
  frame->width = kWidth;
  frame->height = kHeight;
  frame->format = AV_PIX_FMT_YUV420P;
  check(av_frame_get_buffer(frame.get(), 0));
  for (int plane : {1, 2}) std::memset(frame->data[plane], 128, frame->linesize[plane] * kHeight / 2);
  for (int y = 0; y < kHeight; ++y) {
    std::memcpy(frame->data[0] + y * frame->linesize[0], &picture[y * kWidth], kWidth);
  }
  return frame;
}

FramePtr audioFrame(const AVCodecContext& encoder) {
  FramePtr frame(av_frame_alloc());
  frame->nb_samples = encoder.frame_size;
  frame->format = encoder.sample_fmt;
  check(av_channel_layout_copy(&frame->ch_layout, &encoder.ch_layout));
  check(av_frame_get_buffer(frame.get(), 0));
  auto* samples = reinterpret_cast<float*>(frame->data[0]);
  for (int i = 0; i < frame->nb_samples; ++i) samples[i] = i % 100 < 50 ? 0.3f : -0.3f;
  return frame;
}

}  // namespace

FlvSample makeFlvSample(const std::vector<Picture>& pictures) {
  av_log_set_level(AV_LOG_ERROR);
  const ContextPtr encoders[] = {openVideoEncoder(), openAudioEncoder()};
  FlvWriter writer;
  for (const ContextPtr& encoder : encoders) writer.addStream(*encoder);
  writer.begin();

  FlvSample sample;
  const PacketPtr packet(av_packet_alloc());
  const auto encode = [&](int stream, const AVFrame& frame) {
    AVCodecContext& encoder = *encoders[stream];
    check(avcodec_send_frame(&encoder, &frame));
    while (avcodec_receive_packet(&encoder, packet.get()) == 0) {
      if (stream == 1) sample.aacFrames.emplace_back(reinterpret_cast<char*>(packet->data), packet->size);
      writer.write(*packet, stream, encoder.time_base);
    }
  };
  int64_t index = 0;
  for (const Picture& picture : pictures) {
    const FramePtr frames[] = {videoFrame(picture), audioFrame(*encoders[1])};
    frames[0]->pts = index;
    frames[1]->pts = index * frames[1]->nb_samples;
    for (int stream : {0, 1}) encode(stream, *frames[stream]);
    ++index;
  }
  sample.stream = writer.finish();
  return sample;
}

std::vector<Picture> decodeH264(const std::vector<std::string>& frames) {
  const ContextPtr decoder =
      open(avcodec_find_decoder(AV_CODEC_ID_H264), [](AVCodecContext& context) { context.thread_count = 1; });
  const PacketPtr packet(av_packet_alloc());
  const FramePtr frame(av_frame_alloc());
  std::vector<Picture> pictures;
  const auto collect = [&] {
    while (avcodec_receive_frame(decoder.get(), frame.get()) == 0) {
      Picture& picture = pictures.emplace_back();
      for (int y = 0; y < frame->height; ++y) {
        const uint8_t* line = frame->data[0] + y * frame->linesize[0];
        picture.insert(picture.end(), line, line + frame->width);
      }
    }
  };
  for (const std::string& units : frames) {
    check(av_new_packet(packet.get(), static_cast<int>(units.size())));
    std::memcpy(packet->data, units.data(), units.size());
    check(avcodec_send_packet(decoder.get(), packet.get()));
    av_packet_unref(packet.get());
    collect();
  }
  check(avcodec_send_packet(decoder.get(), nullptr));
  collect();
  return pictures;
}

}  // namespace vocta::rtc
