// Where a bot, a recorder or a gateway begins: it visits rooms, says and shows there what it reads, and
// writes what it hears and sees.
//
//   own_media SOUND PICTURES HEARD SEEN SECONDS ROOM...
//
// The first four are files or pipes without headers. Sound is 16-bit mono at 16 kHz, pictures are planar YUV,
// 640 x 360, 15 a second:
//
//   ffmpeg -i film.mp4 -f s16le -ar 16000 -ac 1 sound -f rawvideo -pix_fmt yuv420p -s 640x360 -r 15 pictures
//   ffmpeg -thread_queue_size 99 -f s16le -ar 16000 -i heard -f rawvideo -s 640x360 -r 15 -i seen call.mp4

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <mutex>
#include <numbers>
#include <semaphore>
#include <system_error>
#include <thread>
#include <vector>

#include "mediacore/i_audio_frame_observer.h"
#include "mediacore/i_video_render.h"
#include "mediacore/video_source.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine_ex.h"

using namespace vocta;
using namespace std::chrono_literals;

constexpr int kWidth = 640, kHeight = 360, kFrameRate = 15;
constexpr auto kPeriod = 1'000'000us / kFrameRate;

std::FILE* openFile(const char* path, const char* mode) {
  std::FILE* const file = std::fopen(path, mode);
  if (!file) throw std::system_error(errno, std::generic_category(), path);
  return file;
}

// Called every 10 ms on the call's audio threads, which can't wait: whoever is at the other end of a pipe has
// to keep up.
class Sound : public media::IAudioFrameObserver {
 public:
  Sound(const char* said, const char* heard)
      : m_said(fileno(openFile(said, "rb"))), m_heard(fileno(openFile(heard, "wb"))) {
    for (const int file : {m_said, m_heard}) fcntl(file, F_SETFL, O_NONBLOCK);
  }

  bool onCapturedAudioFrame(AudioFrame& frame) override {
    auto* const bytes = reinterpret_cast<char*>(frame.buffer);
    const size_t size = sizeof(int16_t) * frame.samples;
    const ssize_t got = read(m_said, bytes, size);
    std::fill(bytes + std::max<ssize_t>(got, 0), bytes + size, 0);  // silence where there is nothing to say
    return true;
  }
  bool onPlayedAudioFrame(AudioFrame& frame) override {
    return write(m_heard, frame.buffer, sizeof(int16_t) * frame.samples) > 0;
  }
  void onRemoteUserAudioFrame(uint32_t, AudioFrame&) override {}  // each user's sound alone

 private:
  const int m_said, m_heard;
};

// The engine makes a renderer for each stream that has a view; here they all are this one.
class Pictures : public media::ExternalRenderFactory, public media::ExternalVideoRenderer {
 public:
  Pictures(const char* shown, const char* seen)
      : m_shown(openFile(shown, "rb")),
        m_seenPath(seen),
        m_next(kWidth * kHeight * 3 / 2),
        m_latest(m_next.size(), 128) {  // grey
    registerVideoSource(&m_source);
  }

  media::ExternalVideoRenderer* createRenderer(media::ExternalRenderContext*) override { return this; }
  int32_t initialize() override { return 0; }
  void release() override {}

  // Pictures come in any size and at any rate, since senders follow their lines, and a phone's may lie on
  // their side. They are written upright and whole, between grey bars.
  int32_t renderFrame(media::IVideoFrame* frame, int32_t rotation, bool) override {
    using media::IVideoFrame;
    const int width = frame->width(), height = frame->height();
    const bool isOnItsSide = rotation % 180 != 0;
    const double uprightWidth = isOnItsSide ? height : width;
    const double uprightHeight = isOnItsSide ? width : height;
    const double scale = std::max(uprightWidth / kWidth, uprightHeight / kHeight);
    const double angle = rotation * std::numbers::pi / 180;
    const double cosine = std::cos(angle), sine = std::sin(angle);

    std::lock_guard lock(m_lock);
    auto pixel = m_latest.begin();
    for (const auto plane : {IVideoFrame::Y_PLANE, IVideoFrame::U_PLANE, IVideoFrame::V_PLANE}) {
      const uint8_t* const pixels = frame->buffer(plane);
      const int stride = frame->stride(plane);
      const int share = plane == IVideoFrame::Y_PLANE ? 1 : 2;  // colours have half the width and height
      for (int y = 0; y < kHeight; y += share) {
        for (int x = 0; x < kWidth; x += share) {
          // The way from the middle to this pixel, and where it leads in the frame.
          const double right = (x + 0.5 - kWidth / 2) * scale, down = (y + 0.5 - kHeight / 2) * scale;
          const double column = width / 2.0 + right * cosine + down * sine;
          const double row = height / 2.0 + down * cosine - right * sine;
          const bool isBar = column < 0 || column >= width || row < 0 || row >= height;
          *pixel++ = isBar ? 128 : pixels[int(row) / share * stride + int(column) / share];
        }
      }
    }
    return 0;
  }

  // Sends the next picture, and writes the latest that was seen, again if there is no new one: so the file
  // keeps time with the sound.
  void exchange() {
    pollfd input = {.fd = fileno(m_shown), .events = POLLIN, .revents = 0};
    if (poll(&input, 1, 0) > 0 && std::fread(m_next.data(), m_next.size(), 1, m_shown) == 1) {
      const auto now = std::chrono::steady_clock::now().time_since_epoch();
      m_source.deliver(m_source.context, m_next.data(), kWidth, kHeight, 0, 0, 0, 0, 0, now / 1ms,
                       media::VideoSource::kI420);
    }
    if (!m_seen) m_seen = openFile(m_seenPath, "wb");  // who reads both pipes may wait for sound first
    std::lock_guard lock(m_lock);
    std::fwrite(m_latest.data(), m_latest.size(), 1, m_seen);
  }

 private:
  std::FILE* const m_shown;
  const char* const m_seenPath;
  std::FILE* m_seen = nullptr;
  media::VideoSource m_source;
  std::vector<uint8_t> m_next, m_latest;
  std::mutex m_lock;  // of the latest
};

struct Handler : rtc::IRtcEngineEventHandler {
  // A view shows one user: whoever came last. It can be any pointer, and is handed to the render factory.
  void onUserJoined(uint32_t uid, int) override {
    std::cerr << "user " << uid << " is here\n";
    engine->setupRemoteVideo({.view = this, .uid = uid});
  }
  void onLeaveChannel(const rtc::RtcStats&) override { hasLeft.release(); }
  void onWarning(int code, const char*) override {
    std::cerr << getVoctaRtcEngineErrorDescription(code) << '\n';
  }
  void onError(int code, const char*) override { onWarning(code, nullptr); }

  rtc::IRtcEngine* engine = nullptr;
  std::binary_semaphore hasLeft{0};
};

// The media engine is made anew for each call, and knows nothing of what it was told for the last one.
void bringOwnSound(rtc::IRtcEngine& engine) {
  const auto parameters = rtc::getParameterAccessor(engine);
  parameters->setBool("che.audio.external_device", true);
  for (const char* format :
       {"che.audio.set_capture_raw_audio_format", "che.audio.set_render_raw_audio_format"}) {
    parameters->setObject(format, R"({"sampleRate": 16000, "channelCnt": 1, "mode": 2})");
  }
  parameters->setInt("rtc.audio.dtx", 0);  // else some music is taken for a pause
}

std::atomic<bool> isInterrupted = false;

int main(int argc, char** argv) try {
  const int seconds = argc < 7 ? 0 : std::atoi(argv[5]);
  if (seconds <= 0) return std::cerr << "usage: own_media SOUND PICTURES HEARD SEEN SECONDS ROOM...\n", 2;
  // For the others, a program that is killed stays in the room for 20 s.
  std::signal(SIGINT, [](int) { isInterrupted = true; });

  // All these are used until the engine is gone.
  Sound sound(argv[1], argv[3]);
  Pictures pictures(argv[2], argv[4]);
  Handler handler;
  const rtc::RtcEnginePtr engine(createVoctaRtcEngine());
  handler.engine = engine.get();
  if (engine->initialize({.eventHandler = &handler, .appId = "0123456789abcdef"}) != 0) return 1;
  void* found = nullptr;
  engine->queryInterface(rtc::kMediaEngineRegistrar, &found);
  auto& registrar = *static_cast<rtc::MediaEngineRegistrar*>(found);
  registrar.registerAudioFrameObserver(&sound);
  registrar.registerVideoRenderFactory(&pictures);  // before the first view
  engine->enableVideo();

  for (int i = 6; i < argc && !isInterrupted; ++i) {
    bringOwnSound(*engine);
    if (engine->joinChannel(nullptr, argv[i], nullptr, 0) != 0)
      throw std::runtime_error(argv[i] + std::string(" can't be a room's name"));
    auto time = std::chrono::steady_clock::now();
    for (int shown = 0; shown < seconds * kFrameRate && !isInterrupted; ++shown) {
      pictures.exchange();
      std::this_thread::sleep_until(time += kPeriod);
    }
    engine->leaveChannel();
    while (!handler.hasLeft.try_acquire_until(time += kPeriod)) pictures.exchange();
  }
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
