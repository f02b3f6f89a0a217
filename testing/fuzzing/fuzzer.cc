#include "testing/fuzzing/fuzzer.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "platform/host.h"

namespace {

// Knows nothing of coverage, which threads and timers would make differ from run to run.
class Mangler {
 public:
  explicit Mangler(const std::vector<FuzzInput>& real) : real_(real) {}

  FuzzInput Next() {
    FuzzInput input = AnyReal();
    for (size_t changes = size_t{1} << Below(6); changes > 0; --changes) Change(input);
    return input;
  }

 private:
  enum Kind { kFlipBit, kAnyByte, kExtremeBytes, kInsert, kErase, kSplice, kCut, kKinds };

  size_t Below(size_t limit) { return random_() % limit; }
  uint8_t AnyByte() { return static_cast<uint8_t>(random_()); }
  const FuzzInput& AnyReal() { return real_[Below(real_.size())]; }

  void Change(FuzzInput& input) {
    constexpr uint8_t kExtremes[] = {0, 1, 0x7f, 0x80, 0xff};
    if (input.empty()) input.push_back(0);
    // Half of the changes go to the front, where the headers are.
    const auto at = input.begin() + Below(Below(2) ? input.size() : std::min<size_t>(input.size(), 32));
    const size_t run = std::min<size_t>(1 + Below(4), input.end() - at);
    switch (Below(kKinds)) {
      case kFlipBit:
        *at ^= 1 << Below(8);
        break;
      case kAnyByte:
        *at = AnyByte();
        break;
      case kExtremeBytes:
        std::fill_n(at, run, kExtremes[Below(std::size(kExtremes))]);
        break;
      case kInsert:
        input.insert(at, run, AnyByte());
        break;
      case kErase:
        input.erase(at, at + run);
        break;
      case kSplice: {
        const FuzzInput& other = AnyReal();
        const size_t start = Below(other.size() + 1);
        const size_t length = Below(std::min<size_t>(other.size() - start, 256) + 1);
        input.insert(at, other.begin() + start, other.begin() + start + length);
        break;
      }
      case kCut:
        if (Below(4) == 0) input.erase(at, input.end());
        break;
    }
  }

  const std::vector<FuzzInput>& real_;
  std::mt19937 random_{1};
};

// Copies the input into a block of its exact size, so that the sanitizer sees a read past the end.
void Run(const FuzzInput& input) {
  const FuzzInput exact(input.begin(), input.end());
  LLVMFuzzerTestOneInput(exact.data(), exact.size());
}

void RunFixed(int count) {
  const std::vector<FuzzInput> real = RealInputs();
  std::ranges::for_each(real, Run);
  Mangler mangler(real);
  for (int i = 0; i < count; ++i) Run(mangler.Next());
}

// The folder goes with the simulated host.
std::string WriteCorpus() {
  const std::string folder = host::cachesDirectory() + "/corpus";
  std::filesystem::create_directory(folder);
  for (int number = 0; const FuzzInput& input : RealInputs()) {
    std::ofstream(folder + "/" + std::to_string(number++), std::ios::binary)
        .write(reinterpret_cast<const char*>(input.data()), static_cast<std::streamsize>(input.size()));
  }
  return folder;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
  if (int count = 0; *argc == 2 && std::sscanf((*argv)[1], "--fixed=%d", &count) == 1) {
    RunFixed(count);
    std::exit(0);
  }
  static std::vector<char*> arguments(*argv, *argv + *argc);
  // Files on the command line are inputs to run again.
  if (std::any_of(arguments.begin() + 1, arguments.end(), [](char* word) { return *word != '-'; })) return 0;
  static std::string corpus = WriteCorpus();
  arguments.insert(arguments.end(), {corpus.data(), nullptr});
  ++*argc;
  *argv = arguments.data();
  return 0;
}
