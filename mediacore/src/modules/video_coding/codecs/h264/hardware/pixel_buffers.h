#pragma once

#include <CoreVideo/CoreVideo.h>

#include <initializer_list>
#include <utility>

#include "common_video/i420_video_frame.h"
#include "system_wrappers/scoped_cf_type.h"

// The raw pictures of the hardware codecs, which are NV12. A conversion that fails logs why.
namespace VoctaRTC {

ScopedCFType<CFDictionaryRef> CreateDictionary(
    std::initializer_list<std::pair<CFStringRef, CFTypeRef>> entries);
ScopedCFType<CFNumberRef> CreateNumber(int32_t value);
ScopedCFType<CFNumberRef> CreateNumber(int64_t value);

// The form of picture that both kinds of session are asked for.
ScopedCFType<CFDictionaryRef> CreatePixelBufferAttributes();

// Both must have the same size.
bool CopyVideoFrameToPixelBuffer(const I420VideoFrame& frame, CVPixelBufferRef buffer);
// `frame` gets the buffer's size.
bool VideoFrameBufferForPixelBuffer(CVPixelBufferRef buffer, I420VideoFrame* frame);

}  // namespace VoctaRTC
