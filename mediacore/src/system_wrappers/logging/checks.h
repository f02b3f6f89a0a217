#pragma once

#include <compare>
#include <cstdarg>
#include <memory>
#include <sstream>
#include <string>
#include <type_traits>
#include <utility>

// Checks of what must hold. A failed one tells the trace and standard error, then aborts the process. More
// text may follow: VRTC_CHECK_LE(row, rows) << " in table " << name;
#define VRTC_CHECK(condition)                          \
  while (!(condition)) /* the message never returns */ \
  ::VoctaRTC::FatalMessage(__FILE__, __LINE__).stream() << "Check failed: " #condition

#define VRTC_CHECK_EQ(a, b) VRTC_CHECK_OP(==, a, b)
#define VRTC_CHECK_NE(a, b) VRTC_CHECK_OP(!=, a, b)
#define VRTC_CHECK_LT(a, b) VRTC_CHECK_OP(<, a, b)
#define VRTC_CHECK_LE(a, b) VRTC_CHECK_OP(<=, a, b)
#define VRTC_CHECK_GT(a, b) VRTC_CHECK_OP(>, a, b)
#define VRTC_CHECK_GE(a, b) VRTC_CHECK_OP(>=, a, b)

#define VRTC_CHECK_OP(op, a, b)                                                                      \
  while (auto failure = ::VoctaRTC::CheckOp((a), (b), #a " " #op " " #b,                             \
                                            [](std::partial_ordering order) { return order op 0; })) \
  ::VoctaRTC::FatalMessage(__FILE__, __LINE__, std::move(failure)).stream()

namespace VoctaRTC {

// Prints nothing, since the system's crash report has the backtrace.
inline void DumpBacktrace() {}

// The text of a failed check. Its end aborts the process.
class FatalMessage {
 public:
  FatalMessage(const char* file, int line);
  FatalMessage(const char* file, int line, std::unique_ptr<std::string> check);
  [[noreturn]] ~FatalMessage();
  FatalMessage(const FatalMessage&) = delete;
  FatalMessage& operator=(const FatalMessage&) = delete;

  std::ostream& stream() { return stream_; }

 private:
  void Init(const char* file, int line);

  std::ostringstream stream_;
};

// Writes the message of a failed comparison, such as "a <= b (5 vs. 3)".
template <typename A, typename B>
std::unique_ptr<std::string> MakeCheckOpString(const A& a, const B& b, const char* comparison) {
  std::ostringstream text;
  text << comparison << " (" << a << " vs. " << b << ")";
  return std::make_unique<std::string>(text.str());
}

// Integers compare by their values, whatever their signs.
template <typename A, typename B>
constexpr std::partial_ordering Compare(const A& a, const B& b) {
  if constexpr (std::is_integral_v<A> && std::is_integral_v<B>) {
    return std::cmp_less(a, b)    ? std::partial_ordering::less
           : std::cmp_equal(a, b) ? std::partial_ordering::equivalent
                                  : std::partial_ordering::greater;
  } else {
    return a <=> b;
  }
}

// Returns null when the comparison holds.
template <typename A, typename B, typename Holds>
std::unique_ptr<std::string> CheckOp(const A& a, const B& b, const char* comparison, Holds holds) {
  if (holds(Compare(a, b))) [[likely]]
    return nullptr;
  return MakeCheckOpString(a, b, comparison);
}

// Formatted output to standard error.
[[gnu::format(printf, 1, 2)]] int PrintError(const char* format, ...);
[[gnu::format(printf, 1, 0)]] int VPrintError(const char* format, va_list arguments);

}  // namespace VoctaRTC
