// Reads any audio file that libavformat and libavcodec know.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/dict.h>
#include <libavutil/log.h>
#include <libavutil/mathematics.h>
}

#include <algorithm>
#include <cmath>
#include <mutex>
#include <string>
#include <vector>

#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "common_audio/audio_file/pcm_source.h"

namespace VoctaRTC {
namespace {

// The library warns on standard error of ordinary files, and has only the one level for the process. Whoever
// has chosen a level keeps it.
void QuietLibraryLog() {
  static std::once_flag once;
  std::call_once(once, [] {
    if (av_log_get_level() == AV_LOG_INFO) av_log_set_level(AV_LOG_QUIET);
  });
}

template <auto kFree>
struct Free {
  void operator()(auto* object) const { kFree(&object); }
};
using Input = std::unique_ptr<AVFormatContext, Free<avformat_close_input>>;
using Decoder = std::unique_ptr<AVCodecContext, Free<avcodec_free_context>>;
using Packet = std::unique_ptr<AVPacket, Free<av_packet_free>>;
using Frame = std::unique_ptr<AVFrame, Free<av_frame_free>>;

int16_t ToS16(uint8_t sample) { return static_cast<int16_t>((sample - 128) * 256); }
int16_t ToS16(int16_t sample) { return sample; }
int16_t ToS16(int32_t sample) { return static_cast<int16_t>(sample >> 16); }
int16_t ToS16(double sample) {
  const double scaled = std::max(-32768.0, std::min(sample * 32768, 32767.0));
  return static_cast<int16_t>(std::lround(scaled));
}

template <typename Sample>
void Convert(const AVFrame& frame, int channels, bool planar, int16_t* out) {
  for (int channel = 0; channel < channels; ++channel) {
    const auto* const plane = reinterpret_cast<const Sample*>(frame.extended_data[planar ? channel : 0]);
    const int start = planar ? 0 : channel;
    const int step = planar ? 1 : channels;
    for (int i = 0; i < frame.nb_samples; ++i) out[i * channels + channel] = ToS16(plane[start + i * step]);
  }
}

// Returns false for a format that audio decoders don't deliver.
bool ConvertToS16(const AVFrame& frame, int channels, int16_t* out) {
  const auto format = static_cast<AVSampleFormat>(frame.format);
  const bool planar = av_sample_fmt_is_planar(format) != 0;
  switch (av_get_packed_sample_fmt(format)) {
    case AV_SAMPLE_FMT_U8:
      Convert<uint8_t>(frame, channels, planar, out);
      return true;
    case AV_SAMPLE_FMT_S16:
      Convert<int16_t>(frame, channels, planar, out);
      return true;
    case AV_SAMPLE_FMT_S32:
      Convert<int32_t>(frame, channels, planar, out);
      return true;
    case AV_SAMPLE_FMT_FLT:
      Convert<float>(frame, channels, planar, out);
      return true;
    case AV_SAMPLE_FMT_DBL:
      Convert<double>(frame, channels, planar, out);
      return true;
    default:
      return false;
  }
}

class DecoderSource : public PcmSource {
 public:
  // Returns false when there is no sound that can be decoded.
  bool Open(const char* path) {
    // Only a decoded frame tells the format for sure.
    if (!OpenInput(path) || !OpenDecoder() || !DecodeFrame()) return false;
    channels_ = frame_->ch_layout.nb_channels;
    sample_rate_ = frame_->sample_rate;
    if (channels_ < 1 || sample_rate_ < 1) return false;
    length_ = FindLength();
    Seek(0);
    return true;
  }

  int Read(int16_t* samples, int frames) override {
    while (decoded_.held() < frames * channels_ && DecodeFrame()) KeepFrame();
    const int read = std::min(frames, decoded_.held() / channels_);
    decoded_.Pop(samples, read * channels_);
    position_ += read;
    return read;
  }

  void Seek(int64_t frame) override {
    // Decoders need some of what comes before to get the sound right.
    const int64_t preroll = sample_rate_ / 4;
    position_ = std::max<int64_t>(frame, 0);
    av_seek_frame(input_.get(), stream_->index, ToTimestamp(std::max<int64_t>(position_ - preroll, 0)),
                  AVSEEK_FLAG_BACKWARD);
    avcodec_flush_buffers(decoder_.get());
    decoded_.Reset();
    after_seek_ = true;
  }

  int64_t position() const override { return position_; }

 private:
  bool OpenInput(const char* path) {
    QuietLibraryLog();
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", "file", 0);  // a file can't make us open anything else
    AVFormatContext* input = nullptr;
    const int result = avformat_open_input(&input, ("file:" + std::string(path)).c_str(), nullptr, &options);
    av_dict_free(&options);
    input_.reset(input);
    return result >= 0 && avformat_find_stream_info(input, nullptr) >= 0;
  }

  bool OpenDecoder() {
    const AVCodec* codec = nullptr;
    const int index = av_find_best_stream(input_.get(), AVMEDIA_TYPE_AUDIO, -1, -1, &codec, 0);
    if (index < 0) return false;
    stream_ = input_->streams[index];
    decoder_.reset(avcodec_alloc_context3(codec));
    packet_.reset(av_packet_alloc());
    frame_.reset(av_frame_alloc());
    if (!decoder_ || !packet_ || !frame_) return false;
    decoder_->pkt_timebase = stream_->time_base;
    return avcodec_parameters_to_context(decoder_.get(), stream_->codecpar) >= 0 &&
           avcodec_open2(decoder_.get(), codec, nullptr) >= 0;
  }

  // Returns false at the end of the file.
  bool DecodeFrame() {
    int result;
    while ((result = avcodec_receive_frame(decoder_.get(), frame_.get())) == AVERROR(EAGAIN)) {
      // Damaged packets are skipped. Without a packet the decoder hands out what it still has.
      avcodec_send_packet(decoder_.get(), ReadPacket() ? packet_.get() : nullptr);
    }
    return result == 0;
  }

  bool ReadPacket() {
    do {
      av_packet_unref(packet_.get());
      if (av_read_frame(input_.get(), packet_.get()) < 0) return false;
    } while (packet_->stream_index != stream_->index);
    return true;
  }

  // Adds the frame's samples to those decoded, without what lies before the position looked for.
  void KeepFrame() {
    if (frame_->ch_layout.nb_channels != channels_ || frame_->sample_rate != sample_rate_) return;
    int64_t skipped = 0;
    if (after_seek_ && frame_->pts != AV_NOPTS_VALUE) {
      skipped = std::max<int64_t>(position_ - ToFrames(frame_->pts - StartTime()), 0);
      if (skipped >= frame_->nb_samples) return;
    }
    after_seek_ = false;
    converted_.resize(static_cast<size_t>(frame_->nb_samples) * channels_);
    if (!ConvertToS16(*frame_, channels_, converted_.data())) return;
    decoded_.Push(converted_.data() + skipped * channels_,
                  static_cast<int>((frame_->nb_samples - skipped) * channels_));
  }

  int64_t FindLength() {
    const bool guessed = input_->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
    if (!guessed && stream_->duration != AV_NOPTS_VALUE) return ToFrames(stream_->duration);
    // The file doesn't say: its packets do.
    Seek(0);
    int64_t duration = 0;
    while (ReadPacket()) duration += packet_->duration;
    return ToFrames(duration);
  }

  int64_t StartTime() const { return stream_->start_time == AV_NOPTS_VALUE ? 0 : stream_->start_time; }
  int64_t ToFrames(int64_t duration) const {
    return av_rescale_q(duration, stream_->time_base, AVRational{1, sample_rate_});
  }
  int64_t ToTimestamp(int64_t frame) const {
    return StartTime() + av_rescale_q(frame, AVRational{1, sample_rate_}, stream_->time_base);
  }

  Input input_;
  Decoder decoder_;
  Packet packet_;
  Frame frame_;
  AVStream* stream_ = nullptr;
  std::vector<int16_t> converted_;
  AudioFilePCMBuffer decoded_{0};
  int64_t position_ = 0;
  bool after_seek_ = false;
};

}  // namespace

std::unique_ptr<PcmSource> OpenWithDecoder(const char* path) {
  auto source = std::make_unique<DecoderSource>();
  if (!source->Open(path)) return nullptr;
  return source;
}

}  // namespace VoctaRTC
