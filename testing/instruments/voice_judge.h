#pragma once

#include <chrono>
#include <span>
#include <vector>

#include "testing/instruments/wav_file.h"

// All processes of a machine share it.
using CallClock = std::chrono::steady_clock;

// Speech is followed from mouth to ear in pieces of this length.
constexpr std::chrono::milliseconds kPieceOfSpeech{100};

// Sound, and when each block of it was heard. A device that is late loses time, so samples don't tell the
// time.
struct Recording {
  struct Block {
    size_t start;
    CallClock::time_point time;
  };
  Sound sound = {};
  std::vector<Block> blocks = {};
};

// How well a speech arrived.
struct Reception {
  double delayMs = 0;       // from mouth to ear, in the middle
  double arrivedShare = 0;  // of what was said
};

// Looks for the pieces of `speech`, which was said over and over, in what was heard. `saidAt` has the time at
// which each piece began.
Reception compare(const Sound& speech, std::span<const CallClock::time_point> saidAt, const Recording& heard);

// How loud somebody heard their own voice come back, in dB against what they said.
struct OwnEcho {
  double atFirstDb = 0;  // in the first 2 s
  double laterDb = 0;
  bool isAudible = false;  // later: loud enough, and above what is heard when nobody speaks
};

// The turn lasted from one sample of `heard` to another, and nobody spoke in its last second. The first half
// second of both is left out: the other's voice is still on its way then. The echo of the first 2 s ends a
// round trip later, and on a busy machine that varies by another half second.
OwnEcho measureOwnEcho(const Sound& said, const Sound& heard, size_t turnStart, size_t turnEnd,
                       double roundTripMs);

// Returns the level in dB below the loudest possible.
double levelOf(std::span<const int16_t> sound);
