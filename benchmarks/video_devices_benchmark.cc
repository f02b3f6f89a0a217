// The way from a camera's buffer to the encoder's size, and the comparing of screens.
#include <benchmark/benchmark.h>
#include <libyuv/convert.h>
#include <libyuv/scale.h>

#include <cstring>
#include <vector>

#include "benchmarks/comparison.h"
#include "modules/desktop_capture/differ.h"
#include "modules/video_capture/video_capture_impl.h"
#include "modules/video_processing/video_processing.h"
#include "system_wrappers/tick_time.h"

namespace {

using namespace VoctaRTC;
using namespace comparison;

const Rows kRows = {
    {"Camera 1280 x 720 to 640 x 360, beside libyuv", "BM_CameraToEncoder", "BM_ConvertAndScale", AtMost(2)},
    {"Differ on equal 2880 x 1800, beside memcmp", "BM_Differ", "BM_Memcmp", AtMost(1.5)},
};

struct CameraBuffer {
  static constexpr VideoCaptureCapability kFormat = {
      .width = 1280, .height = 720, .strideY = 1344, .strideUV = 1344};

  const std::vector<uint8_t> luma = std::vector<uint8_t>(kFormat.strideY * kFormat.height, 90);
  const std::vector<uint8_t> chroma = std::vector<uint8_t>(kFormat.strideUV * kFormat.height / 2, 128);
};

void BM_CameraToEncoder(benchmark::State& state) {
  struct Scaler final : VideoCaptureDataCallback {
    void OnIncomingCapturedFrame(int32_t, I420VideoFrame& frame) override {
      processing->PreprocessFrame(frame, &scaled, 0, 640, 360);
    }
    void OnCaptureDelayChanged(int32_t, int32_t) override {}

    const std::unique_ptr<VideoProcessingModule> processing = VideoProcessingModule::Create(0);
    I420VideoFrame* scaled = nullptr;
  } scaler;
  scaler.processing->SetTargetResolution(640, 360, 30);
  const ScopedFakeClock clock;
  const CameraBuffer buffer;
  VideoCaptureImpl capture(0);
  capture.EnableCapturePreDecimator(true);
  capture.RegisterCaptureDataCallback(scaler);
  for (auto _ : state) {
    TickTime::AdvanceFakeClock(40);
    scaler.scaled = nullptr;
    capture.IncomingBiPlanarFrame(buffer.luma.data(), buffer.chroma.data(), buffer.kFormat);
    if (!scaler.scaled) return state.SkipWithError("a frame was dropped");
  }
}
BENCHMARK(BM_CameraToEncoder);

void BM_ConvertAndScale(benchmark::State& state) {
  const CameraBuffer buffer;
  std::vector<uint8_t> y(1280 * 720), u(640 * 360), v(640 * 360);
  std::vector<uint8_t> small_y(640 * 360), small_u(320 * 180), small_v(320 * 180);
  for (auto _ : state) {
    libyuv::NV12ToI420(buffer.luma.data(), buffer.kFormat.strideY, buffer.chroma.data(),
                       buffer.kFormat.strideUV, y.data(), 1280, u.data(), 640, v.data(), 640, 1280, 720);
    libyuv::I420Scale(y.data(), 1280, u.data(), 640, v.data(), 640, 1280, 720, small_y.data(), 640,
                      small_u.data(), 320, small_v.data(), 320, 640, 360, libyuv::kFilterBilinear);
  }
}
BENCHMARK(BM_ConvertAndScale);

struct EqualScreens {
  static constexpr int kWidth = 2880;
  static constexpr int kHeight = 1800;

  const std::vector<uint8_t> previous = std::vector<uint8_t>(4 * kWidth * kHeight, 7);
  const std::vector<uint8_t> current = previous;
};

void BM_Differ(benchmark::State& state) {
  const EqualScreens screens;
  Differ differ(screens.kWidth, screens.kHeight, 4, 4 * screens.kWidth);
  DesktopRegion region;
  for (auto _ : state) differ.CalcDirtyRegion(screens.previous.data(), screens.current.data(), &region);
}
BENCHMARK(BM_Differ);

void BM_Memcmp(benchmark::State& state) {
  const EqualScreens screens;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        std::memcmp(screens.previous.data(), screens.current.data(), screens.current.size()));
  }
}
BENCHMARK(BM_Memcmp);

}  // namespace
