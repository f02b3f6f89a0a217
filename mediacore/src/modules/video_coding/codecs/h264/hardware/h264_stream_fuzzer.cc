// Access units, each behind two bytes of length, into the parser and the conversion to the platform's form.
#include <cstdlib>

#include "modules/video_coding/codecs/h264/hardware/annex_b.h"
#include "modules/video_coding/codecs/h264/parser/parser_264.h"
#include "modules/video_coding/codecs/h264/testing/streams.h"
#include "testing/fuzzing/fuzzer.h"

using namespace VoctaRTC;

namespace {

void CheckFragments(const RTPFragmentationHeader& header, size_t size) {
  for (const auto& fragment : header.fragments) {
    // The sum is made in size_t, as two 32-bit values could wrap and look small.
    if (size_t{fragment.offset} + fragment.length > size) std::abort();
  }
}

void ConvertBothWays(std::span<const uint8_t> access_unit,
                     ScopedCFType<CMVideoFormatDescriptionRef>& format) {
  // The caller keeps `format` from one access unit to the next, so units without parameter sets
  // are converted with the last ones announced.
  if (auto announced = CreateVideoFormatDescription(access_unit)) format = std::move(announced);
  ScopedCFType<CMSampleBufferRef> sample;
  if (!format || !H264AnnexBBufferToCMSampleBuffer(access_unit, format.get(), &sample)) return;
  std::vector<uint8_t> annex_b;
  RTPFragmentationHeader header;
  // Random input may be refused on the way in, but a sample that the first conversion made must
  // convert back, so a failure here is a finding.
  if (!H264CMSampleBufferToAnnexBBuffer(sample.get(), true, &annex_b, &header)) std::abort();
  CheckFragments(header, annex_b.size());
}

}  // namespace

std::vector<FuzzInput> RealInputs() {
  const ScopedFakeClock clock;
  std::vector<FuzzInput> inputs;
  for (AvcUsage usage : {kUsageFeedback, kUsageLowStream, kUsageSmallP, kUsageBroadcast}) {
    h264_testing::CoreSender sender(h264_testing::StreamConfig(usage, 32, 32));
    sender.Set(kAvcSetBitrate, 1);
    FuzzInput& input = inputs.emplace_back();
    for (int i = 0; i < 20; ++i) {
      const auto bytes = sender.Next().bytes;
      // Confirming each picture before the next is made gives the encoder references to go on
      // with.
      sender.Confirm({i});
      input.insert(input.end(),
                   {static_cast<uint8_t>(bytes.size() >> 8), static_cast<uint8_t>(bytes.size())});
      input.insert(input.end(), bytes.begin(), bytes.end());
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // The parsers and the format live as long as one input, so state builds up across its access
  // units but not from one input to the next.
  Parser_264 receiver;
  Parser_264 sender;
  ScopedCFType<CMVideoFormatDescriptionRef> format;
  std::vector<uint8_t> with_sei;
  std::span<const uint8_t> rest(data, size);
  for (uint32_t frame_id = 0; rest.size() >= 2; ++frame_id) {
    // A length beyond the end is cut to what is left: 0, 5 with two bytes behind it gives 2. Each
    // round takes at least the two length bytes, so the loop ends.
    const size_t length = std::min<size_t>(rest[0] << 8 | rest[1], rest.size() - 2);
    // A copy, so that the sanitizer sees a read past its end.
    const std::vector<uint8_t> access_unit(rest.begin() + 2, rest.begin() + 2 + length);
    rest = rest.subspan(2 + length);

    // The size of the whole input picks the mode, so it is the same for all its access units.
    receiver.IsDecodable(access_unit, frame_id, /*tentative=*/size % 2);
    CheckFragments(receiver.nal_units(), length);
    sender.AddRefSEI(&with_sei, access_unit, frame_id);
    // These fragments describe the output of AddRefSEI, so they are held against its size and not
    // against `length`.
    CheckFragments(sender.nal_units(), with_sei.size());
    ConvertBothWays(access_unit, format);
  }
  return 0;
}
