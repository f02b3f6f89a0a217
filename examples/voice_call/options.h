#pragma once

#include <string>
#include <vector>

struct Options {
  int seconds = 5;
  std::string key;  // encrypts the call
  double lossPercent = 0;
  int jitterMs = 0;
  std::string directory;  // HOST:PORT of directory servers that run elsewhere
  std::string speech[2] = {VOICES "/first.wav", VOICES "/second.wav"};
  std::string codec;                // as the engine names it; empty lets the engine choose
  std::string device = "external";  // or "simulated"
  std::string folder;               // where what each party heard is kept
  // Set for the processes of the two parties, which the first one starts: whose part to play.
  int party = 0;

  // Exits with the usage when the arguments make no sense.
  static Options parse(int argc, char** argv);
  // What `parse` would read these options from.
  std::vector<std::string> toArguments() const;
};
