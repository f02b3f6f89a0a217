/*
 * Connects the engine's codec API to the audio coding module in shared_.coding. Requests are
 * checked and converted here before the module sees them, and its answers are converted back for
 * the caller. The conversion concerns SILK, whose packet sizes differ between the two sides, so a
 * codec that crosses this border must pass through ToCodingModule or FromCodingModule. Reading the
 * codecs in use and setting VAD or DTX need an initialized engine, while the list of codecs can be
 * read without one.
 */
#include "voice_engine/interfaces/che_codec_impl.h"

#include <strings.h>

#include <algorithm>

#include "modules/audio_coding/codecs/audio_profile.h"

namespace VoctaRTC {
namespace {

// An exclusive bound: a packet of 959 samples gets past the check in SetSendCodec, one of 960 is
// refused.
constexpr int kMaxL16PacketSize = 960;
constexpr int kZelappPayloadType = 85;
constexpr int kZelappBitRate = 24000;

// Ignores case but compares whole names, so "silk" matches "SILK", while "SILKWB" needs an entry
// of its own.
bool IsNamed(const CodecInst& codec, std::initializer_list<const char*> names) {
  return std::ranges::any_of(names, [&](const char* name) { return strcasecmp(codec.name, name) == 0; });
}

// SILK runs inside the coding module at a higher rate than it tells, so its packets have more samples there.
struct SilkPacketSize {
  int frequency;
  // In samples, as callers of ChECodec give and get it.
  int told;
  // In samples, as the coding module needs it.
  int inside;
};
// Both sizes of a row last equally long, so they differ by 4/3: 1440 samples at 24000 Hz are 60
// ms, and so are 1920 at 32000 Hz. A new row must keep to this, or the packet's duration changes
// on the way.
constexpr SilkPacketSize kSilkPacketSizes[] = {
    {24000, 1440, 1920}, {24000, 960, 1280}, {24000, 480, 640},
    {12000, 720, 960},   {12000, 480, 640},  {12000, 240, 320},
};

// The member pointers give the direction, so one table serves both ways. A size without a row for
// its frequency stays as it is; for a codec to be sent, IsCodecValid then judges it. The frequency
// itself isn't converted.
void ConvertPacketSize(CodecInst& codec, int SilkPacketSize::*from, int SilkPacketSize::*to) {
  if (!IsNamed(codec, {"SILK", "SILKWB"})) return;
  for (const SilkPacketSize& size : kSilkPacketSizes) {
    if (size.frequency != codec.frequency || size.*from != codec.packet_size) continue;
    codec.packet_size = size.*to;
    return;
  }
}

void ToCodingModule(CodecInst& codec) {
  ConvertPacketSize(codec, &SilkPacketSize::told, &SilkPacketSize::inside);
}

void FromCodingModule(CodecInst& codec) {
  ConvertPacketSize(codec, &SilkPacketSize::inside, &SilkPacketSize::told);
}

// The fixed rate needs both the payload type and the profile's "zelapp" switch. With the switch
// off, payload type 85 gets the profile's "oqtaBitRate" like the others.
int OqtaBitRate(const CodecInst& codec) {
  const AudioProfile& profile = AudioProfile::Current();
  if (codec.payload_type == kZelappPayloadType && profile.GetBool("zelapp", false)) return kZelappBitRate;
  return profile.GetInt("oqtaBitRate", 0);
}

}  // namespace

int ChECodecImpl::NumOfCodecs() {
  shared_.AddTrace(kTraceApiCall, "NumOfCodecs()");
  const int count = AudioCodingModule::NumberOfCodecs();
  shared_.AddTrace(kTraceInfo, "NumOfCodecs() => %u", static_cast<unsigned>(count));
  return count;
}

int ChECodecImpl::GetCodec(int index, CodecInst& codec) {
  shared_.AddTrace(kTraceApiCall, "GetCodec(index=%d, codec=?)", index);
  if (AudioCodingModule::Codec(index, &codec) != 0) {
    return shared_.Fail(kInvalidListNumber, "GetCodec() invalid index");
  }
  // The module lists its own sizes: SILK at 24000 Hz with 640 samples is told as 480, which
  // SetSendCodec turns into 640 again.
  FromCodingModule(codec);
  return 0;
}

int ChECodecImpl::SetSendCodec(const CodecInst& codec) {
  shared_.AddTrace(kTraceApiCall, "SetSendCodec(codec)");
  if (!shared_.statistics.Initialized()) return -1;
  // Works on a copy, since the caller's codec must keep the size it was told. The checks below see
  // the converted size.
  CodecInst inside = codec;
  ToCodingModule(inside);

  const auto refuse = [this](const char* message) { return shared_.Fail(kInvalidArgument, message); };
  if (IsNamed(inside, {"L16"}) && inside.packet_size >= kMaxL16PacketSize) {
    return refuse("SetSendCodec() invalid L16 packet size");
  }
  // These are payloads that go along with speech (comfort noise, key tones, redundancy), so none
  // of them can encode the voice itself.
  if (IsNamed(inside, {"CN", "TELEPHONE-EVENT", "RED"})) return refuse("SetSendCodec() invalid codec name");
  if (inside.channels != 1 && inside.channels != 2) {
    return refuse("SetSendCodec() invalid number of channels");
  }
  // Must come after ToCodingModule, because the module knows SILK only by its inside sizes.
  if (!AudioCodingModule::IsCodecValid(inside)) return refuse("SetSendCodec() invalid codec");

  // For these two codecs the rate handed over here comes from the profile, not from codec.rate.
  if (IsNamed(inside, {"OQTA", "RYXA"})) shared_.coding->SetOqtaBitRate(OqtaBitRate(inside));
  if (shared_.coding->RegisterSendCodec(inside) != 0) {
    shared_.AddTrace(kTraceError, "SetSendCodec() failed to register codec to ACM");
    return -1;
  }
  return 0;
}

int ChECodecImpl::GetSendCodec(CodecInst& codec) {
  shared_.AddTrace(kTraceApiCall, "GetSendCodec(codec=?)");
  if (!shared_.RequireInit("GetSendCodec")) return -1;
  if (shared_.coding->SendCodec(&codec) != 0) {
    return shared_.Fail(kCannotReadSendCodec, "GetSendCodec() failed to get send codec");
  }
  FromCodingModule(codec);
  shared_.AddTrace(kTraceInfo, "GetSendCodec() => plname=%s, pacsize=%d, plfreq=%d, channels=%d, rate=%d",
                   codec.name, codec.packet_size, codec.frequency, codec.channels, codec.rate);
  return 0;
}

int ChECodecImpl::GetRecCodec(CodecInst& codec) {
  shared_.AddTrace(kTraceApiCall, "GetRecCodec(codec=?)");
  if (!shared_.RequireInit("GetRecCodec")) return -1;
  if (shared_.coding->ReceiveCodec(&codec) != 0) {
    return shared_.Fail(kCannotReadReceiveCodec, "GetRecCodec() failed to get received codec");
  }
  FromCodingModule(codec);
  shared_.AddTrace(kTraceInfo, "GetRecCodec() => plname=%s, pacsize=%d, plfreq=%d, channels=%d, rate=%d",
                   codec.name, codec.packet_size, codec.frequency, codec.channels, codec.rate);
  return 0;
}

// Looking for silence and leaving it out are separate: with enable and disable_dtx both true,
// silence is found but still sent. With enable false both are off, whatever disable_dtx says.
int ChECodecImpl::SetVADStatus(bool enable, int mode, bool disable_dtx) {
  shared_.AddTrace(kTraceApiCall, "SetVADStatus(enable=%i, mode=%i, disableDTX=%i)", enable, mode,
                   disable_dtx);
  if (!shared_.RequireInit("SetVADStatus")) return -1;
  // The range is checked before the cast, so the module only gets modes that ACMVADMode has.
  const bool is_known = mode >= kVadQuality && mode <= kVadVeryAggressive;
  const ACMVADMode vad_mode = is_known ? static_cast<ACMVADMode>(mode) : kVadQuality;
  // DTX comes first and VAD second, as in VAD() below. Both are bool, so the compiler wouldn't
  // notice a swap.
  return shared_.Answer(shared_.coding->SetVAD(enable && !disable_dtx, enable, vad_mode), kCodingModuleError,
                        "SetVADStatus() failed to set VAD");
}

int ChECodecImpl::GetVADStatus(bool& enabled, int& mode, bool& dtx_disabled) {
  shared_.AddTrace(kTraceApiCall, "GetVADStatus");
  if (!shared_.RequireInit("GetVADStatus")) return -1;
  bool dtx_enabled = false;
  ACMVADMode vad_mode = kVadQuality;
  if (shared_.coding->VAD(&dtx_enabled, &enabled, &vad_mode) != 0) {
    return shared_.Fail(kCodingModuleError, "GetVADStatus() failed to get VAD status");
  }
  // The module tells whether DTX is on, the API whether it's off. On failure this and mode keep
  // the caller's values.
  dtx_disabled = !dtx_enabled;
  mode = vad_mode;
  return 0;
}

int ChECodecImpl::SetDtxMode(DtxModes mode) {
  shared_.AddTrace(kTraceApiCall, "SetDtxMode(mode=%i)", mode);
  if (!shared_.RequireInit("SetDtxMode")) return -1;
  return shared_.Answer(shared_.coding->SetDtxMode(mode), kCodingModuleError,
                        "SetDtxMode() failed to set Dtx Mode");
}

int ChECodecImpl::SetREDStatus(bool enable) { return shared_.coding->SetREDStatus(enable); }

int ChECodecImpl::GetREDStatus(bool& enabled) {
  enabled = shared_.coding->REDStatus();
  // The state itself, 1 or 0, so a result other than 0 doesn't mean failure.
  return enabled;
}

int ChECodecImpl::StartAudioFileRecord() {
  // Without a file there is nothing to start, which counts as success.
  if (shared_.coding_module_file != nullptr) shared_.coding_module_file->Start();
  return 0;
}

int ChECodecImpl::StopAudioFileRecord() {
  if (shared_.coding_module_file != nullptr) shared_.coding_module_file->Stop();
  return 0;
}

}  // namespace VoctaRTC
