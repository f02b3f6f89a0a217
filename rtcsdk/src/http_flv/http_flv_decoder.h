#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vocta::rtc {

class CallContext;

// Turns an FLV stream with H.264 and AAC into media packets of user 1 and hands them to the media engine.
class HttpFlvDecoder {
 public:
  enum Result {
    kConsumed = 0,
    kIncomplete = 1,  // the rest waits in the stream for more
    kNotFlv = 2,
    kEarly = 3,  // the rest is for later; servers send a recording as fast as they can
  };

  explicit HttpFlvDecoder(CallContext& context);

  // The bytes are appended to `stream` as they arrive, and `decode` removes from its front what it has used.
  // Call `decode` whenever some have come, and every 20 ms: else a stall of the stream looks like a pause of
  // this thread.
  void initialize(std::vector<uint8_t>& stream) { m_stream = &stream; }
  Result decode();
  // Expects a new stream from its beginning.
  void reset();

 private:
  // What the stream consists of; the last two repeat.
  enum ItemKind { kFileHeader, kFirstTagSize, kTag, kTagSize };
  struct Item {
    size_t size;  // a tag's is that of its header
    const char* name;
    ItemKind successor;
  };

  const Item& next() const;
  Result take(std::span<const uint8_t> item);
  bool isDue(std::span<const uint8_t> tag);
  void takeTag(std::span<const uint8_t> tag);
  void takeVideo(std::span<const uint8_t> data);
  void takeAudio(std::span<const uint8_t> data);
  void takeAudioFormat(std::span<const uint8_t> config);
  void takeAudioFrame(std::span<const uint8_t> frame);
  void refuseAudio(const char* reason);

  void collectParameterSets(std::span<const uint8_t> data);
  void collectUnits(std::span<const uint8_t> data);
  void collectUnit(std::span<const uint8_t> unit);
  void sendFrame(bool isKeyFrame);
  std::string adtsHeader(size_t frameSize) const;
  void sendAudio(std::string_view header, std::span<const uint8_t> frame);

  CallContext& m_context;
  std::vector<uint8_t>* m_stream = nullptr;
  ItemKind m_next = kFileHeader;
  struct {
    int type = 0;         // its tag's; 0 before the first
    uint32_t timeMs = 0;  // when it was due, on the stream's clock
    uint64_t dueMs = 0;   // and on the steady one
  } m_newestFrame;
  uint64_t m_dueMs = 0;  // when the current frame was due
  uint64_t m_lastPassMs = 0;
  size_t m_leftOver = 0;  // how many bytes the last pass has left
  bool m_isDry = false;   // whether they wait for more bytes, and not for their time
  uint64_t m_dryMs = 0;   // how long the stream has been dry since a frame came in time
  uint16_t m_videoFrames = 0;
  // What the stream said of its sound. Until it says anything, the sound counts as what other users send in
  // this payload.
  struct AudioFormat {
    uint8_t payload = 77;    // 0 for sound that can't be played
    uint8_t channels = 0;    // 0 while nothing was said
    uint8_t rateIndex = 0;   // the standard's
    int sampleRate = 48000;  // tells how many packets a frame lasts
  };
  AudioFormat m_audioFormat;
  bool m_hasRefusedAudio = false;
  uint32_t m_audioPackets = 0;  // counts on from the steady clock; 0 before the first
  int64_t m_audioAhead = 0;     // how much longer the frames last than their packets
  // Holds the next frame as an Annex B byte stream; between frames, the parameter sets that go before it.
  std::string m_units;
};

}  // namespace vocta::rtc
