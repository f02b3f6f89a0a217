/*
 * Declares the wireless lookup with which network.cc fills Network::wifi.
 */
#pragma once

#include <string>

#include "platform/host.h"

namespace host {

WifiNetwork wifiNetwork(const std::string& interface);

}  // namespace host
