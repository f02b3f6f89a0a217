// The operations of VideoProcessingModule that keep no state.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "modules/video_processing/luma_rows.h"
#include "modules/video_processing/video_processing.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

uint8_t SamplingStepLog2(int pixels) {
  if (pixels >= 640 * 480) return 3;
  if (pixels >= 352 * 288) return 2;
  return pixels >= 176 * 144 ? 1 : 0;
}

// What becomes of a chroma component while the other one is neutral. Linear in between.
struct ColorPoint {
  int from;
  int to;
};
constexpr ColorPoint kColorCurve[] = {
    {0, 0},     {16, 16},   {32, 32},   {64, 62},   {96, 88},   {112, 108}, {120, 121}, {128, 127},
    {136, 136}, {144, 149}, {160, 168}, {192, 193}, {224, 224}, {240, 240}, {255, 255},
};

double ChangeAtNeutral(int component) {
  const auto* upper = std::ranges::lower_bound(kColorCurve, std::max(component, 1), {}, &ColorPoint::from);
  const auto* lower = upper - 1;
  return std::lerp(lower->to - lower->from, upper->to - upper->from,
                   static_cast<double>(component - lower->from) / (upper->from - lower->from));
}

// The change fades as the other component leaves neutral, and the sooner the stronger the colour is already.
uint8_t EnhancedComponent(int component, int other) {
  const int reach = std::min(64, 96 - std::abs(component - 128));
  if (reach <= 0) return component;
  const double share = std::max(0.0, 1 - static_cast<double>(std::abs(other - 128)) / reach);
  return component + static_cast<int>(std::floor(ChangeAtNeutral(component) * share + 0.5));
}

// [the component to replace][the other component]
using ColorTable = std::array<std::array<uint8_t, 256>, 256>;

const ColorTable& colorTable() {
  static const ColorTable table = [] {
    ColorTable entries;
    for (int component = 0; component < 256; ++component) {
      for (int other = 0; other < 256; ++other)
        entries[component][other] = EnhancedComponent(component, other);
    }
    return entries;
  }();
  return table;
}

// Logs what is wrong with a frame that has no picture.
bool HasPicture(const I420VideoFrame& frame, const char* text_when_empty) {
  if (!frame.IsZeroSize() && frame.width() > 0 && frame.height() > 0) return true;
  Trace::Add(kTraceError, kTraceVideoProcessing, -1, "%s",
             frame.IsZeroSize() ? text_when_empty : "Invalid frame size");
  return false;
}

}  // namespace

int32_t VideoProcessingModule::GetFrameStats(FrameStats* stats, const I420VideoFrame& frame) {
  if (!HasPicture(frame, "zero size frame")) return kVpmParameterError;

  ClearFrameStats(stats);
  const int pixels = frame.width() * frame.height();
  stats->stepWidthLog2 = stats->stepHeightLog2 = SamplingStepLog2(pixels);
  const int step = 1 << stats->stepWidthLog2;
  for (int y = 0; y < frame.height(); y += step) {
    const auto row = LumaRow(frame, y);
    for (size_t x = 0; x < row.size(); x += step) {
      ++stats->histogram[row[x]];
      stats->sum += row[x];
    }
  }
  stats->pixelCount = pixels / (step * step);
  stats->mean = stats->sum / stats->pixelCount;
  return kVpmOk;
}

int32_t VideoProcessingModule::ColorEnhancement(I420VideoFrame* frame) {
  if (!HasPicture(*frame, "Null frame pointer")) return kVpmGeneralError;

  const ColorTable& table = colorTable();
  const int width = (frame->width() + 1) / 2;
  for (int y = 0; y < (frame->height() + 1) / 2; ++y) {
    uint8_t* const u_row = frame->buffer(kUPlane) + y * frame->stride(kUPlane);
    uint8_t* const v_row = frame->buffer(kVPlane) + y * frame->stride(kVPlane);
    for (int x = 0; x < width; ++x) {
      const uint8_t u = u_row[x];
      const uint8_t v = v_row[x];
      u_row[x] = table[u][v];
      v_row[x] = table[v][u];
    }
  }
  return kVpmOk;
}

int32_t VideoProcessingModule::Brighten(I420VideoFrame* frame, int delta) {
  if (!HasPicture(*frame, "zero size frame")) return kVpmParameterError;

  std::array<uint8_t, 256> table;
  for (int i = 0; i < 256; ++i) table[i] = std::clamp<int64_t>(int64_t{i} + delta, 0, 255);
  MapLuma(*frame, table);
  return kVpmOk;
}

}  // namespace VoctaRTC
