#pragma once

#include "context/parameter_item.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc {

struct AudioParameters {
  ParameterRegistry& registry;

  ObservableBoolParameter muteMe{registry, "rtc.audio.mute_me", false};
  ObservableBoolParameter mutePeers{registry, "rtc.audio.mute_peers", false};
  PeerMuteParameter mutePeer{registry, "rtc.audio.mute_peer"};  // {"uid": number, "mute": bool}
  StringParameter codec{registry, "rtc.audio.codec", ""};       // "" keeps the media engine's
  IntParameter dtx{registry, "rtc.audio.dtx", 2};               // -1 keeps the media engine's, as below
  IntParameter framesPerPacket{registry, "rtc.audio.frames_per_packet", -1};
  IntParameter interleavesPerPacket{registry, "rtc.audio.interleaves_per_packet", -1};
  IntParameter minPlayoutDelay{registry, "rtc.audio.min_playout_delay", 100};
  IntParameter maxPlayoutDelay{registry, "rtc.audio.max_playout_delay", -1};
};

struct VideoParameters {
  ParameterRegistry& registry;

  ObservableBoolParameter muteMe{registry, "rtc.video.mute_me", false};
  ObservableBoolParameter mutePeers{registry, "rtc.video.mute_peers", false};
  PeerMuteParameter mutePeer{registry, "rtc.video.mute_peer"};  // {"uid": number, "mute": bool}
  ObservableBoolParameter capture{registry, "rtc.video.capture", true};
  ObservableBoolParameter enabled{registry, "rtc.video.enabled", false};
  ObservableBoolParameter preview{registry, "rtc.video.preview", false};
  ObservableBoolParameter localMirrored{registry, "rtc.video.local_mirrored", true};
  IntParameter bitrateLimit{registry, "rtc.video.bitrate_limit", -1};
  VideoProfileParameter profile{registry, "rtc.video.profile", {30, false}};
  ObservableStringParameter codec{registry, "rtc.video.codec", ""};
  IntParameter minPlayoutDelay{registry, "rtc.video.min_playout_delay", 500};
  IntParameter maxPlayoutDelay{registry, "rtc.video.max_playout_delay", -1};
};

struct NetworkParameters {
  ParameterRegistry& registry;

  IntParameter connectionLostPeriod{registry, "rtc.connection_lost_period", 10000};  // ms
  IntParameter peerOfflinePeriod{registry, "rtc.peer.offline_period", 20000};        // ms, 0 or less: never
  // 3 allows a direct link. With any but 0, even a small change of the network sets up the links again.
  IntParameter channelMode{registry, "rtc.channel_mode", 0};
  PortParameter vocsPort{registry, "rtc.vocs_port", 0};
  PortParameter vosPort{registry, "rtc.vos_port", 4001};
  ObservableBoolParameter lastmileTest{registry, "rtc.lastmile_test", false};
  StringListParameter vocsList{registry, "rtc.vocs_list", {}};
  StringListParameter vosList{registry, "rtc.vos_list", {}};
  StringListParameter iceList{registry, "rtc.ice_list", {}};
  StringActionParameter renewChannelKey{registry, "rtc.renew_channel_key"};
  JsonParameter netob{registry, "rtc.netob", {}};
  JsonParameter iceList2{registry, "rtc.ice_list2", {}};
};

struct SessionParameters {
  ParameterRegistry& registry;

  BoolParameter resend{registry, "rtc.resend", true};
  BoolParameter audioQualityIndication{registry, "rtc.audio_quality_indication", true};
  BoolParameter transportQualityIndication{registry, "rtc.transport_quality_indication", false};
  BoolParameter compatibleMode{registry, "rtc.compatible_mode", true};
  IntParameter clientType{registry, "rtc.client_type", 1};
  IntParameter reportLevel{registry, "rtc.report_level", 20};
  ObservableIntParameter channelProfile{registry, "rtc.channel_profile", kChannelCommunication};
  ClientRoleParameter clientRole{registry, "rtc.client_role", {kRoleAudience, ""}};
  ObservableBoolParameter dualStreamMode{registry, "rtc.dual_stream_mode", false};
  StringParameter encryptionMasterKey{registry, "rtc.encryption.master_key", ""};
  CheckedStringParameter encryptionMode{registry, "rtc.encryption.mode", "aes-128-xts"};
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
