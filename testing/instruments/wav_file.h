#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Sound of one channel, 16 bits a sample.
struct Sound {
  int sampleRate = 16000;
  std::vector<int16_t> samples = {};
};

// Throws std::runtime_error for a file that isn't a WAV file with one channel of 16 bits.
Sound readWavFile(const std::string& path);
void writeWavFile(const std::string& path, const Sound& sound);
