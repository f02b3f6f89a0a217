/*
 * Plays a directory server on a loopback socket and checks which questions a `VocsClient` sends it
 * and which results come out. A test opens the server, starts the client and emits a signal;
 * nothing moves between the two until `runUntil` or `advance` runs the network engine. The reply
 * address is known only from a received question, so a test waits for one before it answers.
 * Results are kept as text, in order, so that one comparison covers all their fields.
 */
#include "call_engine/directory/vocs_client.h"

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/test_context.h"
#include "network/network_monitor.h"
#include "network/test_loop.h"
#include "protocol/vocs_messages.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;

class VocsClientTest : public testing::Test {
 protected:
  VocsClientTest() {
    result.connect(&m_slots, [this](const VocsResult& heard) { results.push_back(describe(heard)); });
  }

  // "error/count cid wan-address: media servers"
  static std::string describe(const VocsResult& result) {
    std::string text = std::to_string(result.error) + "/" + std::to_string(result.count) + " " +
                       std::to_string(result.cid) + " " + result.wanAddress + ":";
    for (const VosEntry& server : result.servers) {
      text += " " + server.address + "|" + std::to_string(server.port) + "|" + server.ticket;
    }
    return text;
  }

  // A directory server on this address, without answers of its own.
  void openDirectory(const char* ip, int family) {
    const auto onQuestion = [this](udp_server&, const SocketAddress& client, Unpacker& question, uint16_t,
                                   uint16_t uri) {
      // The last one to ask is the one that `send` replies to.
      m_client = client;
      questions.push_back(uri);
    };
    // Opened before the client is told where to ask, because the port is known only afterwards.
    ASSERT_TRUE(m_directory.open(onQuestion, family));
    askAt(ip, m_directory.localPort());
  }
  void askAt(const char* ip, uint16_t port) {
    call.parameters().network.vocsList.set({ip});
    call.parameters().network.vocsPort.set(port);
  }
  void start() {
    client = std::make_unique<VocsClient>(
        call, VocsSignals{.joinChannel = &joinChannel, .result = &result, .vosListRequest = &vosListRequest});
  }
  void join() {
    JoinChannelCommand command;
    command.channelKey = "key";
    command.channelName = "room";
    joinChannel(command);
  }
  // Needs a question to have arrived first, since `m_client` has no address before that.
  void send(const Packet& message) { m_directory.send_message(m_client, message); }
  // What the application would be told of this answer.
  std::string answer(const Packet& message) {
    // Clears what came before, so that the first result is the one that followed this message.
    // After a wait in vain it returns an empty text instead of reading from an empty vector.
    results.clear();
    send(message);
    EXPECT_TRUE(runUntil(context->networkEngine(), [this] { return !results.empty(); }));
    return results.empty() ? "" : results[0];
  }

  // The order of the members matters: `call` refers to the context, and the client is destroyed
  // before the signals and the call that it was given.
  TestContext context;
  CallContext call{*context, ""};
  Signal<const JoinChannelCommand&> joinChannel;
  Signal<const VocsResult&> result;
  Signal<> vosListRequest;
  std::vector<std::string> results;
  std::vector<uint16_t> questions;
  std::unique_ptr<VocsClient> client;

 private:
  SlotOwner m_slots;
  udp_server m_directory{context->networkEngine()};
  SocketAddress m_client;
};

TEST_F(VocsClientTest, ReadsEveryFormOfAnswer) {
  openDirectory("127.0.0.1", AF_INET);
  start();
  join();
  ASSERT_TRUE(runUntil(context->networkEngine(), [this] { return !questions.empty(); }));

  VocsCreateChannelV6Response channel;
  channel.cid = 5;
  // An address of six bytes is neither IPv4 nor IPv6, so the entry is dropped; an answer left
  // without servers is error 103.
  channel.servers = {{0, "sixsix", 1, "lost"}};
  EXPECT_EQ(answer(channel), "103/0 5 :");
  // Sixteen raw bytes, which read 2001:db8::1.
  const std::string ipv6 = "\x20\x01\x0d\xb8" + std::string(11, '\0') + "\1";
  channel.servers.push_back({7, "\x0a\1\1\1", 4001, "a"});
  channel.servers.push_back({0, ipv6, 4002, "b"});
  channel.details = {{"uip", "fe80::1%en0"}, {"country", "CN"}, {"app", "login"}};
  // The zone "%en0" is cut from the WAN address. The number behind the slash isn't the number of
  // servers: it is 1 here with two of them, and 2 below with one.
  EXPECT_EQ(answer(channel), "0/1 5 fe80::1: 10.1.1.1|4001|a 2001:db8::1|4002|b");
  EXPECT_EQ(call.session().countryFlag, 1);
  EXPECT_EQ(call.broadcastLogin(), "login");
  // Configured servers replace those of the answer. "a name" is no address and is left out; the
  // other gets port 4001, as the answer's first usable server has, and no ticket.
  call.parameters().network.vosList.set({"10.2.2.2", "a name"});
  EXPECT_EQ(answer(channel), "0/2 5 fe80::1: 10.2.2.2|4001|");
  call.parameters().network.vosList.set({});

  VocsVosListV6Response list;
  list.servers = {{"2001:db8::2%en0", {9}}, {"10.3.3.3", {}}};
  // A list names no channel, so the cid is the largest 32-bit number. Both servers get port 5888,
  // whatever else their entries hold.
  EXPECT_EQ(answer(list), "0/0 4294967295 : 2001:db8::2|5888| 10.3.3.3|5888|");

  const std::pair<uint32_t, const char*> refusals[] = {{5, "101"},  {7, "102"},  {9, "110"},  {10, "109"},
                                                       {11, "101"}, {12, "110"}, {13, "109"}, {8, "105"}};
  for (const auto& [code, error] : refusals) {
    // The message still carries its servers, so this also shows that a refusal outweighs them.
    channel.code = code;
    EXPECT_EQ(answer(channel).substr(0, 3), error) << code;
  }
}

TEST_F(VocsClientTest, ARenewedKeyIsUsedAtOnceAndLateRefusalsOfTheOldOneEndNothing) {
  openDirectory("127.0.0.1", AF_INET);
  // Four loopback addresses on the same port, so the one open socket hears the questions to all of
  // them.
  call.parameters().network.vocsList.set({"127.0.0.1", "127.0.0.2", "127.0.0.3", "127.0.0.4"});
  start();
  join();
  const auto areAsked = [this](size_t servers) {
    // Compares for equality, so a count that has already gone past the number fails the wait.
    return runUntil(context->networkEngine(), [=, this] { return questions.size() == servers; });
  };
  ASSERT_TRUE(areAsked(3));
  VocsCreateChannelResponse refusal;
  refusal.code = 10;
  EXPECT_EQ(answer(refusal), "109/0 0 :");
  context->parameterRegistry().setParameters(R"({"rtc.renew_channel_key": "new key"})", true, true);
  EXPECT_TRUE(areAsked(4));

  // Nobody waits for this one to be read. If it led to a result, that would stand before the
  // channel's in `results`, and the next comparison would fail.
  send(refusal);
  VocsCreateChannelResponse channel;
  channel.servers = {{0, {10, 1, 1, 1}, 4001, "a"}};
  EXPECT_EQ(answer(channel), "0/1 0 : 10.1.1.1|4001|a");
  EXPECT_EQ(call.session().connectionState, ConnectionState::kLost);

  // The media server refuses the last key, and the application has already given the next one.
  const auto renew = [this] {
    // Both calls give the same text, so the second must have its effect although the parameter's
    // value doesn't change.
    context->parameterRegistry().setParameters(R"({"rtc.renew_channel_key": "next key"})", true, true);
  };
  renew();
  call.session().connectionState = ConnectionState::kAborted;
  renew();
  EXPECT_TRUE(areAsked(5));
}

TEST_F(VocsClientTest, OneServersOwnRefusalLeavesTheOthersTheirSay) {
  openDirectory("127.0.0.1", AF_INET);
  start();
  join();
  ASSERT_TRUE(runUntil(context->networkEngine(), [this] { return !questions.empty(); }));
  VocsCreateChannelResponse refusal;
  refusal.code = 8;
  EXPECT_EQ(answer(refusal), "105/0 0 :");
  EXPECT_EQ(call.session().connectionState, ConnectionState::kConnected);
  questions.clear();
  // A refusal puts a server aside for 4000 ms, and this is the only one configured. After 5100 ms
  // it may be asked again.
  advance(context->networkEngine(), 5100);
  ASSERT_TRUE(runUntil(context->networkEngine(), [this] { return !questions.empty(); }));
  send(refusal);  // which is no news
  VocsCreateChannelResponse channel;
  channel.servers = {{0, {10, 1, 1, 1}, 4001, "a"}};
  EXPECT_EQ(answer(channel), "0/1 0 : 10.1.1.1|4001|a");
}

TEST_F(VocsClientTest, WhereDatagramsAreLostTheAnswerComesByTcp) {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
  // Port 0 lets the system choose a free one; `getsockname` then writes it into `address`. No UDP
  // socket is opened here, so only TCP can bring the question.
  SocketAddress address = SocketAddress::fromText("127.0.0.1", 0);
  socklen_t length = address.length();
  ASSERT_EQ(bind(listener, address.data(), length), 0);
  ASSERT_EQ(listen(listener, 1), 0);
  getsockname(listener, address.data(), &length);
  askAt("127.0.0.1", address.port());
  start();
  join();

  int connection = -1;
  // The question has to fit here, since the first successful read is taken for all of it.
  uint8_t bytes[100];
  ssize_t size = 0;
  ASSERT_TRUE(runUntil(context->networkEngine(), [&] {
    // Neither call blocks. Until there is a connection, `recv` fails on descriptor -1 and is tried
    // again in the next round.
    if (connection < 0) connection = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK);
    if (size <= 0) size = recv(connection, bytes, sizeof bytes, 0);
    return size > 0;
  }));
  VocsCreateChannelRequest question;
  Unpacker unpacker(std::span(bytes, static_cast<size_t>(size)), 2);
  question.unmarshal(unpacker);
  EXPECT_EQ(question.channelName, "room");

  VocsCreateChannelResponse channel;
  channel.cid = 5;
  channel.servers = {{0, {10, 1, 1, 1}, 4001, "a"}};
  Packer packer;
  const auto message = channel.pack(packer);
  ::send(connection, message.data(), message.size(), 0);
  // `answer` is of no use here, because it sends from the UDP socket.
  EXPECT_TRUE(runUntil(context->networkEngine(), [this] { return !results.empty(); }));
  EXPECT_THAT(results, ElementsAre("0/1 5 : 10.1.1.1|4001|a"));
  close(connection);
  close(listener);
}

TEST_F(VocsClientTest, AsksInTheFormOfTheNetwork) {
  const int probe = socket(AF_INET6, SOCK_DGRAM, 0);
  const SocketAddress self = SocketAddress::fromText("::1", 1);
  // Connecting a datagram socket sends nothing; it only shows whether the system has a route to
  // ::1.
  const bool hasIpv6 = connect(probe, self.data(), self.length()) == 0;
  close(probe);
  if (!hasIpv6) GTEST_SKIP() << "no IPv6 on this machine";

  NetworkInfo network;
  network.type = kNetworkWifi;
  network.localIpv6 = "2001:db8::7";
  ASSERT_TRUE(network.isIpv6Only());
  context->networkMonitor().update(network);
  openDirectory("::1", AF_INET6);
  start();
  join();
  vosListRequest();
  advance(context->networkEngine(), 3000);
  // Within the 3000 ms each of the two questions has gone out once, the channel's first.
  EXPECT_THAT(questions,
              ElementsAre(VocsCreateChannelV6Request::kMessageUri, VocsVosListV6Request::kMessageUri));

  // The address of a directory that has IPv6 itself tells nothing of the way to IPv4 servers.
  VocsCreateChannelV6Response channel;
  channel.servers = {{0, "\x0a\1\1\1", 4001, "a"}};
  EXPECT_EQ(answer(channel), "0/1 0 : 10.1.1.1|4001|a");
  EXPECT_EQ(NetworkMonitor::getNat64Prefix(), std::nullopt);
}

}  // namespace
}  // namespace vocta::rtc
