/*
 * Reads and writes WAV files as chunks, each with a name of four letters, a size and its content.
 * Reading walks the chunks from byte 12, takes the format and the samples and passes over the
 * others; writing puts out one format chunk and one data chunk.
 */
#include "testing/instruments/wav_file.h"

#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace {

// Little-endian: the bytes 0x80 0x3E give 16000. The cast to uint8_t keeps a negative char from
// setting the higher bits.
uint32_t read(const std::string& file, size_t at, int bytes) {
  uint32_t value = 0;
  for (int i = 0; i < bytes; ++i)
    value |= static_cast<uint32_t>(static_cast<uint8_t>(file[at + i])) << (8 * i);
  return value;
}

void write(std::ofstream& file, uint32_t value, int bytes) {
  for (int i = 0; i < bytes; ++i) file.put(static_cast<char>(value >> (8 * i)));
}

}  // namespace

Sound readWavFile(const std::string& path) {
  std::ifstream stream(path, std::ios::binary);
  const std::string file{std::istreambuf_iterator<char>(stream), {}};
  const auto fail = [&] {
    return std::runtime_error(path + " is not a WAV file with one channel of 16 bits");
  };
  if (file.size() < 12 || file.compare(0, 4, "RIFF") || file.compare(8, 4, "WAVE")) throw fail();

  Sound sound;
  bool hasFormat = false;
  for (size_t at = 12; at + 8 <= file.size();) {
    const std::string name = file.substr(at, 4);
    // A size that points beyond the end of the file is cut to the bytes that are there.
    const size_t size = std::min<size_t>(read(file, at + 4, 4), file.size() - at - 8);
    at += 8;
    if (name == "fmt " && size >= 16) {
      hasFormat = read(file, at, 2) == 1 && read(file, at + 2, 2) == 1 && read(file, at + 14, 2) == 16;
      sound.sampleRate = static_cast<int>(read(file, at + 4, 4));
    } else if (name == "data") {
      sound.samples.resize(size / 2);
      std::memcpy(sound.samples.data(), file.data() + at, size / 2 * 2);
    }
    // Chunks start at even distances: one of 5 bytes is followed by a byte of padding.
    at += size + size % 2;
  }
  if (!hasFormat || sound.samples.empty() || sound.sampleRate <= 0) throw fail();
  return sound;
}

void writeWavFile(const std::string& path, const Sound& sound) {
  const auto bytes = static_cast<uint32_t>(sound.samples.size() * 2);
  const auto rate = static_cast<uint32_t>(sound.sampleRate);
  std::ofstream file(path, std::ios::binary);
  file << "RIFF";
  // The 36 bytes between this size and the samples are 4 for WAVE, 24 for the format chunk and 8
  // for the head of the data chunk.
  write(file, 36 + bytes, 4);
  file << "WAVEfmt ";
  write(file, 16, 4);
  write(file, 1, 2);  // PCM
  write(file, 1, 2);  // channels
  write(file, rate, 4);
  write(file, rate * 2, 4);
  write(file, 2, 2);
  write(file, 16, 2);
  file << "data";
  write(file, bytes, 4);
  file.write(reinterpret_cast<const char*>(sound.samples.data()), bytes);
  if (!file) throw std::runtime_error("cannot write " + path);
}
