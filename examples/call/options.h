#pragma once

#include <optional>
#include <string>
#include <vector>

#include "testing/source_tree/source_tree.h"

struct Options {
  int seconds = 0;  // of talking; `parse` fills it in
  std::string key;  // encrypts the call
  double lossPercent = 0;
  double uplinkLossPercent = 0;
  int jitterMs = 0;
  bool direct = false;
  int kbitPerSecond = 0;  // of the line to each party; 0 for any amount
  std::string directory;  // HOST:PORT of directory servers that run elsewhere
  std::string speech[2] = {InSourceTree("testing/sounds/first.wav"),
                           InSourceTree("testing/sounds/second.wav")};
  std::optional<double> echoLossDb;  // with it, they take turns
  std::optional<double> noiseDbfs;
  std::string codec;           // as the engine names it; empty lets the engine choose
  std::string video = "h264";  // or "vp8", or "off"
  std::string film[2];         // empty for a drawn one
  int profile = 30;
  bool sharesScreen = false;          // the first one
  std::string device = "external";    // or "simulated"
  std::string folder;                 // where what each party heard and saw is kept
  std::vector<std::string> settings;  // JSON objects of parameters
  // Set for the processes of the two parties, which the first one starts: whose part to play.
  int party = 0;

  bool hasVideo() const { return video != "off"; }
  int otherParty() const { return 3 - party; }

  // Exits with the usage when the arguments make no sense.
  static Options parse(int argc, char** argv);
};
