#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <thread>

#include "common_video/i420_video_frame.h"
#include "mediacore/i_video_engine.h"
#include "modules/video_render/video_render_defines.h"
#include "video_engine/picture_size.h"

namespace VoctaRTC {
class ICMFile;
}

namespace vocta {

namespace media {
class ReceivePipeline;
}

inline constexpr uint32_t kLocalUid = 0;

// One reference to a view of the application, shared by all who need the view. The last one releases it.
using ViewReference = std::shared_ptr<void>;
// Whether the application draws the view itself. The pointer may be anything then, so it isn't retained, and
// the reference has no count.
inline bool isOwnView(const ViewReference& view) { return view && view.use_count() == 0; }

// What is known of one user's video. Of the local user, only the views and what was rendered.
struct Participant {
  static constexpr int kUnknown = -1;
  // After so long without a packet, a user's video or the user counts as gone.
  static constexpr int64_t kSilenceMs = 4000;

  explicit Participant(uint32_t uid);
  ~Participant();
  Participant(const Participant&) = delete;
  Participant& operator=(const Participant&) = delete;

  void forgetLastFrame();
  // A user who has left leaves a picture behind only where a view shows it.
  void forgetLastFrameIfGone();
  // Returns the pipeline, for the caller to end once the participants' lock is free: that waits for threads
  // which want the lock.
  [[nodiscard]] std::shared_ptr<media::ReceivePipeline> deletePipeline();

  const uint32_t uid;

  // Receiving. A time is 0 when nothing came since the pipeline was deleted.
  std::shared_ptr<media::ReceivePipeline> pipeline;
  VoctaRTC::ICMFile* file = nullptr;  // the pipeline's
  int64_t lastPacketMs = 0;
  int64_t lastVideoMs = 0;
  bool decoded = false;  // since the pipeline was made or the video interrupted
  bool isGone = false;   // the video was ended, and nothing has come since

  // Rendering.
  bool enabled = true;
  ViewReference boundView;
  std::thread::id binder;             // each engine binds its views on a thread of its own
  const void* currentView = nullptr;  // the one that a renderer was last started with; only compared
  int renderMode = VoctaRTC::kRenderModeAdaptive;
  int rotation = kUnknown;  // degrees
  VoctaRTC::PictureSize windowSize;
  VoctaRTC::PictureSize pictureSize;
  int renderedCount = 0;  // since it was last read
  VoctaRTC::I420VideoFrame lastFrame;

  // Streams.
  int currentStream = media::kLargeStream;
  int lastRequestedStream = kUnknown;
  int requestsInARow = 0;
  int streamRequestedByUser = media::kLargeStream;
  int64_t lowStreamSinceMs = kUnknown;  // when bad reception made the engine choose the small stream
  std::deque<bool> receptionWasGood;    // by report, the newest last
};

}  // namespace vocta
