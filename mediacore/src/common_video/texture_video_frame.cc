#include "common_video/texture_video_frame.h"

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// What an operation on pixels ends with.
template <typename Result>
Result NotReached(Result result) {
  Trace::Add(kTraceError, kTraceVideoRenderer, -1, "Not reached");
  return result;
}

}  // namespace

TextureVideoFrame::TextureVideoFrame(NativeHandle* handle, int width, int height, uint32_t timestamp,
                                     int64_t render_time_ms)
    : handle_(handle) {
  if (handle_ != nullptr) handle_->AddRef();
  I420VideoFrame::set_width(width);
  I420VideoFrame::set_height(height);
  I420VideoFrame::set_timestamp(timestamp);
  I420VideoFrame::set_render_time_ms(render_time_ms);
}

TextureVideoFrame::~TextureVideoFrame() {
  if (handle_ != nullptr) handle_->Release();
}

int TextureVideoFrame::CreateEmptyFrame(int, int, int, int, int) { return NotReached(-1); }
int TextureVideoFrame::CreateFrame(int, const uint8_t*, int, const uint8_t*, int, const uint8_t*, int, int,
                                   int, int, int) {
  return NotReached(-1);
}
int TextureVideoFrame::CopyFrame(const I420VideoFrame&) { return NotReached(-1); }
void TextureVideoFrame::SwapFrame(I420VideoFrame*) { NotReached(0); }
uint8_t* TextureVideoFrame::buffer(PlaneType) { return NotReached(nullptr); }
const uint8_t* TextureVideoFrame::buffer(PlaneType) const { return NotReached(nullptr); }
int TextureVideoFrame::allocated_size(PlaneType) const { return NotReached(-1); }
int TextureVideoFrame::stride(PlaneType) const { return NotReached(-1); }
bool TextureVideoFrame::IsZeroSize() const { return NotReached(true); }
void TextureVideoFrame::ResetSize() { NotReached(0); }

}  // namespace VoctaRTC
