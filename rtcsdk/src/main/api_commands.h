#pragma once

#include <cstdint>
#include <string>
#include <tuple>

#include "common/formats/packet.h"
#include "context/join_channel_command.h"
#include "network/network_info.h"
#include "rtc/rtc_engine_ex.h"

// How the application's calls travel to the engine thread. See also JoinChannelCommand.
namespace vocta::rtc {

constexpr uint16_t kApiService = 0;

struct StartEngineCommand : Message<StartEngineCommand, kApiService, 1> {
  std::string storageDirectory;
  std::string cacheDirectory;
  std::string pluginDirectory;

  static auto fields(auto& m) { return std::tie(m.storageDirectory, m.cacheDirectory, m.pluginDirectory); }
};

struct StopEngineCommand : Message<StopEngineCommand, kApiService, 2> {};

struct LeaveChannelCommand : Message<LeaveChannelCommand, kApiService, 4> {};

struct SetParametersCommand : Message<SetParametersCommand, kApiService, 5> {
  std::string parameters;  // a JSON object

  static auto fields(auto& m) { return std::tie(m.parameters); }
};

// This command has an answer.
struct GetParameterCommand : Message<GetParameterCommand, kApiService, 6> {
  std::string keys;  // a JSON array

  static auto fields(auto& m) { return std::tie(m.keys); }
};

struct EchoTestCommand : Message<EchoTestCommand, kApiService, 9> {
  bool start = false;

  static auto fields(auto& m) { return std::tie(m.start); }
};

struct RateCommand : Message<RateCommand, kApiService, 10> {
  std::string callId;
  int32_t rating = 0;  // -1 for a complaint
  std::string description;

  static auto fields(auto& m) { return std::tie(m.callId, m.rating, m.description); }
};

struct SetProfileCommand : Message<SetProfileCommand, kApiService, 11> {
  std::string profile;  // a JSON object
  bool merge = false;   // with the present one, in place of replacing it

  static auto fields(auto& m) { return std::tie(m.profile, m.merge); }
};

// This command has an answer.
struct GetProfileCommand : Message<GetProfileCommand, kApiService, 12> {};

struct UpdateNetworkInfoCommand : Message<UpdateNetworkInfoCommand, kApiService, 13> {
  NetworkInfo network;

  static auto fields(auto& m) {
    auto& n = m.network;
    return std::tie(n.localIpv4, n.gatewayIpv4, n.localIpv6, n.gatewayIpv6, n.localIpv6List, n.nameServers,
                    n.type, n.subtype, n.level, n.rssi, n.asu, n.ssid, n.bssid);
  }
};

struct SetVideoCanvasCommand : Message<SetVideoCanvasCommand, kApiService, 14> {
  uint32_t uid = 0;
  uint64_t view = 0;  // the platform's pointer
  int32_t renderMode = 0;

  static auto fields(auto& m) { return std::tie(m.uid, m.view, m.renderMode); }
};

struct SendStreamMessageCommand : Message<SendStreamMessageCommand, kApiService, 15> {
  uint16_t streamId = 0;
  uint32_t sequence = 0;
  std::string data;

  static auto fields(auto& m) { return std::tie(m.streamId, m.sequence, m.data); }
};

struct SendReportMessageCommand : Message<SendReportMessageCommand, kApiService, 16> {
  std::string data;
  int32_t type = 0;

  static auto fields(auto& m) { return std::tie(m.data, m.type); }
};

struct ReportWebAgentVideoStatsCommand : Message<ReportWebAgentVideoStatsCommand, kApiService, 17> {
  WebAgentVideoStats stats;

  static auto fields(auto& m) {
    auto& [first, second, third, fourth] = m.stats.counters;
    return std::tie(m.stats.uid, first, second, third, fourth);
  }
};

}  // namespace vocta::rtc
