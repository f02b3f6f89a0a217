/*
 * Plays the server for a new HttpClient with each input. The first byte of the input picks a
 * beginning, the rest is appended to it, and the whole is sent over a loopback connection while
 * the client's callbacks drain the body. The listener and the engine are kept for all inputs, so
 * the loop is turned once more after each client has gone.
 */
#include <event2/event.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <string_view>

#include "network/http_client.h"
#include "network/network_engine.h"
#include "testing/fuzzing/fuzzer.h"

// This fuzzer takes any bytes as a server's answer to a GET, alone or behind a sound beginning.
namespace vocta::rtc {
namespace {

constexpr std::string_view kBeginnings[] = {
    "",
    "HTTP/1.1 200 OK\r\n",
    "HTTP/1.1 200 OK\r\n\r\n",
    "HTTP/1.1 200 OK\r\nContent-Length: 20\r\n\r\n",
    "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n",
    "HTTP/1.1 302 Found\r\n",
};

// Redirects would lead off this machine.
bool mayRedirect(std::string_view answer) {
  constexpr std::string_view kHeader = "location";
  // Setting bit 0x20 makes a capital letter small: 'L' is 0x4C and becomes 0x6C, 'l'. The word is
  // looked for in the whole answer, so one that has it only in the body is skipped too.
  const auto sameLetter = [](char a, char b) { return (a | 0x20) == b; };
  return std::search(answer.begin(), answer.end(), kHeader.begin(), kHeader.end(), sameLetter) !=
         answer.end();
}

class Surface {
 public:
  Surface()
      : m_listener(socket(AF_INET, SOCK_STREAM, 0)), m_address(SocketAddress::fromText("127.0.0.1", 0)) {
    bind(m_listener, m_address.data(), m_address.length());
    listen(m_listener, 1);
    socklen_t length = SocketAddress::capacity();
    getsockname(m_listener, m_address.data(), &length);
  }

  void answer(std::string_view bytes) {
    HttpClient client(m_engine, "http://" + m_address.text());
    const auto readAll = [&client](int) {
      char piece[256];
      while (client.readResponse(piece, sizeof piece) > 0) {
      }
    };
    client.setChunkCallback(readAll);
    client.setResponseCallback(readAll, 0);
    client.start();
    // The kernel completes the connection by itself, so this may block before the loop has turned.
    // The next turn lets the client send its request.
    const int server = accept(m_listener, nullptr, nullptr);
    turn();
    send(server, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    // Ends the stream, which completes an answer that has no length of its own.
    shutdown(server, SHUT_WR);
    turn();
    turn();
    // Reset, so that no port stays taken.
    const linger reset{1, 0};
    setsockopt(server, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    close(server);
  }
  void turn() { event_base_loop(m_engine.eventBase(), EVLOOP_NONBLOCK); }

 private:
  NetworkEngine m_engine;
  const int m_listener;
  SocketAddress m_address;
};

}  // namespace
}  // namespace vocta::rtc

std::vector<FuzzInput> RealInputs() {
  using namespace std::string_view_literals;
  std::vector<FuzzInput> inputs;
  // The first byte is the index of a beginning. The `sv` suffix keeps the text after a leading
  // zero byte, and in "\0045" the escape ends after three digits, so the 5 is the size of the
  // chunk "hello".
  for (const auto answer :
       {"\0HTTP/1.0 404 Not Found\r\n\r\n"sv, "\1Content-Length: 2\r\n\r\n{}"sv, "\2a body up to the end"sv,
        "\3exactly twenty bytes"sv, "\0045\r\nhello\r\n0\r\n\r\n"sv, "\5\r\n"sv}) {
    inputs.emplace_back(answer.begin(), answer.end());
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vocta::rtc;
  static auto& surface = *new Surface;
  // There must be a first byte to choose with.
  if (size == 0) return 0;
  // The remainder keeps any byte in range: with six beginnings, 8 picks the one at index 2.
  std::string answer(kBeginnings[data[0] % std::size(kBeginnings)]);
  answer.append(reinterpret_cast<const char*>(data + 1), size - 1);
  if (mayRedirect(answer)) return 0;
  surface.answer(answer);
  surface.turn();  // deletes what the client left behind
  return 0;
}
