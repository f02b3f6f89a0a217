#include "video_engine/capture/pipeline_manager.h"

#include <gmock/gmock.h>

#include <climits>
#include <optional>

#include "system_wrappers/tick_time.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/video_frames.h"

namespace vocta::media {
namespace {

using pictures::Picture;

struct Margins {
  int left = 0, top = 0, right = 0, bottom = 0;
};

class PipelineManagerTest : public testing::Test, PipelineManager::Destination {
 protected:
  PipelineManagerTest() {
    m_manager.setSource(&m_source);
    m_manager.setDestination(this);
  }

  std::optional<Picture> deliver(const void* pixels, PictureSize size, Margins crop = {},
                                 int format = VideoSource::kI420, int rotation = 0, int64_t timeMs = 0) {
    m_delivered.reset();
    m_source.deliver(m_source.context, pixels, size.width, size.height, crop.left, crop.top, crop.right,
                     crop.bottom, rotation, timeMs, format);
    return m_delivered;
  }

  PictureSize m_codecSize = {640, 360};
  int64_t m_deliveredMs = 0;

 private:
  bool takesExternalFrames() override { return true; }
  PictureSize sentSize() override { return m_codecSize; }
  void deliverExternalFrame(VoctaRTC::I420VideoFrame& frame) override {
    m_delivered = pictures::FromFrame(frame);
    m_deliveredMs = frame.render_time_ms();
  }

  PipelineManager m_manager;
  VideoSource m_source;
  std::optional<Picture> m_delivered;
};

TEST_F(PipelineManagerTest, KeepsTheMiddleInTheCodecsShape) {
  const struct {
    PictureSize source, codec;
    Margins crop;
    PictureSize taken;
    int left, top;
  } cases[] = {
      {{1280, 720}, {640, 480}, {}, {960, 720}, 160, 0},
      {{640, 480}, {640, 360}, {}, {640, 360}, 0, 60},
      {{360, 640}, {640, 360}, {}, {360, 202}, 0, 218},
      {{640, 360}, {640, 360}, {}, {640, 360}, 0, 0},
      {{640, 480}, {240, 240}, {10, 20, 100, 60}, {400, 400}, 74, 20},
  };
  for (const auto& [size, codec, crop, taken, left, top] : cases) {
    m_codecSize = codec;
    const Picture source = pictures::Noise(size.width, size.height, 1);
    const std::optional<Picture> frame = deliver(source.bytes.data(), size, crop);
    ASSERT_TRUE(frame);
    EXPECT_EQ((PictureSize{frame->width, frame->height}), taken);
    EXPECT_TRUE(std::equal(frame->plane(0), frame->plane(0) + taken.width,
                           source.plane(0) + top * size.width + left));
    EXPECT_EQ(frame->plane(2)[0], source.plane(2)[top / 2 * size.width / 2 + left / 2]);
    const std::optional<Picture> split = deliver(source.bytes.data(), size, crop, VideoSource::kImc2);
    EXPECT_EQ(split->plane(0)[0], frame->plane(0)[0]);
  }
}

TEST_F(PipelineManagerTest, ConvertsEachFormat) {
  using Bytes = std::vector<uint8_t>;
  m_codecSize = {2, 2};
  const Bytes redBgra = {0, 0, 255, 255, 0, 0, 255, 255, 0, 0, 255, 255, 0, 0, 255, 255};
  const Bytes redRgba = {255, 0, 0, 255, 255, 0, 0, 255, 255, 0, 0, 255, 255, 0, 0, 255};
  const std::pair<int, Bytes> reds[] = {
      {1, {81, 81, 81, 81, 90, 240}}, {2, redBgra}, {3, {81, 81, 81, 81, 240, 90}}, {4, redRgba},
      {5, {81, 81, 81, 81, 90, 240}}, {6, redBgra}, {99, {81, 81, 81, 81, 90, 240}}};
  for (const auto& [format, pixels] : reds) {
    const std::optional<Picture> frame = deliver(pixels.data(), {2, 2}, {}, format);
    ASSERT_TRUE(frame) << format;
    EXPECT_GT(Psnr(pictures::Flat(2, 2, 81, 90, 240), *frame), 45) << format;
  }

  const Bytes split = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 0, 0, 3, 4, /* chroma */ 0, 0, 0, 0, 0, 5, 0, 6};
  EXPECT_EQ(deliver(split.data(), {4, 4}, {.left = 2, .top = 2}, 5)->bytes, (Bytes{1, 2, 3, 4, 5, 6}));
}

TEST_F(PipelineManagerTest, PicturesKeepTimeWithTheEngineWhateverTheSourcesClock) {
  const Picture picture(64, 36);
  const auto timeOf = [&](int64_t engineMs, int64_t sourceMs) {
    const VoctaRTC::ScopedFakeClock clock(engineMs);
    deliver(picture.bytes.data(), {64, 36}, {}, VideoSource::kI420, 0, sourceMs);
    return m_deliveredMs;
  };
  EXPECT_EQ(timeOf(100'000, 100'000), 100'000);
  EXPECT_EQ(timeOf(100'266, 100'066), 100'066) << "it came late";
  timeOf(103'000, 100'133);  // after a standstill
  EXPECT_EQ(timeOf(103'066, 103'066), 103'066) << "it came in time again";
  EXPECT_EQ(timeOf(503'133, 103'133), 503'133) << "the machine has slept";

  const std::pair<const char*, int64_t (*)(int64_t)> clocks[] = {
      {"always 0", [](int64_t) { return int64_t{0}; }},
      {"slow", [](int64_t engineMs) { return engineMs / 2; }},
      {"a short film in a loop", [](int64_t engineMs) { return engineMs % 4000; }},
  };
  for (const auto& [name, sourceClock] : clocks) {
    for (int64_t engineMs = 1'000'000; engineMs < 1'030'000; engineMs += 66) {
      const int64_t delayMs = engineMs - timeOf(engineMs, sourceClock(engineMs));
      ASSERT_TRUE(delayMs >= 0 && delayMs <= 1000) << name << ": " << delayMs;
    }
  }
}

TEST_F(PipelineManagerTest, DropsWhatMakesNoSense) {
  const Picture picture(64, 36);
  const void* const pixels = picture.bytes.data();
  EXPECT_FALSE(deliver(nullptr, {64, 36}));
  EXPECT_FALSE(deliver(pixels, {64, 1}));
  EXPECT_FALSE(deliver(pixels, {64, -36}));
  for (const Margins crop : {Margins{-2}, {32, 0, 32}, {0, 36}, {INT_MAX, 0, INT_MAX}, {63}}) {
    EXPECT_FALSE(deliver(pixels, {64, 36}, crop)) << crop.left;
  }
  m_codecSize = {};
  EXPECT_FALSE(deliver(pixels, {64, 36}));
}

}  // namespace
}  // namespace vocta::media
