/*
 * Asks the kernel's wireless extensions for the network that an interface has joined. Either field
 * stays empty if its query fails, as on a wired interface.
 */
#include "wifi.h"

#include <linux/wireless.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace host {
namespace {

std::string hardwareAddress(const char* bytes) {
  const auto* octets = reinterpret_cast<const uint8_t*>(bytes);
  // An address of zeros means no access point.
  if (std::all_of(octets, octets + 6, [](uint8_t octet) { return octet == 0; })) return {};
  // Six pairs of digits, five colons and the terminator make 18.
  char text[18];
  std::snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", octets[0], octets[1], octets[2],
                octets[3], octets[4], octets[5]);
  return text;
}

}  // namespace

WifiNetwork wifiNetwork(const std::string& interface) {
  WifiNetwork result;
  const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (descriptor < 0) return result;

  iwreq request{};
  // The request is zeroed, so a name cut to this length still ends with a null.
  interface.copy(request.ifr_name, IFNAMSIZ - 1);
  char ssid[IW_ESSID_MAX_SIZE + 1] = "";
  request.u.essid.pointer = ssid;
  request.u.essid.length = sizeof ssid;
  if (ioctl(descriptor, SIOCGIWESSID, &request) == 0) result.ssid = ssid;
  // The results share a union: this query overwrites the first one's, so the name is copied
  // before.
  if (ioctl(descriptor, SIOCGIWAP, &request) == 0) result.bssid = hardwareAddress(request.u.ap_addr.sa_data);
  close(descriptor);
  return result;
}

}  // namespace host
