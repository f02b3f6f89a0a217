#pragma once

#include <optional>
#include <string>

#include "options.h"
#include "testing/instruments/video/eye.h"
#include "testing/instruments/video/own_views.h"
#include "testing/instruments/video/projector.h"
#include "testing/instruments/video/watched_view.h"

// What a person shows, and where that person looks.
class Face {
 public:
  Face(const Options& options, const Film::Format& format);

  // Call one of these three.
  void showThroughSource() { show(intoVideoSource(source)); }
  void showToCamera() { show(beforeSimulatedCamera()); }
  void showOnScreen() { show(ontoSimulatedDisplay(m_format)); }

  // A view for the other's video: the application's own, or one of the platform.
  OwnView* ownView() { return &m_ownView; }
  void* platformView();
  // A view of the platform that nobody looks at, for the preview.
  void* mirror();

  // Leaves the last picture that was seen, beside what was sent, for `makeCallPicture`.
  void keepGlimpse();

  vocta::media::VideoSource source;
  Eye eye;

 private:
  void show(Projector::Screen screen);

  const Options& m_options;
  const Film::Format m_format;
  OwnView m_ownView;
  std::optional<WatchedView> m_platformView;
  std::optional<simulated_views::View> m_mirror;
  std::optional<Projector> m_projector;
};

// Once both have left: one picture of what each sent (left) and the other saw (right). Answers its path, or
// nothing when nobody saw anything.
std::optional<std::string> makeCallPicture(const Options& options);
