#pragma once

#include <atomic>
#include <functional>
#include <thread>

#include "mediacore/video_source.h"
#include "testing/instruments/video/film.h"

// Shows a film, each picture at its time, on a thread of its own: for as long as it lives.
class Projector {
 public:
  using Screen = std::function<void(const pictures::Picture&)>;

  Projector(Film film, Screen screen);
  ~Projector();

 private:
  void run();

  const Film m_film;
  const Screen m_screen;
  std::atomic<bool> m_isOn = true;
  std::thread m_thread{&Projector::run, this};
};

// The ways on which the pictures reach the engine.

// `source` is registered, and outlives the projector.
Projector::Screen intoVideoSource(const vocta::media::VideoSource& source, int rotation = 0);
// Plugs a simulated camera in. It sees the film in its middle, as large as it fits.
Projector::Screen beforeSimulatedCamera();
// Makes the simulated desktop one display of the film's size.
Projector::Screen ontoSimulatedDisplay(const Film::Format& format);
