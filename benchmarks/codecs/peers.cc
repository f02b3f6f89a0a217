#include "benchmarks/codecs/peers.h"

#include <codec2/codec2.h>
#include <opus/opus.h>
#include <speex/speex.h>

#include <algorithm>
#include <array>
#include <tuple>

extern "C" {
#include <gsm.h>
}

#include "codecs/codec_handle.h"

namespace peers {
namespace {

using codec_checks::Codec;
using codec_checks::Payload;

class OpusCodec : public Codec {
 public:
  OpusCodec(int rate, int application, int bit_rate, int complexity)
      : Codec(rate / 50),
        encoder_(opus_encoder_create(rate, 1, application, nullptr)),
        decoder_(opus_decoder_create(rate, 1, nullptr)) {
    opus_encoder_ctl(encoder_.get(), OPUS_SET_BITRATE(bit_rate));
    opus_encoder_ctl(encoder_.get(), OPUS_SET_COMPLEXITY(complexity));
    opus_encoder_ctl(encoder_.get(), OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
  }
  void Encode(const int16_t* frame, Payload& payload) override {
    constexpr int kRoom = 1250;
    payload.resize(kRoom);
    payload.resize(opus_encode(encoder_.get(), frame, static_cast<int>(frame_length), payload.data(), kRoom));
  }
  void Decode(const Payload& payload, int16_t* frame) override {
    std::ignore = opus_decode(decoder_.get(), payload.empty() ? nullptr : payload.data(),
                              static_cast<int>(payload.size()), frame, static_cast<int>(frame_length), 0);
  }

 private:
  CodecHandle<OpusEncoder, opus_encoder_destroy> encoder_;
  CodecHandle<OpusDecoder, opus_decoder_destroy> decoder_;
};

class SpeexCodec : public Codec {
 public:
  SpeexCodec(int rate, const SpeexMode* mode, int bit_rate, int complexity)
      : Codec(rate / 50), encoder_(speex_encoder_init(mode)), decoder_(speex_decoder_init(mode)) {
    speex_encoder_ctl(encoder_.get(), SPEEX_SET_BITRATE, &bit_rate);
    speex_encoder_ctl(encoder_.get(), SPEEX_SET_COMPLEXITY, &complexity);
    speex_bits_init(&bits_);
  }
  ~SpeexCodec() override { speex_bits_destroy(&bits_); }
  void Encode(const int16_t* frame, Payload& payload) override {
    std::array<int16_t, 640> copy;  // the encoder may write to its input
    std::copy_n(frame, frame_length, copy.begin());
    speex_bits_reset(&bits_);
    speex_encode_int(encoder_.get(), copy.data(), &bits_);
    payload.resize(speex_bits_nbytes(&bits_));
    speex_bits_write(&bits_, reinterpret_cast<char*>(payload.data()), static_cast<int>(payload.size()));
  }
  void Decode(const Payload& payload, int16_t* frame) override {
    speex_bits_read_from(&bits_, reinterpret_cast<const char*>(payload.data()),
                         static_cast<int>(payload.size()));
    speex_decode_int(decoder_.get(), payload.empty() ? nullptr : &bits_, frame);
  }

 private:
  CodecHandle<void, speex_encoder_destroy> encoder_;
  CodecHandle<void, speex_decoder_destroy> decoder_;
  SpeexBits bits_;
};

// For a codec without concealment.
class Repeating : public Codec {
 public:
  using Codec::Codec;
  void Decode(const Payload& payload, int16_t* frame) final {
    if (!payload.empty()) last_ = payload;
    if (!last_.empty()) DecodeWhole(last_.data(), frame);
  }

 private:
  virtual void DecodeWhole(uint8_t* payload, int16_t* frame) = 0;
  Payload last_;
};

class Codec2Codec : public Repeating {
 public:
  Codec2Codec(int mode, int frame_length)
      : Repeating(frame_length), encoder_(codec2_create(mode)), decoder_(codec2_create(mode)) {}
  void Encode(const int16_t* frame, Payload& payload) override {
    payload.resize(codec2_bytes_per_frame(encoder_.get()));
    codec2_encode(encoder_.get(), payload.data(), const_cast<int16_t*>(frame));
  }

 private:
  void DecodeWhole(uint8_t* payload, int16_t* frame) override {
    codec2_decode(decoder_.get(), frame, payload);
  }
  CodecHandle<CODEC2, codec2_destroy> encoder_, decoder_;
};

class GsmCodec : public Repeating {
 public:
  GsmCodec() : Repeating(160) {}
  void Encode(const int16_t* frame, Payload& payload) override {
    payload.resize(sizeof(gsm_frame));
    gsm_encode(encoder_.get(), const_cast<int16_t*>(frame), payload.data());
  }

 private:
  void DecodeWhole(uint8_t* payload, int16_t* frame) override { gsm_decode(decoder_.get(), payload, frame); }
  CodecHandle<gsm_state, gsm_destroy> encoder_{gsm_create()}, decoder_{gsm_create()};
};

}  // namespace

CodecPtr OpusVoice(int rate, int bit_rate, int complexity) {
  return std::make_unique<OpusCodec>(rate, OPUS_APPLICATION_VOIP, bit_rate, complexity);
}

CodecPtr OpusLowDelay(int rate, int bit_rate, int complexity) {
  return std::make_unique<OpusCodec>(rate, OPUS_APPLICATION_RESTRICTED_LOWDELAY, bit_rate, complexity);
}

CodecPtr Speex(int rate, int bit_rate, int complexity) {
  const SpeexMode* const modes[] = {&speex_nb_mode, &speex_wb_mode, &speex_uwb_mode};
  return std::make_unique<SpeexCodec>(rate, modes[rate / 16000], bit_rate, complexity);
}

CodecPtr Codec2(int bit_rate) {
  if (bit_rate == 1600) return std::make_unique<Codec2Codec>(CODEC2_MODE_1600, 320);
  return std::make_unique<Codec2Codec>(bit_rate == 2400 ? CODEC2_MODE_2400 : CODEC2_MODE_3200, 160);
}

CodecPtr Gsm() { return std::make_unique<GsmCodec>(); }

}  // namespace peers
