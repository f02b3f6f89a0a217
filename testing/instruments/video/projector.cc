/*
 * Shows a film at the pace of the clock: run() prepares the next picture, sleeps until it is due
 * and hands it to a Screen, which is a function. The free functions make such Screens for a video
 * source, a simulated camera and a simulated display.
 */
#include "testing/instruments/video/projector.h"

#include <libyuv.h>

#include <algorithm>
#include <memory>

#include "platform/simulated_camera.h"
#include "platform/simulated_desktop.h"

using pictures::Picture;

namespace {

void paintInTheMiddle(const Picture& picture, const simulated_camera::Frame& frame) {
  // The largest size of the picture's shape that fits, made even because chroma has half the
  // resolution. 640x360 in a frame of 640x480 keeps its size and starts 60 rows down.
  const int width = std::min(frame.width, frame.height * picture.width / picture.height) & ~1;
  const int height = std::min(frame.height, frame.width * picture.height / picture.width) & ~1;
  const int left = (frame.width - width) / 2 & ~1, top = (frame.height - height) / 2 & ~1;
  const Picture scaled = CropAndScale(picture, width, height);
  simulated_camera::flat(16, 128, 128)(frame);
  // NV12 interleaves U and V, so a chroma row has as many bytes as a luma row, and `left` holds
  // for both.
  libyuv::I420ToNV12(scaled.plane(0), width, scaled.plane(1), width / 2, scaled.plane(2), width / 2,
                     frame.luma + top * frame.lumaStride + left, frame.lumaStride,
                     frame.chroma + top / 2 * frame.chromaStride + left, frame.chromaStride, width, height);
}

}  // namespace

Projector::Projector(Film film, Screen screen) : m_film(std::move(film)), m_screen(std::move(screen)) {}

Projector::~Projector() {
  // The loop looks at this once for each picture, so the join may take about that long.
  m_isOn = false;
  m_thread.join();
}

// As a camera does, it leaves out what it is too late for.
void Projector::run() {
  while (m_isOn) {
    const int64_t next = m_film.indexAt(CallClock::now()) + 1;
    // Made before the sleep, so that the time for drawing doesn't delay it.
    const Picture picture = m_film.picture(next);
    std::this_thread::sleep_until(m_film.timeOf(next));
    m_screen(picture);
  }
}

// The Screen keeps a reference, so the source must outlive it.
Projector::Screen intoVideoSource(const vocta::media::VideoSource& source, int rotation) {
  return [&source, rotation](const Picture& picture) {
    const auto now =
        std::chrono::duration_cast<std::chrono::milliseconds>(CallClock::now().time_since_epoch());
    source.deliver(source.context, picture.bytes.data(), picture.width, picture.height, 0, 0, 0, 0, rotation,
                   now.count(), vocta::media::VideoSource::kI420);
  };
}

Projector::Screen beforeSimulatedCamera() {
  // Shared by paint and the returned function, so it lives as long as either.
  const auto shown = std::make_shared<Picture>();
  const simulated_camera::Camera camera = {
      .paint = [shown](const simulated_camera::Frame& frame) { paintInTheMiddle(*shown, frame); },
      .runsInRealTime = false,
      .maxFrameRates = {60}};
  simulated_camera::plugIn(camera);
  return [shown, id = camera.id](const Picture& picture) {
    *shown = picture;
    simulated_camera::deliverFrame(id);
  };
}

Projector::Screen ontoSimulatedDisplay(const Film::Format& format) {
  const simulated_desktop::Display display = {.bounds = {{0, 0}, {1.0 * format.width, 1.0 * format.height}}};
  simulated_desktop::setDisplays({display});
  return [id = display.id](const Picture& picture) {
    simulated_desktop::draw(id, [&](const simulated_desktop::Canvas& canvas) {
      // Nothing is scaled here: the pictures must have the size of the format.
      libyuv::I420ToARGB(picture.plane(0), picture.width, picture.plane(1), picture.plane_width(1),
                         picture.plane(2), picture.plane_width(2), canvas.pixels, canvas.stride,
                         picture.width, picture.height);
    });
  };
}
