#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Facts of the host, told as its home system would tell them: the interface with the default route is "en0",
// other wired and wireless ones are "en1" and on, cellular ones "pdp_ip0" and on.
namespace host {

// The model, as "MacBookPro11,3". It is empty where the machine doesn't tell.
std::string hardwareModel();

struct System {
  std::string machine;  // as "x86_64"
  std::string name;
  std::string version;  // three numbers with dots
};
System system();

// As uname tells it at home: "Darwin", and a release such as "16.7.0".
struct Kernel {
  std::string name;
  std::string release;
};
Kernel kernel();

// A function of the framework at `path` that only some systems have, or null. The framework stays loaded.
void* frameworkFunction(const char* path, const char* name);

std::string documentsDirectory();
// The directory exists, and so does "Logs" beside it.
std::string cachesDirectory();

// Every thread of the engine calls this first. Names it, with as much of the name as the system keeps, and
// gives it floating-point settings of its own: a thread inherits the application's, whose traps would end the
// process.
void beginThread(std::string_view name);

struct InterfaceAddress {
  std::string interface;
  std::string address;
};

struct DefaultRoute {
  std::string interface;
  std::string gateway;
};

// All fields are empty without an association.
struct WifiNetwork {
  std::string ssid;
  std::string bssid;
};

struct Network {
  uint32_t reachability = 0;  // of the internet: ReachabilityFlag bits
  std::vector<InterfaceAddress> addresses = {};
  std::vector<DefaultRoute> defaultRoutes = {};  // those with a gateway, the preferred one first
  std::vector<std::string> nameServers = {};
  WifiNetwork wifi = {};
};

Network network();

// The address that `name` is itself, or has in the machine's own table; else empty. Asks no server.
std::string knownAddress(const std::string& name);

// Those of SystemConfiguration's flags that the code reads.
enum ReachabilityFlag : uint32_t {
  kFlagReachable = 0x2,
  kFlagConnectionRequired = 0x4,
  kFlagConnectionOnTraffic = 0x8,
  kFlagInterventionRequired = 0x10,
  kFlagConnectionOnDemand = 0x20,
  kFlagIsDirect = 0x20000,
};

// An all-zero address stands for the internet.
uint32_t reachability(const sockaddr& target);

// A descriptor that is readable whenever addresses or routes have changed, or -1. The caller closes it.
int watchNetwork();
// Takes what is to be read from it; false when nothing was.
bool takeNetworkChanges(int descriptor);

// The load since the previous call, in 0.01 %. The process counts in parts of one core, the system in parts
// of all.
class CpuMeter {
 public:
  struct Load {
    int32_t process = 0;
    int32_t system = 0;
  };

  CpuMeter() { read(); }
  Load read();

 private:
  uint64_t m_wallNs = 0;
  uint64_t m_processNs = 0;
  uint64_t m_systemTicks = 0;
  uint64_t m_busyTicks = 0;
};

}  // namespace host
