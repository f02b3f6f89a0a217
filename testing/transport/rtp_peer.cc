#include "testing/transport/rtp_peer.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <algorithm>

#include "testing/pictures/av_owner.h"

namespace VoctaRTC::test {
namespace {

// Each read and each write is one datagram.
struct Wire {
  explicit Wire(Packets incoming = {}) : incoming(std::move(incoming)) {}
  ~Wire() {
    av_free(io->buffer);
    avio_context_free(&io);
  }

  static int Read(void* opaque, uint8_t* buffer, int size) {
    Wire& wire = *static_cast<Wire*>(opaque);
    if (wire.next == wire.incoming.size()) return AVERROR_EOF;
    return static_cast<int>(std::ranges::copy(wire.incoming[wire.next++], buffer).out - buffer);
  }
  // Newer versions of libavformat give constant bytes.
  static int Write(void* opaque, auto* bytes, int size) {
    static_cast<Wire*>(opaque)->written.emplace_back(bytes, bytes + size);
    return size;
  }

  static constexpr int kBufferSize = 4096;
  Packets incoming;
  size_t next = 0;
  Packets written;
  AVIOContext* io = avio_alloc_context(static_cast<uint8_t*>(av_malloc(kBufferSize)), kBufferSize, 1, this,
                                       Read, Write, nullptr);
};

void Require(int result) {
  if (result < 0) std::abort();
}

}  // namespace

Packets PeerPacketize(RtpVideoCodecTypes codec, int payload_type, const Packets& frames) {
  Wire wire;
  wire.io->max_packet_size = 500;
  AVFormatContext* muxer;
  Require(avformat_alloc_output_context2(&muxer, nullptr, "rtp", nullptr));
  muxer->pb = wire.io;
  Require(av_opt_set_int(muxer->priv_data, "payload_type", payload_type, 0));
  AVCodecParameters& stream = *avformat_new_stream(muxer, nullptr)->codecpar;
  stream.codec_type = AVMEDIA_TYPE_VIDEO;
  stream.codec_id = codec == kRtpVideoVp8 ? AV_CODEC_ID_VP8 : AV_CODEC_ID_H264;
  stream.width = stream.height = 16;  // has to be set, and isn't sent
  Require(avformat_write_header(muxer, nullptr));

  const auto packet = pictures::Own(av_packet_alloc(), av_packet_free);
  int64_t timestamp = 0;
  for (const Bytes& frame : frames) {
    Require(av_new_packet(packet.get(), static_cast<int>(frame.size())));
    std::ranges::copy(frame, packet->data);
    packet->pts = packet->dts = timestamp += 3600;
    Require(av_write_frame(muxer, packet.get()));
    av_packet_unref(packet.get());
  }
  av_write_trailer(muxer);
  avformat_free_context(muxer);
  return wire.written;
}

Packets PeerDepacketizeVp8(const Packets& packets) {
  constexpr std::string_view kSdp =
      "v=0\nc=IN IP4 127.0.0.1\nm=video 5004 RTP/AVP 100\na=rtpmap:100 VP8/90000\n";
  Wire description({Bytes(kSdp.begin(), kSdp.end())});
  description.io->write_flag = 0;
  description.io->buf_end = description.io->buffer;
  Wire wire(packets);
  AVFormatContext* demuxer = avformat_alloc_context();
  demuxer->pb = description.io;
  AVDictionary* options = nullptr;
  Require(av_dict_parse_string(&options, "sdp_flags=custom_io reorder_queue_size=0", "=", " ", 0));
  Require(avformat_open_input(&demuxer, nullptr, av_find_input_format("sdp"), &options));
  av_dict_free(&options);
  demuxer->pb = wire.io;

  Packets frames;
  const auto frame = pictures::Own(av_packet_alloc(), av_packet_free);
  while (av_read_frame(demuxer, frame.get()) >= 0) {
    frames.emplace_back(frame->data, frame->data + frame->size);
    av_packet_unref(frame.get());
  }
  avformat_close_input(&demuxer);
  return frames;
}

}  // namespace VoctaRTC::test
