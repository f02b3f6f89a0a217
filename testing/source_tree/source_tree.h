#pragma once

#include <string>
#include <string_view>

// The whole path of a file, from its path below the root of the sources.
std::string InSourceTree(std::string_view path);
