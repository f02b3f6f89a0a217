#pragma once

#include <cstdint>
#include <string>

namespace vocta::rtc {

// The process's load since the previous call, in 0.01 % of one core; `appUsage` is always 0. False when the
// system doesn't tell.
bool getProcessCpuUsage(int32_t& appUsage, int32_t& totalUsage);

std::string getDocumentsDirectory();
std::string getCachesDirectory();

// "model/machine/system/version" of this computer.
std::string getDeviceInfo();

// 32 random hexadecimal digits, in capitals.
std::string generateSessionId();

// Names the calling thread.
void setThreadName(const char* name);

// The calling thread's last system error, and the text of one.
int getLastError();
std::string getErrorString(int code);

}  // namespace vocta::rtc
