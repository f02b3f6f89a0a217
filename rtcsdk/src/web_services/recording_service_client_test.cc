#include "web_services/recording_service_client.h"

#include <event2/buffer.h>
#include <event2/http.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "common/formats/split_string.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/test_context.h"
#include "network/network_monitor.h"
#include "network/test_dns_server.h"
#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

TEST(SplitStringTest, KeepsEmptyPiecesButNoneAtTheEnd) {
  EXPECT_THAT(splitString("a::b:", ':'), ElementsAre("a", "", "b"));
  EXPECT_THAT(splitString(":", ':'), ElementsAre(""));
  EXPECT_THAT(splitString("", ':'), IsEmpty());
}

std::string shell(const std::string& command) {
  const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
  std::string output;
  char piece[256];
  while (const size_t size = fread(piece, 1, sizeof piece, pipe.get())) output.append(piece, size);
  return output;
}

// What openssl makes of a value in a URL, with the server's private key.
std::string decrypt(const std::string& keyFile, std::string value) {
  const std::unique_ptr<char, decltype(&std::free)> text(evhttp_uridecode(value.c_str(), 0, nullptr),
                                                         std::free);
  return shell("printf '" + std::string(text.get()) +
               "' | openssl base64 -d | openssl pkeyutl -decrypt -inkey " + keyFile);
}

// Discovery and recording service in one.
class RecordingServiceClientTest : public testing::Test {
 protected:
  ~RecordingServiceClientTest() override { evhttp_free(server); }

  CallServices services() {
    CallServices services;
    services.recordingService = [this](CallContext& call) {
      return std::make_unique<RecordingServiceClient>(call, RecordingDiscovery{"", address});
    };
    return services;
  }

  evhttp* startServer() {
    evhttp* http = evhttp_new(context->networkEngine().eventBase());
    evhttp_bound_socket* socket = evhttp_bind_socket_with_handle(http, "127.0.0.1", 0);
    socklen_t length = SocketAddress::capacity();
    getsockname(evhttp_bound_socket_get_fd(socket), address.data(), &length);
    evhttp_set_gencb(
        http,
        [](evhttp_request* request, void* test) {
          static_cast<RecordingServiceClientTest*>(test)->serve(request);
        },
        this);
    return http;
  }

  void serve(evhttp_request* request) {
    const std::string url = evhttp_request_get_uri(request);
    requests.push_back(url);
    if (isSilent) return;
    const bool isDiscovery = url.starts_with("/vocta/recording/getRecordingServerAndPublicKey?key=");
    evbuffer_add_printf(evhttp_request_get_output_buffer(request), "%s",
                        isDiscovery ? discoveryAnswer.c_str() : "2");
    evhttp_send_reply(request, status, "", nullptr);
  }

  void answerDiscovery(const std::string& serverAddr, const std::string& publicKey = "") {
    JsonValue answer;
    answer.makeObject();
    answer.setMemberString("serverAddr", serverAddr.c_str());
    answer.setMemberString("publicKey", publicKey.c_str());
    discoveryAnswer = answer.toString();
  }

  void join() {
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "the room";
    request.uid = 7;
    call.joinChannel(request);
  }

  void set(const std::string& text) {
    requests.clear();
    context->parameterRegistry().setParameters(text.c_str(), true, false);
  }
  // What the application hears next.
  std::string nextEvent() {
    std::vector<std::string> events;
    runUntil(context->networkEngine(), [&] {
      if (events.empty()) events = context.takeEvents();
      return !events.empty();
    });
    return events.size() == 1 ? events[0] : testing::PrintToString(events);
  }

  static constexpr const char* kStart = R"({"rtc.api.start_recording_service": "k1"})";
  static constexpr const char* kStop = R"({"rtc.api.stop_recording_service": "k1"})";
  static constexpr const char* kQuery = R"({"rtc.api.query_recording_service_status": true})";

  SocketAddress address;
  std::string discoveryAnswer;
  int status = 200;
  bool isSilent = false;
  std::vector<std::string> requests;

  TestContext context{services()};
  evhttp* server = startServer();
  CallContext call{*context, ""};
};

TEST_F(RecordingServiceClientTest, FindsTheChannelsServerAndThenKeepsToIt) {
  set(kStart);
  EXPECT_EQ(nextEvent(), "api rtc.api.start_recording_service 3");

  join();
  answerDiscovery(address.text());
  set(kStop);
  EXPECT_EQ(nextEvent(), "api rtc.api.stop_recording_service 0");
  EXPECT_THAT(requests,
              ElementsAre(EndsWith("&channelname=the%20room"), "/vocta/recording/stop/the%20room/7/k1"));

  set(R"({"rtc.api.stop_recording_service": "a/../x?y=1"})");
  nextEvent();
  EXPECT_THAT(requests, ElementsAre(EndsWith("/7/a%2F..%2Fx%3Fy%3D1")));

  set(kQuery);
  EXPECT_EQ(nextEvent(), "recording 2");
  EXPECT_THAT(requests, ElementsAre("/vocta/recording/status/the%20room/7"));

  set(kStart);
  set(kStart);
  EXPECT_EQ(nextEvent(), "api rtc.api.start_recording_service 0");
  EXPECT_THAT(requests, ElementsAre("/vocta/recording/start/the%20room/7/k1"));
}

TEST_F(RecordingServiceClientTest, TellsTheServerHowToDecrypt) {
  const std::string keyFile = testing::TempDir() + "recording_key_" + std::to_string(getpid());
  shell("openssl genrsa -out " + keyFile + " 2048 2>&1");
  answerDiscovery(address.text(), shell("openssl rsa -pubout -in " + keyFile + " 2>/dev/null"));
  set(R"({"rtc.encryption.mode": "aes-128-xts", "rtc.encryption.master_key": "S3cret"})");
  join();
  context.takeEvents();

  set(kStart);
  EXPECT_EQ(nextEvent(), "api rtc.api.start_recording_service 0");
  const std::string url = requests.back();
  const size_t type = url.find("?type="), secret = url.find("&secret=");
  ASSERT_NE(secret, std::string::npos) << url;
  EXPECT_EQ(url.substr(0, type), "/vocta/recording/start/the%20room/7/k1");
  EXPECT_EQ(decrypt(keyFile, url.substr(type + 6, secret - type - 6)), "aes-128-xts");
  EXPECT_EQ(decrypt(keyFile, url.substr(secret + 8)), "S3cret");
  std::filesystem::remove(keyFile);
}

TEST_F(RecordingServiceClientTest, ReportsWhyItFailed) {
  join();
  status = 500;
  set(kStart);
  EXPECT_EQ(nextEvent(), "api rtc.api.start_recording_service 1");
  status = 200;
  discoveryAnswer = "no JSON";
  set(kStop);
  EXPECT_EQ(nextEvent(), "api rtc.api.stop_recording_service 7");

  isSilent = true;
  set(kQuery);
  advance(context->networkEngine(), 9900);
  EXPECT_THAT(context.takeEvents(), IsEmpty());
  advance(context->networkEngine(), 200);
  EXPECT_THAT(context.takeEvents(), ElementsAre("api rtc.api.query_recording_service_status 10"));
}

// The answer of the server that was asked would come in the next channel.
TEST_F(RecordingServiceClientTest, RecordsNoChannelButTheOneItWasAskedFor) {
  join();
  answerDiscovery(address.text());
  set(kStart);
  call.signals().leaveChannel();
  call.leaveChannel();
  EXPECT_EQ(nextEvent(), "api rtc.api.start_recording_service 11");
  join();
  advance(context->networkEngine(), 1000);
  EXPECT_THAT(requests, Not(Contains(HasSubstr("/recording/start/"))));
}

class RecordingServerNameTest : public RecordingServiceClientTest,
                                public testing::WithParamInterface<int32_t> {};

TEST_P(RecordingServerNameTest, IsResolvedOnEachNetwork) {
  TestDnsServer dns(context->networkEngine());
  dns.hosts = {{"recorder.test", {"127.0.0.1"}}};
  NetworkInfo network;
  network.type = GetParam();
  network.bssid = "02:00:00:00:00:01";
  network.nameServers = {dns.text};
  context->networkMonitor().update(network);
  join();
  answerDiscovery("recorder.test:" + std::to_string(address.port()));
  set(kStart);
  EXPECT_EQ(nextEvent(), "api rtc.api.start_recording_service 0");
  EXPECT_EQ(requests.back(), "/vocta/recording/start/the%20room/7/k1");
}

INSTANTIATE_TEST_SUITE_P(Networks, RecordingServerNameTest, testing::Values(kNetworkLan, kNetworkWifi));

}  // namespace
}  // namespace vocta::rtc
