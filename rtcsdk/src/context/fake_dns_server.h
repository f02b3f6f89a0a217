/*
 * Answers DNS questions over a loopback UDP socket, so that code under test can resolve names
 * without a real name server. libevent takes the datagrams in on the engine's loop and calls the
 * static `answer`, which hands the request to the object registered with the port; that one notes
 * the question type and replies. The object has to stay in place while the port is open, as
 * libevent keeps a plain pointer to it.
 */
#pragma once

#include <arpa/inet.h>
#include <event2/dns.h>
#include <event2/dns_struct.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "common/socket_address.h"
#include "network/network_engine.h"

namespace vocta::rtc {

// For tests: a name server on the engine's loop that knows one IPv4 address for every host.
class FakeDnsServer {
 public:
  FakeDnsServer(NetworkEngine& engine, const char* hostAddress)
      : m_socket(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0)),
        m_address(SocketAddress::fromText("127.0.0.1", 0)),
        m_port(evdns_add_server_port_with_base(engine.eventBase(), m_socket, 0, answer, this)) {
    socklen_t length = m_address.length();
    bind(m_socket, m_address.data(), length);
    // The bind to port 0 let the system pick a free port. Reading the name back puts the real one
    // into `m_address`, which `address()` gives out.
    getsockname(m_socket, m_address.data(), &length);
    inet_pton(AF_INET, hostAddress, &m_hostAddress);
  }
  ~FakeDnsServer() {
    evdns_close_server_port(m_port);
    close(m_socket);
  }
  FakeDnsServer(const FakeDnsServer&) = delete;
  FakeDnsServer& operator=(const FakeDnsServer&) = delete;

  std::string address() const { return m_address.text(); }
  // What was asked for, EVDNS_TYPE_A or EVDNS_TYPE_AAAA.
  const std::vector<int>& questions() const { return m_questions; }

 private:
  static void answer(evdns_server_request* request, void* server) {
    static_cast<FakeDnsServer*>(server)->answer(request);
  }
  void answer(evdns_server_request* request) {
    const evdns_server_question& question = *request->questions[0];
    m_questions.push_back(question.type);
    // A question of another type, such as AAAA, gets a successful reply with no records: the host
    // exists but has no address of that kind.
    if (question.type == EVDNS_TYPE_A) {
      evdns_server_request_add_a_reply(request, question.name, 1, &m_hostAddress, 60);
    }
    evdns_server_request_respond(request, 0);
  }

  const int m_socket;
  SocketAddress m_address;
  evdns_server_port* m_port;
  in_addr m_hostAddress;
  std::vector<int> m_questions;
};

}  // namespace vocta::rtc
