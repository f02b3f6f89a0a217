// A host for tests, examples and benchmarks: its network is reachable but has no gateway and no name server,
// so nothing is sent off the machine; its processor is idle; its home folder is its own.
//
// The choice lies in the environment, where every library's copy of this code and every child process finds
// it. Change it only while no engine runs.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

namespace host {

// While this lives the host is simulated, with a new home folder. Changes nothing if it is simulated already.
class Simulation {
 public:
  Simulation();
  ~Simulation();
  Simulation(const Simulation&) = delete;

 private:
  std::string m_home;  // empty unless it was made here
  pid_t m_owner = 0;
};

// Its value is the home folder.
constexpr char kSimulatedHostVariable[] = "RTC_SIMULATED_HOST";
bool isSimulated();

constexpr char kSimulatedModelVariable[] = "RTC_SIMULATED_MODEL";
void simulateModel(const std::string& model);

// The release of an older system than the usual; empty for that one.
constexpr char kSimulatedKernelVariable[] = "RTC_SIMULATED_KERNEL";
void simulateKernelRelease(const std::string& release);

// The name of one that frameworkFunction doesn't find; empty for none.
constexpr char kSimulatedMissingFunctionVariable[] = "RTC_SIMULATED_MISSING_FUNCTION";
void simulateMissingFunction(const std::string& name);

// "ADDRESS:PORT" of one that the test runs; empty for none.
constexpr char kSimulatedNameServerVariable[] = "RTC_SIMULATED_NAME_SERVER";
void simulateNameServer(const std::string& server);

// The address of its only interface, in place of 127.0.0.1. With a global IPv6 address it has no IPv4.
constexpr char kSimulatedAddressVariable[] = "RTC_SIMULATED_ADDRESS";
void simulateAddress(const std::string& address);

// The load of the process and of the system, in 0.01 %.
constexpr char kSimulatedLoadVariable[] = "RTC_SIMULATED_LOAD";
void simulateLoad(int32_t load);

}  // namespace host
