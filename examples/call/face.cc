/*
 * Connects one party's films and views to the eye that judges what was seen. The eye gets the
 * other party's film to compare with, while the projector plays the party's own. At the end each
 * process leaves a file with a sent and a seen picture, and once both are done `makeCallPicture`
 * joins the two files into one image.
 */
#include "face.h"

#include <filesystem>
#include <vector>

namespace {

constexpr Film::Format kTile = {640, 360};

Film filmOf(const Options& options, int party, const Film::Format& format) {
  return Film(format, options.film[party - 1], party == 2);
}

std::string seenFile(const Options& options) {
  if (options.folder.empty()) return "";
  return options.folder + (options.party == 1 ? "/seen-by-first.y4m" : "/seen-by-second.y4m");
}

std::string pictureFolder(const Options& options) {
  return options.folder.empty() ? InSourceTree("build") : options.folder;
}

// Several calls may run at once, each at its own directory server.
std::string glimpseFile(const Options& options, int party) {
  // `makeCallPicture` runs in another process and must arrive at the same name, so `directory` has
  // to be the same in both.
  return pictureFolder(options) + "/.glimpse-" + options.directory + "-" + std::to_string(party) + ".y4m";
}

}  // namespace

// `eye` is declared before `m_options`, so its initialiser must use the parameter and not the
// member.
Face::Face(const Options& options, const Film::Format& format)
    : eye(filmOf(options, options.otherParty(), format), seenFile(options)),
      m_options(options),
      m_format(format),
      m_ownView{format.width, format.height,
                [this](const OwnView::Shown& shown) { eye.see(shown.picture); }} {}

void Face::show(Projector::Screen screen) {
  m_projector.emplace(filmOf(m_options, m_options.party, m_format), std::move(screen));
}

void* Face::platformView() {
  const auto see = [this](const pictures::Picture& picture) { eye.see(picture); };
  return m_platformView.emplace(m_format.width, m_format.height, see).handle();
}

// A quarter of each side: 640 x 360 gives 160 x 90.
void* Face::mirror() { return m_mirror.emplace(m_format.width / 4, m_format.height / 4).handle(); }

void Face::keepGlimpse() {
  const std::optional<Eye::Glimpse> glimpse = eye.lastGlimpse();
  if (!glimpse) return;
  std::filesystem::create_directories(pictureFolder(m_options));
  Y4mWriter file(glimpseFile(m_options, m_options.party), kTile);
  file.add(glimpse->sent);
  file.add(glimpse->seen);
}

std::optional<std::string> makeCallPicture(const Options& options) {
  std::vector<pictures::Picture> tiles;
  // Party 2 goes first because its file holds what party 1 sent, which makes that the top row of
  // two.
  for (const int watcher : {2, 1}) {
    const pictures::Footage glimpse(glimpseFile(options, watcher), kTile.width, kTile.height, 2);
    for (int i = 0; i < glimpse.size(); ++i) tiles.push_back(glimpse[i]);
    // Removed so that a later call can't pick up an old glimpse.
    std::filesystem::remove(glimpseFile(options, watcher));
  }
  if (tiles.empty()) return std::nullopt;
  const std::string path = pictureFolder(options) + "/call.png";
  writePng(path, tiles, 2);
  return path;
}
