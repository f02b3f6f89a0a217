/*
 * Supplies the helpers shared by the platforms: a millisecond clock, a wait for a key press and a
 * comparison that ignores case.
 */
#include "modules/audio_device/audio_device_utility.h"

#include <strings.h>
#include <termios.h>
#include <unistd.h>

#include <cstdio>

#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

// Keeps the low 32 bits, so the value wraps after about 49.7 days; unsigned subtraction still
// gives the right interval across one wrap.
uint32_t AudioDeviceUtility::GetTimeInMS() { return static_cast<uint32_t>(TickTime::Milliseconds()); }

void AudioDeviceUtility::WaitForKey() {
  termios previous;
  const bool is_terminal = tcgetattr(STDIN_FILENO, &previous) == 0;
  if (is_terminal) {
    termios unbuffered = previous;
    // Without ICANON a key arrives before Enter is pressed, and without ECHO it isn't shown.
    unbuffered.c_lflag &= ~(ICANON | ECHO);
    tcsetattr(STDIN_FILENO, TCSANOW, &unbuffered);
  }
  // A newline may be left over from an earlier line.
  if (std::getchar() == '\n') std::getchar();
  if (is_terminal) tcsetattr(STDIN_FILENO, TCSANOW, &previous);
}

bool AudioDeviceUtility::StringCompare(const char* a, const char* b, uint32_t length) {
  return strncasecmp(a, b, length) == 0;
}

}  // namespace VoctaRTC
