// Reads 16-bit PCM from WAV files.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>

#include "common_audio/audio_file/pcm_source.h"

namespace VoctaRTC {
namespace {

struct CloseFile {
  void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

// How both kinds of chunk that matter begin.
struct ChunkHeader {
  char id[4];
  uint32_t size;
};

struct Format {
  uint16_t tag;
  uint16_t channels;
  uint32_t sample_rate;
  uint32_t byte_rate;
  uint16_t block_align;
  uint16_t bits_per_sample;
};
static_assert(sizeof(Format) == 16);

template <typename T>
bool ReadObject(FILE* file, T& object) {
  return fread(&object, sizeof(object), 1, file) == 1;
}

bool Is(const char (&id)[4], const char* name) { return memcmp(id, name, sizeof(id)) == 0; }

// Reads up to the first sample.
std::optional<Format> ReadHeaders(FILE* file, uint32_t& data_size) {
  ChunkHeader chunk;
  char form[4];
  if (!ReadObject(file, chunk) || !Is(chunk.id, "RIFF") || !ReadObject(file, form) || !Is(form, "WAVE"))
    return {};

  std::optional<Format> format;
  while (ReadObject(file, chunk)) {
    if (Is(chunk.id, "data")) {
      data_size = chunk.size;
      return format;
    }
    int64_t rest = int64_t{chunk.size} + chunk.size % 2;  // chunks are padded to an even size
    if (Is(chunk.id, "fmt ") && chunk.size >= sizeof(Format)) {
      if (!ReadObject(file, format.emplace())) return {};
      rest -= sizeof(Format);
    }
    if (fseeko(file, rest, SEEK_CUR) != 0) return {};
  }
  return {};
}

class WavSource : public PcmSource {
 public:
  WavSource(File file, const Format& format, uint32_t data_size)
      : file_(std::move(file)), start_(ftello(file_.get())) {
    channels_ = format.channels;
    sample_rate_ = static_cast<int>(format.sample_rate);

    // A recording that was cut off may promise more than there is, or say 0.
    fseeko(file_.get(), 0, SEEK_END);
    const int64_t available = ftello(file_.get()) - start_;
    const int64_t bytes = data_size == 0 ? available : std::min<int64_t>(data_size, available);
    length_ = bytes / FrameBytes();
    Seek(0);
  }

  int Read(int16_t* samples, int frames) override {
    const auto wanted = static_cast<size_t>(std::min<int64_t>(frames, length_ - position_));
    const size_t read = fread(samples, FrameBytes(), wanted, file_.get());
    position_ += static_cast<int64_t>(read);
    return static_cast<int>(read);
  }

  void Seek(int64_t frame) override {
    position_ = std::clamp<int64_t>(frame, 0, length_);
    fseeko(file_.get(), start_ + position_ * FrameBytes(), SEEK_SET);
  }

  int64_t position() const override { return position_; }

 private:
  int64_t FrameBytes() const { return int64_t{channels_} * 2; }

  const File file_;
  const int64_t start_;
  int64_t position_ = 0;
};

}  // namespace

std::unique_ptr<PcmSource> OpenWav(const char* path) {
  constexpr uint16_t kPcm = 1;
  File file(fopen(path, "rbe"));
  if (file == nullptr) return nullptr;
  uint32_t data_size = 0;
  const std::optional<Format> format = ReadHeaders(file.get(), data_size);
  if (!format || format->tag != kPcm || format->bits_per_sample != 16 || format->channels == 0)
    return nullptr;
  return std::make_unique<WavSource>(std::move(file), *format, data_size);
}

}  // namespace VoctaRTC
