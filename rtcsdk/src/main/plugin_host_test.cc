// An application that loads the library while it runs, as a plug-in.
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "rtc/rtc_engine.h"

namespace vocta::rtc {
namespace {

void (*handlerOf(int signal))(int) {
  struct sigaction action {};
  sigaction(signal, nullptr, &action);
  return action.sa_handler;
}

// What a child program would get beside the standard streams.
std::vector<std::string> inheritedFiles() {
  std::vector<std::string> files;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    const int descriptor = std::stoi(entry.path().filename());
    std::error_code closed;  // meanwhile
    const std::string file = read_symlink(entry.path(), closed);
    if (descriptor > STDERR_FILENO && fcntl(descriptor, F_GETFD) == 0) files.push_back(file);
  }
  return files;
}

// The engine's threads read some files, which are open for a moment.
bool inheritsOnly(const std::vector<std::string>& files) {
  constexpr int kTries = 1000;
  for (int i = 0; i < kTries; ++i) {
    if (inheritedFiles() == files) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return false;
}

TEST(PluginHostTest, LivesOnAsItWasAndMayLoadTheLibraryAgain) {
  const std::vector<std::string> before = inheritedFiles();
  const auto onHangUp = [](int) {};
  std::signal(SIGHUP, onHangUp);
  std::signal(SIGPIPE, SIG_DFL);
  for (int i = 0; i < 2; ++i) {
    void* const library = dlopen(LIBRARY, RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    if (i == 0) EXPECT_EQ(handlerOf(SIGPIPE), SIG_DFL);

    struct Handler : IRtcEngineEventHandler {
    } handler;
    const auto create = reinterpret_cast<IRtcEngine* (*)()>(dlsym(library, "createVoctaRtcEngine"));
    RtcEnginePtr engine(create());
    ASSERT_EQ(engine->initialize({.eventHandler = &handler, .appId = "0123456789abcdef"}), 0);
    EXPECT_EQ(handlerOf(SIGHUP), +onHangUp);
    EXPECT_EQ(handlerOf(SIGPIPE), SIG_IGN);
    EXPECT_TRUE(inheritsOnly(before)) << testing::PrintToString(inheritedFiles());
    engine.reset();
    dlclose(library);
  }
}

}  // namespace
}  // namespace vocta::rtc
