// The speech codec beside libopus in voice mode and libspeex, each at the same bit rate and its highest
// complexity unless said otherwise. Times are given as multiples of real time; sound as the distance of the
// decoded spectrum from the original (dB, up to 4 kHz and from there to 8 kHz) and the signal-to-noise ratio
// in bands as wide as the ear's.
//
// OQTA_SPEECH names another recording to use: a WAV file of 16-bit samples, mono, 16 kHz.
#include <benchmark/benchmark.h>
#include <opus/opus.h>
#include <speex/speex.h>

#include <cmath>
#include <complex>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <numbers>
#include <vector>

#include "codecs/oqta/decoder.h"
#include "codecs/oqta/encoder.h"
#include "codecs/oqta/sdk.h"

namespace {

// Puts three speech codecs behind one interface and measures their speed and sound on the same
// recording. The Encode benchmark runs a codec over the speech in a loop. The Decode benchmark
// first encodes the whole recording, empties the packets that count as lost, and decodes
// everything once for ReportSound; then it times further decoding. ReportSound finds the codec's
// delay, lines the signals up by it and averages the spectral differences of many short windows.
constexpr int kRate = 16000;
// 320 samples, which are the 20 ms of kFrameSeconds; the two must change together.
constexpr int kFrame = kRate / 50;
constexpr double kFrameSeconds = 0.02;

using Signal = std::vector<int16_t>;
using Packet = std::vector<uint8_t>;

const Signal& Speech() {
  static const Signal speech = [] {
    constexpr std::streamoff kHeaderSize = 44;
    const char* path = std::getenv("OQTA_SPEECH");
    std::ifstream file(path ? path : SPEECH, std::ios::binary);
    // The header is skipped unread, so the samples have to begin at byte 44.
    file.seekg(kHeaderSize);
    const std::vector<char> bytes((std::istreambuf_iterator<char>(file)), {});
    Signal samples(bytes.size() / 2);
    std::copy_n(bytes.begin(), 2 * samples.size(), reinterpret_cast<char*>(samples.data()));
    return samples;
  }();
  return speech;
}

class Codec {
 public:
  virtual ~Codec() = default;
  // Sets the packet's size itself, so the caller can pass the same packet again and again.
  virtual void Encode(const int16_t* frame, Packet& packet) = 0;
  virtual void Decode(const Packet& packet, int16_t* frame) = 0;  // an empty packet: lost
};

class Oqta : public Codec {
 public:
  Oqta(int bit_rate, int complexity) : control_{kRate, kRate, kFrame, bit_rate, 0, complexity, 1, 0, 0} {
    // Nothing reads defaults afterwards: the settings in control_ go along with each call of
    // Encode.
    oqta::OQTA_SDK_EncControlStruct defaults;
    oqta::OQTA_SDK_InitEncoder(encoder_.get(), &defaults);
    oqta::OQTA_SDK_InitDecoder(decoder_.get());
  }
  void Encode(const int16_t* frame, Packet& packet) override {
    packet.resize(1250);
    // Goes in as the room in the packet and comes back as the number of bytes used.
    int16_t bytes = 1250;
    int16_t refresh = 0;
    oqta::OQTA_SDK_Encode(encoder_.get(), &control_, frame, kFrame, packet.data(), &bytes, &refresh);
    packet.resize(bytes);
  }
  void Decode(const Packet& packet, int16_t* frame) override {
    int16_t count = 0;
    // The flag for a lost frame is the emptiness of the packet.
    oqta::OQTA_SDK_Decode(decoder_.get(), &decoder_control_, packet.empty(), packet.data(),
                          static_cast<int>(packet.size()), frame, &count);
  }

 private:
  oqta::OQTA_SDK_EncControlStruct control_;
  oqta::OQTA_SDK_DecControlStruct decoder_control_{kRate};
  std::unique_ptr<oqta::EncoderState> encoder_ = std::make_unique<oqta::EncoderState>();
  std::unique_ptr<oqta::DecoderState> decoder_ = std::make_unique<oqta::DecoderState>();
};

class Opus : public Codec {
 public:
  Opus(int bit_rate, int complexity) {
    opus_encoder_ctl(encoder_.get(), OPUS_SET_BITRATE(bit_rate));
    opus_encoder_ctl(encoder_.get(), OPUS_SET_COMPLEXITY(complexity));
    opus_encoder_ctl(encoder_.get(), OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
  }
  void Encode(const int16_t* frame, Packet& packet) override {
    packet.resize(1250);
    packet.resize(opus_encode(encoder_.get(), frame, kFrame, packet.data(), 1250));
  }
  void Decode(const Packet& packet, int16_t* frame) override {
    // A null pointer tells libopus that the packet was lost, and it fills the frame by
    // concealment.
    benchmark::DoNotOptimize(opus_decode(decoder_.get(), packet.empty() ? nullptr : packet.data(),
                                         static_cast<int>(packet.size()), frame, kFrame, 0));
  }

 private:
  std::unique_ptr<OpusEncoder, decltype(&opus_encoder_destroy)> encoder_{
      opus_encoder_create(kRate, 1, OPUS_APPLICATION_VOIP, nullptr), opus_encoder_destroy};
  std::unique_ptr<OpusDecoder, decltype(&opus_decoder_destroy)> decoder_{
      opus_decoder_create(kRate, 1, nullptr), opus_decoder_destroy};
};

class Speex : public Codec {
 public:
  Speex(int bit_rate, int complexity) {
    // Speex takes its settings by pointer, even plain numbers.
    speex_encoder_ctl(encoder_, SPEEX_SET_BITRATE, &bit_rate);
    speex_encoder_ctl(encoder_, SPEEX_SET_COMPLEXITY, &complexity);
    speex_bits_init(&bits_);
  }
  ~Speex() override {
    speex_encoder_destroy(encoder_);
    speex_decoder_destroy(decoder_);
    speex_bits_destroy(&bits_);
  }
  void Encode(const int16_t* frame, Packet& packet) override {
    speex_bits_reset(&bits_);
    // speex_encode_int takes a pointer to samples it may overwrite; the copy keeps the shared
    // recording as it is.
    Signal copy(frame, frame + kFrame);
    speex_encode_int(encoder_, copy.data(), &bits_);
    // The size is rounded up to whole bytes and must be set before the write, which fills the room
    // it is given.
    packet.resize(speex_bits_nbytes(&bits_));
    speex_bits_write(&bits_, reinterpret_cast<char*>(packet.data()), static_cast<int>(packet.size()));
  }
  void Decode(const Packet& packet, int16_t* frame) override {
    if (!packet.empty()) {
      speex_bits_read_from(&bits_, reinterpret_cast<const char*>(packet.data()),
                           static_cast<int>(packet.size()));
    }
    // Null instead of the bits makes Speex conceal a lost frame.
    speex_decode_int(decoder_, packet.empty() ? nullptr : &bits_, frame);
  }

 private:
  // The wideband mode works at 16 kHz in frames of 320 samples, the same as kRate and kFrame.
  void* encoder_ = speex_encoder_init(&speex_wb_mode);
  void* decoder_ = speex_decoder_init(&speex_wb_mode);
  // Shared by both directions. This works because Encode resets it and Decode replaces its
  // content, so nothing is carried from one call to the next.
  SpeexBits bits_;
};

// --- How it sounds ---

constexpr int kWindow = 512;
constexpr int kWindows = 500;  // looked at, spread over the recording
constexpr int kBands = 20;

using Bands = std::array<double, kBands>;

struct Spectra {
  Bands original{}, decoded{}, error{};
};

// The scale is nearly linear well below 600 Hz and logarithmic well above. 1000 Hz gives 7.8, so
// band 7; 4000 Hz gives 15.8, so band 15. 8000 Hz itself would give 20, one past the last band, so
// callers must stay below it.
int BandOf(double hz) { return static_cast<int>(kBands * std::asinh(hz / 600) / std::asinh(8000.0 / 600)); }

// A plain Fourier sum over one window, with the powers added up by band. The error is taken from
// the difference of the complex values, so a shift in phase counts there, while the two power
// spectra ignore it.
Spectra Compare(const int16_t* original, const int16_t* decoded) {
  static const std::vector<std::complex<double>> turns = [] {
    std::vector<std::complex<double>> result(kWindow);
    for (int n = 0; n < kWindow; ++n) result[n] = std::polar(1.0, -2 * std::numbers::pi * n / kWindow);
    return result;
  }();
  Spectra spectra;
  // Bins are 31.25 Hz apart. This leaves out what lies below 62.5 Hz and ends at 7969 Hz, still in
  // band 19.
  for (int k = 2; k < kWindow / 2; ++k) {
    std::complex<double> a;
    std::complex<double> b;
    for (int n = 0; n < kWindow; ++n) {
      // One table serves twice: the angle repeats after kWindow steps, hence the remainder, and
      // its real part, a cosine, makes the Hann window.
      const auto turn = turns[k * n % kWindow] * (0.5 - 0.5 * turns[n].real());
      a += turn * static_cast<double>(original[n]);
      b += turn * static_cast<double>(decoded[n]);
    }
    const int band = BandOf(static_cast<double>(k) * kRate / kWindow);
    spectra.original[band] += std::norm(a);
    spectra.decoded[band] += std::norm(b);
    spectra.error[band] += std::norm(a - b);
  }
  return spectra;
}

// How late `decoded` is, by what its differences (which leave out the phase of low frequencies) have in
// common.
int Delay(const Signal& original, const Signal& decoded) {
  int best = 0;
  double highest = 0;
  // Tries delays from 0 to 399 samples, just under 25 ms, on the speech between 0.5 and 4 s. If no
  // sum is positive, the result is 0.
  for (int delay = 0; delay < kRate / 40; ++delay) {
    double sum = 0;
    for (size_t n = kRate / 2 + 1; n + kRate / 40 < std::min<size_t>(original.size(), 4 * kRate); ++n) {
      sum +=
          static_cast<double>(original[n] - original[n - 1]) * (decoded[n + delay] - decoded[n + delay - 1]);
    }
    if (sum > highest) {
      highest = sum;
      best = delay;
    }
  }
  return best;
}

void ReportSound(benchmark::State& state, const Signal& original, const Signal& decoded) {
  const int delay = Delay(original, decoded);
  double low = 0;
  double high = 0;
  double ratio = 0;
  int windows = 0;
  // A minute of speech gives steps of 1920 samples. For short recordings the step stops at half a
  // window, so there are fewer windows instead of nearly equal ones.
  const size_t step = std::max<size_t>(original.size() / kWindows, kWindow / 2);
  // The first half second, in which the codecs settle, isn't judged.
  for (size_t start = kRate / 2; start + kWindow + delay < original.size(); start += step) {
    const Spectra spectra = Compare(&original[start], &decoded[start + delay]);
    double energy = 0;
    for (const double band : spectra.original) energy += band;
    if (energy < 1e11) continue;  // a pause
    // Added to both sides of a ratio, so that differences nobody hears hardly count: 1e6 against
    // 1e3 would be 30 dB, but comes out as 0.4 dB.
    constexpr double kInaudible = 1e7;
    // This is band 15, which begins near 3.5 kHz and counts as high.
    const int middle = BandOf(4000);
    for (int band = 0; band < kBands; ++band) {
      const double level = spectra.original[band] + kInaudible;
      const double distance = std::abs(10 * std::log10(level / (spectra.decoded[band] + kInaudible)));
      (band < middle ? low : high) += distance / (band < middle ? middle : kBands - middle);
      // The limits keep a single band, silent or nearly perfect, from ruling the average.
      ratio += std::clamp(10 * std::log10(level / (spectra.error[band] + kInaudible)), -5.0, 25.0) / kBands;
    }
    ++windows;
  }
  state.counters["dB<4k"] = low / windows;
  state.counters["dB>4k"] = high / windows;
  state.counters["SNR"] = ratio / windows;
}

template <class Kind>
void Encode(benchmark::State& state) {
  const Signal& speech = Speech();
  Kind codec(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
  Packet packet;
  size_t start = 0;
  for (auto _ : state) {
    codec.Encode(&speech[start], packet);
    // Goes on only if another whole frame follows; otherwise it starts over.
    start = start + 2 * kFrame <= speech.size() ? start + kFrame : 0;
  }
  // The seconds of sound per iteration, multiplied by the iterations and divided by the time they
  // took: 50 µs for a frame gives 400.
  state.counters["x_real_time"] =
      benchmark::Counter(kFrameSeconds, benchmark::Counter::kIsIterationInvariantRate);
}

template <class Kind>
void Decode(benchmark::State& state) {
  const Signal& speech = Speech();
  const auto loss_percentage = static_cast<uint32_t>(state.range(2));
  Kind codec(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
  std::vector<Packet> packets;
  size_t bytes = 0;
  // The fixed seed makes the same packets get lost for each codec and rate.
  uint32_t random = 1;
  for (size_t start = 0; start + kFrame <= speech.size(); start += kFrame) {
    codec.Encode(&speech[start], packets.emplace_back());
    // Counted before the packet may be emptied, so the bit rate is that of what was sent.
    bytes += packets.back().size();
    random = random * 1664525 + 1013904223;
    // The high bits are used because the low ones of such a generator repeat after short periods.
    if ((random >> 16) % 100 < loss_percentage) packets.back().clear();
  }
  Signal decoded(packets.size() * kFrame);
  size_t next = 0;
  const auto decode_next = [&] {
    codec.Decode(packets[next], &decoded[next * kFrame]);
    next = next + 1 < packets.size() ? next + 1 : 0;
  };
  // The sound is judged on this first pass, with a fresh decoder. It ends with next back at 0, and
  // the timed passes then write over decoded.
  for (size_t i = 0; i < packets.size(); ++i) decode_next();
  ReportSound(state, speech, decoded);
  for (auto _ : state) decode_next();
  state.counters["x_real_time"] =
      benchmark::Counter(kFrameSeconds, benchmark::Counter::kIsIterationInvariantRate);
  // Bits per packet divided by its 20 ms: 45 bytes are 360 bits, so 18 kbit/s.
  state.counters["kbit/s"] = static_cast<double>(bytes) * 8 / static_cast<double>(packets.size()) / 20;
}

// Apply takes a function whose one parameter is the benchmark, so the complexity comes in as a
// template argument.
template <int complexity>
void Encoders(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"rate", "complexity"});
  for (const int rate : {12000, 18000, 24000}) benchmark->Args({rate, complexity});
}

template <int complexity>
void Decoders(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"rate", "complexity", "lost%"});
  for (const int rate : {12000, 18000, 24000}) {
    for (const int loss : {0, 10}) benchmark->Args({rate, complexity, loss});
  }
}

// The highest complexity is 2 here and 10 for the other two codecs. The runs with 0 here and with
// 2 for Opus show the cheaper settings.
BENCHMARK(Encode<Oqta>)->Apply(Encoders<2>);
BENCHMARK(Encode<Oqta>)->Apply(Encoders<0>);
BENCHMARK(Encode<Opus>)->Apply(Encoders<10>);
BENCHMARK(Encode<Opus>)->Apply(Encoders<2>);
BENCHMARK(Encode<Speex>)->Apply(Encoders<10>);
BENCHMARK(Decode<Oqta>)->Apply(Decoders<2>);
BENCHMARK(Decode<Oqta>)->Apply(Decoders<0>);
BENCHMARK(Decode<Opus>)->Apply(Decoders<10>);
BENCHMARK(Decode<Speex>)->Apply(Decoders<10>);

}  // namespace
