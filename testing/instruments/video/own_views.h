#pragma once

#include <functional>

#include "mediacore/i_video_render.h"
#include "testing/pictures/picture.h"

// A view of an application that draws video itself. Its address is what the application binds to a user.
struct OwnView {
  struct Shown {
    pictures::Picture picture;
    int rotation = 0;
    bool mirrored = false;
  };

  int width = 640;
  int height = 360;
  std::function<void(const Shown&)> show = {};  // on the stream's thread
};

// The render factory for such views.
vocta::media::ExternalRenderFactory& ownViewRenderers();
