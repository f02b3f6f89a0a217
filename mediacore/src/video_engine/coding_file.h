#pragma once

#include <cstdint>
#include <memory>

#include "voice_engine/shared/application_hooks.h"

namespace vocta::media {

// Where the application records one user's coded video.
using CodingFile = VoctaRTC::ICMFilePtr;

// Returns null unless the application wants one.
inline CodingFile createCodingFile(uint32_t uid) {
  VoctaRTC::ICMFileObserver* const observer = VoctaRTC::codingModuleFileObserver;
  return CodingFile(observer ? observer->CreateFile(uid) : nullptr);
}

}  // namespace vocta::media
