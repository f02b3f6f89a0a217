// The frame of a program that watches an encoder at work, for a recipe to train on. It takes 16-bit samples
// on standard input and whole numbers as arguments; collector.py reads what it prints.
#pragma once

#include <cmath>
#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <ranges>
#include <span>
#include <string>
#include <vector>

namespace training {

// Tables of 32-bit integers by name.
class Rows {
 public:
  // A row of integers and of ranges of them, nested or not. All rows of one name are equally long.
  void Add(const std::string& name, const auto&... parts) {
    Table& table = tables_[name];
    (Append(table.values, parts), ...);
    ++table.rows;
  }

  bool Print() const;

 private:
  struct Table {
    std::vector<int32_t> values;
    size_t rows = 0;
  };

  static void Append(std::vector<int32_t>& values, std::integral auto value) {
    values.push_back(static_cast<int32_t>(value));
  }
  static void Append(std::vector<int32_t>& values, const std::ranges::range auto& range) {
    for (const auto& part : range) Append(values, part);
  }

  std::map<std::string, Table> tables_;
};

// Floating-point values as integers with `fraction_bits`, limited to 32 bits.
int32_t Fixed(double value, int fraction_bits);
std::vector<int32_t> Fixed(const std::ranges::range auto& values, int fraction_bits) {
  std::vector<int32_t> result;
  for (const double value : values) result.push_back(Fixed(value, fraction_bits));
  return result;
}

// The whole frames of `speech`, in order.
std::vector<std::span<const int16_t>> Frames(std::span<const int16_t> speech, size_t length);

using Collect = std::function<void(std::span<const int16_t> speech, std::span<const int> settings, Rows&)>;

// All of `main`.
int RunCollector(int argc, char** argv, const Collect& collect);

}  // namespace training
