// Our codecs beside those that a user would otherwise take. An iteration is 120 ms of speech, a whole number
// of frames for all. Decoding also prints the real bit rate and how it sounds (codecs/listening.h), without
// loss and with every tenth payload lost at random. Names end in the bit rate and, after a "c", the
// complexity.
#include <benchmark/benchmark.h>

#include <functional>
#include <map>
#include <random>

#include "benchmarks/codecs/listening.h"
#include "benchmarks/codecs/peers.h"
#include "benchmarks/comparison.h"
#include "codecs/g7221c/test_codec.h"
#include "codecs/hvxc/test_codec.h"
#include "codecs/ilbc/test_codec.h"
#include "codecs/isac/fixed/test_codec.h"
#include "codecs/isac/float/test_codec.h"
#include "codecs/oqta/test_codec.h"

namespace {

using codec_checks::Payloads;
using codec_checks::Signal;
using comparison::AtMost;
using peers::CodecPtr;
using std::bind_front;

constexpr int kIterationMs = 120;

// Whether a codec keeps the shape of the wave or just its spectrum. For the second a
// signal-to-noise ratio would mean little, so Trial::Report leaves it out.
enum Keeps { kWaveform, kSpectrum };

struct Setting {
  std::string name;
  int rate;
  Keeps keeps;
  // Goes into the label: what the decoder does about a lost payload.
  std::string concealment;
  // Gives a new codec at each call, so that encoding, decoding and decoding with loss don't
  // inherit one another's state.
  std::function<CodecPtr()> make;
};

template <typename Codec>
std::function<CodecPtr()> Ours(auto... settings) {
  return [=] { return std::make_unique<Codec>(settings...); };
}

// A name becomes part of the benchmark's name and is the key under which Decode keeps its Trial,
// so it must be unique. The arguments of make are the codec's own: iLBC takes a frame of 30 or 20
// ms, from which 13333 and 15200 bit/s follow.
const Setting kSettings[] = {
    {"HVXC/2000", 8000, kSpectrum, "silence", Ours<hvxc::TestCodec>(2000)},
    {"HVXC/4000", 8000, kSpectrum, "silence", Ours<hvxc::TestCodec>(4000)},
    {"codec2/1600", 8000, kSpectrum, "repeats", bind_front(peers::Codec2, 1600)},
    {"codec2/2400", 8000, kSpectrum, "repeats", bind_front(peers::Codec2, 2400)},
    {"codec2/3200", 8000, kSpectrum, "repeats", bind_front(peers::Codec2, 3200)},
    {"Speex/2150c3", 8000, kSpectrum, "conceals", bind_front(peers::Speex, 8000, 2150, 3)},
    {"Speex/3950c3", 8000, kWaveform, "conceals", bind_front(peers::Speex, 8000, 3950, 3)},

    {"iLBC/13333", 8000, kWaveform, "conceals", Ours<ilbc::TestCodec>(30)},
    {"iLBC/15200", 8000, kWaveform, "conceals", Ours<ilbc::TestCodec>(20)},
    {"GSM/13200", 8000, kWaveform, "repeats", peers::Gsm},
    {"Speex/15000c3", 8000, kWaveform, "conceals", bind_front(peers::Speex, 8000, 15000, 3)},
    {"Opus8k/15200c10", 8000, kWaveform, "conceals", bind_front(peers::OpusVoice, 8000, 15200, 10)},

    {"Oqta/12000c2", 16000, kWaveform, "conceals", Ours<oqta::TestCodec>(12000, 2)},
    {"Oqta/18000c2", 16000, kWaveform, "conceals", Ours<oqta::TestCodec>(18000, 2)},
    {"Oqta/24000c2", 16000, kWaveform, "conceals", Ours<oqta::TestCodec>(24000, 2)},
    {"Oqta/18000c0", 16000, kWaveform, "conceals", Ours<oqta::TestCodec>(18000, 0)},
    {"Opus16k/12000c10", 16000, kWaveform, "conceals", bind_front(peers::OpusVoice, 16000, 12000, 10)},
    {"Opus16k/18000c10", 16000, kWaveform, "conceals", bind_front(peers::OpusVoice, 16000, 18000, 10)},
    {"Opus16k/24000c10", 16000, kWaveform, "conceals", bind_front(peers::OpusVoice, 16000, 24000, 10)},
    {"Opus16k/18000c2", 16000, kWaveform, "conceals", bind_front(peers::OpusVoice, 16000, 18000, 2)},
    {"Speex16k/12800c10", 16000, kWaveform, "conceals", bind_front(peers::Speex, 16000, 12800, 10)},
    {"Speex16k/16800c10", 16000, kWaveform, "conceals", bind_front(peers::Speex, 16000, 16800, 10)},
    {"Speex16k/23800c10", 16000, kWaveform, "conceals", bind_front(peers::Speex, 16000, 23800, 10)},

    {"iSAC/14000", 16000, kWaveform, "silence", Ours<isac::TestCodec>(14000)},
    {"iSAC/20000", 16000, kWaveform, "silence", Ours<isac::TestCodec>(20000)},
    {"iSAC/32000", 16000, kWaveform, "silence", Ours<isac::TestCodec>(32000)},
    {"iSACfix/14000", 16000, kWaveform, "conceals", Ours<isacfix::TestCodec>(14000)},
    {"iSACfix/20000", 16000, kWaveform, "conceals", Ours<isacfix::TestCodec>(20000)},
    {"iSACfix/32000", 16000, kWaveform, "conceals", Ours<isacfix::TestCodec>(32000)},
    {"Opus16k/14000c10", 16000, kWaveform, "conceals", bind_front(peers::OpusVoice, 16000, 14000, 10)},
    {"Opus16k/20000c10", 16000, kWaveform, "conceals", bind_front(peers::OpusVoice, 16000, 20000, 10)},
    {"Opus16k/32000c10", 16000, kWaveform, "conceals", bind_front(peers::OpusVoice, 16000, 32000, 10)},

    {"iSAC32k/56000", 32000, kWaveform, "silence", Ours<isac::TestCodec>(56000, 30, 32000)},
    {"G.722.1C/24000", 32000, kWaveform, "repeats once", Ours<g7221c::TestCodec>(24000)},
    {"G.722.1C/32000", 32000, kWaveform, "repeats once", Ours<g7221c::TestCodec>(32000)},
    {"G.722.1C/48000", 32000, kWaveform, "repeats once", Ours<g7221c::TestCodec>(48000)},
    {"Speex32k/32000c3", 32000, kWaveform, "conceals", bind_front(peers::Speex, 32000, 32000, 3)},
    {"Opus48k/32000c2", 48000, kWaveform, "conceals", bind_front(peers::OpusLowDelay, 48000, 32000, 2)},
    {"Opus48k/48000c2", 48000, kWaveform, "conceals", bind_front(peers::OpusLowDelay, 48000, 48000, 2)},
};

// The names must match those that kRegistered builds from kSettings. The bound is on our time over
// the peer's: AtMost(0.5) asks for half or less. Both rates of HVXC are held against codec2 at
// 2400; the rows of Oqta give no bound.
const comparison::Rows kRows = {
    {"HVXC 2 kbit/s, encoding", "Encode/HVXC/2000", "Encode/codec2/2400", AtMost(1)},
    {"HVXC 4 kbit/s, encoding", "Encode/HVXC/4000", "Encode/codec2/2400", AtMost(1)},
    {"HVXC 2 kbit/s, decoding", "Decode/HVXC/2000", "Decode/codec2/2400", AtMost(1)},
    {"HVXC 4 kbit/s, decoding", "Decode/HVXC/4000", "Decode/codec2/2400", AtMost(1)},
    {"iLBC 13.3 kbit/s, encoding", "Encode/iLBC/13333", "Encode/Speex/15000c3", AtMost(1)},
    {"iLBC 15.2 kbit/s, encoding", "Encode/iLBC/15200", "Encode/Speex/15000c3", AtMost(1)},
    {"iLBC 13.3 kbit/s, decoding", "Decode/iLBC/13333", "Decode/Opus8k/15200c10", AtMost(2)},
    {"iLBC 15.2 kbit/s, decoding", "Decode/iLBC/15200", "Decode/Opus8k/15200c10", AtMost(2)},
    {"Oqta 18 kbit/s, encoding", "Encode/Oqta/18000c2", "Encode/Opus16k/18000c10"},
    {"Oqta 18 kbit/s, decoding", "Decode/Oqta/18000c2", "Decode/Opus16k/18000c10"},
    {"iSAC 14 kbit/s, encoding", "Encode/iSAC/14000", "Encode/Opus16k/14000c10", AtMost(0.5)},
    {"iSAC 14 kbit/s, decoding", "Decode/iSAC/14000", "Decode/Opus16k/14000c10", AtMost(2)},
    {"iSAC 20 kbit/s, encoding", "Encode/iSAC/20000", "Encode/Opus16k/20000c10", AtMost(0.5)},
    {"iSAC 20 kbit/s, decoding", "Decode/iSAC/20000", "Decode/Opus16k/20000c10", AtMost(2)},
    {"iSAC 32 kbit/s, encoding", "Encode/iSAC/32000", "Encode/Opus16k/32000c10", AtMost(0.5)},
    {"iSAC 32 kbit/s, decoding", "Decode/iSAC/32000", "Decode/Opus16k/32000c10", AtMost(2)},
    {"Fixed iSAC 14 kbit/s, encoding", "Encode/iSACfix/14000", "Encode/Opus16k/14000c10", AtMost(0.5)},
    {"Fixed iSAC 14 kbit/s, decoding", "Decode/iSACfix/14000", "Decode/Opus16k/14000c10", AtMost(2)},
    {"Fixed iSAC 20 kbit/s, encoding", "Encode/iSACfix/20000", "Encode/Opus16k/20000c10", AtMost(0.5)},
    {"Fixed iSAC 20 kbit/s, decoding", "Decode/iSACfix/20000", "Decode/Opus16k/20000c10", AtMost(2)},
    {"Fixed iSAC 32 kbit/s, encoding", "Encode/iSACfix/32000", "Encode/Opus16k/32000c10", AtMost(0.5)},
    {"Fixed iSAC 32 kbit/s, decoding", "Decode/iSACfix/32000", "Decode/Opus16k/32000c10", AtMost(2)},
    {"G.722.1C 48 kbit/s, encoding", "Encode/G.722.1C/48000", "Encode/Opus48k/48000c2", AtMost(0.5)},
    {"G.722.1C 48 kbit/s, decoding", "Decode/G.722.1C/48000", "Decode/Opus48k/48000c2", AtMost(0.5)},
};

// Calls code(frame) for one frame after the other, and begins again at the end.
void Time(benchmark::State& state, const Setting& setting, size_t frame_length, const auto& code) {
  const listening::Speech& speech = listening::SpeechAt(setting.rate);
  // A rest shorter than a frame is left out, so code doesn't get a frame that runs past the end.
  const size_t frames = speech.samples.size() / frame_length;
  size_t frame = 0;
  for (auto _ : state) {
    // At 16 kHz 120 ms are 1920 samples, which makes 6 frames of 320. The counter lives outside
    // the loop, so an iteration takes up where the last one stopped and the codec gets the speech
    // in order.
    for (size_t i = 0; i < kIterationMs * setting.rate / 1000 / frame_length; ++i) code(frame++ % frames);
  }
  // The library multiplies the 0.12 s by the iterations and divides by the time taken: an
  // iteration of 1.2 ms gives 100 times real time.
  state.counters["x_real_time"] =
      benchmark::Counter(kIterationMs / 1000.0, benchmark::Counter::kIsIterationInvariantRate);
  state.SetLabel(std::to_string(frame_length * 1000 / setting.rate) + " ms; loss: " + setting.concealment +
                 "; " + speech.source);
}

void Encode(benchmark::State& state, const Setting& setting) {
  const Signal& speech = listening::SpeechAt(setting.rate).samples;
  const CodecPtr codec = setting.make();
  codec_checks::Payload payload;
  // Frame 3 of 320 samples starts at sample 960. One codec serves the whole run, since it carries
  // state from frame to frame; making it isn't timed.
  Time(state, setting, codec->frame_length,
       [&](size_t frame) { codec->Encode(&speech[frame * codec->frame_length], payload); });
}

// The speech as a setting codes it, and how that sounds. Made once: a benchmark is run several times over.
struct Trial {
  // Members are initialised in the order of their declaration, so speech is bound before EncodeAll
  // reads it.
  explicit Trial(const Setting& setting)
      : speech(listening::SpeechAt(setting.rate).samples), payloads(setting.make()->EncodeAll(speech)) {
    double bits = 0;
    // Has its default seed, so the same payloads are lost at each run and results can be compared.
    std::minstd_rand random;
    // Losses are made in a copy, because Decode times the payloads themselves, without loss.
    Payloads received = payloads;
    for (codec_checks::Payload& payload : received) {
      // Counted before the payload may be cleared, so loss doesn't lower the bit rate. An empty
      // payload stands for a lost one.
      bits += 8.0 * static_cast<double>(payload.size());
      if (random() % 10 == 0) payload.clear();
    }
    // For example, 180000 bits for 160000 samples at 16 kHz, which are 10 s, give 18 kbit/s.
    counters["kbit/s"] = bits * setting.rate / static_cast<double>(speech.size()) / 1000;
    const Signal whole = setting.make()->DecodeAll(payloads);
    // Measured on the decoding without loss and used for both, so that the lossy one is compared
    // at the same alignment.
    const size_t delay = listening::Delay(speech, whole, setting.rate);
    Report(setting, listening::Listen(speech, whole, setting.rate, delay), "");
    Report(setting, listening::Listen(speech, setting.make()->DecodeAll(received), setting.rate, delay),
           ",lossy");
  }

  void Report(const Setting& setting, const listening::Quality& quality, const std::string& suffix) {
    counters["dB<4k" + suffix] = quality.low_distance;
    if (quality.high_distance) counters["dB>4k" + suffix] = *quality.high_distance;
    if (setting.keeps == kWaveform) counters["SNR" + suffix] = quality.signal_to_noise;
  }

  const Signal& speech;
  const Payloads payloads;
  benchmark::UserCounters counters;
};

void Decode(benchmark::State& state, const Setting& setting) {
  // Static, so that it outlives the call. try_emplace builds a Trial just for a new name, and a
  // map doesn't move its elements, so references to them stay good when others are added.
  static std::map<std::string, Trial> trials;
  const Trial& trial = trials.try_emplace(setting.name, setting).first->second;
  // Assigned before Time, which adds x_real_time to the same counters; the other way round that
  // one would be lost.
  state.counters = trial.counters;
  const CodecPtr codec = setting.make();
  Signal samples(codec->frame_length);
  // Time counts frames by the length of the speech, so EncodeAll has to yield a payload for each
  // whole frame.
  Time(state, setting, codec->frame_length,
       [&](size_t frame) { codec->Decode(trial.payloads[frame], samples.data()); });
}

// Runs during static initialisation, before main can start the benchmarks. It must stand below
// kSettings: variables of one file are initialised from top to bottom, and the loop needs the
// settings complete.
const bool kRegistered = [] {
  for (const Setting& setting : kSettings) {
    benchmark::RegisterBenchmark(("Encode/" + setting.name).c_str(), Encode, setting);
    benchmark::RegisterBenchmark(("Decode/" + setting.name).c_str(), Decode, setting);
  }
  return true;
}();

}  // namespace
