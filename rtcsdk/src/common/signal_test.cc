/*
 * Checks who hears a signal, and in which order, while receivers connect, disconnect, end and get
 * copied. Receivers write their name and the emitted value into one shared list, which shows both
 * the calls and their order.
 */
#include "common/signal.h"

#include <gmock/gmock.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Receiver : SlotOwner {
  Receiver(std::string name, std::vector<std::string>& heard) : name(std::move(name)), heard(heard) {}
  void onSignal(int value) { heard.push_back(name + std::to_string(value)); }

  std::string name;
  std::vector<std::string>& heard;
};

class SignalTest : public testing::Test {
 protected:
  void connect(Receiver& receiver) { signal.connect(&receiver, &Receiver::onSignal); }

  std::vector<std::string> heard;
  Signal<int> signal;
};

TEST_F(SignalTest, CallsReceiversInTheOrderOfConnection) {
  Receiver a("a", heard), b("b", heard);
  signal.emit(0);
  connect(b);
  connect(a);
  connect(b);
  signal.emit(1);
  EXPECT_THAT(heard, ElementsAre("b1", "a1", "b1"));

  heard.clear();
  // Removes both of b's connections, since a signal drops all that belong to the owner.
  b.disconnectAll();
  signal.emit(2);
  EXPECT_THAT(heard, ElementsAre("a2"));
}

TEST_F(SignalTest, ReceiversMayEndAndConnectDuringAnEmit) {
  auto victim = std::make_unique<Receiver>("victim", heard);
  Receiver killer("killer", heard), last("last", heard), late("late", heard);
  // Runs first and ends a receiver whose turn is still to come, which is then skipped. `late`
  // joins the list as a fourth connection, but the emit counted three at its start.
  signal.connect(&killer, [&](int) {
    victim.reset();
    killer.disconnectAll();
    connect(late);
  });
  connect(*victim);
  connect(last);
  signal.emit(1);
  EXPECT_THAT(heard, ElementsAre("last1"));
  signal.emit(2);
  EXPECT_THAT(heard, ElementsAre("last1", "last2", "late2"));
}

TEST_F(SignalTest, EitherSideMayEndFirst) {
  Receiver receiver("r", heard);
  {
    Signal<int> brief;
    // When the signal ends first, it removes itself from the receiver, whose destructor would
    // otherwise call it.
    brief.connect(&receiver, &Receiver::onSignal);
  }
  {
    Receiver brief("brief", heard);
    connect(brief);
  }
  signal.emit(1);
  EXPECT_THAT(heard, IsEmpty());
}

TEST_F(SignalTest, ACopyHearsWhatTheOriginalHears) {
  struct Counter : SlotOwner {};
  int calls = 0;
  std::optional<Counter> original(std::in_place);
  signal.connect(&*original, [&](int) { ++calls; });
  // The copy gets a connection of its own with the same target, so one emit counts twice; without
  // the original it counts once, 2 + 1 = 3.
  const Counter copy = *original;
  signal.emit(1);
  EXPECT_EQ(calls, 2);
  original.reset();
  signal.emit(1);
  EXPECT_EQ(calls, 3);
}

}  // namespace
}  // namespace vocta::rtc
