#pragma once

#include <cstdint>
#include <tuple>
#include <vector>

#include "common/formats/packet.h"

// What a tactics engine tells every two seconds: to the other members, inside a PeerTacticsMessage, and more
// fully to the report servers. Losses are in percent and times in milliseconds. `uQos` and `dQos` are the
// losses of the sender's own links, up and down; 101 when it doesn't know them.
namespace vocta::rtc::netob {

constexpr uint16_t kTacticsService = 99;

// How the audio of another member arrives.
struct AudioReception {
  uint32_t PkLst = 0;     // packets lost
  uint32_t frameLst = 0;  // frames missing when they were to be played
  uint32_t rtt = 0;
  uint32_t jitter = 0;
  uint32_t maxLst = 0;  // the longest burst
};

// These values are those of the rule in force.
struct TacticsFraming {
  uint32_t frameCount = 0;
  uint32_t frameInterleave = 0;

  static auto fields(auto& m) { return std::tie(m.frameCount, m.frameInterleave); }
};

struct TacticsAudioQuality : AudioReception {
  TacticsFraming FEC = {};
  uint32_t dQos = 0;
  uint32_t uQos = 0;

  static auto fields(auto& m) {
    return std::tie(m.PkLst, m.frameLst, m.rtt, m.jitter, m.FEC, m.maxLst, m.dQos, m.uQos);
  }
};

struct TacticsAudioStat : Message<TacticsAudioStat, kTacticsService, 2> {
  uint32_t uid = 0;
  uint32_t seq = 0;
  uint32_t codec = 0;
  uint32_t sPkCount = 0;  // packets sent
  uint32_t rPkCount = 0;  // and received
  uint32_t netType = 0;
  uint32_t poorDevice = 0;
  TacticsAudioQuality quality;

  static auto fields(auto& m) {
    return std::tie(m.uid, m.seq, m.codec, m.sPkCount, m.rPkCount, m.netType, m.poorDevice, m.quality);
  }
};

// What the other three messages begin with.
struct TacticsSender {
  uint32_t uid = 0;
  uint32_t seq = 0;
  uint32_t dQos = 0;
  uint32_t uQos = 0;

  static auto fields(auto& m) { return std::tie(m.uid, m.seq, m.dQos, m.uQos); }
};

// What is told of the video that is sent.
struct TacticsVideoQuality {
  uint32_t bwe = 0;  // the estimate of the bandwidth, kbit/s
  uint32_t lost = 0;
  uint32_t rtt = 0;
  uint32_t kbps = 0;
  uint32_t fps = 0;
  uint32_t sendPk = 0;
  uint32_t qp = 0;
  uint32_t height = 0;
  uint32_t width = 0;

  static auto fields(auto& m) {
    return std::tie(m.bwe, m.lost, m.rtt, m.kbps, m.fps, m.sendPk, m.qp, m.height, m.width);
  }
};

// What is told of all video that is received: the worst losses and delay, the sums, and the size of the last
// user's.
struct TacticsVideoRecvSummary {
  uint32_t lost3rd = 0;
  uint32_t lost4th = 0;
  uint32_t rtt = 0;
  uint32_t kbps = 0;
  uint32_t frames = 0;
  uint32_t packets = 0;
  uint32_t reserved = 0;
  uint32_t height = 0;
  uint32_t width = 0;

  static auto fields(auto& m) {
    return std::tie(m.lost3rd, m.lost4th, m.rtt, m.kbps, m.frames, m.packets, m.reserved, m.height, m.width);
  }
};

struct TacticsVideoStat : Message<TacticsVideoStat, kTacticsService, 3> {
  TacticsSender sender;
  TacticsVideoQuality sent;
  TacticsVideoRecvSummary received;

  static auto fields(auto& m) { return std::tie(m.sender, m.sent, m.received); }
};

struct TacticsAudioLocal {
  uint32_t codec = 0;
  TacticsFraming FEC = {};
  uint32_t sPkCount = 0;
  uint32_t netType = 0;
  uint32_t poorDevice = 0;
  uint32_t cpu = 0;  // 0.01 %

  static auto fields(auto& m) { return std::tie(m.codec, m.FEC, m.sPkCount, m.netType, m.poorDevice, m.cpu); }
};

struct TacticsPeerAudio {
  uint32_t uid = 0;
  AudioReception heard = {};
  uint64_t reserved = 0;

  static auto fields(auto& m) {
    return std::tie(m.uid, m.heard.PkLst, m.heard.frameLst, m.heard.rtt, m.heard.jitter, m.reserved,
                    m.heard.maxLst);
  }
};

struct TacticsAudioReport : Message<TacticsAudioReport, kTacticsService, 4> {
  TacticsSender sender;
  TacticsAudioLocal local;
  std::vector<TacticsPeerAudio> peers;

  static auto fields(auto& m) { return std::tie(m.sender, m.local, m.peers); }
};

struct TacticsPeerVideo {
  uint32_t uid = 0;
  uint32_t lost3rd = 0;  // on the way
  uint32_t lost4th = 0;  // after the repair
  uint32_t rtt = 0;
  uint32_t kbps = 0;  // the kilobits of the two seconds
  uint32_t reserved = 0;
  uint32_t height = 0;
  uint32_t width = 0;
  uint32_t streamType = 0;
  uint32_t packets = 0;
  uint32_t frames = 0;
  uint32_t complete = 0;  // frames of which every packet came
  uint32_t decSuc = 0;
  uint32_t decFail = 0;
  uint32_t render = 0;

  static auto fields(auto& m) {
    return std::tie(m.uid, m.lost3rd, m.lost4th, m.rtt, m.kbps, m.reserved, m.height, m.width, m.streamType,
                    m.packets, m.frames, m.complete, m.decSuc, m.decFail, m.render);
  }
};

struct TacticsVideoReport : Message<TacticsVideoReport, kTacticsService, 5> {
  TacticsSender sender;
  TacticsVideoQuality sent;
  std::vector<TacticsPeerVideo> peers;

  static auto fields(auto& m) { return std::tie(m.sender, m.sent, m.peers); }
};

}  // namespace vocta::rtc::netob
