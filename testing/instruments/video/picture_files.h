#pragma once

#include <fstream>
#include <span>
#include <string>

#include "testing/instruments/video/film.h"

// Both throw std::runtime_error when the file can't be written.

class Y4mWriter {
 public:
  Y4mWriter(const std::string& path, const Film::Format& format);
  // Scales it to the file's size.
  void add(const pictures::Picture& picture);

 private:
  const Film::Format m_format;
  std::ofstream m_file;
};

// The pictures, all of one size, row by row.
void writePng(const std::string& path, std::span<const pictures::Picture> tiles, int columns);
