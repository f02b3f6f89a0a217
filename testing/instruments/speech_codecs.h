#pragma once

#include <set>
#include <string>

// The names of the engine's codecs that carry speech.
std::set<std::string> speechCodecs();
