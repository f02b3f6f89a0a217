/*
 * Performs a GET on the engine's event loop. `start` parses the URL, `request` checks it and sets
 * up a fresh HttpConnection, and `sendRequest` hands the GET to libevent once an address is known,
 * if need be through `lookUp`. Answers return through the static callbacks of HttpConnection to
 * `onAnswer`, which either follows a redirect, back through `request`, or reports a result. Any
 * report may delete the client, so the code that runs after one must not touch the client's
 * members.
 */
#include "network/http_client.h"

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/event.h>
#include <event2/http.h>
#include <strings.h>

#include <cstdlib>
#include <string_view>
#include <utility>

#include "common/log.h"
#include "network/dns_resolver.h"
#include "network/nat64.h"
#include "network/network_engine.h"
#include "network/network_info_provider.h"

namespace vocta::rtc {
namespace {

constexpr int kStartFailed = -14;
constexpr int kMaxRedirects = 5;
constexpr int kMaxHeadersSize = 64 * 1024;

struct ConnectionDeleter {
  void operator()(evhttp_connection* connection) const { evhttp_connection_free(connection); }
};

int fail(const char* reason) {
  log(kLogError, "%s", reason);
  return kStartFailed;
}

std::string pathOf(const evhttp_uri& uri) {
  const char* path = evhttp_uri_get_path(&uri);
  return path && *path ? path : "/";
}

std::string requestTarget(const evhttp_uri& uri) {
  const char* query = evhttp_uri_get_query(&uri);
  std::string target = pathOf(uri);
  if (query) target.append("?").append(query);
  return target;
}

// Takes out the steps "." and "..", and with each ".." the one before it.
std::string withoutDots(std::string_view path) {
  // `path` must begin with a slash. For `/302/../../.././g/h/..` the result grows to `/302`, is
  // emptied by the first "..", stays empty through the next two, grows to `/g/h` and is cut back
  // to `/g`; the slash added at the end makes it `/g/`.
  std::string result;
  while (!path.empty()) {
    const std::string_view step = path.substr(0, path.find('/', 1));  // begins with its slash
    path.remove_prefix(step.size());
    if (step != "/." && step != "/..") {
      result += step;
      continue;
    }
    // At the root there is nothing left to remove, so a surplus ".." has no effect.
    if (step == "/..") result.resize(result.empty() ? 0 : result.rfind('/'));
    // A path that ends in a dot step names a folder, so it keeps a closing slash.
    if (path.empty()) result += '/';
  }
  return result;
}

// Fills in what the URI of a redirect leaves out because it's the same at `place`, which sent it.
void complete(evhttp_uri& uri, const evhttp_uri& place) {
  if (evhttp_uri_get_scheme(&uri)) return;
  evhttp_uri_set_scheme(&uri, evhttp_uri_get_scheme(&place));
  // The parts are filled in from the left, and the first one present ends the work. From
  // `/302/page`, the location `//h/i` takes over only the scheme, `/a` also the host and port, and
  // `d/e` also the folder, which gives `/302/d/e`.
  if (evhttp_uri_get_host(&uri)) return;
  evhttp_uri_set_host(&uri, evhttp_uri_get_host(&place));
  evhttp_uri_set_port(&uri, evhttp_uri_get_port(&place));
  const std::string path = evhttp_uri_get_path(&uri);
  if (path.starts_with('/')) return;
  const std::string here = pathOf(place);
  const std::string folder = here.substr(0, here.rfind('/') + 1);
  // An empty path, as in `?f`, stays at the whole current path and changes only the query.
  evhttp_uri_set_path(&uri, (path.empty() ? here : withoutDots(folder + path)).c_str());
}

// An IPv6 address stands in brackets in a URL, and without them everywhere else.
std::string withoutBrackets(std::string host) {
  return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

// An IPv6-only network may have a way to IPv4 servers too.
std::string reachableAddress(const std::string& address) {
  const SocketAddress server = SocketAddress::fromText(address, 0);
  const bool isOutOfReach = server.family() == AF_INET && !host::reachability(*server.data());
  return isOutOfReach ? throughNat64(server).addressText() : address;
}

// Takes the callback by value, since it may delete the client that holds it.
void report(int result, HttpClient::Callback callback) { callback(result); }

}  // namespace

std::string urlEncode(const std::string& text) {
  // The encoded text is allocated with malloc, so it must go back through `free`. With the last
  // argument 0 a space becomes %20, not a plus sign.
  const std::unique_ptr<char, void (*)(void*)> encoded(
      evhttp_uriencode(text.data(), static_cast<ev_ssize_t>(text.size()), 0), std::free);
  return encoded ? encoded.get() : "";
}

// The brackets keep the colons of an IPv6 address apart from the one before the port:
// `2001:db8::7` and `80` give `[2001:db8::7]:80`.
std::string urlAuthority(const std::string& address, const std::string& port) {
  return isIpv6Text(address) ? "[" + address + "]:" + port : address + ":" + port;
}

struct HttpClient::UriDeleter {
  void operator()(evhttp_uri* uri) const { evhttp_uri_free(uri); }
};

// A connection with its only request. The library must not see it freed inside its own callbacks, so the
// client leaves it to the engine to delete, and `client` is null from then on.
struct HttpClient::HttpConnection {
  explicit HttpConnection(HttpClient& client) : client(&client) {}

  static void onResponse(evhttp_request* request, void* self) {
    auto* connection = static_cast<HttpConnection*>(self);
    // Null means that libevent has given the request up. The pointer is dropped before the client
    // hears of it, so that `readResponse` answers -14 inside the callback instead of using it.
    if (!request) connection->request = nullptr;
    if (HttpClient* client = connection->client)
      request ? client->onAnswer(*request, client->m_onResponse) : client->onFailure();
    // The client may be gone by now, but this object is still there, because `abandonConnection`
    // leaves its deletion to the engine.
    connection->request = nullptr;
  }
  static void onChunk(evhttp_request* request, void* self) {
    // Chunks take the same way as the final answer, so the first piece of a redirect's body
    // already leads on. `client` is null after that, and the rest of the old answer is ignored.
    if (HttpClient* client = static_cast<HttpConnection*>(self)->client)
      client->onAnswer(*request, client->m_onChunk);
  }

  HttpClient* client;
  UriPtr uri;
  std::string host;
  uint16_t port = 0;
  DnsResolver resolver;
  // Declared after the resolver, so that it is destroyed first and cancels while the resolver
  // still exists.
  std::unique_ptr<DnsLookup> lookup;
  std::unique_ptr<evhttp_connection, ConnectionDeleter> connection;
  evhttp_request* request = nullptr;  // the connection's, until it has completed
};

HttpClient::HttpClient(NetworkEngine& engine, std::string url, std::string host)
    : m_engine(engine), m_url(std::move(url)), m_host(std::move(host)) {}

HttpClient::~HttpClient() { abandonConnection(); }

void HttpClient::abandonConnection() {
  if (!m_connection) return;
  m_connection->client = nullptr;
  // The lookup's callback holds the HttpClient itself, not this connection, so clearing `client`
  // would not silence it. It has to be cancelled here, at once.
  m_connection->lookup.reset();
  m_engine.deleteLater(std::move(m_connection));
}

int HttpClient::start() {
  // Counted per `start`. `request` must not reset it, since every redirect passes through there.
  m_redirects = 0;
  UriPtr uri(evhttp_uri_parse(m_url.c_str()));
  if (!uri) {
    log(kLogError, "malformed url: '%s'", m_url.c_str());
    return kStartFailed;
  }
  return request(std::move(uri));
}

int HttpClient::request(UriPtr uri) {
  abandonConnection();
  const char* scheme = evhttp_uri_get_scheme(uri.get());
  const char* host = evhttp_uri_get_host(uri.get());
  const int port = evhttp_uri_get_port(uri.get());
  if (!scheme || strcasecmp(scheme, "http") != 0) return fail("url must be http");
  if (!host || !*host) return fail("url must have a host");
  if (m_host.empty()) m_host = host;

  constexpr int kDefaultPort = 80;
  m_connection = std::make_unique<HttpConnection>(*this);
  m_connection->host = withoutBrackets(host);
  // A URL without a port gives -1.
  m_connection->port = static_cast<uint16_t>(port < 0 ? kDefaultPort : port);
  // `host` points into the URI, which stays where it is when its owner changes.
  m_connection->uri = std::move(uri);
  const std::string address = host::knownAddress(m_connection->host);
  // An address, or a name known without DNS, skips the lookup.
  return address.empty() ? lookUp(true) : sendRequest(address);
}

// A host without an address in the network's own family is looked up in the other.
int HttpClient::lookUp(bool inFamilyOfNetwork) {
  const host::Network network = host::network();
  const bool isIpv6Only = NetworkInfoProvider::describe(network).isIpv6Only();
  const DnsQuery query{m_connection->host, network.nameServers,
                       isIpv6Only == inFamilyOfNetwork ? AF_INET6 : AF_INET};
  // The resolver never calls back without servers, so the request would hang if this were not
  // checked.
  if (query.nameServers.empty()) return fail("[dns] cannot find dns server");
  const auto onAddresses = [this, inFamilyOfNetwork](int, const std::vector<std::string>& addresses) {
    // 0 from either call means that the request goes on or has been reported already, perhaps with
    // the client deleted, so nothing more may be done. Any other value means nobody was told yet.
    // Only the first address is tried.
    const bool goesOn =
        !addresses.empty() ? sendRequest(addresses.front()) == 0 : inFamilyOfNetwork && lookUp(false) == 0;
    if (!goesOn) onFailure();
  };
  m_connection->lookup = m_connection->resolver.resolve(this, onAddresses, m_engine.eventBase(), query);
  return 0;
}

int HttpClient::sendRequest(const std::string& address) {
  // The address is numeric, so libevent needs no DNS base, which would be the second argument.
  evhttp_connection* connection = evhttp_connection_base_bufferevent_new(
      m_engine.eventBase(), nullptr, nullptr, reachableAddress(address).c_str(), m_connection->port);
  m_connection->connection.reset(connection);
  if (!connection) return fail("evhttp_connection_base_bufferevent_new() failed");
  evhttp_connection_set_max_headers_size(connection, kMaxHeadersSize);
  if (!m_onChunk) evhttp_connection_set_max_body_size(connection, static_cast<ev_ssize_t>(m_maxBodySize));

  evhttp_request* request = evhttp_request_new(HttpConnection::onResponse, m_connection.get());
  if (!request) return fail("evhttp_request_new() failed");
  if (m_onChunk) evhttp_request_set_chunked_cb(request, HttpConnection::onChunk);
  evkeyvalq* headers = evhttp_request_get_output_headers(request);
  evhttp_add_header(headers, "Host", m_host.c_str());
  evhttp_add_header(headers, "Connection", "close");
  // Must be set before the request is made, because callbacks that run inside that call read the
  // body through it.
  m_connection->request = request;

  // A failure to connect may be reported, and the client deleted, inside this call.
  const std::string target = requestTarget(*m_connection->uri);
  if (evhttp_make_request(connection, request, EVHTTP_REQ_GET, target.c_str()) == 0) {
    // Goes through the local pointer, not through `m_connection`: if the client was deleted inside
    // the call, the connection still lives until the engine deletes it.
    const int socket = bufferevent_getfd(evhttp_connection_get_bufferevent(connection));
    if (socket >= 0) evutil_make_socket_closeonexec(socket);
    return 0;
  }
  m_connection->request = nullptr;
  return fail("evhttp_make_request() failed");
}

int HttpClient::readResponse(void* buffer, size_t size) {
  if (!m_connection || !m_connection->request) return kStartFailed;
  return evbuffer_remove(evhttp_request_get_input_buffer(m_connection->request), buffer, size);
}

// Takes the bytes out as it reads, so a second call returns only what has arrived since. A body of
// 300 bytes comes as 256, 44 and then 0, which ends the loop, as -14 does when there is no
// request.
std::string HttpClient::readBody() {
  std::string body;
  char piece[256];
  for (int size; (size = readResponse(piece, sizeof piece)) > 0;) body.append(piece, size);
  return body;
}

void HttpClient::setReading(bool on) {
  if (!m_connection || !m_connection->request) return;
  bufferevent* socket = evhttp_connection_get_bufferevent(m_connection->connection.get());
  on ? bufferevent_enable(socket, EV_READ) : bufferevent_disable(socket, EV_READ);
}

void HttpClient::onFailure() {
  if (!m_onResponse) return;
  // Read before the log calls, which might change it.
  const int error = EVUTIL_SOCKET_ERROR();
  log(kLogError, "some request failed - no idea which one though!");
  log(kLogError, "socket error = %s (%d)", evutil_socket_error_to_string(error), error);
  report(kFailed, m_onResponse);
}

void HttpClient::onAnswer(evhttp_request& request, const Callback& callback) {
  if (!callback) return;
  const int status = evhttp_request_get_response_code(&request);
  const bool isRedirect = status == HTTP_MOVEPERM || status == HTTP_MOVETEMP;
  if (isRedirect && followRedirect(request)) return;

  // 200 becomes 0 and 404 stays 404. A redirect that can't be followed, or an answer without a
  // status, becomes kFailed.
  int result = status;
  if (status == HTTP_OK) result = 0;
  if (status == 0 || isRedirect) result = kFailed;
  report(result, callback);
}

bool HttpClient::followRedirect(evhttp_request& redirect) {
  const char* location = evhttp_find_header(evhttp_request_get_input_headers(&redirect), "Location");
  UriPtr uri(location ? evhttp_uri_parse(location) : nullptr);
  // The sixth redirect raises the count to 6 and is refused, which `onAnswer` reports as kFailed.
  if (!uri || ++m_redirects > kMaxRedirects) return false;
  // Has to come before `request`, which gives up the connection that holds the URI of the present
  // place.
  complete(*uri, *m_connection->uri);
  return request(std::move(uri)) == 0;
}

}  // namespace vocta::rtc
