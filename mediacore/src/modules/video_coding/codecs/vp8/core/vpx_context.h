#pragma once

#include <vpx/vpx_codec.h>

#include <memory>

namespace VoctaRTC::vp8 {

struct VpxContextDeleter {
  void operator()(vpx_codec_ctx_t* context) const {
    vpx_codec_destroy(context);
    delete context;
  }
};

// An encoder or decoder of libvpx, opened or not.
using VpxContext = std::unique_ptr<vpx_codec_ctx_t, VpxContextDeleter>;

}  // namespace VoctaRTC::vp8
