#pragma once

#include "context/parameter_item.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc {

struct AudioParameters {
  ParameterRegistry& registry;

  MuteParameter muteMe{registry, forServers("rtc.audio.mute_me", "true"), false};
  ObservableBoolParameter mutePeers{registry, forServers("rtc.audio.mute_peers"), false};
  PeerMuteParameter mutePeer{registry, forServers("rtc.audio.mute_peer")};  // {"uid": number, "mute": bool}
  StringParameter codec{registry, forServers("rtc.audio.codec"), ""};       // "" keeps the media engine's
  IntParameter dtx{registry, forServers("rtc.audio.dtx"), 2};  // -1 keeps the media engine's, as below
  IntParameter framesPerPacket{registry, forServers("rtc.audio.frames_per_packet"), -1};
  IntParameter interleavesPerPacket{registry, forServers("rtc.audio.interleaves_per_packet"), -1};
  IntParameter minPlayoutDelay{registry, forServers("rtc.audio.min_playout_delay"), 100};
  IntParameter maxPlayoutDelay{registry, forServers("rtc.audio.max_playout_delay"), -1};
};

struct VideoParameters {
  ParameterRegistry& registry;

  MuteParameter muteMe{registry, forServers("rtc.video.mute_me", "true"), false};
  ObservableBoolParameter mutePeers{registry, forServers("rtc.video.mute_peers"), false};
  PeerMuteParameter mutePeer{registry, forServers("rtc.video.mute_peer")};  // {"uid": number, "mute": bool}
  ObservableBoolParameter capture{registry, forServers("rtc.video.capture", "false"), true};
  ObservableBoolParameter enabled{registry, forServers("rtc.video.enabled", "false"), false};
  ObservableBoolParameter preview{registry, forServers("rtc.video.preview", "false"), false};
  ObservableBoolParameter localMirrored{registry, forServers("rtc.video.local_mirrored"), true};
  IntParameter bitrateLimit{registry, forServers("rtc.video.bitrate_limit"), -1};
  VideoProfileParameter profile{registry, forServers("rtc.video.profile"), {30, false}};
  ObservableStringParameter codec{registry, forServers("rtc.video.codec"), ""};
  IntParameter minPlayoutDelay{registry, forServers("rtc.video.min_playout_delay"), 500};
  IntParameter maxPlayoutDelay{registry, forServers("rtc.video.max_playout_delay"), -1};
};

struct NetworkParameters {
  ParameterRegistry& registry;

  IntParameter connectionLostPeriod{registry, forServers("rtc.connection_lost_period"), 10000};  // ms
  IntParameter peerOfflinePeriod{registry, forServers("rtc.peer.offline_period"), 20000};  // ms; 0: never
  // 3 allows a direct link. With any but 0, even a small change of the network sets up the links again.
  IntParameter channelMode{registry, forServers("rtc.channel_mode"), 0};
  PortParameter vocsPort{registry, forServers("rtc.vocs_port"), 0};
  PortParameter vosPort{registry, forServers("rtc.vos_port"), 4001};
  ObservableBoolParameter lastmileTest{registry, forServers("rtc.lastmile_test"), false};
  StringListParameter vocsList{registry, forServers("rtc.vocs_list"), {}};
  StringListParameter vosList{registry, forServers("rtc.vos_list"), {}};
  StringListParameter iceList{registry, forServers("rtc.ice_list"), {}};
  StringActionParameter renewChannelKey{registry, "rtc.renew_channel_key"};
  JsonParameter netob{registry, forServers("rtc.netob"), {}};
  JsonParameter iceList2{registry, forServers("rtc.ice_list2"), {}};
};

struct SessionParameters {
  ParameterRegistry& registry;

  BoolParameter resend{registry, forServers("rtc.resend"), true};
  BoolParameter audioQualityIndication{registry, forServers("rtc.audio_quality_indication"), true};
  BoolParameter transportQualityIndication{registry, forServers("rtc.transport_quality_indication"), false};
  BoolParameter compatibleMode{registry, forServers("rtc.compatible_mode"), true};
  IntParameter clientType{registry, forServers("rtc.client_type"), 1};
  IntParameter reportLevel{registry, forServers("rtc.report_level"), 20};
  ObservableIntParameter channelProfile{registry, notSecret("rtc.channel_profile"), kChannelCommunication};
  ClientRoleParameter clientRole{
      registry, secret(forServers("rtc.client_role", R"([2,""])")), {kRoleAudience, ""}};
  ObservableBoolParameter dualStreamMode{registry, forServers("rtc.dual_stream_mode"), false};
  CheckedStringParameter encryptionMasterKey{registry, "rtc.encryption.master_key", ""};
  CheckedStringParameter encryptionMode{registry, notSecret("rtc.encryption.mode"), "aes-128-xts"};
};

// All typed "rtc." settings: `parameters.video.enabled()` is the value of "rtc.video.enabled".
struct RtcParameters {
  explicit RtcParameters(ParameterRegistry& registry)
      : audio{registry}, video{registry}, network{registry}, session{registry} {}

  AudioParameters audio;
  VideoParameters video;
  NetworkParameters network;
  SessionParameters session;
};

}  // namespace vocta::rtc
