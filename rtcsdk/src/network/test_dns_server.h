#pragma once

#include <arpa/inet.h>
#include <event2/dns.h>
#include <event2/dns_struct.h>
#include <event2/util.h>
#include <unistd.h>

#include <cctype>
#include <map>
#include <string>
#include <vector>

#include "network/network_engine.h"

namespace vocta::rtc {

// A name server on loopback that knows the addresses of a few hosts.
class TestDnsServer {
 public:
  explicit TestDnsServer(NetworkEngine& engine) {
    m_descriptor = socket(AF_INET, SOCK_DGRAM, 0);
    evutil_make_socket_nonblocking(m_descriptor);
    SocketAddress address = SocketAddress::fromText("127.0.0.1", 0);
    bind(m_descriptor, address.data(), address.length());
    socklen_t length = SocketAddress::capacity();
    getsockname(m_descriptor, address.data(), &length);
    text = address.text();
    const auto onRequest = [](evdns_server_request* request, void* self) {
      static_cast<TestDnsServer*>(self)->answer(request);
    };
    m_port = evdns_add_server_port_with_base(engine.eventBase(), m_descriptor, 0, onRequest, this);
  }
  ~TestDnsServer() {
    evdns_close_server_port(m_port);
    close(m_descriptor);
  }

  std::string text;  // "address:port"
  std::map<std::string, std::vector<std::string>> hosts;
  std::vector<std::string> questions;
  bool isSilent = false;

 private:
  void answer(evdns_server_request* request) {
    const evdns_server_question& question = *request->questions[0];
    const bool ipv6 = question.type == EVDNS_TYPE_AAAA;
    std::string host = question.name;
    for (char& letter : host) letter = static_cast<char>(std::tolower(letter));
    questions.push_back((ipv6 ? "AAAA " : "A ") + host);
    if (isSilent) {
      evdns_server_request_drop(request);
      return;
    }

    const auto known = hosts.find(host);
    for (const std::string& address : known == hosts.end() ? std::vector<std::string>() : known->second) {
      in6_addr bytes{};
      if (inet_pton(ipv6 ? AF_INET6 : AF_INET, address.c_str(), &bytes) != 1) continue;
      const auto add = ipv6 ? evdns_server_request_add_aaaa_reply : evdns_server_request_add_a_reply;
      add(request, question.name, 1, &bytes, 60);
    }
    evdns_server_request_respond(request, known == hosts.end() ? DNS_ERR_NOTEXIST : DNS_ERR_NONE);
  }

  int m_descriptor;
  evdns_server_port* m_port;
};

}  // namespace vocta::rtc
