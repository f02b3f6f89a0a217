#pragma once

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

// Both filter in place. The first halves the level, the second doubles it.
void VrtcIlbcfix_HpInput(Samples samples, HighPassMemory& memory);
void VrtcIlbcfix_HpOutput(Samples samples, HighPassMemory& memory);

}  // namespace ilbc
