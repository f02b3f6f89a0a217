#pragma once

#include <cstdint>
#include <string>

namespace vocta::rtc {

// Gives the process's load since the previous call, in 0.01 % of one core; `appUsage` is always 0. Returns
// false when the system doesn't tell.
bool getProcessCpuUsage(int32_t& appUsage, int32_t& totalUsage);

std::string getDocumentsDirectory();
std::string getCachesDirectory();

// Returns "model/machine/system/version" of this computer.
std::string getDeviceInfo();

// Returns 32 random hexadecimal digits, in capitals.
std::string generateSessionId();

// Every thread of the engine calls this first: see host::beginThread.
void setThreadName(const char* name);

// These give the calling thread's last system error, and the text of an error.
int getLastError();
std::string getErrorString(int code);

}  // namespace vocta::rtc
