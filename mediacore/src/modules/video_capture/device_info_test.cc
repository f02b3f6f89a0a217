#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "modules/video_capture/device_info_impl.h"
#include "platform/simulated_camera.h"

namespace VoctaRTC {
namespace {

TEST(CameraList, NamesTheCamerasThatArePluggedIn) {
  const auto info = VideoCaptureFactory::CreateDeviceInfo(0);
  const auto describe = [&](uint32_t number) {
    char name[kVideoCaptureDeviceNameLength] = "none";
    char id[kVideoCaptureUniqueNameLength] = "none";
    EXPECT_EQ(info->GetDeviceName(number, name, sizeof name, id, sizeof id), 0);
    return std::string(id) + " " + name;
  };
  simulated_camera::plugIn({.id = "microphone", .hasPictures = false, .hasSound = true});
  EXPECT_EQ(info->NumberOfDevices(), 0);
  EXPECT_EQ(describe(0), "none none");

  simulated_camera::plugIn({.id = "a", .name = "Caméra"});
  EXPECT_EQ(describe(3), "a Caméra");

  simulated_camera::plugIn({.id = "b", .name = std::string(256, 'x')});
  EXPECT_EQ(info->NumberOfDevices(), 2);
  EXPECT_EQ(describe(1), "b " + std::string(255, 'x'));
  EXPECT_EQ(describe(2), "none none");
  EXPECT_EQ(info->NumberOfCapabilities("a"), -1);
  simulated_camera::unplugAll();
}

// Knows one device, "camera".
struct ListedDevice final : DeviceInfoImpl {
  explicit ListedDevice(Capabilities listed) : DeviceInfoImpl(0), listed(std::move(listed)) {}

  int32_t CreateCapabilityMap(const char* unique_id, Capabilities& capabilities) override {
    ++rebuilds;
    capabilities = listed;
    return std::string(unique_id) == "camera" ? std::ssize(listed) : -1;
  }
  int32_t Init() override { return 0; }
  uint32_t NumberOfDevices() override { return 1; }
  int32_t GetDeviceName(uint32_t, char*, uint32_t, char*, uint32_t, char*, uint32_t) override { return -1; }
  int32_t DisplayCaptureSettingsDialogBox(const char*, const char*, void*, uint32_t, uint32_t) override {
    return -1;
  }

  Capabilities listed;
  int rebuilds = 0;
};

TEST(Capabilities, TheBestIsTheNearestFromAbove) {
  using enum RawVideoType;
  const std::pair<std::vector<VideoCaptureCapability>, int> kCases[] = {
      {{{320, 240, 30}, {1280, 720, 30}, {640, 480, 15}, {640, 480, 30}}, 3},
      {{{352, 288, 30}, {320, 240, 30}}, 0},
      {{{800, 480, 30}, {600, 480, 30}, {720, 480, 30}, {1280, 720, 30}}, 2},
      {{{640, 480, 30, 0, kNV12}, {640, 480, 30, 0, kI420}, {640, 480, 30, 0, kYUY2}}, 1},
      {{{1280, 720, 30}, {640, 480, 30, 0, kI420, kVideoCodecVP8}}, 0},
      {{}, -1},
  };
  for (const auto& [listed, best] : kCases) {
    VideoCaptureCapability result;
    ASSERT_EQ(ListedDevice(listed).GetBestMatchedCapability("camera", {640, 480, 30, 0, kI420}, result),
              best);
    if (best >= 0) EXPECT_EQ(result, listed[best]);
  }
}

TEST(Capabilities, AreListedOnceForADevice) {
  ListedDevice device({{320, 240, 30}, {640, 480, 30}});
  VideoCaptureCapability capability;
  EXPECT_EQ(device.NumberOfCapabilities("camera"), 2);
  EXPECT_EQ(device.GetCapability("CAMERA", 1, capability), 0);
  EXPECT_EQ(capability.width, 640);
  EXPECT_EQ(device.GetCapability("camera", 2, capability), -1);
  EXPECT_EQ(device.GetCapability(nullptr, 0, capability), -1);
  EXPECT_EQ(device.rebuilds, 1);
  EXPECT_EQ(device.NumberOfCapabilities("other"), -1);
}

TEST(Capabilities, ExpectedDelayComesFromTheProductsTable) {
  const DelayValues table[] = {{"a", {{{320, 240, 50}, {640, 480, 90}, {1280, 720, 400}}}}};
  const ListedDevice device({});
  EXPECT_EQ(device.GetExpectedCaptureDelay(table, "a", 352, 288), 90);
  EXPECT_EQ(device.GetExpectedCaptureDelay(table, "a", 1920, 1080), 270);
  EXPECT_EQ(device.GetExpectedCaptureDelay(table, "b", 640, 480), 120);
}

}  // namespace
}  // namespace VoctaRTC
