/*
 * Turns AAC frames into packets of fixed length for the jitter buffer. Decode has a frame decoded
 * by DecodeAacFrame, puts its sound into waiting_, directly or through Convert when the stream has
 * another rate, and takes one packet out again. What stays in waiting_ is fetched by
 * GetExtraCacheDataPointer. Init has to run before the library can decode, as StartDecoder creates
 * its decoder. AudioDecoderHwaac overrides both steps to put the platform's decoder in front of
 * the library's.
 */
#include "modules/audio_coding/codecs/audio_decoder_aac.h"

#include <algorithm>

#include "codecs/aac/adts_frame.h"

namespace VoctaRTC {
namespace {

// Frames are the longest with high efficiency, which only a frame itself tells.
constexpr int kMaxFrameSamples = 2 * VoctaRtcFDKAAC_kFrameSamples;
// More than this comes only from a sender who leaves no packets out.
constexpr int kMaxWaitingSamples = 48'000;
// An encoder looks one frame ahead, and a frame's sound is whole only with the next, which overlaps it.
constexpr int kEncoderFrames = 2;

}  // namespace

// The buffers are sized from frame_, so frame_ must stay declared before them.
AudioDecoderAac::AudioDecoderAac(NetEqDecoder kind, size_t channels, int frame_samples, int packet_samples)
    : AudioDecoder(kind, channels),
      packet_(static_cast<int>(channels) * packet_samples),
      frame_length_(static_cast<int>(channels) * frame_samples),
      frame_(channels * kMaxFrameSamples),
      waiting_(static_cast<unsigned>(2 * frame_.size())),
      unconverted_(static_cast<unsigned>(2 * frame_.size())) {}

// Empties both buffers first, so that no sound of the former stream is played in the new one.
// StartDecoder is virtual and may start the platform's decoder instead.
int AudioDecoderAac::Init() {
  waiting_.Reset();
  unconverted_.Reset();
  return StartDecoder();
}

int AudioDecoderAac::StartDecoder() {
  if (VoctaRtcFDKAAC_CreateDecoder(Out(decoder_), true) < 0) return -1;
  return VoctaRtcFDKAAC_DecoderInit(decoder_.get(), static_cast<int16_t>(channels()));
}

int AudioDecoderAac::DecodeAacFrame(std::span<const uint8_t> payload, std::span<int16_t> frame) {
  if (decoder_ == nullptr) return -1;
  int16_t speech_type;
  return VoctaRtcFDKAAC_Decode(decoder_.get(), payload.data(), static_cast<int32_t>(payload.size()),
                               static_cast<int32_t>(frame.size()), frame.data(), &speech_type);
}

int AudioDecoderAac::Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) {
  *type = kSpeechTypeSpeech;
  // Checked before decoding, so that a refused call leaves the decoder's state and the waiting
  // sound as they were.
  if (static_cast<int>(decoded.size()) < packet_) return -1;
  const int count = DecodeAacFrame(payload, frame_);
  if (count < 0) return -1;
  // Silence takes the place of what couldn't be decoded.
  if (count == 0) std::fill_n(frame_.begin(), frame_length_, int16_t{0});
  // The decoder counts the samples of one channel, the buffers those of all: 1024 in stereo make
  // 2048.
  const int length = count == 0 ? frame_length_ : count * static_cast<int>(channels());
  const int played_rate = CodecSampleRateHz(codec_type());
  // Stays 0 when the platform decoded or nothing was decoded; the sound then counts as being at
  // the played rate.
  const int stream_rate = count == 0 || decoder_ == nullptr ? 0 : VoctaRtcFDKAAC_SampleRate(decoder_.get());
  const int sample_rate = stream_rate == 0 ? played_rate : stream_rate;
  const int encoder_delay = kEncoderFrames * length / static_cast<int>(channels());
  const int decoder_delay = decoder_ == nullptr ? 0 : VoctaRtcFDKAAC_DecoderDelay(decoder_.get());
  // In samples of one channel at the stream's rate: for 1024 at 48 kHz the encoder's part is 2 *
  // 1024 = 2048, or 42 ms.
  library_delay_ms_ = (encoder_delay + decoder_delay) * 1000 / sample_rate;
  // Drops the backlog before the new frame is added, so this packet still has sound to play.
  if (waiting_.held() > kMaxWaitingSamples) waiting_.Reset();
  if (sample_rate == played_rate) {
    waiting_.Push(frame_.data(), length);
  } else {
    Convert(std::span(frame_).first(length), sample_rate);
  }
  // Leaves silence wherever Pop writes nothing, as when Convert hasn't yet had enough samples for
  // a block.
  std::fill_n(decoded.begin(), packet_, int16_t{0});
  waiting_.Pop(decoded.data(), packet_);
  return packet_;
}

void AudioDecoderAac::Convert(std::span<const int16_t> samples, int sample_rate) {
  // The resampler takes 10 ms. Where those are no whole number of samples, both rates are told as so much
  // higher.
  int factor = 1;
  while (factor < 8 && sample_rate * factor % 100 != 0) factor *= 2;
  // For 11,025 Hz the factor becomes 4, so the resampler is told 44,100 Hz and gets blocks of 441
  // samples for each channel. The ratio of the rates, and so the pitch, stays the same.
  const int from = sample_rate * factor;
  const int to = CodecSampleRateHz(codec_type()) * factor;
  const auto channel_count = static_cast<int>(channels());
  if (resampler_.InitializeIfNeeded(from, to, channel_count) != 0) return;
  unconverted_.Push(samples.data(), static_cast<int>(samples.size()));
  std::vector<int16_t> block(from / 100 * channel_count), converted(to / 100 * channel_count);
  // What is less than a block stays for the next frame: of 1024 mono samples at 44,100 Hz, two
  // blocks take 882 and 142 remain.
  while (unconverted_.dataAvailable(block.size())) {
    unconverted_.Pop(block.data(), std::ssize(block));
    const int length =
        resampler_.Resample(block.data(), std::ssize(block), converted.data(), std::ssize(converted));
    waiting_.Push(converted.data(), length);
  }
}

// With mono frames of 1024 samples and packets of 960, each frame leaves 64, so a whole packet
// waits after 15 frames.
bool AudioDecoderAac::ExtraCacheDataAvailable() { return waiting_.dataAvailable(packet_); }

int AudioDecoderAac::GetExtraCacheDataPointer(std::span<int16_t> samples) {
  if (static_cast<int>(samples.size()) < packet_ || !waiting_.dataAvailable(packet_)) return 0;
  waiting_.Pop(samples.data(), packet_);
  return packet_;
}

// Repeats the end of the last frame, softer each time: it is short, and the sound breaks there anyway.
void AudioDecoderAac::FillExtraCache() {
  // This changes frame_ itself, which is why a second call in a row pushes samples at a quarter of
  // their level.
  const std::span<int16_t> end = std::span(frame_).first(frame_length_).subspan(packet_);
  for (int16_t& sample : end) sample /= 2;
  waiting_.Push(end.data(), static_cast<int>(end.size()));
}

int AudioDecoderAac::CodingDelayMs() const {
  // Changes with each packet pushed or fetched: 480 mono samples waiting at 48 kHz add 10 ms.
  const int waiting = waiting_.held() / static_cast<int>(channels());
  return library_delay_ms_ + waiting * 1000 / CodecSampleRateHz(codec_type());
}

AudioDecoderFdkaac::AudioDecoderFdkaac(NetEqDecoder kind)
    : AudioDecoderAac(kind, kind == kNetEqHeaac2ch ? 2 : 1, 2 * VoctaRtcFDKAAC_kFrameSamples, 1920) {}

// In stereo the platform's decoder isn't created, and the library decodes from the start.
AudioDecoderHwaac::AudioDecoderHwaac(NetEqDecoder kind)
    : AudioDecoderAac(kind, kind == kNetEqAaclc2ch ? 2 : 1, VoctaRtcFDKAAC_kFrameSamples, 960),
      platform_decoder_(channels() == 1 ? ACMHwAACDecoder::Create() : nullptr) {
  if (platform_decoder_) platform_decoder_->HwAACCreateDecoder(CodecSampleRateHz(kind));
}

int AudioDecoderHwaac::StartDecoder() {
  return platform_decoder_ ? platform_decoder_->HwAACDecoderInit() : AudioDecoderAac::StartDecoder();
}

// The switch to the library is lasting, even across Init, because platform_decoder_ is never
// created again.
int AudioDecoderHwaac::DecodeAacFrame(std::span<const uint8_t> payload, std::span<int16_t> frame) {
  const bool has_header = AdtsFrame::HasHeader(payload);
  if (platform_decoder_ && has_header) {
    // Must come before StartDecoder, which picks the decoder by whether this pointer is null.
    platform_decoder_.reset();
    StartDecoder();
  }
  if (platform_decoder_) return platform_decoder_->HwAACDecode(payload, frame);
  if (has_header) return AudioDecoderAac::DecodeAacFrame(payload, frame);
  // A bare payload doesn't tell its rate and channels, so the header is built from those of the
  // codec's kind.
  const AdtsFrame with_header(payload, CodecSampleRateHz(codec_type()), channels());
  return AudioDecoderAac::DecodeAacFrame(with_header.bytes(), frame);
}

}  // namespace VoctaRTC
