#include "context/call_context.h"
#include "http_flv/http_flv_decoder.h"
#include "rtc/rtc_engine_ex.h"

// Any bytes as a live stream, arriving in pieces.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vocta::rtc;
  static auto& context = *new RtcContext(nullptr, {});
  static auto& call = *new CallContext(context, "");
  if (size == 0) return 0;
  const size_t pieceSize = 1 + data[0];
  HttpFlvDecoder decoder(call);
  std::vector<uint8_t> stream;
  decoder.initialize(stream);
  for (size_t at = 1; at < size; at += pieceSize) {
    stream.insert(stream.end(), data + at, data + std::min(at + pieceSize, size));
    if (decoder.decode() == HttpFlvDecoder::kNotFlv) break;
  }
  return 0;
}
