#include "testing/source_tree/source_tree.h"

std::string InSourceTree(std::string_view path) { return std::string(SOURCE_TREE "/").append(path); }
