#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <utility>

struct evhttp_request;
struct evhttp_uri;

namespace vocta::rtc {

class NetworkEngine;

// Makes the text a part of a URL: escapes all but letters, digits and -._~
std::string urlEncode(const std::string& text);

// Returns what stands between "http://" and the path.
std::string urlAuthority(const std::string& address, const std::string& port);

// One HTTP GET at a time, without TLS. Up to five redirects 301 and 302 are followed. Host names are looked
// up without blocking the loop.
class HttpClient {
 public:
  // `result` is 0 for status 200; kFailed for a request without an answer; else the status.
  using Callback = std::function<void(int result)>;
  static constexpr int kFailed = 14;

  // An empty `host` sends the host of the URL, which then stays the same through redirects.
  HttpClient(NetworkEngine& engine, std::string url, std::string host = {});
  ~HttpClient();
  HttpClient(const HttpClient&) = delete;
  HttpClient& operator=(const HttpClient&) = delete;

  // Both callbacks may delete the client or start it anew. A body of more than `maxBodySize` bytes is a
  // failed request, unless the chunk callback takes it as it comes.
  void setResponseCallback(Callback onResponse, size_t maxBodySize) {
    m_onResponse = std::move(onResponse);
    m_maxBodySize = maxBodySize;
  }
  // Called for each piece of the body as it arrives. Must be set before `start`.
  void setChunkCallback(Callback onChunk) { m_onChunk = std::move(onChunk); }

  // Returns 0; or -14, and then nobody is called. A connection that fails at once is reported before `start`
  // returns.
  int start();

  // Moves up to `size` bytes of the body received so far into `buffer`, and answers their number; -14 without
  // a request. For use in the callbacks.
  int readResponse(void* buffer, size_t size);
  // Returns all of the body received so far.
  std::string readBody();
  // Without reading, the rest of the body waits at the server.
  void setReading(bool on);

 private:
  struct HttpConnection;
  struct UriDeleter;
  using UriPtr = std::unique_ptr<evhttp_uri, UriDeleter>;

  int request(UriPtr uri);
  int lookUp(bool inFamilyOfNetwork);
  int sendRequest(const std::string& address);
  void abandonConnection();
  // Reports the answer to `callback`, unless it leads on to another place.
  void onAnswer(evhttp_request& request, const Callback& callback);
  void onFailure();
  bool followRedirect(evhttp_request& request);

  NetworkEngine& m_engine;
  const std::string m_url;
  std::string m_host;
  Callback m_onResponse;
  Callback m_onChunk;
  size_t m_maxBodySize = 0;
  int m_redirects = 0;
  std::unique_ptr<HttpConnection> m_connection;
};

}  // namespace vocta::rtc
