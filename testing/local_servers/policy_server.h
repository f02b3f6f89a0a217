#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

struct event_base;
struct evhttp;
struct evhttp_request;

namespace vocta::rtc::testing {

// An HTTP server on loopback, on a thread of its own, that answers from a table and else with 404. Every
// method may be called from any thread.
class PolicyServer {
 public:
  struct Request {
    std::string path;  // as it came, with its escapes
    std::string host;
  };

  // Throws std::system_error when no port can be had.
  PolicyServer();
  ~PolicyServer();

  uint16_t port() const { return m_port; }
  void serve(const std::string& path, std::string body, int status = 200);
  // Returns the requests since the last time.
  std::vector<Request> takeRequests();

 private:
  struct Answer {
    int status;
    std::string body;
  };

  void answer(evhttp_request* request);

  event_base* const m_loop;
  evhttp* const m_http;
  uint16_t m_port = 0;
  int m_stopPipe[2] = {-1, -1};
  std::mutex m_mutex;
  std::map<std::string, Answer> m_answers;
  std::vector<Request> m_requests;
  std::thread m_thread;
};

}  // namespace vocta::rtc::testing
