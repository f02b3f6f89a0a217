#pragma once

namespace vocta::media {

// Milliseconds that the sound of this device takes more than its driver tells.
int aecDelayOffset(int magicId, bool usesOpensl);

}  // namespace vocta::media
