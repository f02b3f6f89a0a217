/*
 * Takes a frame through dropping, turning with cutting, scaling and analysis, in that order, so
 * that later steps are spared the work on dropped frames. Each step reads the result of the one
 * before, or the input if nothing has changed it yet. The results live in two member frames that
 * later calls overwrite.
 */
#include "modules/video_processing/frame_preprocessor.h"

#include <libyuv/rotate.h>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// The part of a frame that is kept, before it's turned. It begins at even coordinates, as the chroma does.
struct Cut {
  int x;
  int y;
  int width;
  int height;
};

// Rounds down to an even number, for positions and sizes that must also hold in chroma of half the
// resolution.
int Even(int64_t value) { return static_cast<int>(value / 2 * 2); }

// The largest middle part with the frame's aspect the other way round.
Cut CrosswiseMiddle(int width, int height, bool landscape) {
  if (landscape) {
    // A 640x480 frame keeps 480 * 480 / 640 = 360 columns. They begin at (640 - 360) / 4 * 2 =
    // 140, half of the rest rounded down to even.
    const int narrow = Even(int64_t{height} * height / width);
    return {(width - narrow) / 4 * 2, 0, narrow, height};
  }
  // Rounding a height of 1 to even makes it 0, which can't be divided by. The cut is then empty.
  const int low = height == 0 ? 0 : Even(int64_t{width} * width / height);
  return {0, (height - low) / 4 * 2, width, low};
}

// A quarter turn changes the orientation by itself; where that isn't what is wanted, the cut makes up for it.
Cut ChooseCut(int width, int height, bool quarter_turn, bool other_orientation) {
  // Either no change is wanted and none happens, or the turn brings the wanted one. The whole
  // frame is kept.
  if (quarter_turn == other_orientation) return {0, 0, width, height};
  const bool landscape = width > height;
  return quarter_turn ? CrosswiseMiddle(width, height, landscape)
                      : CrosswiseMiddle(Even(width), Even(height), landscape);
}

}  // namespace

void VPMFramePreprocessor::Reset() {
  analysis_.Release();
  decimator_.Reset();
  resampler_.Reset();
  analysis_enabled_ = false;
  frame_count_ = 0;
}

int32_t VPMFramePreprocessor::SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate) {
  // Checked before anything is set, so a bad call leaves the old target in force. If the resampler
  // refuses the size, the decimator keeps its rate as well.
  if (width == 0 || height == 0 || frame_rate == 0) return kVpmParameterError;
  const int32_t result =
      resampler_.SetTargetFrameSize(static_cast<int32_t>(width), static_cast<int32_t>(height));
  return result < 0 ? result : decimator_.SetTargetframe_rate(frame_rate);
}

int32_t VPMFramePreprocessor::PerformFrameControl(const I420VideoFrame& frame) {
  // Has to precede the decision, so that dropped frames count towards the incoming rate too.
  decimator_.UpdateIncomingframe_rate();
  if (!decimator_.DropFrame()) return kVpmOk;
  Trace::Add(kTraceStream, kTraceVideoProcessing, id_, "Drop frame due to frame rate");
  return kVpmFrameDropped;
}

int32_t VPMFramePreprocessor::PreprocessFrame(const I420VideoFrame& frame, I420VideoFrame** out, int rotation,
                                              int target_width, int target_height) {
  if (frame.IsZeroSize()) return kVpmParameterError;
  // The two returns up to here leave `*out` as the caller had it. After them, null means that the
  // input frame can be used as it is.
  if (PerformFrameControl(frame) == kVpmFrameDropped) return kVpmFrameDropped;

  *out = nullptr;
  const auto current = [&]() -> const I420VideoFrame& { return *out ? **out : frame; };
  // Compares the frame before it's turned; a square counts as upright.
  const bool other_orientation = (frame.width() > frame.height()) != (target_width > target_height);
  // Brings negative and large angles into 0..359: -90 becomes 270, and 450 becomes 90.
  rotation = (rotation % 360 + 360) % 360;
  if (rotation != 0 || other_orientation) {
    if (!Reorient(frame, rotation, other_orientation)) return kVpmGeneralError;
    *out = &reoriented_frame_;
  }
  if (resampler_.ApplyResample(current().width(), current().height())) {
    const int32_t result = resampler_.ResampleFrame(current(), &resampled_frame_);
    *out = result == kVpmOk ? &resampled_frame_ : nullptr;
    if (result != kVpmOk) return result;
  }
  // The count moves only while the analysis is on, and frames 0, 2, 4 and so on are measured.
  if (analysis_enabled_ && frame_count_++ % 2 == 0) analysis_.ComputeContentMetrics(current());
  return kVpmOk;
}

bool VPMFramePreprocessor::Reorient(const I420VideoFrame& frame, int rotation, bool other_orientation) {
  // Other angles count as no turn, and the frame is merely copied or cut.
  if (rotation % 90 != 0) rotation = 0;
  const bool quarter_turn = rotation % 180 != 0;
  const Cut cut = ChooseCut(frame.width(), frame.height(), quarter_turn, other_orientation);
  const int width = quarter_turn ? cut.height : cut.width;
  const int height = quarter_turn ? cut.width : cut.height;

  I420VideoFrame& out = reoriented_frame_;
  if (out.CreateEmptyFrame(width, height, width, (width + 1) / 2, (width + 1) / 2) != 0) return false;
  // The new picture has no times of its own, so they are carried over.
  out.set_timestamp(frame.timestamp());
  out.set_render_time_ms(frame.render_time_ms());

  // Halving the offsets for chroma is exact because the cut begins at even coordinates.
  const auto corner = [&](PlaneType plane) {
    const int scale = plane == kYPlane ? 1 : 2;
    return frame.buffer(plane) + cut.y / scale * frame.stride(plane) + cut.x / scale;
  };
  // Takes the size before the turn; the values of RotationMode are the degrees themselves.
  return libyuv::I420Rotate(corner(kYPlane), frame.stride(kYPlane), corner(kUPlane), frame.stride(kUPlane),
                            corner(kVPlane), frame.stride(kVPlane), out.buffer(kYPlane), out.stride(kYPlane),
                            out.buffer(kUPlane), out.stride(kUPlane), out.buffer(kVPlane),
                            out.stride(kVPlane), cut.width, cut.height,
                            static_cast<libyuv::RotationMode>(rotation)) == 0;
}

}  // namespace VoctaRTC
