// What the program and the guests of a troubled call tell each other: each order is answered with a status.
#pragma once

#include <array>

#include "testing/instruments/voice_judge.h"
#include "testing/soak/plan.h"

namespace soak {

struct Order {
  enum Kind { kReport, kTrimHeap, kBegin, kEnd, kEndEcho, kRelease };

  Kind kind = kReport;
  Trouble trouble = kTroubleCount;  // that begins or ends
};

// What was counted since the guest's process began.
struct Counts {
  int faults = 0;  // the guest has printed them
  int largePictures = 0;
  int smallPictures = 0;
  int screenPictures = 0;
  int messages = 0;
  int reportedGaps = 0;
  int explainedErrors = 0;

  void operator+=(const Counts& other) {
    for (int Counts::*count :
         {&Counts::faults, &Counts::largePictures, &Counts::smallPictures, &Counts::screenPictures,
          &Counts::messages, &Counts::reportedGaps, &Counts::explainedErrors}) {
      this->*count += other.*count;
    }
  }
};

struct Status {
  using TimeOfEachUser = std::array<CallClock::time_point, kMaxPeople + 1>;

  TimeOfEachUser lastPictureTaken = {};    // of those from a camera that were seen
  TimeOfEachUser lastMessageWritten = {};  // of those that were read
  double heardDb = 0;                      // in the last second
  double residentMb = 0;
  Counts counts;
};

}  // namespace soak
