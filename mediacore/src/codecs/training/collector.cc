/*
 * Reads samples until the input ends, hands them to a callback with the numeric arguments, and
 * prints the tables that it filled. Nothing is printed before the callback returns.
 */
#include "codecs/training/collector.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

namespace training {

bool Rows::Print() const {
  for (const auto& [name, table] : tables_) {
    // The width of a table isn't stored but derived, so values that don't divide evenly mean rows
    // of unequal length.
    if (table.values.size() % table.rows != 0) return false;
    // Six values in two rows give a line ending in "2 3", then 24 raw bytes in the host's order.
    std::printf("%s %zu %zu\n", name.c_str(), table.rows, table.values.size() / table.rows);
    std::fwrite(table.values.data(), sizeof(int32_t), table.values.size(), stdout);
  }
  return std::fflush(stdout) == 0 && !std::ferror(stdout);
}

int32_t Fixed(double value, int fraction_bits) {
  // 0.5 with 15 bits becomes 16384. Limiting comes before rounding, so 1.0 with 31 bits gives
  // 2147483647.
  const double scaled = std::ldexp(value, fraction_bits);
  return static_cast<int32_t>(std::lround(std::clamp<double>(scaled, INT32_MIN, INT32_MAX)));
}

std::vector<std::span<const int16_t>> Frames(std::span<const int16_t> speech, size_t length) {
  std::vector<std::span<const int16_t>> frames;
  // Views, not copies: `speech` must outlive them. Of 1000 samples in frames of 320, the last 40
  // are left out.
  for (; speech.size() >= length; speech = speech.subspan(length)) frames.push_back(speech.first(length));
  return frames;
}

int RunCollector(int argc, char** argv, const Collect& collect) {
  std::vector<int> settings;
  for (int i = 1; i < argc; ++i) settings.push_back(std::atoi(argv[i]));

  std::vector<int16_t> speech;
  std::array<int16_t, 4096> block;
  while (const size_t count = std::fread(block.data(), sizeof(int16_t), block.size(), stdin)) {
    speech.insert(speech.end(), block.begin(), block.begin() + count);
  }

  Rows rows;
  collect(speech, settings, rows);
  return rows.Print() ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace training
