/*
 * Checks DNS lookups against a name server that runs on the same event loop as the resolver, so a
 * test has to turn that loop before anything can be answered. The fixture's `resolve` starts a
 * lookup whose callback counts answers and keeps the latest error and addresses; the tests turn
 * the loop for a given count or time and then compare. The handle it returns must be kept for as
 * long as an answer is wanted, since dropping it cancels the lookup.
 */
#include "network/dns_resolver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "network/test_dns_server.h"
#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class DnsResolverTest : public ::testing::Test {
 protected:
  DnsResolverTest() {
    m_server.hosts = {{"server.test", {"127.0.0.7", "0.0.0.0", "127.0.0.8", "2001:db8::7"}}};
  }

  std::unique_ptr<DnsLookup> resolve(const void* owner, const std::string& host, int family = AF_INET) {
    DnsQuery query;
    query.host = host;
    query.nameServers = {"", m_server.text};
    query.family = family;
    const auto onAnswer = [this](int error, const std::vector<std::string>& addresses) {
      ++m_answers;
      m_error = error;
      m_addresses = addresses;
    };
    return m_resolver.resolve(owner, onAnswer, m_engine.eventBase(), query);
  }
  bool waitForAnswers(int count) {
    return runUntil(m_engine, [&] { return m_answers == count; });
  }

  NetworkEngine m_engine;
  TestDnsServer m_server{m_engine};
  DnsResolver m_resolver;
  int m_answers = 0;
  int m_error = 0;
  std::vector<std::string> m_addresses;
};

TEST_F(DnsResolverTest, AsksTheGivenServersForOneFamily) {
  const auto lookup = resolve(this, "server.test");
  ASSERT_TRUE(waitForAnswers(1));
  EXPECT_EQ(m_error, 0);
  EXPECT_THAT(m_addresses, ElementsAre("127.0.0.7", "127.0.0.8"));

  const auto ipv6Lookup = resolve(this, "server.test", AF_INET6);
  ASSERT_TRUE(waitForAnswers(2));
  EXPECT_THAT(m_addresses, ElementsAre("2001:db8::7"));
  EXPECT_THAT(m_server.questions, ElementsAre("A server.test", "AAAA server.test"));
}

TEST_F(DnsResolverTest, ReportsAnUnknownHost) {
  const auto lookup = resolve(this, "nobody.test");
  ASSERT_TRUE(waitForAnswers(1));
  EXPECT_NE(m_error, 0);
  EXPECT_THAT(m_addresses, IsEmpty());
}

TEST_F(DnsResolverTest, AnAddressIsItsOwnAnswer) {
  const auto lookup = resolve(this, "127.0.0.9");
  // Even an address that needs no server is reported from the loop, not from inside `resolve`, so
  // a caller has its handle before its callback runs.
  EXPECT_EQ(m_answers, 0);
  ASSERT_TRUE(waitForAnswers(1));
  EXPECT_THAT(m_addresses, ElementsAre("127.0.0.9"));
  EXPECT_THAT(m_server.questions, IsEmpty());
}

TEST_F(DnsResolverTest, AnOwnerHasOneLookupAtATime) {
  auto first = resolve(this, "server.test");
  // The first lookup is still pending, so the same owner gets null and its second callback is
  // never counted. The single answer, with error 0, belongs to server.test.
  EXPECT_EQ(resolve(this, "nobody.test"), nullptr);
  ASSERT_TRUE(waitForAnswers(1));
  EXPECT_EQ(m_error, 0);

  // The handle of a completed lookup has no hold on the next one.
  const auto second = resolve(this, "nobody.test");
  first.reset();
  ASSERT_TRUE(waitForAnswers(2));
  EXPECT_NE(m_error, 0);
}

TEST_F(DnsResolverTest, ACancelledLookupIsNotAnswered) {
  auto cancelled = resolve(this, "server.test");
  cancelled.reset();
  const auto other = resolve(&m_answers, "nobody.test");
  ASSERT_TRUE(waitForAnswers(1));
  EXPECT_NE(m_error, 0);
  // Leaves time for a late answer: if the cancelled lookup still reported, the count would rise to
  // 2.
  advance(m_engine, 30'000, 100);
  EXPECT_EQ(m_answers, 1);
}

// In one turn of the loop: the answer is read, the lookup is cancelled, the library hands the answer on.
TEST_F(DnsResolverTest, ALookupMayBeCancelledWhileItsAnswerArrives) {
  auto lookup = resolve(this, "server.test");
  ASSERT_TRUE(runUntil(m_engine, [&] { return !m_server.questions.empty(); }));
  const auto cancel = m_engine.createTimer([&] { lookup.reset(); }, 0, false);
  cancel->restart(0);
  advance(m_engine, 100);
  EXPECT_EQ(m_answers, 0);
}

TEST_F(DnsResolverTest, GivesUpOnSilentServers) {
  m_server.isSilent = true;
  const auto lookup = resolve(this, "server.test");
  advance(m_engine, 60'000, 100);
  EXPECT_EQ(m_answers, 1);
  EXPECT_NE(m_error, 0);
}

// A query without servers returns no error and calls nobody, so callers must check the list
// themselves, as `HttpClient::lookUp` does.
TEST_F(DnsResolverTest, WithoutServersNothingIsAnswered) {
  const auto lookup = m_resolver.resolve(this, [this](auto&&...) { ++m_answers; }, m_engine.eventBase(),
                                         {.host = "server.test"});
  advance(m_engine, 60'000, 100);
  EXPECT_EQ(m_answers, 0);
}

}  // namespace
}  // namespace vocta::rtc
