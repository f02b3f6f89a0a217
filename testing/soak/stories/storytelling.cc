/*
 * Performs stories and prints how they ended: either one that is read from a file, or those that
 * several threads make from a range of seeds. A story that ends badly can be performed again with
 * parts left out, in search of a shorter one that still has one of its faults. The threads share a
 * counter that hands out the seeds and a flag that a bad story clears.
 */
#include "testing/soak/stories/storytelling.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <thread>

#include "testing/soak/stories/performance.h"

namespace stories {
namespace {

struct Outcome {
  Story story;  // as it was acted
  std::vector<Fault> faults;
  std::string complaints;
  milliseconds timeToSee;
};

Outcome perform(const Options& options, const Story& story) {
  Performance performance(options, story);
  std::vector<Fault> faults = performance.run();
  return {performance.story(), std::move(faults), performance.complaints(), performance.timeToSee()};
}

// Leaves out ever smaller parts, for as long as one of the faults stays.
Outcome shorten(const Options& options, Outcome outcome) {
  // Copies the faults of the first run, because outcome is replaced below. They are compared by
  // what alone: the details may differ from run to run.
  const auto stays = [known = outcome.faults](const Fault& fault) {
    return std::ranges::count(known, fault.what, &Fault::what) > 0;
  };
  // Of 8 steps it leaves out 4 at a time, then 2, then 1. A single step is not tried further,
  // since half of it is 0.
  for (size_t length = outcome.story.steps.size() / 2; length > 0; length /= 2) {
    for (size_t end = outcome.story.steps.size(); end > 0;) {
      // With 5 steps and a length of 2, and if none can be spared, the ranges begin at 3, 1 and 0,
      // and the last holds one step.
      const size_t begin = end - std::min(end, length);
      Story shorter = outcome.story;
      shorter.steps.erase(shorter.steps.begin() + static_cast<long>(begin),
                          shorter.steps.begin() + static_cast<long>(end));
      Outcome again = perform(options, shorter);
      if (std::ranges::any_of(again.faults, stays)) outcome = std::move(again);
      // The story may just have been replaced by a shorter one, and the next range has to lie
      // inside it.
      end = std::min(begin, outcome.story.steps.size());
    }
  }
  return outcome;
}

bool tellStory(const Options& options, const Story& story) {
  Outcome outcome = perform(options, story);
  const bool isRight = outcome.faults.empty();
  if (!isRight && options.shortens) outcome = shorten(options, std::move(outcome));
  // The header and the faults begin with "#", so readStory skips them when the output is read as a
  // story.
  std::string text = "# Story " + story.name + (isRight ? " is right" : " ENDS BADLY") + ": " +
                     std::to_string(story.people) + " people, " + std::to_string(outcome.story.steps.size()) +
                     " steps, " + std::to_string(outcome.timeToSee.count()) + " ms until all were seen\n";
  if (!isRight) text += textOf(outcome.story) + outcome.complaints;
  for (const Fault& fault : outcome.faults) {
    text += "# FAULT: " + fault.what + (fault.details.empty() ? "" : ": " + fault.details) + "\n";
  }
  std::fputs(text.c_str(), stdout);  // the whole story at once
  std::fflush(stdout);
  return isRight;
}

}  // namespace

bool tellStories(const Options& options) {
  if (!options.file.empty()) {
    std::ifstream file(options.file);
    if (!file) throw std::runtime_error(options.file + " can't be read");
    Story story = readStory(file);
    story.name = std::filesystem::path(options.file).stem();
    return tellStory(options, story);
  }
  std::atomic<uint32_t> next = options.first;
  std::atomic<bool> isRight = true;
  std::vector<std::jthread> tellers;
  for (int i = 0; i < options.atOnce; ++i) {
    tellers.emplace_back([&] {
      // Each seed goes to one teller, whichever is free first. A teller stops at the first number
      // beyond the last seed.
      for (uint32_t seed = next++; seed <= options.last; seed = next++) {
        if (!tellStory(options, makeStory(seed))) isRight = false;
      }
    });
  }
  // Joins the threads. Before that isRight isn't final, as a teller may still clear it.
  tellers.clear();
  return isRight;
}

}  // namespace stories
