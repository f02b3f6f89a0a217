#include "modules/audio_coding/codecs/acm_codec_database.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>

#include "modules/audio_coding/codecs/acm_aac.h"
#include "modules/audio_coding/codecs/acm_codecs.h"

namespace VoctaRTC {
namespace acm2 {
namespace {

using Factory = std::unique_ptr<ACMGenericCodec> (*)(int32_t codec_id);

template <typename Encoder>
std::unique_ptr<ACMGenericCodec> Create(int32_t codec_id) {
  return std::make_unique<Encoder>(codec_id);
}

struct Row {
  CodecInst codec;
  ACMCodecDB::CodecSettings settings;
  NetEqDecoder decoder;
  Factory create;
};

// clang-format off
constexpr Row kCodecs[ACMCodecDB::kNumCodecs] = {
    // payload type, name, Hz, packet size, channels, bit/s | sizes, block, most channels | decoder | encoder
    {{107, "L16", 8000, 80, 1, 128000}, {4, {80, 160, 240, 320}, 0, 2}, kNetEqPcm16b, Create<ACMPCM16B>},
    {{108, "L16", 16000, 160, 1, 256000}, {4, {160, 320, 480, 640}, 0, 2}, kNetEqPcm16bWb, Create<ACMPCM16B>},
    {{109, "L16", 32000, 320, 1, 512000}, {2, {320, 640}, 0, 2}, kNetEqPcm16bSwb32, Create<ACMPCM16B>},
    {{9, "G722", 16000, 320, 1, 64000}, {6, {160, 320, 480, 640, 800, 960}, 0, 2}, kNetEqG722, Create<ACMG722>},
    {{119, "G722_2ch", 16000, 320, 2, 64000}, {6, {160, 320, 480, 640, 800, 960}, 0, 2}, kNetEqG722_2ch, Create<ACMG722>},
    {{120, "OPUS", 16000, 320, 1, 16000}, {4, {160, 320, 480, 640}, 0, 1}, kNetEqOpus, Create<ACMOpus>},
    {{121, "OPUSSWB", 32000, 640, 1, 25000}, {3, {160, 320, 640}, 0, 1}, kNetEqOpusSwb, Create<ACMOpus>},
    {{122, "OPUSFB", 48000, 960, 1, 64000}, {6, {120, 240, 480, 960, 1920, 2880}, 0, 1}, kNetEqOpusFb, Create<ACMOpus>},
    {{13, "CN", 8000, 160, 1, 0}, {1, {160}, 160, 1}, kNetEqCngNb, Create<ACMCNG>},
    {{98, "CN", 16000, 320, 1, 0}, {1, {320}, 320, 1}, kNetEqCngWb, Create<ACMCNG>},
    {{99, "CN", 32000, 640, 1, 0}, {1, {640}, 640, 1}, kNetEqCngSwb32, Create<ACMCNG>},
    {{127, "red", 8000, 0, 1, 0}, {1, {0}, 0, 1}, kNetEqRed, Create<ACMRED>},
    {{86, "SILK", 8000, 160, 1, 8000}, {1, {160}, 0, 1}, kNetEqSilk, Create<ACMSILK>},
    {{83, "SILKWB", 16000, 320, 1, 16000}, {1, {320}, 0, 1}, kNetEqSilkWb, Create<ACMSILK>},
    {{82, "OQTA", 16000, 320, 1, 9600}, {1, {320}, 0, 1}, kNetEqOqta, Create<ACMOQTA>},
    {{85, "RYXA", 32000, 640, 1, 18000}, {1, {640}, 0, 1}, kNetEqRyxa, Create<ACMOQTA>},
    {{84, "HELP", 8000, 160, 1, 2000}, {1, {160}, 0, 1}, kNetEqHvxc2k, Create<ACMHVXC>},
    {{87, "HELP", 8000, 160, 1, 4000}, {1, {160}, 0, 1}, kNetEqHvxc4k, Create<ACMHVXC>},
    {{79, "HEAAC", 32000, 1920, 1, 24000}, {1, {1920}, 0, 1}, kNetEqHeaac, Create<ACMFDKAAC>},
    {{78, "HEAAC_2ch", 48000, 1920, 2, 32000}, {1, {1920}, 0, 2}, kNetEqHeaac2ch, Create<ACMFDKAAC>},
    {{77, "HWAAC", 32000, 960, 1, 32000}, {1, {960}, 0, 1}, kNetEqHwaac, Create<ACMHWAAC>},
    {{75, "AACLC", 48000, 960, 1, 96000}, {1, {960}, 0, 1}, kNetEqAaclc, Create<ACMHWAAC>},
    {{74, "AACLC_2ch", 48000, 960, 2, 192000}, {1, {960}, 0, 2}, kNetEqAaclc2ch, Create<ACMHWAAC>},
};
// clang-format on

bool HasCodec(int32_t codec_id) { return codec_id >= 0 && codec_id < ACMCodecDB::kNumCodecs; }

bool SameName(const char* a, const char* b) { return strncasecmp(a, b, sizeof(CodecInst::name)) == 0; }

bool Matches(int32_t wanted, int32_t value) { return wanted == -1 || wanted == value; }

bool HasPacketSize(const ACMCodecDB::CodecSettings& settings, int32_t size) {
  const auto sizes = std::span(settings.packet_sizes).first(settings.packet_size_count);
  return size > 0 && std::ranges::find(sizes, size) != sizes.end();
}

bool IsWithin(int32_t rate, int32_t min, int32_t max) { return rate >= min && rate <= max; }

bool IsOneOf(int32_t rate, std::initializer_list<int32_t> rates) {
  return std::ranges::find(rates, rate) != rates.end();
}

bool AcceptsRate(const CodecInst& row, int32_t rate) {
  if (SameName(row.name, "OPUS")) return ACMCodecDB::IsOpusRateValid(rate);
  if (SameName(row.name, "HELP")) return ACMCodecDB::IsHVXCRateValid(rate);
  return rate == row.rate;
}

}  // namespace

int32_t ACMCodecDB::Codec(int32_t codec_id, CodecInst* codec) {
  if (!HasCodec(codec_id)) return -1;
  *codec = kCodecs[codec_id].codec;
  return 0;
}

const ACMCodecDB::CodecSettings& ACMCodecDB::Settings(int32_t codec_id) { return kCodecs[codec_id].settings; }

int32_t ACMCodecDB::CodecNumber(const CodecInst& codec, int32_t* mirror_id) {
  const int32_t codec_id = CodecId(codec);
  if (codec_id < 0) return kNoSuchCodec;
  if (!ValidPayloadType(codec.payload_type)) return kPayloadTypeOutOfRange;
  const Row& row = kCodecs[codec_id];
  const bool carries_speech = !SameName(row.codec.name, "CN") && !SameName(row.codec.name, "red");
  if (carries_speech && !HasPacketSize(row.settings, codec.packet_size)) return kPacketSizeNotAllowed;
  *mirror_id = codec_id;
  if (carries_speech && !AcceptsRate(row.codec, codec.rate)) return kRateNotAllowed;
  return codec_id;
}

int32_t ACMCodecDB::CodecId(const CodecInst& codec) {
  return CodecId(codec.name, codec.frequency, codec.channels, codec.rate);
}

int32_t ACMCodecDB::CodecId(const char* name, int32_t frequency, int32_t channels, int32_t rate) {
  // An Opus stream may change its channels at any time.
  const bool any_channels = SameName(name, "opus") && (channels == 1 || channels == 2);
  const auto* const row = std::ranges::find_if(kCodecs, [&](const Row& it) {
    return SameName(it.codec.name, name) && Matches(frequency, it.codec.frequency) &&
           Matches(rate, it.codec.rate) && (any_channels || channels == it.codec.channels);
  });
  return row == std::end(kCodecs) ? -1 : static_cast<int32_t>(row - kCodecs);
}

int32_t ACMCodecDB::ReceiverCodecNumber(const CodecInst& codec, int32_t* mirror_id) {
  return *mirror_id = CodecId(codec);
}

bool ACMCodecDB::ValidPayloadType(int32_t payload_type) { return payload_type >= 0 && payload_type <= 127; }

bool ACMCodecDB::IsRateValid(int32_t codec_id, int32_t rate) { return kCodecs[codec_id].codec.rate == rate; }

int32_t ACMCodecDB::CodecFreq(int32_t codec_id) {
  return HasCodec(codec_id) ? kCodecs[codec_id].codec.frequency : -1;
}

int32_t ACMCodecDB::BasicCodingBlock(int32_t codec_id) {
  return HasCodec(codec_id) ? kCodecs[codec_id].settings.basic_block : -1;
}

int32_t ACMCodecDB::MirrorID(int32_t codec_id) { return codec_id; }

bool ACMCodecDB::OwnsDecoder(int32_t codec_id) { return false; }

const NetEqDecoder* ACMCodecDB::NetEQDecoders() {
  static constexpr auto kDecoders = [] {
    std::array<NetEqDecoder, kNumCodecs> decoders = {};
    std::ranges::transform(kCodecs, decoders.begin(), &Row::decoder);
    return decoders;
  }();
  return kDecoders.data();
}

bool ACMCodecDB::IsISACRateValid(int32_t rate) { return rate == -1 || IsWithin(rate, 10000, 56000); }

bool ACMCodecDB::IsILBCRateValid(int32_t rate, int32_t frame_samples) {
  return (rate == 13300 && IsOneOf(frame_samples, {240, 480})) ||
         (rate == 15200 && IsOneOf(frame_samples, {160, 320}));
}

bool ACMCodecDB::IsAMRRateValid(int32_t rate) {
  return IsOneOf(rate, {4750, 5150, 5900, 6700, 7400, 7950, 10200, 12200});
}

bool ACMCodecDB::IsAMRwbRateValid(int32_t rate) {
  return IsOneOf(rate, {7000, 9000, 12000, 14000, 16000, 18000, 20000, 23000, 24000});
}

bool ACMCodecDB::IsG7291RateValid(int32_t rate) {
  return rate == 8000 || (IsWithin(rate, 12000, 32000) && rate % 2000 == 0);
}

bool ACMCodecDB::IsOpusRateValid(int32_t rate) { return IsWithin(rate, 6000, 510000); }
bool ACMCodecDB::IsSpeexRateValid(int32_t rate) { return rate > 2000; }
bool ACMCodecDB::IsCeltRateValid(int32_t rate) { return IsWithin(rate, 48000, 128000); }
bool ACMCodecDB::IsHVXCRateValid(int32_t rate) { return IsWithin(rate, 600, 4000); }
bool ACMCodecDB::IsHEAACRateValid(int32_t rate) { return IsWithin(rate, 16000, 128000); }

std::unique_ptr<ACMGenericCodec> ACMCodecDB::CreateCodecInstance(const CodecInst& codec) {
  const int32_t codec_id = CodecId(codec);
  return codec_id < 0 ? nullptr : kCodecs[codec_id].create(codec_id);
}

}  // namespace acm2
}  // namespace VoctaRTC
