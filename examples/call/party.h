#pragma once

#include "options.h"

// One of the two: joins the channel, talks, listens, leaves. Answers whether everything that the other said
// was heard, and the other was seen.
bool talk(const Options& options);
