/*
 * Turns frames of 80 samples into blocks of 64, and looks in them for howling and for echo that is
 * as loud as speech. Each near block is paired with the far end's spectra, so the far end has to
 * be buffered before the frame that it belongs to. The blocks' verdicts are applied to the whole
 * frame at its end, where howling is turned down. Initialisation replaces the stream's state but
 * leaves the configuration.
 */
#include "modules/audio_processing/detectors/ed_core.h"

#include <new>

#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/detectors/howling_detector.h"
#include "modules/audio_processing/echo_canceller/far_end_buffer.h"

using namespace VoctaRTC;
using namespace VoctaRTC::aec;

namespace {

// The level of the band where speech is strongest.
class BandLevel {
 public:
  void Update(const Bins& power, int rate_factor) {
    power_ = static_cast<float>(0.9 * power_ + 0.1 * Mean(PreferredBand(power, rate_factor)));
  }
  bool is_loud() const { return AmplitudeDb(power_) > 35; }

 private:
  float power_ = 0;
};

// How often the near end is loud while the far end is, every 1250 blocks.
class LargeEchoCounter {
 public:
  void Add(bool far_is_loud, bool near_is_loud) {
    // The 1251st call reports and starts anew; its own block isn't counted.
    if (blocks_++ < 1250) {
      far_blocks_ += far_is_loud;
      double_blocks_ += far_is_loud && near_is_loud;
      return;
    }
    // 1000 loud far blocks of which 400 are also loud at the near end give 40. With 250 or fewer
    // the share would mean little, and with none it would divide by zero.
    percent_ = far_blocks_ > 250 ? 100 * double_blocks_ / far_blocks_ : 1;
    blocks_ = far_blocks_ = double_blocks_ = 0;
  }
  int percent() const { return percent_; }

 private:
  int blocks_ = 0;
  int far_blocks_ = 0;
  int double_blocks_ = 0;
  int percent_ = 1;
};

}  // namespace

struct EdCore {
  // All that begins anew with an initialisation, but for the buffers.
  struct Stream {
    int sample_rate_hz = 8000;
    BlockPair near = {};
    BandLevel far_level = {};
    BandLevel near_level = {};
    LargeEchoCounter large_echo = {};
    HowlingDetector howling = {};
  };

  void ProcessBlock(float voice_probability) {
    Block block;
    near_buffer.Read(block);
    stream.near.Push(block);
    const Bins near_power = TimeToFrequency(stream.near).Power();
    // It starts as zeros, so that a missing far end counts as silence.
    FarEndBuffer::Spectra far_spectra = {};
    far.Read(far_spectra);

    if (howling_control) stream.howling.Analyze(near_power, voice_probability);
    // The levels are followed whatever the routing, so they have settled when the speakerphone is
    // chosen and counting starts.
    stream.far_level.Update(far_spectra.plain.Power(), RateFactor(stream.sample_rate_hz));
    stream.near_level.Update(near_power, RateFactor(stream.sample_rate_hz));
    if (routing == kRoutingSpeakerphone)
      stream.large_echo.Add(stream.far_level.is_loud(), stream.near_level.is_loud());
  }

  // These two stand outside Stream because VrtcEd_InitEd replaces it whole and must not lose them.
  int routing = kRoutingEarpiece;
  bool howling_control = false;
  Ring<int16_t> near_buffer{kFrameBufferLength};
  FarEndBuffer far;
  Stream stream;
};

int VrtcEd_CreateEd(EdCore** core) {
  *core = new (std::nothrow) EdCore;
  return *core == nullptr ? -1 : 0;
}

int VrtcEd_FreeEd(EdCore* core) {
  delete core;
  return core == nullptr ? -1 : 0;
}

int VrtcEd_InitEd(EdCore* core, int sample_rate_hz) {
  aec_rdft_init();
  core->stream = {.sample_rate_hz = sample_rate_hz};
  return core->near_buffer.Clear() && core->far.Clear() ? 0 : -1;
}

void VrtcEd_BufferFarendPartition(EdCore* core, const float* partition) { core->far.Add(partition, 1); }

int VrtcEd_MoveFarReadPtr(EdCore* core, int blocks) { return core->far.Move(blocks); }

int VrtcEd_system_delay(const EdCore* core) { return core->far.system_delay; }

void VrtcEd_SetSystemDelay(EdCore* core, int delay) { core->far.system_delay = std::max(delay, 0); }

void VrtcEd_ProcessFrameCore(EdCore* core, int16_t* near, int16_t* near_high, int known_delay,
                             float voice_probability) {
  const FlushTinyFloats flush;
  const int rate = core->stream.sample_rate_hz;
  // One block is taken from most frames and 16, 32, then 48 samples are left over; each fourth
  // frame fills two blocks.
  core->near_buffer.Write({near, kFrameLength});
  // This has to come before the blocks, which read the far end from the aligned place.
  core->far.Align(known_delay, RateFactor(rate));
  while (core->near_buffer.size() >= kBlockLength) core->ProcessBlock(voice_probability);
  core->far.system_delay -= kFrameLength;
  // By now the gain reflects the newest complete block. Samples left in near_buffer are attenuated
  // too, though they are analysed only with the next frame.
  core->stream.howling.Attenuate({near, kFrameLength}, std::span(near_high, rate == 32000 ? kFrameLength : 0),
                                 voice_probability);
}

int VrtcEd_SetSpecialConfig(EdCore* core, int device_id, int routing) {
  core->routing = routing;
  return 0;
}

int VrtcEd_LargeEchoProbability(const EdCore* core) { return core->stream.large_echo.percent(); }

int VrtcEd_EnableHowlingControl(EdCore* core, bool enable) {
  core->howling_control = enable;
  // This happens also when it goes off: nobody would take back the last block's verdict.
  core->stream.howling = {};
  return 0;
}

int VrtcEd_GetHowlingState(EdCore* core) {
  // The two share one number: 1027 means that it howls and that three frames of speech were
  // attenuated.
  return 1024 * core->stream.howling.is_howling() + core->stream.howling.TakeAttenuatedFrames();
}

bool VrtcEd_GetHowlingFrequency(EdCore* core, float* hz) {
  *hz = core->stream.howling.frequency_hz();
  // The frequency is written in either case; the result tells whether it is new.
  return core->stream.howling.TakeNewFrequency();
}

int VrtcEd_GetInstantHowlingState(const EdCore* core) { return core->stream.howling.block_howls(); }

int VrtcEd_SetFarendHowlingState(EdCore* core, bool howling) { return 0; }
