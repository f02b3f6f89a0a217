/*
 * Wraps the echo core in a buffer of played sound and a start phase. BufferFarend queues played
 * samples, and Process takes them out again in frames of 80, one for each 80 captured samples, and
 * hands both to the core. Until enough played sound waits for the measured delay, Process only
 * copies its input. Init must come before the other calls that work on a stream, and it discards
 * the configuration along with the stream's state. The instances share nothing but the dump file,
 * which has a lock and a count of users.
 */
#include "modules/audio_processing/echo_control_mobile/vrtc_aecm.h"

#include <cstring>
#include <fstream>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <utility>

#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/echo_control_mobile/aecm_core.h"
#include "modules/audio_processing/ring.h"

using namespace VoctaRTC;
using aec::kFrameLength;

namespace {

constexpr int kMaxFarFrames = 50;

// One file for all instances. It is open while any of them dumps.
class Dump {
 public:
  ~Dump() { Switch(false); }

  // Counts each instance once, however often it is called with the same flag. The first user opens
  // the file, which empties it, and the last one to leave closes it.
  void Switch(bool on) {
    if (on == is_on_) return;
    is_on_ = on;
    std::scoped_lock hold(lock_);
    users_ += on ? 1 : -1;
    if (on && users_ == 1) file().open("para_part0.bin", std::ios::binary);
    if (users_ == 0) file().close();
  }

  void Write(const std::array<int, 4>& record) {
    if (!is_on_) return;
    std::scoped_lock hold(lock_);
    // Each value gives its low 16 bits, low byte first: 300 becomes the bytes 44 and 1.
    for (const int value : record) file().put(static_cast<char>(value)).put(static_cast<char>(value >> 8));
  }

 private:
  static std::ofstream& file() {
    static auto& file = *new std::ofstream;  // outlives instances that end with the process
    return file;
  }

  static inline std::mutex lock_;
  static inline int users_ = 0;
  bool is_on_ = false;
};

// Finds how many played frames of 80 samples should wait at the start: three quarters of the sound card's
// delay, once that has been steady for 60 ms, or else after half a second.
class StartDepth {
 public:
  // Keeps its first answer until Init replaces the whole object. An unsteady call sets the count
  // to 0, so the next call's delay becomes the new reference and the sum begins again. A delay of
  // 50 ms may stray by less than 10 ms, one of 20 ms by less than 8.
  std::optional<int> Measure(int delay_ms, int length, int rate_factor) {
    if (frames_) return frames_;
    if (steady_calls_ == 0) {
      first_delay_ms_ = delay_ms;
      sum_ms_ = 0;
    }
    const bool is_steady = std::abs(first_delay_ms_ - delay_ms) < std::max(0.2 * delay_ms, 8.0);
    steady_calls_ = is_steady ? steady_calls_ + 1 : 0;
    sum_ms_ += delay_ms;

    const int samples_per_10ms = kFrameLength * rate_factor;
    const auto depth = [&](int sum_ms, int calls) {
      // The mean delay times 8 * rate_factor samples per ms, times 3/4, in frames of 80. Six calls
      // with 50 ms at a factor of 2 give 3 * 300 * 2 / 240 = 7 frames. The limit is what the ring
      // can hold; more would never be reached.
      return std::min(3 * sum_ms * rate_factor / (40 * calls), kMaxFarFrames);
    };
    if (steady_calls_ * length >= 6 * samples_per_10ms) frames_ = depth(sum_ms_, steady_calls_);
    // An unsteady delay must not hold up the start for good, so the newest value alone decides
    // here.
    if (++calls_ * length > 50 * samples_per_10ms) frames_ = depth(delay_ms, 1);
    return frames_;
  }

 private:
  int calls_ = 0;
  int steady_calls_ = 0;
  int first_delay_ms_ = 0;
  int sum_ms_ = 0;
  std::optional<int> frames_;
};

// Works for a missing high band and for processing in place, where there is nothing to copy.
void Pass(const int16_t* in, int length, int16_t* out) {
  if (in != nullptr && out != nullptr && in != out) std::copy_n(in, length, out);
}

}  // namespace

struct MobileEchoInstance : CoreStatus {
  // All that begins anew with an initialisation.
  struct Stream {
    int rate_factor = 1;
    MobileEchoConfig config = {};
    bool in_startup = true;
    StartDepth start_depth = {};
    // These frames are used again when nothing new has been played.
    std::array<int16_t, kFrameLength> last_far[2] = {};
    // Moves by one for each call, whatever its length, and wraps around at 16 bits.
    uint16_t balance = 0;  // played less captured frames
  };

  ~MobileEchoInstance() { VrtcAecm_FreeCore(core); }

  int far_frames() const { return far.size() / kFrameLength; }
  void TryToStart(int delay_ms, int length) {
    const std::optional<int> depth = stream.start_depth.Measure(delay_ms, length, stream.rate_factor);
    if (!depth || far_frames() < *depth) return;
    // Drops the oldest frames so that exactly the wanted depth remains. With 12 frames waiting and
    // a depth of 7, five are skipped.
    far.Move(far.size() - *depth * kFrameLength);
    stream.in_startup = false;
  }
  // The size is compared only for a path that is there; a null one is left to CheckCall. After a
  // result of 0, callers may copy `size` bytes to or from a Channel.
  int CheckEchoPath(const void* echo_path, size_t size) {
    if (echo_path != nullptr && size != sizeof(aecm::Channel)) return Fail(kCoreBadParameter);
    return CheckCall(echo_path != nullptr);
  }

  MobileEchoCore* core = nullptr;
  Ring<int16_t> far{kMaxFarFrames * kFrameLength};
  Stream stream;
  Dump dump;
};

int VrtcAecm_Create(MobileEchoInstance** aecm) {
  std::unique_ptr<MobileEchoInstance> created(new (std::nothrow) MobileEchoInstance);
  // The caller's pointer is set only on success; on any failure the unique_ptr deletes the
  // instance.
  if (aecm == nullptr || created == nullptr || VrtcAecm_CreateCore(&created->core) != 0) return -1;
  *aecm = created.release();
  return 0;
}

int VrtcAecm_Free(MobileEchoInstance* aecm) {
  if (aecm == nullptr) return -1;
  delete aecm;
  return 0;
}

int VrtcAecm_Init(MobileEchoInstance* aecm, int sample_rate_hz) {
  if (aecm == nullptr) return -1;
  const int rate = CoreSampleRate(sample_rate_hz);
  if (rate == 0) return aecm->Fail(kCoreBadParameter);
  if (VrtcAecm_InitCore(aecm->core, rate) != 0 || !aecm->far.Clear()) return aecm->Fail(kCoreUnspecified);
  // Fields that aren't named here return to their defaults, so the configuration, the start depth
  // and the last played frames are all forgotten.
  aecm->stream = {.rate_factor = RateFactor(rate)};
  aecm->dump.Switch(false);
  aecm->initialized = true;
  return 0;
}

// Stores field by field, so a bad value doesn't undo the ones before it. A bad echo mode is
// reported last: the flags and the magic id have taken effect by then, with the earlier mode.
int VrtcAecm_set_config(MobileEchoInstance* aecm, MobileEchoConfig config) {
  if (aecm == nullptr || aecm->CheckCall(true) != 0) return -1;
  MobileEchoConfig& stored = aecm->stream.config;
  if (!IsFlag(config.comfort_noise_mode)) return aecm->Fail(kCoreBadParameter);
  stored.comfort_noise_mode = config.comfort_noise_mode;
  if (!IsFlag(config.echo_detect_flag)) return aecm->Fail(kCoreBadParameter);
  stored.echo_detect_flag = config.echo_detect_flag;
  VrtcAecm_SetEchoDetection(aecm->core, config.echo_detect_flag == 1);

  const bool is_routing = config.echo_mode >= kRoutingHeadset && config.echo_mode <= kRoutingLoudSpeakerphone;
  if (is_routing) stored.echo_mode = config.echo_mode;
  VrtcAecm_SetDevice(aecm->core, stored.echo_mode, config.magic_id);
  return is_routing ? 0 : aecm->Fail(kCoreBadParameter);
}

int VrtcAecm_get_config(MobileEchoInstance* aecm, MobileEchoConfig* config) {
  if (aecm == nullptr || aecm->CheckCall(config != nullptr) != 0) return -1;
  config->comfort_noise_mode = aecm->stream.config.comfort_noise_mode;
  config->echo_mode = aecm->stream.config.echo_mode;
  config->echo_detect_flag = aecm->stream.config.echo_detect_flag;
  return 0;
}

int VrtcAecm_BufferFarend(MobileEchoInstance* aecm, const int16_t* far, int length, const int16_t* far_high,
                          int dump_flag) {
  if (aecm == nullptr) return -1;
  aecm->dump.Switch(dump_flag != 0);
  if (aecm->CheckFrame(far != nullptr, length) != 0) return -1;
  aecm->far.Write(std::span(far, length));
  const int balance = ++aecm->stream.balance;
  aecm->dump.Write({balance, balance, balance, balance});
  return 0;
}

int VrtcAecm_Process(MobileEchoInstance* aecm, const int16_t* near_noisy, const int16_t* near_clean,
                     int16_t* out, int length, int delay_ms, const int16_t* near_high, int16_t* out_high,
                     int dump_flag) {
  if (aecm == nullptr) return -1;
  aecm->dump.Switch(dump_flag != 0);
  if (aecm->CheckFrame(near_noisy != nullptr && out != nullptr, length) != 0) return -1;
  // Kept until the end, because a delay warning must not stop the frame.
  const int result = aecm->LimitDelay(delay_ms, kCoreDelayWarning);
  const int sound_card_delay_ms = delay_ms + 10;

  MobileEchoInstance::Stream& stream = aecm->stream;
  int waiting_frames = aecm->far_frames();
  if (stream.in_startup) {
    Pass(near_clean != nullptr ? near_clean : near_noisy, length, out);
    Pass(near_high, length, out_high);
    // Comes after the copying, so the frame that ends the start phase still passes unchanged.
    aecm->TryToStart(sound_card_delay_ms, length);
  } else {
    for (int at = 0; at < length; at += kFrameLength) {
      // Each half of a 160-sample frame has its own memory. When the ring is empty, the core gets
      // what was last played in the same half.
      auto& far = stream.last_far[at / kFrameLength];
      waiting_frames = aecm->far_frames();
      if (waiting_frames > 0) aecm->far.Read(far);
      if (VrtcAecm_ProcessFrame(aecm->core, far.data(), near_noisy + at, nullptr, out + at,
                                FrameAt(near_high, at), FrameAt(out_high, at)) != 0) {
        return aecm->Fail(kCoreUnspecified);
      }
    }
  }
  // The count of waiting frames is from before the last read: with 7 waiting, a 160-sample frame
  // records 6.
  aecm->dump.Write({--stream.balance, waiting_frames, sound_card_delay_ms, stream.in_startup});
  return result;
}

size_t VrtcAecm_echo_path_size_bytes() { return sizeof(aecm::Channel); }

int VrtcAecm_InitEchoPath(MobileEchoInstance* aecm, const void* echo_path, size_t size) {
  if (aecm == nullptr || aecm->CheckEchoPath(echo_path, size) != 0) return -1;
  aecm::Channel channel;
  // The local copy gives the core an aligned Channel, whatever the caller's pointer is.
  memcpy(channel.data(), echo_path, size);
  VrtcAecm_InitEchoPathCore(aecm->core, channel);
  return 0;
}

int VrtcAecm_GetEchoPath(MobileEchoInstance* aecm, void* echo_path, size_t size) {
  if (aecm == nullptr || aecm->CheckEchoPath(echo_path, size) != 0) return -1;
  memcpy(echo_path, VrtcAecm_stored_channel(aecm->core).data(), size);
  return 0;
}

int VrtcAecm_get_echo_status(MobileEchoInstance* aecm, int* status) {
  if (aecm == nullptr || aecm->CheckCall(status != nullptr) != 0) return -1;
  *status = VrtcAecm_echo_state(aecm->core);
  return 0;
}

int VrtcAecm_get_db_suppressed(MobileEchoInstance* aecm) {
  return aecm == nullptr ? -1 : VrtcAecm_GetDbSuppressed(aecm->core);
}

int VrtcAecm_get_error_code(MobileEchoInstance* aecm) { return aecm == nullptr ? -1 : aecm->last_error; }

// The instance must not be null here.
bool VrtcAecm_is_started(const MobileEchoInstance* aecm) { return !aecm->stream.in_startup; }
