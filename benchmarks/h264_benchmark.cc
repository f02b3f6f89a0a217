// The software H.264 codec beside the stock x264 and libavcodec's decoder: real footage at 640 x 360, 15
// pictures a second and 400 kbit/s.
#include <benchmark/benchmark.h>

#include "benchmarks/video_senders.h"
#include "modules/video_coding/codecs/h264/av_encoder.h"
#include "modules/video_coding/codecs/h264/testing/streams.h"
#include "modules/video_coding/denoiser/smooth3d.h"

namespace {

using namespace VoctaRTC;
using namespace h264_testing;
using namespace video_senders;
using comparison::AtMost;

struct Ours : OurSender {
  using Viewer = h264_testing::Receiver;
  explicit Ours(int loss_percent = 0)
      : OurSender(std::make_unique<AVEncoder>(), CodecSettings(kWidth, kHeight, kKbps), loss_percent) {}
};

// Our settings with one reference.
struct Stock : StockSender {
  using Viewer = h264_testing::Receiver;
  explicit Stock(int loss_percent = 0)
      : StockSender("libx264",
                    "b=400k maxrate=400k bufsize=400k forced-idr=1 "
                    "x264-params=me=hex:subme=2:mixed-refs=0:trellis=0:scenecut=0:"
                    "keyint=infinite:mbtree=0:ref=1:bframes=0:rc-lookahead=0:force-cfr=1:qcomp="
                    "0:vbv-init=0.5:weightp=1:qpmin=10:"
                    "qpmax=45") {}
};

BENCHMARK(BM_Encode<Ours>)->Iterations(kPictures);
BENCHMARK(BM_Encode<Stock>)->Iterations(kPictures);

BENCHMARK(BM_Loss<Ours>)->Arg(0)->Arg(5)->Arg(20)->Iterations(kPictures);
BENCHMARK(BM_Loss<Stock>)->Arg(0)->Arg(5)->Arg(20)->Iterations(kPictures);

void BM_DecodeOurs(benchmark::State& state) {
  Ours::Viewer receiver;
  auto frame = StreamOf<Ours>().begin();
  for (auto _ : state) {
    if (receiver.Feed(*frame++) != kCodecOk) state.SkipWithError("no picture");
  }
}
BENCHMARK(BM_DecodeOurs)->Iterations(kPictures);

void BM_DecodeStock(benchmark::State& state) {
  pictures::StockDecoder decoder("h264", "flags=output_corrupt");
  auto frame = StreamOf<Ours>().begin();
  for (auto _ : state) {
    if (!decoder.Feed(frame++->bytes)) state.SkipWithError("no picture");
  }
}
BENCHMARK(BM_DecodeStock)->Iterations(kPictures);

const Footage& SmallFilm() {
  static const Footage film = Footage::Cockatoo(320, 180);
  return film;
}

void BM_DenoiseSmall(benchmark::State& state) {
  const Footage& film = SmallFilm();
  smooth3d denoiser;
  video_denoiser_init(&denoiser, 320, 180);
  video_denoiser_set_strength(&denoiser, 12, 0, 8, 0);
  Picture denoised(320, 180);
  int next = 0;
  for (auto _ : state)
    x264_denoise_component(&denoiser, 0, film[next++].plane(0), denoised.plane(0), 320, 320);
}
BENCHMARK(BM_DenoiseSmall)->Iterations(kPictures);

void BM_EncodeSmall(benchmark::State& state) {
  const ScopedFakeClock clock;
  const Footage& film = SmallFilm();
  CoreSender sender(StreamConfig(kUsageFeedback, 320, 180));
  int next = 0;
  for (auto _ : state) {
    sender.Encode(film[next]);
    sender.Confirm({next++});
  }
}
BENCHMARK(BM_EncodeSmall)->Iterations(kPictures);

const comparison::Rows kRows = {
    {"H.264 encoder with feedback, beside x264", "BM_Encode<Ours>", "BM_Encode<Stock>", AtMost(1.15)},
    {"H.264 encoder, MB", "BM_Encode<Ours>:megabytes", "", AtMost(48)},
    {"H.264 decoder with parser and copy, beside libavcodec", "BM_DecodeOurs", "BM_DecodeStock", AtMost(1.2)},
    {"Denoiser at 320 x 180, beside encoding", "BM_DenoiseSmall", "BM_EncodeSmall", AtMost(0.25)},
};

const bool kLossRows = AddLossRows("H.264");

}  // namespace
