/*
 * Checks telephone key events from their payload to their sound. The buffer tests parse an event,
 * refuse values out of range and ask which event sounds at a given timestamp, including across the
 * wrap and between overlapping events. The generator tests measure both tones of a key at each
 * rate and go through the errors.
 */
#include <gmock/gmock.h>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/buffers/dtmf_buffer.h"
#include "modules/audio_coding/neteq/operations/dtmf_tone_generator.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

TEST(DtmfBufferTest, ReadsEvents) {
  DtmfEvent event;
  // The bytes are the event number, the end bit with the volume, and the duration with its high
  // byte first: 0x0320 is 800.
  const uint8_t kPayload[] = {7, 0x80 | 10, 0x03, 0x20};
  EXPECT_EQ(DtmfBuffer::ParseEvent(1000, std::span(kPayload).first(3), &event), DtmfBuffer::kPayloadTooShort);
  ASSERT_EQ(DtmfBuffer::ParseEvent(1000, kPayload, &event), DtmfBuffer::kOk);
  EXPECT_EQ(event.timestamp, 1000U);
  EXPECT_EQ(event.event_no, 7);
  EXPECT_EQ(event.volume, 10);
  EXPECT_EQ(event.duration, 800);
  EXPECT_TRUE(event.end_bit);
}

TEST(DtmfBufferTest, RefusesImpossibleEvents) {
  DtmfBuffer buffer(8000);
  // Each event breaks one limit. The duration of 1 in the first two keeps them from being refused
  // for their length instead.
  for (const DtmfEvent& event :
       {DtmfEvent{.event_no = 16, .duration = 1}, DtmfEvent{.volume = 37, .duration = 1},
        DtmfEvent{.duration = 0}, DtmfEvent{.duration = 65536}}) {
    EXPECT_EQ(buffer.InsertEvent(event), DtmfBuffer::kInvalidEventParameters);
  }
  EXPECT_TRUE(buffer.Empty());
  EXPECT_EQ(buffer.SetSampleRate(44100), DtmfBuffer::kInvalidSampleRate);
}

TEST(DtmfBufferTest, AnEventSoundsUntilItsEnd) {
  DtmfBuffer buffer(8000);
  constexpr uint32_t kStart = 0xFFFFFFB0;  // 10 ms before the wrap
  buffer.InsertEvent({.timestamp = kStart, .event_no = 5, .duration = 160});
  EXPECT_FALSE(buffer.GetEvent(kStart - 1));
  EXPECT_TRUE(buffer.GetEvent(kStart));
  // The 160 samples are over, but with no end bit seen the event is held for another 560.
  EXPECT_TRUE(buffer.GetEvent(kStart + 160 + 560));  // goes on for 70 ms

  // The same timestamp and event number update the stored event instead of adding a second one,
  // hence the length of 1 below.
  buffer.InsertEvent({.timestamp = kStart, .event_no = 5, .duration = 800, .end_bit = true});
  buffer.InsertEvent({.timestamp = kStart, .event_no = 5, .duration = 900});  // too late to prolong it
  ASSERT_EQ(buffer.Length(), 1U);
  EXPECT_EQ(buffer.GetEvent(kStart + 720)->duration, 800);
  EXPECT_FALSE(buffer.GetEvent(kStart + 800));
}

TEST(DtmfBufferTest, TheNextEventCutsOneWithoutEnd) {
  DtmfBuffer buffer(8000);
  buffer.InsertEvent({.timestamp = 400, .event_no = 2, .duration = 160});
  buffer.InsertEvent({.timestamp = 0, .event_no = 1, .duration = 160});
  // Inserted last but starting first, event 1 is still held at 240. At 480 it would be held too,
  // until 720, but event 2 has begun at 400, and event 1 is dropped.
  EXPECT_EQ(buffer.GetEvent(240)->event_no, 1);
  EXPECT_EQ(buffer.GetEvent(480)->event_no, 2);
  EXPECT_EQ(buffer.Length(), 1U);
}

TEST(DtmfToneGeneratorTest, MakesTheTonesOfTheKey) {
  for (const int rate : {8000, 16000, 32000, 48000}) {
    for (const int attenuation : {0, 20}) {
      DtmfToneGenerator generator;
      ASSERT_EQ(generator.Init(rate, 11, attenuation), 0);  // the # key
      AudioMultiVector output(1);
      ASSERT_EQ(generator.Generate(rate / 10, &output), rate / 10);
      const double full = 16141 * std::pow(10, -attenuation / 20.0);
      const sounds::ToneMeasure low = sounds::MeasureTone(output[0].Samples(), 941, rate);
      const sounds::ToneMeasure high = sounds::MeasureTone(output[0].Samples(), 1477, rate);
      EXPECT_NEAR(high.amplitude, full, full / 20) << rate;
      EXPECT_NEAR(low.amplitude, full * std::sqrt(0.5), full / 20) << rate;
      // Taking the low tone away leaves the high one, whose RMS is its amplitude times the root of
      // one half.
      EXPECT_NEAR(low.rest, high.amplitude * std::sqrt(0.5), full / 20) << rate;  // nothing else
    }
  }
}

TEST(DtmfToneGeneratorTest, SaysWhatItCannotDo) {
  DtmfToneGenerator generator;
  AudioMultiVector mono(1);
  AudioMultiVector stereo(2);
  EXPECT_EQ(generator.Generate(80, &mono), DtmfToneGenerator::kNotInitialized);
  EXPECT_EQ(generator.Init(8000, 16, 0), DtmfToneGenerator::kParameterError);
  EXPECT_EQ(generator.Init(8000, 0, 37), DtmfToneGenerator::kParameterError);
  // A valid Init is needed here, since Generate checks for it before it looks at the channels.
  generator.Init(8000, 0, 0);
  EXPECT_EQ(generator.Generate(80, &stereo), DtmfToneGenerator::kStereoNotSupported);
}

}  // namespace
}  // namespace VoctaRTC
