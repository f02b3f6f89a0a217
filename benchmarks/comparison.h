// `make bench` ends with one table: what, ours, the peer, their ratio, the goal. A benchmark adds its rows by
// naming the pairs:
//
//   const Rows kRows = {{"Fourier transform, 256", "BM_Ours/256", "BM_Fftw/256", AtMost(2)}};
//
// A figure is a benchmark's processor time for one iteration. "BM_Ours:real" is its time on the clock, and
// "BM_Ours:name" its counter of that name.
#pragma once

#include <initializer_list>
#include <string>

namespace comparison {

// The goal for our figure divided by the peer's; in a row without a peer, for ours itself.
struct Goal {
  enum Kind { kNone, kAtMost, kAtLeast } kind = kNone;
  double limit = 0;
};
constexpr Goal AtMost(double limit) { return {Goal::kAtMost, limit}; }
constexpr Goal AtLeast(double limit) { return {Goal::kAtLeast, limit}; }

struct Row {
  std::string what;
  std::string ours;
  std::string peer = {};
  Goal goal = {};
};

void AddRow(Row row);

struct Rows {
  Rows(std::initializer_list<Row> rows) {
    for (const Row& row : rows) AddRow(row);
  }
};

}  // namespace comparison
