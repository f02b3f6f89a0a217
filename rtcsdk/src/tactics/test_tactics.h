/*
 * Builds a call from mocked services around a tactics engine and records what the engine sends
 * out. A test has to call join() first, which creates the engine; until then there is no observer
 * for peerSays() or grades() to use. Input goes in through signals and packed peer messages, and
 * wait() moves the time. Output lands in the lists of the fixture and its reporter.
 */
#pragma once

#include <gmock/gmock.h>

#include "common/test_log.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "network/network_monitor.h"
#include "network/test_loop.h"
#include "tactics/create_net_observer.h"
#include "tactics/net_observer_base.h"

namespace vocta::rtc::netob {

// For tests: a tactics engine in a call on Wi-Fi of which all else is mocked, on a clock that the test moves.
class TacticsTest : public ::testing::Test {
 protected:
  static constexpr uint32_t kUser = 1001, kPeer = 2002;

  // The lists grow over the whole test, as neither join() nor tick() empties them.
  struct KeepingReporter : ICallReporter {
    std::span<int32_t> counters() override { return {}; }
    void reportCounters() override {}
    int reportWebAgentVideoStats(const WebAgentVideoStats&) override { return 0; }
    int reportNetOb2(std::string_view text) override { return keep(texts, text); }
    int reportNetOb3(std::string_view packed) override { return keep(audio, packed); }
    int reportNetOb4(std::string_view packed) override { return keep(video, packed); }

    std::vector<std::string> texts, audio, video;
  };

  TacticsTest() { context->networkMonitor().update({.type = kNetworkWifi}); }

  void set(const char* json) { context->parameterRegistry().setParameters(json, true, true); }
  void join() {
    // The old engine has to go first: the assignment below would create the new one before
    // destroying the old.
    observer.reset();
    if (call.state() == CallState::kCall) call.leaveChannel();
    JoinChannelCommand request;
    request.channelKey = request.channelName = "room";
    request.uid = kUser;
    call.joinChannel(request);
    call.setJoined(true);
    observer = createNetObserver(call);
    codecs.clear();
    // Sent once the engine exists, so that it can hear the signal. As codecs was emptied just
    // before, it holds only what is set from here on.
    signals.joinChannel(request);
  }
  void wait(uint32_t ms) { advance(context->networkEngine(), ms, 100); }
  void linkSamples(int count, const LinkQuality& quality, uint32_t linkId = 0) {
    while (count--) signals.vosQualityUpdated(linkId, quality);
  }
  void peerSays(const TacticsAudioQuality& quality, uint32_t netType = kNetworkWifi,
                uint32_t poorDevice = 0) {
    TacticsAudioStat stat;
    stat.uid = kPeer;
    stat.netType = netType;
    stat.poorDevice = poorDevice;
    stat.quality = quality;
    observer->onPeerMessage(kPeer, stat.packed());
  }
  // Returns "network UID TX RX" for each grade that the application was told.
  std::vector<std::string> grades() {
    // Drops events that were already waiting, so that only those of this report are returned.
    context.takeEvents();
    observer->reportNetworkQuality();
    return context.takeEvents();
  }
  // Moves the time to the next tick, and returns what the peers are told.
  std::vector<std::string> tick() {
    toPeers.clear();
    wait(2000);
    return toPeers;
  }

  // The order of these members matters. The mocks write to the lists and to manager, so these are
  // declared before context and call and outlive them. The observer comes last and is destroyed
  // first, while its call still exists.
  TestLog log;
  KeepingReporter reporter;
  std::vector<std::string> toPeers;
  std::vector<std::string> codecs;  // "NAME FRAMES/INTERLEAVE DELAY"
  std::vector<VideoSettings> videoSettings;
  size_t peerCount = 1;
  MockCallManager* manager = nullptr;
  TestContext context{services(), "app1"};
  CallContext call{*context, ""};
  CallSignals& signals = call.signals();
  std::unique_ptr<INetObserver> observer;

 private:
  // Uses emplace_back because a std::string can't be made from a string_view implicitly, as
  // push_back would need. The 0 becomes the result of the mocked call.
  static int keep(auto& list, const auto& item) {
    list.emplace_back(item);
    return 0;
  }

  CallServices services() {
    using ::testing::NiceMock;
    CallServices services;
    services.callManager = [this](CallContext&) {
      auto mock = std::make_unique<NiceMock<MockCallManager>>();
      ON_CALL(*mock, reporter).WillByDefault([this] { return &reporter; });
      ON_CALL(*mock, cpuFigure).WillByDefault([] { return 1234; });
      ON_CALL(*mock, sendTacticsMessage).WillByDefault([this](const auto& packed) {
        return keep(toPeers, packed);
      });
      // Taken before ownership passes to the caller, and valid only as long as the mock lives.
      manager = mock.get();
      return mock;
    };
    services.peerManager = [this](CallContext&) {
      auto mock = std::make_unique<NiceMock<MockPeerManager>>();
      // Reads the member at each call, so a test can change peerCount midway.
      ON_CALL(*mock, peerCount).WillByDefault([this] { return peerCount; });
      return mock;
    };
    services.mediaEngine = [this](CallContext&) {
      auto mock = std::make_unique<NiceMock<MockMediaEngine>>();
      ON_CALL(*mock, setVideoSettings).WillByDefault([this](const auto& video) {
        return keep(videoSettings, video);
      });
      ON_CALL(*mock, setAudioCodec).WillByDefault([this](const AudioCodecSettings& audio) {
        // Without a codec name the text begins with the space, as in " 4/2 0".
        return keep(codecs, audio.codecName.value_or("") + " " + std::to_string(audio.framesPerPacket) + "/" +
                                std::to_string(audio.interleavesPerPacket) + " " +
                                std::to_string(audio.minPlayoutDelayMs));
      });
      return mock;
    };
    return services;
  }
};

inline TacticsAudioQuality losing(uint32_t packets, uint32_t frames = 0) {
  TacticsAudioQuality quality;
  quality.PkLst = packets;
  quality.frameLst = frames;
  return quality;
}

// Turns a packed message into its numbers: length, service, uri, and then one for each four bytes. `countAt`
// is the offset of a list's count.
inline std::vector<uint32_t> wordsOf(const std::string& packed, size_t countAt = 0) {
  // An eight-byte field gives two words. With countAt left at 0 no further short number is read,
  // since that offset is in the header anyway.
  std::vector<uint32_t> words;
  for (Unpacker bytes(packed.data(), packed.size()); !bytes.rest().empty() && bytes.ok();) {
    const bool isShort = bytes.position() < kFrameHeaderSize || bytes.position() == countAt;
    words.push_back(isShort ? bytes.read<uint16_t>() : bytes.read<uint32_t>());
  }
  return words;
}

}  // namespace vocta::rtc::netob
