#pragma once

#include "testing/soak/stories/options.h"

namespace stories {

// Runs the stories that the options name, and prints those that end badly. Returns whether there was none.
bool tellStories(const Options& options);

}  // namespace stories
