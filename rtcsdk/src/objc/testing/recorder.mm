#include "objc/testing/recorder.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "platform/main_loop.h"

std::string Journal::list(auto... numbers) {
  const std::string text = (("," + std::to_string(numbers)) + ...);
  return "(" + text.substr(1) + ")";
}

std::string Journal::describe(CGSize size) {
  return list(static_cast<int>(size.width), static_cast<int>(size.height));
}
std::string Journal::describe(NSString* text) { return text.UTF8String; }
std::string Journal::describe(NSData* data) { return {static_cast<const char*>(data.bytes), data.length}; }

std::string Journal::describe(NSArray* speakers) {
  std::string text;
  for (VoctaRtcAudioVolumeInfo* speaker in speakers) text += list(speaker.uid, speaker.volume);
  return text;
}

std::string Journal::describe(VoctaRtcStats* stats) {
  return list(stats.duration, stats.txBytes, stats.rxBytes, stats.txAudioKBitrate, stats.rxAudioKBitrate,
              stats.txVideoKBitrate, stats.rxVideoKBitrate, stats.users);
}

std::string Journal::describe(VoctaRtcLocalVideoStats* stats) {
  return list(stats.sentBitrate, stats.sentFrameRate);
}

std::string Journal::describe(VoctaRtcRemoteVideoStats* stats) {
  return list(stats.uid, stats.delay, stats.width, stats.height, stats.receivedBitrate,
              stats.receivedFrameRate, stats.rxStreamType);
}

void Journal::add(std::string line) {
  std::lock_guard lock(m_lock);
  m_lines.push_back(gettid() == getpid() ? line : line + " (elsewhere)");
}

std::vector<std::string> Journal::take() {
  platform::runMainLoop();
  std::lock_guard lock(m_lock);
  return std::exchange(m_lines, {});
}

std::string Journal::waitFor(const std::string& beginning) {
  std::string found;
  platform::runMainLoopUntil([&] {
    std::lock_guard lock(m_lock);
    const auto line =
        std::ranges::find_if(m_lines, [&](const auto& line) { return line.starts_with(beginning); });
    if (line == m_lines.end()) return false;
    found = *line;
    m_lines.erase(line);
    return true;
  });
  return found;
}

static std::string nameOf(SEL selector) {
  constexpr std::string_view kPrefix = "rtcEngine:";
  std::string name = sel_getName(selector);
  if (name.starts_with(kPrefix)) name.erase(0, kPrefix.size());
  return name.substr(0, name.find(':'));
}

@implementation Recorder

- (instancetype)initWithJournal:(Journal*)journal {
  if ((self = [super init])) _journal = journal;
  return self;
}

- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    didJoinChannel:(NSString*)channel
           withUid:(NSUInteger)uid
           elapsed:(NSInteger)elapsed {
  _journal->note(nameOf(_cmd), channel, uid, elapsed);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    didRejoinChannel:(NSString*)channel
             withUid:(NSUInteger)uid
             elapsed:(NSInteger)elapsed {
  _journal->note(nameOf(_cmd), channel, uid, elapsed);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didLeaveChannelWithStats:(VoctaRtcStats*)stats {
  _journal->note(nameOf(_cmd), stats);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine reportRtcStats:(VoctaRtcStats*)stats {
  _journal->note(nameOf(_cmd), stats);
}
- (void)rtcEngineConnectionDidInterrupted:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngineConnectionDidLost:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngineRequestChannelKey:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    networkQuality:(NSUInteger)uid
         txQuality:(NSInteger)txQuality
         rxQuality:(NSInteger)rxQuality {
  _journal->note(nameOf(_cmd), uid, txQuality, rxQuality);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine lastmileQuality:(NSInteger)quality {
  _journal->note(nameOf(_cmd), quality);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didRefreshRecordingServiceStatus:(NSInteger)status {
  _journal->note(nameOf(_cmd), status);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didOccurWarning:(NSInteger)code {
  _journal->note(nameOf(_cmd), code);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didOccurError:(NSInteger)code {
  _journal->note(nameOf(_cmd), code);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didApiCallExecute:(NSString*)api error:(NSInteger)error {
  _journal->note(nameOf(_cmd), api, error);
}
- (void)rtcEngineMediaEngineDidLoaded:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngineMediaEngineDidStartCall:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
           device:(NSString*)deviceId
             type:(NSInteger)type
     stateChanged:(NSInteger)state {
  _journal->note(nameOf(_cmd), deviceId, type, state);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didJoinedOfUid:(NSUInteger)uid elapsed:(NSInteger)elapsed {
  _journal->note(nameOf(_cmd), uid, elapsed);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didOfflineOfUid:(NSUInteger)uid reason:(NSUInteger)reason {
  _journal->note(nameOf(_cmd), uid, reason);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didAudioMuted:(BOOL)muted byUid:(NSUInteger)uid {
  _journal->note(nameOf(_cmd), muted, uid);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didVideoMuted:(BOOL)muted byUid:(NSUInteger)uid {
  _journal->note(nameOf(_cmd), muted, uid);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didVideoEnabled:(BOOL)enabled byUid:(NSUInteger)uid {
  _journal->note(nameOf(_cmd), enabled, uid);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    receiveStreamMessageFromUid:(NSUInteger)uid
                       streamId:(NSInteger)streamId
                           data:(NSData*)data {
  _journal->note(nameOf(_cmd), uid, streamId, data);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    didOccurStreamMessageErrorFromUid:(NSUInteger)uid
                             streamId:(NSInteger)streamId
                                error:(NSInteger)error
                               missed:(NSInteger)missed
                               cached:(NSInteger)cached {
  _journal->note(nameOf(_cmd), uid, streamId, error, missed, cached);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    audioQualityOfUid:(NSUInteger)uid
              quality:(NSInteger)quality
                delay:(NSUInteger)delay
                 lost:(NSUInteger)lost {
  _journal->note(nameOf(_cmd), uid, quality, delay, lost);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    reportAudioVolumeIndicationOfSpeakers:(NSArray<VoctaRtcAudioVolumeInfo*>*)speakers
                              totalVolume:(NSInteger)totalVolume {
  _journal->note(nameOf(_cmd), speakers, totalVolume);
}
- (void)rtcEngineMediaEngineDidAudioMixingFinish:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngineCameraDidReady:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngineVideoDidStop:(VoctaRtcEngineKit*)engine {
  _journal->note(nameOf(_cmd));
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    firstLocalVideoFrameWithSize:(CGSize)size
                         elapsed:(NSInteger)elapsed {
  _journal->note(nameOf(_cmd), size, elapsed);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    firstRemoteVideoDecodedOfUid:(NSUInteger)uid
                            size:(CGSize)size
                         elapsed:(NSInteger)elapsed {
  _journal->note(nameOf(_cmd), uid, size, elapsed);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    firstRemoteVideoFrameOfUid:(NSUInteger)uid
                          size:(CGSize)size
                       elapsed:(NSInteger)elapsed {
  _journal->note(nameOf(_cmd), uid, size, elapsed);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine localVideoStats:(VoctaRtcLocalVideoStats*)stats {
  _journal->note(nameOf(_cmd), stats);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine remoteVideoStats:(VoctaRtcRemoteVideoStats*)stats {
  _journal->note(nameOf(_cmd), stats);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    audioTransportQualityOfUid:(NSUInteger)uid
                         delay:(NSUInteger)delay
                          lost:(NSUInteger)lost {
  _journal->note(nameOf(_cmd), uid, delay, lost);
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    videoTransportQualityOfUid:(NSUInteger)uid
                         delay:(NSUInteger)delay
                          lost:(NSUInteger)lost {
  _journal->note(nameOf(_cmd), uid, delay, lost);
}

@end
