// An application with video: it sends a drawn film, and draws the others' itself. A process can hold one at a
// time.
#pragma once

#include <functional>
#include <list>
#include <optional>

#include "mediacore/video_source.h"
#include "platform/simulated_camera.h"
#include "rtc/rtc_engine_ex.h"
#include "testing/calls/party.h"
#include "testing/instruments/video/own_views.h"
#include "testing/instruments/video/projector.h"
#include "testing/pictures/patterns.h"

namespace vocta::rtc::testing {

// For every wait. Three engines with video under a sanitizer crawl on a busy machine, and a receiver stays
// with the small stream for 42 s after bad reception.
inline constexpr auto kVideoPatience = 240s;

class VideoParty {
 public:
  // Hears of each picture with a readable number; user 0 is the preview.
  using Watcher = std::function<void(uint32_t uid, const OwnView::Shown&)>;

  // Small, for a machine that runs many tests at once.
  static constexpr int kKbps = 200;
  static constexpr Film::Format kFormat = {320, 180, 5};

  VideoParty(uint16_t directoryPort, Watcher watcher)
      : VideoParty(directoryPort, std::move(watcher), kFormat) {
    // The engine's own choice of voice codec would cost more than all the video.
    party().set(R"({"che.audio.external_device": true, "che.audio.specify.codec": "G722"})");
    // Else the width would depend on the machine's load: VP8 shrinks for good when nobody answers for long.
    party().set(R"({"che.video.enableAutoVideoResize": false})");
  }
  // Leaves all else to the engine.
  VideoParty(uint16_t directoryPort, Watcher watcher, const Film::Format& format)
      : m_format(format), m_watcher(std::move(watcher)), m_party(directoryPort) {
    query<MediaEngineRegistrar>(kMediaEngineRegistrar).registerVideoRenderFactory(&ownViewRenderers());
    query<IRtcEngineEx>(kRtcEngineInterface)
        .setVideoProfileEx(format.width, format.height, format.frameRate, kKbps);
    party()->enableVideo();
  }
  ~VideoParty() {
    m_projector.reset();
    registerVideoSource(nullptr);
    party()->setupLocalVideo({});
  }

  Party& party() { return m_party; }

  void useSource() {
    registerVideoSource(&m_source);
    m_projector.emplace(Film(m_format), intoVideoSource(m_source));
  }
  void useCamera() { m_projector.emplace(Film(m_format), beforeSimulatedCamera()); }
  void unplugCamera() {
    simulated_camera::unplugAll();
    m_projector.reset();
  }

  // From now on, views are the platform's.
  void letPlatformDraw() {
    query<MediaEngineRegistrar>(kMediaEngineRegistrar).registerVideoRenderFactory(nullptr);
  }
  // Shows the user in a new view of our own.
  void show(uint32_t uid, int width = 640, int height = 360) {
    m_views.push_back({width, height, [this, uid](const OwnView::Shown& shown) {
                         if (ReadNumber(shown.picture)) m_watcher(uid, shown);
                       }});
    const VideoCanvas canvas = {.view = &m_views.back(), .uid = uid};
    uid ? party()->setupRemoteVideo(canvas) : party()->setupLocalVideo(canvas);
  }

 private:
  template <class Interface>
  Interface& query(InterfaceId id) {
    void* found = nullptr;
    party()->queryInterface(id, &found);
    return *static_cast<Interface*>(found);
  }

  const Film::Format m_format;
  const Watcher m_watcher;
  std::list<OwnView> m_views;
  media::VideoSource m_source;
  Party m_party;
  std::optional<Projector> m_projector;
};

}  // namespace vocta::rtc::testing
