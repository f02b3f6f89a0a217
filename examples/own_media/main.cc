// Where a bot, a recorder or a gateway begins: it visits rooms, says and shows there what it reads, and
// writes what it hears and sees.
//
//   own_media SOUND PICTURES HEARD SEEN SECONDS ROOM...
//
// The first four are files or pipes without headers. Sound is 16-bit mono at 16 kHz, pictures are planar YUV,
// 640 x 360, 15 a second:
//
//   ffmpeg -i film.mp4 -f s16le -ar 16000 -ac 1 sound -f rawvideo -pix_fmt yuv420p -s 640x360 -r 15 pictures
//   ffplay -f rawvideo -pixel_format yuv420p -video_size 640x360 -framerate 15 seen

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <semaphore>
#include <thread>
#include <vector>

#include "mediacore/i_audio_frame_observer.h"
#include "mediacore/i_video_render.h"
#include "mediacore/video_source.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine_ex.h"

using namespace vocta;

constexpr int kWidth = 640, kHeight = 360, kFrameRate = 15;

// Called every 10 ms on the call's audio threads, which can't wait: whoever is at the other end of a pipe has
// to keep up.
class Sound : public media::IAudioFrameObserver {
 public:
  Sound(const char* said, const char* heard)
      : m_said(open(said, O_RDONLY | O_NONBLOCK)), m_heard(heard, std::ios::binary) {}
  ~Sound() override { close(m_said); }

  bool onCapturedAudioFrame(AudioFrame& frame) override {
    auto* const bytes = reinterpret_cast<char*>(frame.buffer);
    const size_t size = sizeof(int16_t) * frame.samples;
    const ssize_t got = read(m_said, bytes, size);
    std::fill(bytes + std::max<ssize_t>(got, 0), bytes + size, 0);  // silence where there is nothing to say
    return true;
  }
  bool onPlayedAudioFrame(AudioFrame& frame) override {
    m_heard.write(reinterpret_cast<const char*>(frame.buffer), sizeof(int16_t) * frame.samples);
    return true;
  }
  void onRemoteUserAudioFrame(uint32_t, AudioFrame&) override {}  // each by himself, for who wants that

 private:
  const int m_said;
  std::ofstream m_heard;
};

// Draws one user's video into the file. The engine makes a renderer for each stream that has a view; here
// they all are this one.
class Pictures : public media::ExternalRenderFactory, public media::ExternalVideoRenderer {
 public:
  explicit Pictures(const char* seen) : m_seen(seen, std::ios::binary) {}

  media::ExternalVideoRenderer* createRenderer(media::ExternalRenderContext*) override { return this; }
  int32_t initialize() override { return 0; }
  void release() override {}

  // Pictures come in any size, since senders follow their lines.
  int32_t renderFrame(media::IVideoFrame* frame, int32_t, bool) override {
    using media::IVideoFrame;
    for (const auto plane : {IVideoFrame::Y_PLANE, IVideoFrame::U_PLANE, IVideoFrame::V_PLANE}) {
      const int share = plane == IVideoFrame::Y_PLANE ? 1 : 2;
      for (int y = 0; y < kHeight / share; ++y) {
        const uint8_t* const row =
            frame->buffer(plane) + y * frame->height() / kHeight * frame->stride(plane);
        for (int x = 0; x < kWidth / share; ++x)
          m_seen.put(static_cast<char>(row[x * frame->width() / kWidth]));
      }
    }
    return 0;
  }

 private:
  std::ofstream m_seen;
};

class Handler : public rtc::IRtcEngineEventHandler {
 public:
  Handler(rtc::IRtcEngine& engine, Pictures& pictures) : m_engine(engine), m_pictures(pictures) {}

  // The end of a call forgets the views. The view can be any pointer: it is handed to the render factory.
  void onUserJoined(uint32_t uid, int) override {
    std::cerr << "user " << uid << " is here\n";
    if (!m_watched.exchange(true)) m_engine.setupRemoteVideo({.view = &m_pictures, .uid = uid});
  }
  void onLeaveChannel(const rtc::RtcStats&) override {
    m_watched = false;
    hasLeft.release();
  }
  void onError(int code, const char*) override {
    std::cerr << "error " << code << ' ' << getVoctaRtcEngineErrorDescription(code) << '\n';
  }

  std::binary_semaphore hasLeft{0};

 private:
  rtc::IRtcEngine& m_engine;
  Pictures& m_pictures;
  std::atomic<bool> m_watched = false;
};

// The media engine is made anew for each call, and knows nothing of what it was told for the last one.
void bringOwnSound(rtc::IRtcEngine& engine) {
  const auto parameters = rtc::getParameterAccessor(engine);
  parameters->setBool("che.audio.external_device", true);
  for (const char* format :
       {"che.audio.set_capture_raw_audio_format", "che.audio.set_render_raw_audio_format"}) {
    parameters->setObject(format, R"({"sampleRate": 16000, "channelCnt": 1, "mode": 2})");
  }
}

void show(std::istream& film, const media::VideoSource& source, int seconds) {
  std::vector<char> picture(kWidth * kHeight * 3 / 2);
  auto time = std::chrono::steady_clock::now();
  for (int i = 0; i < seconds * kFrameRate; ++i) {
    if (film.read(picture.data(), static_cast<std::streamsize>(picture.size()))) {
      const auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count();
      source.deliver(source.context, picture.data(), kWidth, kHeight, 0, 0, 0, 0, 0, ms,
                     media::VideoSource::kI420);
    }
    std::this_thread::sleep_until(time += std::chrono::microseconds(1'000'000 / kFrameRate));
  }
}

int main(int argc, char** argv) {
  if (argc < 7) return std::cerr << "usage: own_media SOUND PICTURES HEARD SEEN SECONDS ROOM...\n", 2;
  // All these are used until the engine is gone.
  Sound sound(argv[1], argv[3]);
  std::ifstream film(argv[2], std::ios::binary);
  Pictures pictures(argv[4]);
  media::VideoSource source;
  registerVideoSource(&source);

  rtc::IRtcEngine* const engine = createVoctaRtcEngine();
  Handler handler(*engine, pictures);
  const rtc::RtcEnginePtr releaser(engine);
  if (engine->initialize({.eventHandler = &handler, .appId = "0123456789abcdef"}) != 0) return 1;
  void* found = nullptr;
  engine->queryInterface(rtc::kMediaEngineRegistrar, &found);
  auto& registrar = *static_cast<rtc::MediaEngineRegistrar*>(found);
  registrar.registerAudioFrameObserver(&sound);
  registrar.registerVideoRenderFactory(&pictures);  // before the first view
  engine->enableVideo();

  for (const char* room : std::vector(argv + 6, argv + argc)) {
    bringOwnSound(*engine);
    engine->joinChannel(nullptr, room, nullptr, 0);
    show(film, source, std::atoi(argv[5]));
    engine->leaveChannel();
    handler.hasLeft.acquire();
  }
}
