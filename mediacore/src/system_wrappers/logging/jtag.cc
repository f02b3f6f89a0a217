#include "system_wrappers/logging/jtag.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <map>
#include <mutex>

#include "system_wrappers/clock.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {
namespace {

constexpr int kUserSlots = 40;
constexpr int kSharedSlot = kUserSlots - 1;
constexpr size_t kMinPacketSize = 16;
constexpr int kMaxId = kJtagVosTimeout;

// Registers that only this file writes. The first ones are the first of kUserSlots each.
enum : int {
  kUser = 200,
  kSdkRxBigVidPacks = 240,
  kSdkRxSmallVidPacks = 280,
  kRxVidPacks = 320,
  kLostVidPacks = 360,
  kDecIn = 400,
  kDecOut = 440,
  kRenderOut = 480,
  kRenderSize = 521,
  kLastTimeStampHigh = 100,
  kLastTimeStampLow = 101,
  kRenderOutLocal = 520,
  kRenderSizeLocal = 561,
  kPrPFrames = 562,
  kPrPDuration = 563,
};

struct Group {
  int first_id;
  int count;
  bool counter;  // starts again after each report
};

constexpr Group kGroups[] = {
    {kLastTimeStampHigh, 2, false},   {kJtagReqCameraSize, 1, false},
    {kJtagReqCameraFps, 1, false},    {kJtagCameraSize, 1, false},
    {kJtagLocalVideoMuted, 4, false},                                             // to kJtagMyUid
    {kUser, kUserSlots, false},       {kSdkRxBigVidPacks, 7 * kUserSlots, true},  // to kRenderOut
    {kRenderOutLocal, 1, true},       {kRenderSize, kUserSlots, false},
    {kRenderSizeLocal, 1, false},     {kPrPFrames, 2, true},
    {kJtagCamOutFrames, 10, true},  // to kJtagSdkSentVPacksSmall
    {kJtagVosTimeout, 1, true},
};

// What a user's new slot starts with at 0.
constexpr int kClearedForUser[] = {kRxVidPacks, kLostVidPacks, kDecIn, kDecOut, kRenderOut};

[[gnu::format(printf, 2, 3)]] void AppendLine(std::string& text, const char* format, ...) {
  char line[512];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(line, sizeof(line), format, arguments);
  va_end(arguments);
  text.append(line).push_back('\n');
}

int Width(int32_t size) { return static_cast<uint32_t>(size) >> 16; }
int Height(int32_t size) { return size & 0xFFFF; }
int32_t Size(int width, int height) { return static_cast<int32_t>(width * 65536u + height); }

bool IsLocal(uint32_t uid) { return uid == 0; }

// All of it is used under `_theRegLock`.
class Registers {
 public:
  void Write(int id, int32_t value) {
    if (Known(id)) values_[id] = value;
  }
  void Add(int id, uint32_t amount = 1) { Write(id, static_cast<int32_t>(Read(id) + amount)); }
  // Returns -1 for an unknown register.
  int32_t Read(int id) const { return Known(id) ? values_[id] : -1; }

  void AllocateSlot(uint32_t uid);
  void ReleaseSlot(uint32_t uid);
  void AddForUser(uint32_t uid, int first_id, uint32_t amount = 1) { Add(first_id + SlotFor(uid), amount); }
  void ReceivePacket(uint32_t uid, uint16_t sequence_number);
  void RenderFrame(uint32_t uid, int32_t size);

  std::string Report(int64_t now) const;
  void BeginPeriod(int64_t now);

 private:
  static bool Known(int id) {
    return std::any_of(std::begin(kGroups), std::end(kGroups), [id](const Group& group) {
      return id >= group.first_id && id < group.first_id + group.count;
    });
  }

  // The slot that holds `uid` (0: a free one), or kSharedSlot.
  int FindSlot(uint32_t uid) const;
  int SlotFor(uint32_t uid);
  void ClearSlot(int slot, uint32_t uid);

  void ReportRemote(std::string& text) const;
  void ReportLocal(std::string& text) const;

  std::array<int32_t, kMaxId + 1> values_ = {};
  std::map<uint32_t, int> last_seq_nr_;  // by user
};

int Registers::FindSlot(uint32_t uid) const {
  const auto* const first = &values_[kUser];
  return static_cast<int>(std::find(first, first + kSharedSlot, static_cast<int32_t>(uid)) - first);
}

int Registers::SlotFor(uint32_t uid) {
  AllocateSlot(uid);
  return uid == 0 ? kSharedSlot : FindSlot(uid);
}

void Registers::ClearSlot(int slot, uint32_t uid) {
  values_[kUser + slot] = static_cast<int32_t>(uid);
  for (const int first_id : kClearedForUser) values_[first_id + slot] = 0;
}

void Registers::AllocateSlot(uint32_t uid) {
  if (IsLocal(uid) || FindSlot(uid) != kSharedSlot) return;
  const int free = FindSlot(0);
  if (free != kSharedSlot) ClearSlot(free, uid);
}

void Registers::ReleaseSlot(uint32_t uid) {
  const int slot = uid == 0 ? kSharedSlot : FindSlot(uid);
  if (slot != kSharedSlot) ClearSlot(slot, 0);
}

void Registers::ReceivePacket(uint32_t uid, uint16_t sequence_number) {
  const int slot = SlotFor(uid);
  int& last = last_seq_nr_[uid];
  Add(kRxVidPacks + slot);
  // Smaller numbers are late packets or a wrap-around, not losses.
  if (last != 0 && last + 1 < sequence_number) Add(kLostVidPacks + slot, sequence_number - last - 1);
  last = sequence_number;
}

void Registers::RenderFrame(uint32_t uid, int32_t size) {
  if (IsLocal(uid)) {
    Add(kRenderOutLocal);
    Write(kRenderSizeLocal, size);
  } else {
    const int slot = SlotFor(uid);
    Add(kRenderOut + slot);
    Write(kRenderSize + slot, size);
  }
}

std::string Registers::Report(int64_t now) const {
  const auto low = static_cast<uint32_t>(Read(kLastTimeStampLow));
  const int64_t last = int64_t{Read(kLastTimeStampHigh)} << 32 | low;
  std::string text;
  AppendLine(text, "Period: %d ms (%lld - %lld)", static_cast<int>(static_cast<uint32_t>(now) - low),
             static_cast<long long>(last), static_cast<long long>(now));
  AppendLine(text, "uid: %u vosTimeout: %d", Read(kJtagMyUid), Read(kJtagVosTimeout));
  ReportRemote(text);
  text += '\n';
  ReportLocal(text);
  AppendLine(text, "nolistener=%d", Read(kJtagNoListener));
  return text;
}

void Registers::ReportRemote(std::string& text) const {
  for (int slot = 0; slot < kUserSlots; ++slot) {
    const auto uid = static_cast<uint32_t>(Read(kUser + slot));
    if (slot == kSharedSlot) {
      AppendLine(text, "\n++++++++Remote: merge all unknown users");
    } else if (uid != 0) {
      AppendLine(text, "\n++++++++Remote: uid=%u", uid);
    } else {
      continue;
    }
    const int32_t size = Read(kRenderSize + slot);
    AppendLine(text,
               "  sdkRxBig=%d sdkRxSmall=%d Rx=%d lost=%d decInFrms=%d decOutFrms=%d renderInFrms=%d "
               "renderOutSize=%dx%d",
               Read(kSdkRxBigVidPacks + slot), Read(kSdkRxSmallVidPacks + slot), Read(kRxVidPacks + slot),
               Read(kLostVidPacks + slot), Read(kDecIn + slot), Read(kDecOut + slot), Read(kRenderOut + slot),
               Width(size), Height(size));
  }
}

void Registers::ReportLocal(std::string& text) const {
  const int32_t requested = Read(kJtagReqCameraSize);
  const int32_t camera = Read(kJtagCameraSize);
  const int32_t rendered = Read(kRenderSizeLocal);
  const auto duration = static_cast<uint32_t>(Read(kPrPDuration));
  const double prp = duration ? static_cast<uint32_t>(Read(kPrPFrames)) * 1000.0 / duration : 0;
  AppendLine(text, "++++++++local:");
  AppendLine(text, "  setCam=%dx%d@%dfps camOut=%dx%d videoMuted=%d stopVidSent=%d camOutFrms=%d",
             Width(requested), Height(requested), Read(kJtagReqCameraFps), Width(camera), Height(camera),
             Read(kJtagLocalVideoMuted), Read(kJtagDisableLocalVidTx), Read(kJtagCamOutFrames));
  AppendLine(
      text,
      "  encInFrms=%d encOutFrmsMaster=%d encOutFrmsSmall=%d willTxMaster=%d willTxSmall=%d TxMaster=%d "
      "TxSmall=%d sdkTxMaster=%d sdkTxSmall=%d",
      Read(kJtagEncInFrames), Read(kJtagEncOutFramesMaster), Read(kJtagEncOutFramesSmall),
      Read(kJtagToSendVPacksMaster), Read(kJtagToSendVPacksSmall), Read(kJtagSentVPacksMaster),
      Read(kJtagSentVPacksSmall), Read(kJtagSdkSentVPacksMaster), Read(kJtagSdkSentVPacksSmall));
  AppendLine(text, "  renderInFrms=%d renderOutSize=%dx%d prp=%.1ffps", Read(kRenderOutLocal),
             Width(rendered), Height(rendered), prp);
}

void Registers::BeginPeriod(int64_t now) {
  for (const Group& group : kGroups) {
    if (group.counter) std::fill_n(&values_[group.first_id], group.count, 0);
  }
  Write(kLastTimeStampHigh, static_cast<int32_t>(now >> 32));
  Write(kLastTimeStampLow, static_cast<int32_t>(now));
}

std::atomic<bool> _enableProfiling = false;
CriticalSection _theRegLock;

Registers& TheRegisters() {
  [[clang::no_destroy]] static Registers registers;  // the process may end in a call
  return registers;
}

template <typename Function>
void Update(Function function) {
  if (!_enableProfiling) return;
  std::scoped_lock hold(_theRegLock);
  function(TheRegisters());
}

}  // namespace

void jtagEnable() { _enableProfiling = true; }

void jtagDisable() { _enableProfiling = false; }

void jtagLockedWriteRegister(int id, uint32_t value) {
  Update([=](Registers& registers) { registers.Write(id, static_cast<int32_t>(value)); });
}

void jtagLockedIncreaseCounter(int id) {
  Update([=](Registers& registers) { registers.Add(id); });
}

void jtagAllocUserCounters(uint32_t uid) {
  Update([=](Registers& registers) { registers.AllocateSlot(uid); });
}

void jtagReleaseUserCounters(uint32_t uid) {
  Update([=](Registers& registers) { registers.ReleaseSlot(uid); });
}

void jtagRecvVideoPacket(uint32_t uid, std::span<const uint8_t> rtp_packet) {
  if (rtp_packet.size() < kMinPacketSize) return;
  const uint16_t sequence_number = rtp_packet[2] << 8 | rtp_packet[3];
  Update([=](Registers& registers) { registers.ReceivePacket(uid, sequence_number); });
}

void jtagDecoderInputOneFrame(uint32_t uid) {
  Update([=](Registers& registers) { registers.AddForUser(uid, kDecIn); });
}

void jtagDecoderOutputOneFrame(uint32_t uid) {
  Update([=](Registers& registers) { registers.AddForUser(uid, kDecOut); });
}

void jtagRenderInputOneFrame(uint32_t uid, int width, int height) {
  Update([=](Registers& registers) { registers.RenderFrame(uid, Size(width, height)); });
}

void jtagPrPProcessedOneFrame(int ms) {
  Update([=](Registers& registers) {
    registers.Add(kPrPFrames);
    registers.Add(kPrPDuration, ms);
  });
}

std::string jtagScan() {
  jtagEnable();
  std::scoped_lock hold(_theRegLock);
  Registers& registers = TheRegisters();
  const int64_t now = Clock::GetRealTimeClock()->TimeInMilliseconds();
  std::string text = registers.Report(now);
  registers.BeginPeriod(now);
  return text;
}

}  // namespace VoctaRTC
