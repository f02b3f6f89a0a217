// VP8 in the feedback mode beside the stock libvpx with the same controls.
#include "benchmarks/video_senders.h"
#include "modules/video_coding/codecs/vp8/testing/streams.h"

namespace {

using namespace VoctaRTC;
using namespace video_senders;
using comparison::AtMost;

// Pairs the encoder with a viewer that reports back: BM_Pair feeds each frame to the viewer inside
// the sender's callback and answers whether it was taken.
struct Ours : OurSender {
  struct Viewer : Receiver {
    Viewer() : Receiver(VP8Decoder::Create()) {}
  };

  explicit Ours(int loss_percent = 0)
      : OurSender(VP8Encoder::Create(), vp8_testing::CodecSettings(kWidth, kHeight, kKbps), loss_percent) {}
};

struct Stock : StockSender {
  // Like ours it shows no damaged picture: nothing from a loss to the next key frame.
  class Viewer {
   public:
    std::optional<Picture> Decode(const Frame& frame) {
      // After a loss `next_number_` stays at the missing frame, so later frames fail too. With 5
      // lost, 6 and 7 are refused while 5 is awaited; key frame 9 passes and sets it to 10.
      if (!frame.key && frame.number != next_number_) return std::nullopt;
      next_number_ = frame.number + 1;
      return decoder_.Decode(frame.bytes);
    }

   private:
    pictures::StockDecoder decoder_{"libvpx"};
    uint32_t next_number_ = 0;
  };

  // Equal b, minrate and maxrate ask for a constant bitrate, and g=100000 puts the regular key
  // frames far apart.
  explicit Stock(int loss_percent = 0)
      : StockSender(
            "libvpx",
            "b=400k minrate=400k maxrate=400k bufsize=300k rc_init_occupancy=200000 deadline=realtime "
            "cpu-used=-6 static-thresh=1 noise-sensitivity=1 error-resilient=default lag-in-frames=0 "
            "max-intra-rate=450 undershoot-pct=100 overshoot-pct=15 qmin=2 qmax=43 g=100000") {}
};

BENCHMARK(BM_Encode<Ours>)->Iterations(kPictures);
BENCHMARK(BM_Encode<Stock>)->Iterations(kPictures);
BENCHMARK(BM_Loss<Ours>)->Arg(0)->Arg(5)->Arg(20)->Iterations(kPictures);
BENCHMARK(BM_Loss<Stock>)->Arg(0)->Arg(5)->Arg(20)->Iterations(kPictures);

// The two bitstreams differ, so each decoder gets its own encoder's frames.
void BM_DecodeOurs(benchmark::State& state) {
  // Moves on by one frame per iteration, so the fixed count at the registration also bounds how
  // far it reads into the stream.
  auto frame = StreamOf<Ours>().begin();
  Ours::Viewer receiver;
  for (auto _ : state) {
    if (receiver.Feed(*frame++) != kCodecOk) state.SkipWithError("no picture");
  }
}
BENCHMARK(BM_DecodeOurs)->Iterations(kPictures);

void BM_DecodeStock(benchmark::State& state) {
  auto frame = StreamOf<Stock>().begin();
  pictures::StockDecoder decoder("libvpx");
  for (auto _ : state) {
    if (!decoder.Feed(frame++->bytes)) state.SkipWithError("no picture");
  }
}
BENCHMARK(BM_DecodeStock)->Iterations(kPictures);

void BM_Pair(benchmark::State& state) {
  const ScopedFakeClock clock;
  const Footage& film = Film();
  // Taken after `Film()` and before the sender and receiver exist, so the difference below holds
  // what those two allocate but not the footage.
  const double megabytes = heap::Megabytes();
  Ours sender;
  Ours::Viewer receiver;
  int offered = 0;
  for (auto _ : state) {
    sender.Send(film[offered++], [&](const Frame& frame) { return receiver.Feed(frame) == kCodecOk; });
  }
  // Read while both are still alive; after their destructors their memory would be missing.
  state.counters["megabytes"] = heap::Megabytes() - megabytes;
}
BENCHMARK(BM_Pair)->Iterations(100);

// The names must match the registered benchmarks. What follows a colon names a counter, such as
// "megabytes" from BM_Pair.
const comparison::Rows kRows = {
    {"VP8 encoder with feedback, beside libvpx", "BM_Encode<Ours>", "BM_Encode<Stock>", AtMost(1.15)},
    {"VP8 encoder, frames made of 900 pictures", "BM_Encode<Ours>:frames", "BM_Encode<Stock>:frames"},
    {"VP8 decoder with feedback, beside libvpx", "BM_DecodeOurs", "BM_DecodeStock", AtMost(1.15)},
    {"VP8 encoder and decoder, MB", "BM_Pair:megabytes", "", AtMost(40)},
};

// Nothing here reads the value: initialising it is what makes the call.
const bool kLossRows = AddLossRows("VP8");

}  // namespace
