#pragma once

#include "common_video/i420_video_frame.h"
#include "video_engine/picture_size.h"

namespace VoctaRTC {

// Sizes the frame, with rows of a multiple of 16 bytes. Returns 0, or -1.
int CreateAlignedFrame(PictureSize size, I420VideoFrame& frame);

// Returns the largest part of `incoming` that has the aspect of `target`. The side that is cut becomes the
// nearest multiple of 4, and so may exceed `incoming`.
PictureSize CropSizeFor(PictureSize incoming, PictureSize target);

// Copies the middle of `source`, which must be at least that large. Returns 0, or -1.
int FrameCropping(const I420VideoFrame& source, PictureSize size, I420VideoFrame& target);

}  // namespace VoctaRTC
