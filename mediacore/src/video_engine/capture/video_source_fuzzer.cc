// The numbers that an application hands over with a picture. The pixels are as many as its size and format
// call for.

#include <algorithm>
#include <cstring>

#include "testing/fuzzing/fuzzer.h"
#include "video_engine/capture/pipeline_manager.h"

namespace {

using namespace vocta::media;

struct Call {
  int8_t width, height, format;
  uint8_t codecWidth, codecHeight;
  int32_t left, top, right, bottom, rotation;
};

struct Encoder final : PipelineManager::Destination {
  bool takesExternalFrames() override { return true; }
  PictureSize sentSize() override { return size; }
  void deliverExternalFrame(VoctaRTC::I420VideoFrame& frame) override { copy.CopyFrame(frame); }

  PictureSize size;
  VoctaRTC::I420VideoFrame copy;
};

size_t bytesOf(int format, int width, int height) {
  const bool isRgb =
      format == VideoSource::kBgra || format == VideoSource::kRgba || format == VideoSource::kArgbWords;
  if (isRgb) return 4 * width * height;
  if (format == VideoSource::kImc2) return width * (height + height / 2);
  return width * height + 2 * ((width + 1) / 2) * ((height + 1) / 2);
}

}  // namespace

std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  for (int8_t format = VideoSource::kI420; format <= VideoSource::kArgbWords; ++format) {
    const Call call = {64, 48, format, 32, 18, 2, 4, 1, 3, 90};
    std::memcpy(inputs.emplace_back(sizeof(call)).data(), &call, sizeof(call));
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Call call;
  if (size < sizeof(call)) return 0;
  std::memcpy(&call, data, sizeof(call));
  Encoder encoder;
  encoder.size = {call.codecWidth, call.codecHeight};
  PipelineManager manager;
  VideoSource source;
  manager.setSource(&source);
  manager.setDestination(&encoder);
  const std::vector<uint8_t> pixels(
      bytesOf(call.format, std::max<int>(call.width, 0), std::max<int>(call.height, 0)));
  PipelineManager::Deliver(&manager, pixels.data(), call.width, call.height, call.left, call.top, call.right,
                           call.bottom, call.rotation, 0, call.format);
  return 0;
}
