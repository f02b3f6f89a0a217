/*
 * Fetches a stream over HTTP into one buffer and has the decoder play from it in passes. A chunk
 * or the end of the response leads through `receive` to `play`, and in between a timer repeats
 * `play` every 20 ms. The decoder works on `m_stream` itself and removes what it has used, so the
 * buffer holds only what is still to be played.
 */
#include "http_flv/http_flv_client.h"

#include "common/log.h"
#include "context/call_context.h"
#include "network/http_client.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

constexpr size_t kStreamReservation = 512'000;

}  // namespace

HttpFlvClient::HttpFlvClient(CallContext& context)
    : m_context(context),
      m_decoder(context),
      m_playTimer(context.engineContext().networkEngine().createTimer([this] { play(); }, 0, false)) {
  m_stream.reserve(kStreamReservation);
}

// Defined here because the header only declares `HttpClient` and `Timer`, and a `unique_ptr` needs
// the whole type to delete it.
HttpFlvClient::~HttpFlvClient() = default;

int HttpFlvClient::startPlayingStream(const std::string& url) {
  m_context.signals().playStreamState(true);
  m_http = std::make_unique<HttpClient>(m_context.engineContext().networkEngine(), url);
  m_http->setResponseCallback([this](int result) { onEnd(result); }, /*maxBodySize=*/0);
  m_http->setChunkCallback([this](int result) { onChunk(result); });
  if (m_http->start()) {
    log(kLogError, "[HTTP-FLV] http failed to init");
    m_http.reset();
  }
  return 0;
}

int HttpFlvClient::stopPlayingStream() {
  m_http.reset();
  // A pass after the decoder's reset would read through its null stream pointer, so the timer has
  // to stop first.
  m_playTimer->cancel();
  m_context.signals().playStreamState(false);
  m_decoder.reset();
  m_stream.clear();
  return 0;
}

void HttpFlvClient::onChunk(int result) {
  if (result) {
    log(kLogError, "[HTTP-FLV] http on chunk error");
  } else {
    receive();
  }
}

void HttpFlvClient::onEnd(int result) {
  if (result) {
    log(kLogError, "[HTTP-FLV] http on data error");
  } else {
    receive();
  }
  m_http.reset();
}

void HttpFlvClient::receive() {
  uint8_t piece[1024];
  for (int size; (size = m_http->readResponse(piece, sizeof piece)) > 0;) {
    if (m_stream.capacity() - m_stream.size() < sizeof piece) {
      m_stream.reserve(m_stream.capacity() + kStreamReservation);
      log(kLogDebug, "reserve buffer capacity to %zu", m_stream.capacity());
    }
    m_stream.insert(m_stream.end(), piece, piece + size);
  }
  if (m_stream.empty()) {
    log(kLogError, "empty response for the service");
  } else {
    log(kLogDebug, "read %zu bytes from buffer", m_stream.size());
  }
  m_decoder.initialize(m_stream);
  play();
}

void HttpFlvClient::play() {
  constexpr uint32_t kPassMs = 20;
  const HttpFlvDecoder::Result result = m_decoder.decode();
  const bool isAhead = result == HttpFlvDecoder::kEarly;
  // Anything else than FLV would only fill the buffer.
  if (result == HttpFlvDecoder::kNotFlv) m_http.reset();
  // While the next frame is early, nothing more is read, so a recording waits at the server and
  // doesn't pile up here.
  if (m_http) m_http->setReading(!isAhead);
  // After the end of the response only early frames keep the timer going; an incomplete rest can't
  // be completed any more.
  if (m_http || isAhead) m_playTimer->restart(kPassMs);
}

}  // namespace vocta::rtc
