/*
 * Encodes and corrects single Reed-Solomon codewords over a Galois field, where adding is XOR.
 * gen_poly prepares the generator that encode_rs divides by. eras_dec_rs evaluates the word at the
 * generator's roots; if a syndrome is not 0, it builds a locator of the known erasures, lets
 * AddErrors extend it to the unknown errors, and has Correct find the positions and values.
 */
#include "modules/rtp_rtcp/packet_fec/reed_solomon.h"

#include <algorithm>
#include <functional>

#include "modules/rtp_rtcp/packet_fec/galois_field.h"

namespace VoctaRTC {
namespace {

using namespace gf;

// The coefficients from x^0 upwards.
using Polynomial = std::array<uint8_t, kCodewordLength + 1>;

uint8_t Evaluate(std::span<const uint8_t> coefficients, uint8_t x) {
  uint8_t value = 0;
  for (size_t i = coefficients.size(); i-- > 0;) value = Multiply(value, x) ^ coefficients[i];
  return value;
}

// The coefficient of x^power in the product.
uint8_t ProductTerm(const Polynomial& a, const Polynomial& b, int power) {
  uint8_t sum = 0;
  for (int i = 0; i <= power; ++i) sum ^= Multiply(a[i], b[power - i]);
  return sum;
}

// The product of (1 + α^position x).
Polynomial ErasureLocator(std::span<const uint8_t> erasures) {
  Polynomial locator = {1};
  int degree = 0;
  for (const uint8_t position : erasures) {
    // Runs downwards so that locator[i - 1] still belongs to the product without this factor.
    for (int i = ++degree; i > 0; --i) locator[i] ^= Multiply(locator[i - 1], Power(position));
  }
  return locator;
}

// Berlekamp-Massey: extends the locator of the erasures until it explains all m syndromes.
void AddErrors(Polynomial& locator, int erasure_count, const Polynomial& syndromes, int m) {
  Polynomial correction = locator;
  int length = erasure_count;
  for (int step = erasure_count; step < m; ++step) {
    // Multiplies the correction by x. Its lowest coefficient becomes 0, so locator[0] stays 1 and
    // the search for the degree in Correct is sure to stop.
    std::copy_backward(correction.begin(), correction.begin() + m, correction.begin() + m + 1);
    correction[0] = 0;
    const uint8_t discrepancy = ProductTerm(locator, syndromes, step);
    if (discrepancy == 0) continue;
    const bool grows = 2 * length <= step + erasure_count;
    for (int i = 0; i <= m; ++i) {
      // Kept because the next line overwrites it, and a growing locator makes its old form the
      // next correction.
      const uint8_t before = locator[i];
      locator[i] ^= Multiply(discrepancy, correction[i]);
      if (grows) correction[i] = Divide(before, discrepancy);
    }
    if (grows) length = step + 1 + erasure_count - length;
  }
}

// Chien's search for the locator's roots, and Forney's formula for what is wrong there.
int Correct(std::span<uint8_t, kCodewordLength> word, const Polynomial& locator, const Polynomial& syndromes,
            int m) {
  int degree = m;
  while (locator[degree] == 0) --degree;
  Polynomial evaluator = {};
  Polynomial derivative = {};
  for (int i = 0; i < m; ++i) evaluator[i] = ProductTerm(locator, syndromes, i);
  // The even powers have no derivative in this field: 1 + ax + bx² + cx³ becomes a + cx².
  for (int i = 1; i <= degree; i += 2) derivative[i - 1] = locator[i];

  // Collected here and applied only after all checks, which leaves the word unchanged on -1.
  std::array<uint8_t, kCodewordLength> errors = {};
  int roots = 0;
  for (int position = 0; position < kCodewordLength; ++position) {
    const uint8_t x = Power(kOrder - position);
    if (Evaluate(std::span(locator).first(degree + 1), x) != 0) continue;
    const uint8_t slope = Evaluate(std::span(derivative).first(degree), x);
    if (slope == 0) return -1;  // a double root
    errors[position] = Divide(Evaluate(std::span(evaluator).first(m), x), slope);
    ++roots;
  }
  // Fewer roots than the degree mean that no set of positions in the word explains the syndromes.
  if (roots != degree) return -1;
  std::ranges::transform(word, errors, word.begin(), std::bit_xor{});
  return roots;
}

}  // namespace

GeneratorPolynomial gen_poly(int m) {
  Polynomial product = {1};
  for (int root = 1; root <= m; ++root) {
    // Multiplies by (x + α^root) in place, from the highest power down, as each step reads the old
    // product[i - 1].
    for (int i = root; i > 0; --i) product[i] = product[i - 1] ^ Multiply(product[i], Power(root));
    product[0] = Multiply(product[0], Power(root));
  }
  for (uint8_t& coefficient : product) coefficient = Index_of[coefficient];
  return product;
}

void encode_rs(std::span<const uint8_t> message, std::span<uint8_t> parity, const GeneratorPolynomial& Gg) {
  // Below, parity.back() and size() - 1 need at least one symbol.
  if (parity.empty()) return;
  std::ranges::fill(parity, 0);
  for (size_t i = message.size(); i-- > 0;) {
    const uint8_t feedback = message[i] ^ parity.back();
    for (size_t j = parity.size() - 1; j > 0; --j) {
      parity[j] = parity[j - 1] ^ Multiply(feedback, Alpha_to[Gg[j]]);
    }
    parity[0] = Multiply(feedback, Alpha_to[Gg[0]]);
  }
}

int eras_dec_rs(std::span<uint8_t, kCodewordLength> word, std::span<const uint8_t> erasures, int m) {
  Polynomial syndromes = {};
  for (int i = 0; i < m; ++i) syndromes[i] = Evaluate(word, Power(i + 1));
  if (syndromes == Polynomial{}) return 0;
  // Each erasure uses up one syndrome. A codeword has already returned 0, however many erasures
  // were named.
  if (std::ssize(erasures) > m) return -1;
  Polynomial locator = ErasureLocator(erasures);
  AddErrors(locator, static_cast<int>(erasures.size()), syndromes, m);
  return Correct(word, locator, syndromes, m);
}

}  // namespace VoctaRTC
