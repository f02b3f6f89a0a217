/*
 * Keeps the simulated host in environment variables, which the rest of the host code reads back
 * and child processes inherit. A Simulation provides the temporary home and sets the variable that
 * isSimulated() tests; the other functions set single facts.
 */
#include "platform/simulated_host.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <system_error>

namespace host {

Simulation::Simulation() {
  // Within an existing simulation, even one inherited from a parent process, no second home is
  // made.
  if (isSimulated()) return;
  m_home = std::filesystem::temp_directory_path() / "rtc-home-XXXXXX";
  // mkdtemp replaces the six X's in place, so m_home then holds the real path.
  if (!mkdtemp(m_home.data())) throw std::system_error(errno, std::generic_category(), m_home);
  m_owner = getpid();
  setenv(kSimulatedHostVariable, m_home.c_str(), 1);
}

// The variable stays: a thread that outlives this must not find the real host.
Simulation::~Simulation() {
  std::error_code ignored;
  // A forked child has another process ID, and so leaves its parent's home alone.
  if (m_owner == getpid()) std::filesystem::remove_all(m_home, ignored);
}

bool isSimulated() { return std::getenv(kSimulatedHostVariable); }

void simulateModel(const std::string& model) { setenv(kSimulatedModelVariable, model.c_str(), 1); }

void simulateKernelRelease(const std::string& release) {
  setenv(kSimulatedKernelVariable, release.c_str(), 1);
}

void simulateMissingFunction(const std::string& name) {
  setenv(kSimulatedMissingFunctionVariable, name.c_str(), 1);
}

void simulateNameServer(const std::string& server) {
  // network() would list even an empty value as a server, so the variable has to go.
  server.empty() ? unsetenv(kSimulatedNameServerVariable)
                 : setenv(kSimulatedNameServerVariable, server.c_str(), 1);
}

void simulateAddress(const std::string& address) { setenv(kSimulatedAddressVariable, address.c_str(), 1); }

void simulateLoad(int32_t load) { setenv(kSimulatedLoadVariable, std::to_string(load).c_str(), 1); }

}  // namespace host
