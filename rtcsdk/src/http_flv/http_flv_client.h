#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "context/call_services.h"
#include "http_flv/http_flv_decoder.h"

namespace vocta::rtc {

class HttpClient;
class Timer;

// Plays a live stream or a recording that a server publishes as FLV over HTTP.
class HttpFlvClient : public IPlayStreamClient {
 public:
  explicit HttpFlvClient(CallContext& context);
  ~HttpFlvClient() override;

  int startPlayingStream(const std::string& url) override;
  int stopPlayingStream() override;

 private:
  void onChunk(int result);
  void onEnd(int result);
  void receive();
  void play();

  CallContext& m_context;
  HttpFlvDecoder m_decoder;
  std::vector<uint8_t> m_stream;  // what the decoder hasn't used yet
  std::unique_ptr<HttpClient> m_http;
  std::unique_ptr<Timer> m_playTimer;  // for what has come too early, and to notice when nothing comes
};

}  // namespace vocta::rtc
