// Goes to the room "three" and ends once it has heard two people, each by itself.
#include <algorithm>
#include <semaphore>

#include "mediacore/i_cm_file_observer.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine.h"

// Counts the people heard: an Ear releases it, main acquires it.
std::counting_semaphore<> people{0};

struct Ear final : VoctaRTC::ICMFile {
  void PlayoutAudio(uint32_t, int32_t, const int16_t* samples, int32_t size) override {
    constexpr int kLoud = 3000;
    // The size is in bytes: 640 make 320 samples. Each Ear counts once, however often it is loud.
    if (hasHeard || *std::max_element(samples, samples + size / sizeof *samples) < kLoud) return;
    hasHeard = true;
    people.release();
  }
  void Release() override { delete this; }

  bool hasHeard = false;
};

struct Ears : VoctaRTC::ICMFileObserver {
  // Made with new because Release deletes it.
  VoctaRTC::ICMFile* CreateFile(uint32_t) override { return new Ear; }
};

int main() {
  // The ears and the handler are declared before the engine, so that they outlive it.
  Ears ears;
  RegisterICMFileObserver(&ears);
  vocta::rtc::IRtcEngineEventHandler handler;
  const vocta::rtc::RtcEnginePtr engine(createVoctaRtcEngine());
  if (engine->initialize({.eventHandler = &handler, .appId = "0123456789abcdef"}) != 0) return 1;
  vocta::rtc::getParameterAccessor(*engine)->setBool("che.audio.external_device", true);
  engine->joinChannel(nullptr, "three", nullptr, 0);
  // Waits without a time limit until two different Ears have heard something loud.
  for (int i = 0; i < 2; ++i) people.acquire();
}
