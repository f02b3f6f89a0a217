// What the benchmarks of the video codecs share: real footage at 640 x 360, 15 pictures a second and 400
// kbit/s, sent by our encoder or by a stock one. `AnySender` is made from the loss in percent, and names its
// Viewer.
#pragma once

#include <benchmark/benchmark.h>

#include <deque>
#include <random>
#include <utility>

#include "benchmarks/comparison.h"
#include "benchmarks/heap.h"
#include "modules/video_coding/codecs/testing/stream_ends.h"
#include "testing/pictures/footage.h"
#include "testing/pictures/stock_codecs.h"
#include "testing/pictures/video_frames.h"

namespace VoctaRTC::video_senders {

using namespace codec_testing;
using pictures::Footage;
using pictures::Picture;

inline constexpr int kWidth = 640;
inline constexpr int kHeight = 360;
inline constexpr int kKbps = 400;
inline constexpr int kPictures = 900;
inline constexpr int kReportDelay = 3;  // pictures

inline const Footage& Film() {
  static const Footage film = Footage::Cockatoo(kWidth, kHeight);
  return film;
}

// Both senders hear what became of each frame a few pictures later.
class Sender {
 public:
  virtual ~Sender() = default;

  // `shown` tells of each frame that was sent.
  Frame Send(const Picture& picture, auto shown) {
    TickTime::AdvanceFakeClock(kIntervalMs);
    Frame frame = Encode(picture);
    outcomes_.push_back(frame.bytes.empty() ? std::nullopt
                                            : std::optional(Outcome{frame.number, shown(frame)}));
    if (outcomes_.size() >= kReportDelay) {
      if (outcomes_.front()) Hear(outcomes_.front()->number, outcomes_.front()->shown);
      outcomes_.pop_front();
    }
    return frame;
  }
  Frame Send(const Picture& picture) {
    return Send(picture, [](const Frame&) { return true; });
  }

 private:
  struct Outcome {
    uint32_t number;
    bool shown;
  };

  virtual Frame Encode(const Picture& picture) = 0;
  virtual void Hear(uint32_t number, bool shown) = 0;

  std::deque<std::optional<Outcome>> outcomes_;
};

class OurSender : public Sender, private EncodedImageCallback {
 public:
  OurSender(std::unique_ptr<VideoEncoder> encoder, const VideoCodec& codec, int loss_percent)
      : loss_(loss_percent / 100.0), encoder_(std::move(encoder)) {
    encoder_->InitEncode(&codec, 1, 1200);
    encoder_->RegisterEncodeCompleteCallback(this);
    encoder_->RegisterBcManager(1, &manager_);
    encoder_->SetMaxVideoBitrate(kKbps, 0);
    manager_.SetTargetSendRate(kKbps);
  }

 private:
  Frame Encode(const Picture& picture) override {
    pictures::ToFrame(picture, &input_);
    if (offered_++ % 15 == 0) ReportNetwork(manager_, 4 * kKbps, loss_);
    encoder_->Encode(input_, nullptr, nullptr);
    return std::exchange(output_, {});
  }
  void Hear(uint32_t number, bool shown) override { ReportPicture(manager_, number, shown); }
  int32_t Encoded(EncodedImage& image, const CodecSpecificInfo*, const RTPFragmentationHeader* fragmentation,
                  uint32_t number, int32_t stream) override {
    output_ = CopyFrame(image, *fragmentation, number, stream);
    return 0;
  }

  const double loss_;
  BcManager manager_{1};
  const std::unique_ptr<VideoEncoder> encoder_;
  I420VideoFrame input_;
  Frame output_;
  int offered_ = 0;
};

// It is asked for a key frame after each loss.
class StockSender : public Sender {
 public:
  StockSender(const char* name, const std::string& options) : encoder_(name, kWidth, kHeight, 15, options) {}

 private:
  Frame Encode(const Picture& picture) override {
    Bytes bytes = encoder_.Encode(picture, std::exchange(wants_key_frame_, false));
    if (encoder_.last_was_key_frame()) last_key_frame_ = next_number_;
    return {std::move(bytes), next_number_++, encoder_.last_was_key_frame()};
  }
  void Hear(uint32_t number, bool shown) override { wants_key_frame_ |= !shown && number >= last_key_frame_; }

  pictures::StockEncoder encoder_;
  uint32_t next_number_ = 0;
  uint32_t last_key_frame_ = 0;
  bool wants_key_frame_ = false;
};

inline double Kbps(size_t bytes) { return bytes * 8.0 / (kPictures * kIntervalMs); }

template <typename AnySender>
void BM_Encode(benchmark::State& state) {
  const ScopedFakeClock clock;
  const Footage& film = Film();
  const double megabytes = heap::Megabytes();
  AnySender sender;
  size_t bytes = 0;
  int offered = 0;
  int frames = 0;
  for (auto _ : state) {
    const size_t size = sender.Send(film[offered++]).bytes.size();
    bytes += size;
    frames += size > 0;
  }
  state.counters["megabytes"] = heap::Megabytes() - megabytes;
  state.counters["kbps"] = Kbps(bytes);
  state.counters["frames"] = frames;
}

// A lost picture leaves the one before on the screen. So does one that isn't sent: our encoders lower their
// frame rate when parity takes its share of the bits.
template <typename AnySender>
void BM_Loss(benchmark::State& state) {
  const ScopedFakeClock clock;
  AnySender sender(state.range(0));
  typename AnySender::Viewer receiver;
  std::minstd_rand random(5);
  Picture screen(kWidth, kHeight);
  double psnr = 0;
  size_t bytes = 0;
  int offered = 0;
  int frames = 0;
  int shown = 0;
  int key_frames = 0;
  for (auto _ : state) {
    const Picture& picture = Film()[offered++];
    const Frame sent = sender.Send(picture, [&](const Frame& frame) {
      const auto decoded =
          static_cast<int>(random() % 100) < state.range(0) ? std::nullopt : receiver.Decode(frame);
      if (decoded) screen = *decoded;
      shown += decoded.has_value();
      return decoded.has_value();
    });
    bytes += sent.bytes.size();
    frames += !sent.bytes.empty();
    key_frames += sent.key;
    psnr += pictures::Psnr(picture, screen);
  }
  state.counters["psnr"] = psnr / kPictures;
  state.counters["kbps"] = Kbps(bytes);
  state.counters["key_frames"] = key_frames;
  state.counters["sent_percent"] = 100.0 * frames / kPictures;
  state.counters["shown_percent"] = 100.0 * shown / kPictures;
}

template <typename AnySender>
const std::vector<Frame>& StreamOf() {
  static const std::vector<Frame> stream = [] {
    const ScopedFakeClock clock;
    AnySender sender;
    std::vector<Frame> frames;
    for (int i = 0; frames.size() < kPictures; ++i) {
      if (Frame frame = sender.Send(Film()[i]); !frame.bytes.empty()) frames.push_back(std::move(frame));
    }
    return frames;
  }();
  return stream;
}

// Adds the rows of BM_Loss<Ours> and BM_Loss<Stock>.
inline bool AddLossRows(const std::string& codec) {
  for (const std::string loss : {"0", "5", "20"}) {
    for (const std::string figure : {"psnr", "kbps", "key_frames", "sent_percent", "shown_percent"}) {
      const std::string which = "/" + loss + ":" + figure;
      comparison::AddRow(
          {codec + " at " + loss + " % loss, " + figure, "BM_Loss<Ours>" + which, "BM_Loss<Stock>" + which});
    }
  }
  return true;
}

}  // namespace VoctaRTC::video_senders
