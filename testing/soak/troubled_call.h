#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "testing/local_servers/local_ice_server.h"
#include "testing/local_servers/local_servers.h"
#include "testing/soak/guest_process.h"
#include "testing/soak/options.h"
#include "testing/soak/orders.h"

namespace soak {

// One call with its servers and guests: first the troubles of its plan, then the proof that it has got over
// them.
class TroubledCall {
 public:
  TroubledCall(const Options& options, const Setting& setting, milliseconds length);

  // Prints figures and faults: whether there was no fault.
  bool run();

 private:
  // Whether a guest has what it should have of a user who sends.
  using Condition = std::function<bool(const Status&, uint32_t sender)>;

  // What a guest's process has held, in MB.
  struct Memory {
    std::vector<double> secondMinute;
    std::vector<double> lastMinute;
  };

  void start(uint32_t uid);
  void end(uint32_t uid);
  void tellAll(Order order);
  Counts counts() const;
  void fault(const std::string& what);

  void goThroughTroubles();
  void take(const Step& step);
  void setNetwork(int leastLossPercent);
  void noteMemory(milliseconds time);

  void checkRecovery();
  void checkVoices();
  void checkWays();
  void checkMemory();
  milliseconds awaitPictures(const std::string& what);
  milliseconds await(const std::string& what, milliseconds limit, const Condition& condition);

  const Options& m_options;
  const Setting m_setting;
  const milliseconds m_length;
  vocta::rtc::testing::LocalServers m_servers;
  std::optional<vocta::rtc::testing::LocalIceServer> m_ice;
  std::map<Trouble, int> m_amounts;
  std::map<uint32_t, GuestProcess<Order, Status>> m_guests;  // the living
  std::map<uint32_t, Memory> m_memory;                       // of the living
  Counts m_counts;                                           // of the others, and the faults found here
};

}  // namespace soak
