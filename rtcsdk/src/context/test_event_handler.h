#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "rtc/rtc_engine_event_handler.h"

namespace vocta::rtc {

// Notes each call with its arguments.
class NotingHandler : public IRtcEngineEventHandler {
 public:
  std::vector<std::string> take() {
    std::lock_guard lock(m_lock);
    return std::exchange(m_heard, {});
  }

  // Waits until a call is heard whose note begins with `text`, and answers all up to that one. When that
  // takes too long, the test fails.
  std::vector<std::string> waitFor(const std::string& text) {
    std::vector<std::string> heard;
    std::unique_lock lock(m_lock);
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (heard.empty() || !heard.back().starts_with(text)) {
      if (!m_signal.wait_until(lock, deadline, [this] { return !m_heard.empty(); })) {
        ADD_FAILURE() << "never heard: " << text;
        break;
      }
      heard.push_back(std::move(m_heard.front()));
      m_heard.erase(m_heard.begin());
    }
    return heard;
  }

  void noteStats(const char* name, const RtcStats& s) {
    note(name, s.duration, s.txBytes, s.rxBytes, s.txKBitrate, s.rxKBitrate, s.rxAudioKBitrate,
         s.txAudioKBitrate, s.rxVideoKBitrate, s.txVideoKBitrate, s.users);
  }
  static std::string orNull(const char* text) { return text ? text : "null"; }

  void onJoinChannelSuccess(const char* c, uint32_t uid, int e) override { note("join", c, uid, e); }
  void onRejoinChannelSuccess(const char* c, uint32_t uid, int e) override { note("rejoin", c, uid, e); }
  void onWarning(int code, const char* message) override { note("warning", code, orNull(message)); }
  void onError(int code, const char* message) override { note("error", code, orNull(message)); }
  void onAudioQuality(uint32_t uid, int q, uint16_t d, uint16_t l) override {
    note("audio quality", uid, q, d, l);
  }
  void onAudioVolumeIndication(const AudioVolumeInfo* speakers, uint32_t count, int total) override {
    note("volume", speakers ? "speakers" : "null", count, total);
    for (uint32_t i = 0; speakers && i < count; ++i) note(speakers[i].uid, speakers[i].volume);
  }
  void onLeaveChannel(const RtcStats& stats) override { noteStats("leave", stats); }
  void onRtcStats(const RtcStats& stats) override { noteStats("stats", stats); }
  void onAudioDeviceStateChanged(const char* id, int t, int s) override { note("audio device", id, t, s); }
  void onAudioMixingFinished() override { note("mixing finished"); }
  void onVideoDeviceStateChanged(const char* id, int t, int s) override { note("video device", id, t, s); }
  void onNetworkQuality(uint32_t uid, int tx, int rx) override { note("network", uid, tx, rx); }
  void onLastmileQuality(int quality) override { note("lastmile", quality); }
  void onFirstLocalVideoFrame(int w, int h, int e) override { note("local frame", w, h, e); }
  void onFirstRemoteVideoDecoded(uint32_t uid, int w, int h, int e) override {
    note("decoded", uid, w, h, e);
  }
  void onFirstRemoteVideoFrame(uint32_t uid, int w, int h, int e) override {
    note("remote frame", uid, w, h, e);
  }
  void onUserJoined(uint32_t uid, int elapsed) override { note("user joined", uid, elapsed); }
  void onUserOffline(uint32_t uid, int reason) override { note("user offline", uid, reason); }
  void onUserMuteAudio(uint32_t uid, bool muted) override { note("mute audio", uid, muted); }
  void onUserMuteVideo(uint32_t uid, bool muted) override { note("mute video", uid, muted); }
  void onUserEnableVideo(uint32_t uid, bool enabled) override { note("enable video", uid, enabled); }
  void onApiCallExecuted(const char* api, int error) override { note("api", api, error); }
  void onLocalVideoStats(const LocalVideoStats& s) override {
    note("local video", s.sentBitrate, s.sentFrameRate);
  }
  void onRemoteVideoStats(const RemoteVideoStats& s) override {
    note("remote video", s.uid, s.delay, s.width, s.height, s.receivedBitrate, s.receivedFrameRate,
         s.rxStreamType);
  }
  void onCameraReady() override { note("camera ready"); }
  void onVideoStopped() override { note("video stopped"); }
  void onConnectionLost() override { note("lost"); }
  void onConnectionInterrupted() override { note("interrupted"); }
  void onRefreshRecordingServiceStatus(int status) override { note("recording", status); }
  void onStreamMessage(uint32_t uid, int id, const char* data, size_t length) override {
    note("stream message", uid, id, std::string(data, length));
  }
  void onStreamMessageError(uint32_t uid, int id, int e, int m, int c) override {
    note("stream", uid, id, e, m, c);
  }
  void onMediaEngineLoadSuccess() override { note("loaded"); }
  void onMediaEngineStartCallSuccess() override { note("started"); }
  void onRequestChannelKey() override { note("request key"); }
  void onAudioTransportQuality(uint32_t uid, uint32_t r, uint16_t d, uint16_t l) override {
    note("a", uid, r, d, l);
  }
  void onVideoTransportQuality(uint32_t uid, uint32_t r, uint16_t d, uint16_t l) override {
    note("v", uid, r, d, l);
  }
  void onRawMessage(const char* data, int length) override { note("raw", std::string(data, length)); }

  bool onEvent(int eventId, const std::string* record) override {
    lastRecord = record ? *record : "none";
    return eventId == consumedEvent;
  }
  std::string lastRecord;
  int consumedEvent = 0;

 private:
  void note(const auto& name, const auto&... arguments) {
    std::ostringstream text;
    text << name;
    ((text << ' ' << arguments), ...);
    std::lock_guard lock(m_lock);
    m_heard.push_back(text.str());
    m_signal.notify_all();
  }

  std::mutex m_lock;
  std::condition_variable m_signal;
  std::vector<std::string> m_heard;
};

}  // namespace vocta::rtc
