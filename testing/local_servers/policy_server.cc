#include "testing/local_servers/policy_server.h"

#include <event2/buffer.h>
#include <event2/event.h>
#include <event2/http.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

#include "common/socket_address.h"

namespace vocta::rtc::testing {

PolicyServer::PolicyServer() : m_loop(event_base_new()), m_http(evhttp_new(m_loop)) {
  evhttp_bound_socket* bound = evhttp_bind_socket_with_handle(m_http, "127.0.0.1", 0);
  SocketAddress address;
  socklen_t length = SocketAddress::capacity();
  if (!bound || getsockname(evhttp_bound_socket_get_fd(bound), address.data(), &length) || pipe(m_stopPipe))
    throw std::system_error(errno, std::generic_category(), "cannot start a policy server");
  m_port = address.port();

  evhttp_set_gencb(
      m_http, [](evhttp_request* request, void* self) { static_cast<PolicyServer*>(self)->answer(request); },
      this);
  const auto stop = [](evutil_socket_t, short, void* loop) {
    event_base_loopbreak(static_cast<event_base*>(loop));
  };
  event_base_once(m_loop, m_stopPipe[0], EV_READ, stop, m_loop, nullptr);
  m_thread = std::thread([this] { event_base_dispatch(m_loop); });
}

PolicyServer::~PolicyServer() {
  close(m_stopPipe[1]);
  m_thread.join();
  evhttp_free(m_http);
  event_base_free(m_loop);
  close(m_stopPipe[0]);
}

void PolicyServer::serve(const std::string& path, std::string body, int status) {
  std::scoped_lock lock(m_mutex);
  m_answers[path] = {status, std::move(body)};
}

std::vector<PolicyServer::Request> PolicyServer::takeRequests() {
  std::scoped_lock lock(m_mutex);
  return std::exchange(m_requests, {});
}

void PolicyServer::answer(evhttp_request* request) {
  const std::string path = evhttp_request_get_uri(request);
  const char* host = evhttp_find_header(evhttp_request_get_input_headers(request), "Host");
  std::scoped_lock lock(m_mutex);
  m_requests.push_back({path, host ? host : ""});
  const auto found = m_answers.find(path);
  const Answer answer = found == m_answers.end() ? Answer{HTTP_NOTFOUND, ""} : found->second;
  evbuffer_add(evhttp_request_get_output_buffer(request), answer.body.data(), answer.body.size());
  evhttp_send_reply(request, answer.status, "", nullptr);
}

}  // namespace vocta::rtc::testing
