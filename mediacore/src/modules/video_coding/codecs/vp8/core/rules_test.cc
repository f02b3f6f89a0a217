/*
 * Checks the rules of the reference pools and of the frame rate adaptation on bare numbers,
 * without opening a codec. References plans and keeps a run of frames and collects what each one
 * predicts from. The pool carries its state from one call to the next, so frame numbers run on
 * through a test. The adaptation gets made-up frames and a new object for each case, so that no
 * round reaches into the next case.
 */
#include <gmock/gmock.h>

#include "modules/video_coding/codecs/vp8/core/frame_rate_adaptation.h"
#include "modules/video_coding/codecs/vp8/core/reference_pool.h"

namespace VoctaRTC::vp8 {
namespace {

using testing::ElementsAre;

// The numbers that the next frames predict from.
std::vector<int> References(EncoderPool& pool, int frames, EncoderPool::Request request) {
  std::vector<int> references;
  // The confirmed numbers go with the first frame only; the rest of the run reports nothing new.
  for (int i = 0; i < frames; ++i, request.good_frames = {}) {
    const FramePlan plan = pool.Plan(request);
    references.push_back(plan.numbers.ref_frame_number);
    pool.Keep(plan);
  }
  return references;
}

TEST(EncoderPoolTest, LossClassSaysHowOftenAnUnconfirmedFrameIsRisked) {
  const auto references = [](int loss_class) {
    EncoderPool pool;
    return References(pool, 9, {.loss_class = loss_class});
  };
  // The key frame comes first and names itself. With class 1, frame 2 has to predict from
  // confirmed frame 0, and frame 3 may risk 2 again. With class 5, frames 1 to 5 form a chain and
  // frame 6 goes back to 0.
  EXPECT_THAT(references(0), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(references(1), ElementsAre(0, 0, 0, 2, 0, 4, 0, 6, 0));
  EXPECT_THAT(references(5), ElementsAre(0, 0, 1, 2, 3, 4, 0, 6, 7));
}

TEST(EncoderPoolTest, ConfirmationReleasesOlderFramesButTheKeepFrame) {
  EncoderPool pool;
  // The loss class is 0 here, so frames 0 to 11 all name key frame 0. The report on 10 then moves
  // frames 12 and 13 to it.
  References(pool, 12, {});
  const uint32_t ten[] = {10};
  EXPECT_THAT(References(pool, 2, {.good_frames = ten}), ElementsAre(10, 10));
  EXPECT_EQ(pool.Find(9), kNoBuffer);
  EXPECT_NE(pool.Find(0), kNoBuffer);

  // Frame 10 is crowded out, long-term frame 64 isn't.
  EXPECT_EQ(References(pool, 86, {}).back(), 0);
  // The run above ended with frame 99. Frame 100 brings the report on 64, which becomes the keep
  // frame and releases 0.
  const uint32_t long_term[] = {64};
  EXPECT_THAT(References(pool, 1, {.good_frames = long_term}), ElementsAre(64));
  EXPECT_EQ(pool.keep_frame_number(), 64);
  EXPECT_EQ(pool.Find(0), kNoBuffer);
}

TEST(EncoderPoolTest, FrameThatIsNoReferenceNamesWhatItPredictsFrom) {
  EncoderPool pool;
  References(pool, 4, {});
  // These are frames 4 and 5. Both name 3, since neither of them is held.
  EXPECT_THAT(References(pool, 2, {.no_last_update = true}), ElementsAre(3, 3));
  EXPECT_EQ(pool.Find(4), kNoBuffer);

  // The dropped frame would have been 6, so the next plan has that number again. Drop also forgets
  // the last reference, which leaves only keep frame 0 to predict from.
  pool.Drop(pool.Plan({}), 0);
  const FramePlan plan = pool.Plan({.no_last_update = true});
  EXPECT_EQ(plan.numbers.frame_number, 6);
  EXPECT_EQ(plan.numbers.ref_frame_number, 0);
  EXPECT_EQ(plan.ref_buffer, pool.Find(0));
}

TEST(DecoderPoolTest, OldestFrameGoesEvenWhenAllAreLongTerm) {
  for (const int spacing : {1, 64}) {
    DecoderPool pool;
    for (int i = 0; i < 17; ++i) {
      // Reference and keep frame stay at 0, so ReleaseLongTermFrames lets nothing go and only Hold
      // makes room. At a spacing of 1 only frame 0 is long-term and frame 1 goes; at 64 all are,
      // and 0 goes.
      const vp8_frame_numbers_t numbers = {i * spacing, 0, 0};
      const int buffer = pool.FreeBuffer();
      ASSERT_LT(buffer, VP8_POOL_BUFFERS);
      pool.BeginFrame(numbers, i == 0);
      pool.FinishFrame(numbers, buffer, true);
    }
    EXPECT_LT(pool.FreeBuffer(), VP8_POOL_BUFFERS);
    EXPECT_EQ(pool.Find(spacing == 1 ? 1 : 0), kNoBuffer);
    EXPECT_NE(pool.Find(spacing == 1 ? 0 : 64), kNoBuffer);
  }
}

TEST(FrameRateAdaptationTest, TradesFrameRateForSizeInItsFourAreas) {
  struct Case {
    int pixels;
    double rate;
    double new_rate;
    int step;
    bool largest = false;
    int q = 40;  // a fine one also raises the frame rate by 1.5
  };
  constexpr Case kCases[] = {{57600, 20, 15, 0, true},
                             {57600, 3, 7, -1, true},
                             {320 * 240, 6, 10, -1, true},
                             {28672, 9.5, 7, 1, false, 18},
                             {28672, 2, 4, 0},
                             {57600, 13.5, 7, 2, false, 18},
                             {147456, 7, 11, -1},
                             {230400, 6, 14, -2},
                             {230400, 20, 15, 0},
                             {452 * 254, 6, 10, -1},
                             {452 * 254, 15, 15, 0},
                             {452 * 254, 13.5, 11, 1, false, 18},
                             {452 * 254, 14.5, 11, 1, false, 30},
                             {226 * 128, 9.5, 7, 1, false, 18},
                             {480 * 360, 20, 20, 0, true},
                             {640 * 480, 20, 20, 0},
                             {640 * 480, 0.25, 4, 0}};
  for (const Case& c : kCases) {
    FrameRateAdaptation adaptation;
    const FrameRateAdaptation::Frame frame = {.base_q = c.q,
                                              .worst_q = 60,
                                              .maximum_buffer_bits = 1000,
                                              .per_frame_bits = 100,
                                              .pixels = c.pixels,
                                              .largest_size = c.largest};
    // Three frames of a round have to leave the rate alone; the fourth brings the decision.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(adaptation.Update(frame, c.rate).frame_rate, c.rate);
    const auto decision = adaptation.Update(frame, c.rate);
    EXPECT_EQ(decision.frame_rate, c.new_rate) << c.pixels << " at " << c.rate;
    EXPECT_EQ(decision.resize_step, c.step) << c.pixels << " at " << c.rate;
  }
}

TEST(FrameRateAdaptationTest, FollowsQuantizerBufferAndDrops) {
  struct Case {
    int q;
    int buffer_level;  // it was 500
    int dropped;
    double change;
  };
  // A fall from 500 to 440 changes nothing at quantizer 40 but costs 1 at 58, while a fall to 200
  // costs 3 even at 40. One dropped frame costs 4 with the buffer steady.
  constexpr Case kCases[] = {{30, 500, 0, 0.5}, {25, 500, 0, 1},    {20, 500, 0, 1.5}, {20, 1000, 0, 9.5},
                             {40, 200, 0, -3},  {58, 490, 0, -0.5}, {60, 490, 0, -1},  {58, 440, 0, -1},
                             {40, 440, 0, 0},   {40, 500, 1, -4}};
  for (const Case& c : kCases) {
    FrameRateAdaptation adaptation;
    FrameRateAdaptation::Frame frame = {.base_q = c.q,
                                        .worst_q = 60,
                                        .buffer_level = 500,
                                        .maximum_buffer_bits = 1000,
                                        .per_frame_bits = 100,
                                        .pixels = 640 * 480};
    // A whole round at level 500 goes first, so that the second has a level to be compared with.
    // The rate passed in stays 10, so the result shows the change of the second round alone.
    for (int i = 0; i < 4; ++i) adaptation.Update(frame, 10);
    frame.buffer_level = c.buffer_level;
    frame.dropped = c.dropped;
    for (int i = 0; i < 3; ++i) adaptation.Update(frame, 10);
    EXPECT_EQ(adaptation.Update(frame, 10).frame_rate, 10 + c.change) << c.q << ", " << c.buffer_level;
  }
}

}  // namespace
}  // namespace VoctaRTC::vp8
