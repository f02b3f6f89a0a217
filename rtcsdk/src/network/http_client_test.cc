/*
 * Runs HttpClient against an evhttp server on the same event loop, so both sides move only while a
 * test turns it. The URL of a request tells the server what to answer, and the server notes each
 * request as target, Host and Connection header, so tests can check what was sent as well as the
 * result. `get` makes a whole round trip for most tests; those about deletion, chunks and
 * descriptors drive the client themselves.
 */
#include "network/http_client.h"

#include <event2/buffer.h>
#include <event2/http.h>
#include <event2/keyvalq_struct.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "network/network_engine.h"
#include "network/test_dns_server.h"
#include "network/test_loop.h"
#include "platform/simulated_host.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;

class HttpClientTest : public ::testing::Test {
 protected:
  HttpClientTest() {
    evhttp_set_gencb(
        m_server,
        [](evhttp_request* request, void* self) { static_cast<HttpClientTest*>(self)->serve(request); },
        this);
  }
  // Runs before the members are destroyed, so the server is freed while the engine's event base
  // still exists.
  ~HttpClientTest() override { evhttp_free(m_server); }

  // Answers the URL of the server at this address.
  std::string listenAt(const char* ip) {
    // Port 0 lets the system pick a free one, which is then read back from the socket. Another
    // call adds one more address to the same server.
    evhttp_bound_socket* socket = evhttp_bind_socket_with_handle(m_server, ip, 0);
    SocketAddress address;
    socklen_t length = SocketAddress::capacity();
    getsockname(evhttp_bound_socket_get_fd(socket), address.data(), &length);
    return "http://" + address.text();
  }

  // "/STATUS" answers so, with the body "body"; "/302?LOCATION" leads there.
  void serve(evhttp_request* request) {
    const char* uri = evhttp_request_get_uri(request);
    const evkeyvalq* headers = evhttp_request_get_input_headers(request);
    m_requests.push_back(std::string(uri) + " " + evhttp_find_header(headers, "Host") + " " +
                         evhttp_find_header(headers, "Connection"));
    const char* query = std::strchr(uri, '?');
    // Everything after the first question mark becomes the location, so redirects can be nested:
    // `/302?A?B` leads to `A?B`.
    if (query) evhttp_add_header(evhttp_request_get_output_headers(request), "Location", query + 1);
    evbuffer_add_printf(evhttp_request_get_output_buffer(request), "body");
    // `atoi` stops at the first character that is no digit: `/302/page` gives 302, while `/a`
    // gives 0 and so is answered with 200.
    const int status = std::atoi(uri + 1);
    evhttp_send_reply(request, status ? status : 200, "", nullptr);
  }

  // The result, and the body, of one GET.
  std::pair<int, std::string> get(const std::string& url, const std::string& host = {}) {
    HttpClient client(m_engine, url, host);
    std::pair<int, std::string> answer{-1, ""};
    // The body must be read inside the callback, since the request is gone once it has returned.
    client.setResponseCallback([&](int result) { answer = {result, readAll(client)}; }, m_maxBodySize);
    EXPECT_EQ(client.start(), 0);
    EXPECT_TRUE(runUntil(m_engine, [&] { return answer.first != -1; }));
    return answer;
  }

  static std::string readAll(HttpClient& client) {
    std::string body;
    // Smaller than the four bytes of "body", so reading takes more than one round.
    char piece[3];
    for (int size; (size = client.readResponse(piece, sizeof piece)) > 0;) body.append(piece, size);
    return body;
  }

  NetworkEngine m_engine;
  evhttp* m_server = evhttp_new(m_engine.eventBase());
  // Needs `m_engine` and `m_server`, so it must stay declared after them.
  const std::string m_root = listenAt("127.0.0.1");
  // Exactly the length of "body", the largest that still passes; the test of the limits lowers it
  // to 3.
  size_t m_maxBodySize = 4;
  std::vector<std::string> m_requests;
};

TEST_F(HttpClientTest, GetsABody) {
  EXPECT_EQ(get(m_root), std::pair(0, std::string("body")));
  EXPECT_EQ(get(m_root + "/a?b=1", "named.test"), std::pair(0, std::string("body")));
  EXPECT_THAT(m_requests, ElementsAre("/ 127.0.0.1 close", "/a?b=1 named.test close"));
}

TEST_F(HttpClientTest, ReportsFailures) {
  EXPECT_EQ(get(m_root + "/404").first, 404);
  EXPECT_EQ(get(m_root + "/302").first, HttpClient::kFailed);
  // The refused scheme is found only after `start` has returned 0, so it arrives as kFailed and
  // not as -14.
  EXPECT_EQ(get(m_root + "/302?https://127.0.0.1/").first, HttpClient::kFailed);
  EXPECT_EQ(get("http://127.0.0.1:1/").first, HttpClient::kFailed);
  // Each of these is refused before a connection is opened, so `start` itself gives the error.
  for (const char* url : {"https://127.0.0.1/", "http:///path", "127.0.0.1", "http://[", ""}) {
    EXPECT_EQ(HttpClient(m_engine, url).start(), -14) << url;
  }
}

TEST_F(HttpClientTest, FollowsRedirectsUnderTheFirstName) {
  EXPECT_EQ(get(m_root + "/301?" + m_root + "/200", "named.test"), std::pair(0, std::string("body")));
  EXPECT_THAT(m_requests.back(), "/200 named.test close");
  EXPECT_EQ(get(m_root + "/302?" + listenAt("127.0.0.2") + "/200").first, 0);
  EXPECT_THAT(m_requests.back(), "/200 127.0.0.1 close");
}

TEST_F(HttpClientTest, ARedirectLeavesOutWhatStaysTheSame) {
  // Without "http:" the text begins with two slashes, a location that names a new host but keeps
  // the scheme.
  const std::string otherHost = listenAt("127.0.0.2").substr(std::strlen("http:"));
  const struct {
    std::string location, target;
  } kRows[] = {
      {"/a?b=c", "/a?b=c"},         {"d/e", "/302/d/e"},      {"?f", "/302/page?f"},
      {"../../.././g/h/..", "/g/"}, {otherHost + "/i", "/i"},
  };
  for (const auto& [location, target] : kRows) {
    m_requests.clear();
    get(m_root + "/302/page?" + location);
    // Some targets are answered with 302 again, such as `/302/page?f`, which leads on to `/302/f`.
    // So there may be more than two requests and the result of `get` is not checked; the second
    // request is the one that shows how the location was completed.
    ASSERT_GE(m_requests.size(), 2u) << location;
    EXPECT_EQ(m_requests[1], target + " 127.0.0.1 close") << location;
  }
}

TEST_F(HttpClientTest, RedirectsAndBodiesHaveLimits) {
  std::string url = m_root + "/200";
  for (int redirects = 1; redirects <= 6; ++redirects) {
    // Each round puts one more redirect in front, so the URL of round 5 still reaches `/200`,
    // while round 6 goes over the limit.
    url = m_root + "/302?" + url;
    EXPECT_EQ(get(url).first, redirects <= 5 ? 0 : HttpClient::kFailed) << redirects;
  }
  m_maxBodySize = 3;
  EXPECT_EQ(get(m_root).first, HttpClient::kFailed);
}

// The name server runs on the client's own loop: a lookup that blocks would never be answered.
TEST_F(HttpClientTest, LooksNamesUpOnTheLoop) {
  const std::string port = m_root.substr(m_root.rfind(':'));
  TestDnsServer dns(m_engine);
  dns.hosts = {{"web.test", {"127.0.0.1"}}};
  host::simulateNameServer(dns.text);
  EXPECT_EQ(get("http://web.test" + port).first, 0);
  EXPECT_EQ(get("http://localhost" + port + "/302?http://web.test" + port).first, 0);
  EXPECT_EQ(get("http://nobody.test" + port).first, HttpClient::kFailed);
  // localhost is known without a question, so the second "A web.test" comes from the redirect. The
  // unknown name is tried in both families.
  EXPECT_THAT(dns.questions, ElementsAre("A web.test", "A web.test", "A nobody.test", "AAAA nobody.test"));

  // With IPv6 alone, an IPv4 address is the last resort.
  dns.questions.clear();
  // Makes the network IPv6-only, which turns the order of the families round. web.test has no IPv6
  // address, so the second question finds 127.0.0.1.
  host::simulateAddress("2001:db8::2");
  EXPECT_EQ(get("http://web.test" + port).first, 0);
  EXPECT_THAT(dns.questions, ElementsAre("AAAA web.test", "A web.test"));
  host::simulateAddress("127.0.0.1");

  dns.isSilent = true;
  // The client is deleted at the end of this statement with its lookup unanswered. Turning the
  // loop afterwards gives a callback into the deleted client the chance to show.
  EXPECT_EQ(HttpClient(m_engine, "http://web.test").start(), 0);
  advance(m_engine, 100);
  host::simulateNameServer("");
}

TEST_F(HttpClientTest, PassesOnChunksAndMayEndInTheirCallback) {
  auto client = std::make_unique<HttpClient>(m_engine, m_root + "/302?" + m_root + "/200");
  std::string body;
  client->setChunkCallback([&](int result) {
    // The 302 has a body too, but its chunk must lead on without being passed here.
    EXPECT_EQ(result, 0);
    body += readAll(*client);
    // Destroys the client together with the function that is running, which works because `report`
    // runs a copy.
    client.reset();
  });
  client->setResponseCallback([](int) { ADD_FAILURE() << "deleted clients hear nothing"; }, 0);
  ASSERT_EQ(client->start(), 0);
  ASSERT_TRUE(runUntil(m_engine, [&] { return !client; }));
  EXPECT_EQ(body, "body");
  // Lets the engine delete the connection that the client left behind.
  advance(m_engine, 100);
}

TEST_F(HttpClientTest, ChildProgramsGetNoConnection) {
  struct : TcpConnectHandler {
    void onConnect(bufferevent*, short) override { isConnected = true; }
    bool isConnected = false;
  } handler;
  const int port = std::stoi(m_root.substr(m_root.rfind(':') + 1));
  const SocketAddress server = SocketAddress::fromText("127.0.0.1", static_cast<uint16_t>(port));
  // A connection made by the engine directly, to be compared with the one that HttpClient opens.
  bufferevent* const connection = m_engine.connect(server, handler);
  ASSERT_TRUE(runUntil(m_engine, [&] { return handler.isConnected; }));

  HttpClient client(m_engine, m_root);
  std::vector<int> flags;  // of both connections
  client.setChunkCallback([&](int) {
    for (int descriptor = 0; descriptor < 100; ++descriptor) {
      SocketAddress peer;
      socklen_t length = SocketAddress::capacity();
      // Only the connecting ends have the server's address as their peer; the accepted ends see
      // the port of the other side. So exactly two descriptors match.
      if (getpeername(descriptor, peer.data(), &length) == 0 && peer.text() == server.text())
        flags.push_back(fcntl(descriptor, F_GETFD));
    }
  });
  ASSERT_EQ(client.start(), 0);
  ASSERT_TRUE(runUntil(m_engine, [&] { return !flags.empty(); }));
  EXPECT_THAT(flags, ElementsAre(FD_CLOEXEC, FD_CLOEXEC));
  m_engine.close(connection);
}

}  // namespace
}  // namespace vocta::rtc
