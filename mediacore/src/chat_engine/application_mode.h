#pragma once

namespace vocta::media {

// What the application is for: the profile's "applicationMode".
enum ApplicationMode { kCommunication = 0, kLiveBroadcasting = 1, kGame = 2, kEmbeddedSolution = 3 };

// What the engine makes of it: the profile's "appMode".
enum AppMode {
  kAppModeCommunication = 0,
  kAppModeCommunicationExtended = 1,
  kAppModeGame = 2,
  kAppModeGameExtended = 3,
  kAppModeLive = 4,
  kAppModeLiveExtended = 5,
  kAppModeAudience = 6,
};

}  // namespace vocta::media
