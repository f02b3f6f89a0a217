// Sines at compile time, for tables.
#pragma once

#include <numbers>

namespace spl {

// The sine of a part of a full turn, from 0 to a quarter.
constexpr double SineOfTurn(double turns) {
  // Near the quarter the series is that of the cosine, so that the peak is exactly 1.
  const bool cosine = turns > 0.125;
  const double x = 2 * std::numbers::pi * (cosine ? 0.25 - turns : turns);
  double term = cosine ? 1 : x;
  double sum = term;
  for (int n = cosine ? 1 : 2; n < 20; n += 2) {
    term *= -x * x / (n * (n + 1));
    sum += term;
  }
  return sum;
}

}  // namespace spl
