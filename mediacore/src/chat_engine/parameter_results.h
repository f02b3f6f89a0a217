#pragma once

namespace vocta::media {

// What a "che." parameter answers when nobody got it.
inline constexpr int kNoAudioEngine = -1;
inline constexpr int kNoVideoEngine = -19;
inline constexpr int kInvalidParameter = -22;  // an unknown key, or a bad value

}  // namespace vocta::media
