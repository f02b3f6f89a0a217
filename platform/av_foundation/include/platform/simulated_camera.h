// The capture devices behind AVFoundation, one set for the process. At first there are none. Callable from
// any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace simulated_camera {

// A frame to paint, in NV12.
struct Frame {
  int64_t number = 0;  // from 0, since the camera was started
  int width = 0;
  int height = 0;
  uint8_t* luma = nullptr;
  int lumaStride = 0;
  uint8_t* chroma = nullptr;  // U and V in turns, for each square of four pixels
  int chromaStride = 0;
};
using Painter = std::function<void(const Frame&)>;
Painter flat(uint8_t y, uint8_t u, uint8_t v);

struct Size {
  int width = 0;
  int height = 0;

  bool operator==(const Size&) const = default;
};

struct Camera {
  std::string id = "camera-1";
  std::string name = "Simulated Camera";
  Painter paint = flat(128, 128, 128);
  // Otherwise it gives a frame only for deliverFrame.
  bool runsInRealTime = true;
  std::vector<Size> presets = {{352, 288}, {640, 480}, {1280, 720}};
  // The highest rate of each of its frame-rate ranges. It runs at the first unless told otherwise.
  std::vector<double> maxFrameRates = {30};
  int orientation = 1;  // an AVCaptureVideoOrientation
  bool canBeOpened = true;
  // A device with sound alone isn't listed as a camera.
  bool hasPictures = true;
  bool hasSound = false;
};

// Both post their notification before they return. A session that runs on the device also gets a runtime
// error.
void plugIn(const Camera& camera);
void unplug(const std::string& id);
void unplugAll();

struct Format {
  Size size;
  double frameRate = 0;

  bool operator==(const Format&) const = default;
};

// How the camera runs now, if it does.
std::optional<Format> format(const std::string& id);
// Sessions start and stop on a queue. These wait for that, a minute at most.
std::optional<Format> waitUntilRunning(const std::string& id);
bool waitUntilStopped(const std::string& id);

// Paints one frame and returns when the session's delegate has had it. False when the camera doesn't run, or
// nobody takes its frames.
bool deliverFrame(const std::string& id);

}  // namespace simulated_camera
