// One direction of a call without devices and without waiting: a sender, a network that delays and loses
// packets, and the jitter buffer at its end.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "codecs/codec_handle.h"
#include "codecs/opus/opus_interface.h"
#include "codecs/pcm16b/pcm16b.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "modules/audio_coding/neteq/test_clock.h"

namespace VoctaRTC {

class EmulatedCall {
 public:
  enum Codec : uint8_t { kL16 = 108, kOpus = 120 };  // by their payload types
  static constexpr int kRate = 16000;
  static constexpr int kFrame = 320;  // 20 ms
  static constexpr int kBlock = 160;  // 10 ms

  // How long the network takes for a packet, in ms. Nothing: it's lost.
  using Network = std::function<std::optional<int>(int packet)>;

  struct Block {
    std::array<int16_t, kBlock> samples;
    NetEqOutputType type;
    int result;
    int position;  // in the voice, of the sample after the block
    int delay_ms;  // from the microphone to the ear
  };

  // The voice is repeated without end. The sender's clock runs faster than the receiver's by `drift`.
  EmulatedCall(Codec codec, std::vector<int16_t> voice, Network network, double drift = 0)
      : codec_(codec), voice_(std::move(voice)), network_(std::move(network)), drift_(drift) {
    neteq_ = NetEq::Create({}, clock_);
    neteq_->EnableVad();
    neteq_->RegisterPayloadType(kNetEqPcm16bWb, kL16);
    neteq_->RegisterPayloadType(kNetEqOpus, kOpus);
    neteq_->RegisterPayloadType(kNetEqCngWb, 98);
    VoctaRtcOpus_EncoderCreate(Out(encoder_), kRate, 1, kOpusVoice);
    VoctaRtcOpus_SetComplexity(encoder_.get(), 0);
  }

  // Goes on with the call, and appends what is heard to `heard`.
  void Run(int ms, std::vector<Block>* heard) {
    for (const int64_t end = clock_.now + ms; clock_.now < end;) {
      clock_.now += 10;
      Send();
      Deliver();
      heard->push_back(Play());
    }
  }

  // The listener's computer stands still, and finds afterwards what has come meanwhile.
  void StandStill(int ms) {
    for (const int64_t end = clock_.now + ms; clock_.now < end;) {
      clock_.now += 10;
      Send();
    }
  }

  NetEq& neteq() { return *neteq_; }
  int64_t now() const { return clock_.now; }
  void set_network(Network network) { network_ = std::move(network); }
  // Every packet comes twice.
  void set_duplicates(bool duplicates) { duplicates_ = duplicates; }
  // A silent sender sends an empty payload now and then, with the sequence number of its last speech.
  void set_silent(bool silent) { silent_frames_ = silent ? 1 : 0; }

 private:
  struct Sent {
    RTPHeader header;
    std::vector<uint8_t> payload;
  };
  static constexpr uint32_t kStartTimestamp = 0xD87F3F9F;

  void Send() {
    while ((packets_sent_ + 1) * 20 <= static_cast<double>(clock_.now) * (1 + drift_)) {
      const int packet = packets_sent_++;
      const bool speaks = silent_frames_ == 0;
      std::vector<uint8_t> payload = speaks ? Encode(packet) : std::vector<uint8_t>();
      if (speaks) ++sequence_number_;
      const std::optional<int> delay_ms = network_(packet);
      if (!delay_ms || (!speaks && silent_frames_++ % 21 > 2)) continue;
      const RTPHeader header{.payload_type = codec_,
                             .sequence_number = sequence_number_,
                             .timestamp = kStartTimestamp + packet * kFrame,
                             .ssrc = 7};
      if (duplicates_) in_flight_.emplace(clock_.now + *delay_ms + 30, Sent{header, payload});
      in_flight_.emplace(clock_.now + *delay_ms, Sent{header, std::move(payload)});
    }
  }

  std::vector<uint8_t> Encode(int packet) {
    std::array<int16_t, kFrame> frame;
    for (int i = 0; i < kFrame; ++i) frame[i] = voice_[(size_t(packet) * kFrame + i) % voice_.size()];
    std::vector<uint8_t> payload(2 * kFrame);
    payload.resize(codec_ == kL16
                       ? VoctaRtcPcm16b_Encode(frame.data(), kFrame, payload.data())
                       : VoctaRtcOpus_Encode(encoder_.get(), frame.data(), kFrame,
                                             static_cast<int16_t>(payload.size()), payload.data()));
    return payload;
  }

  void Deliver() {
    for (; !in_flight_.empty() && in_flight_.begin()->first <= clock_.now;
         in_flight_.erase(in_flight_.begin())) {
      const Sent& sent = in_flight_.begin()->second;
      neteq_->InsertPacket(sent.header, sent.payload, static_cast<uint32_t>(clock_.now) * (kRate / 1000));
    }
  }

  Block Play() {
    Block block{};
    int samples = 0;
    int channels = 0;
    block.result = neteq_->GetAudio(block.samples, &samples, &channels, &block.type);
    uint32_t timestamp = kStartTimestamp;
    neteq_->GetPlayoutTimestamp(&timestamp);
    block.position = static_cast<int>(timestamp - kStartTimestamp);
    const int start_ms = (block.position - kBlock) / (kRate / 1000);
    block.delay_ms = static_cast<int>(static_cast<double>(clock_.now) * (1 + drift_)) - start_ms;
    return block;
  }

  const Codec codec_;
  const std::vector<int16_t> voice_;
  Network network_;
  const double drift_;
  TestClock clock_;
  std::unique_ptr<NetEq> neteq_;
  CodecHandle<OpusEncInst, VoctaRtcOpus_EncoderFree> encoder_;
  int packets_sent_ = 0;
  uint16_t sequence_number_ = 65000;  // it wraps around soon
  int silent_frames_ = 0;
  bool duplicates_ = false;
  std::multimap<int64_t, Sent> in_flight_;  // by arrival
};

}  // namespace VoctaRTC
