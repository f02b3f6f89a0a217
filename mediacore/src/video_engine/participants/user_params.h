#pragma once

#include <cstdint>
#include <string>

#include "video_engine/picture_size.h"

// The state of the users' video as text. Reading a user restarts the count of rendered pictures.
namespace vocta::media {

std::string describeUser(uint32_t uid);
// The remote users and then the local one, 60 at most, followed by what is sent.
std::string describeUsers(int bitrate, int frameRate, PictureSize size);

}  // namespace vocta::media
