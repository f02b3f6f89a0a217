#include "common/clock.h"
#include "context/call_context.h"
#include "http_flv/http_flv_decoder.h"
#include "http_flv/test_flv_sample.h"
#include "rtc/rtc_engine_ex.h"
#include "testing/fuzzing/fuzzer.h"

// This fuzzer puts any bytes behind the header of a live stream. They arrive in pieces.
std::vector<FuzzInput> RealInputs() {
  using namespace vocta::rtc;
  constexpr size_t kHeaderSize = 13;
  const std::string stream = makeFlvSample({3, Picture(kWidth * kHeight, 128)}).stream;
  FuzzInput input = {200};
  input.insert(input.end(), stream.begin() + kHeaderSize, stream.end());
  return {input};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vocta::rtc;
  static auto& context = *new RtcContext(nullptr, {});
  static auto& call = *new CallContext(context, "");
  static auto& decoder = *new HttpFlvDecoder(call);
  setSteadyClock(+[] {
    static uint64_t now = 0;
    return now += 10'000;  // nothing comes too early
  });
  if (size == 0) return 0;
  const size_t pieceSize = 1 + data[0];
  std::vector<uint8_t> stream = {'F', 'L', 'V', 1, 5, 0, 0, 0, 9, 0, 0, 0, 0};
  decoder.reset();
  decoder.initialize(stream);
  for (size_t at = 1; at < size; at += pieceSize) {
    stream.insert(stream.end(), data + at, data + std::min(at + pieceSize, size));
    decoder.decode();
  }
  return 0;
}
