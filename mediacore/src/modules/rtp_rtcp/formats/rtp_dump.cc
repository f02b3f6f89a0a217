#include "modules/rtp_rtcp/formats/rtp_dump.h"

#include <array>
#include <fstream>
#include <mutex>

#include "common_rtp/byte_order.h"
#include "system_wrappers/file_wrapper.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr char RTPFILE_VERSION[] = "1.0";
constexpr size_t kRecordHeaderSize = 8;

bool RTCP(std::span<const uint8_t> packet) {
  return packet.size() > 1 && (packet[1] == 192 || (packet[1] >= 200 && packet[1] <= 207));
}

int32_t WriteFailed() {
  Trace::Add(kTraceError, kTraceUtility, -1, "error writing to file");
  return -1;
}

class RtpDumpImpl final : public RtpDump {
 public:
  RtpDumpImpl() {
    file_->AutoReopen();  // a failed write doesn't end the dump
    Trace::Add(kTraceMemory, kTraceUtility, -1, "%s created", "RtpDumpImpl");
  }
  ~RtpDumpImpl() override { Trace::Add(kTraceMemory, kTraceUtility, -1, "%s deleted", "~RtpDumpImpl"); }

  int32_t Start(const char* file_name) override {
    if (!file_name) return -1;
    std::scoped_lock hold(lock_);
    file_->CloseFile();
    // The wrapper only appends.
    const bool emptied = std::ofstream(file_name, std::ios::trunc).is_open();
    if (!emptied || file_->OpenFile(file_name, false) == -1) {
      Trace::Add(kTraceError, kTraceUtility, -1, "failed to open the specified file");
      return -1;
    }
    start_time_ms_ = TickTime::Milliseconds();
    constexpr std::array<uint8_t, 16> kFileHeader = {};  // no start time, no address
    const bool written = file_->WriteText("#!rtpplay%s \n", RTPFILE_VERSION) != -1 && Write(kFileHeader);
    return written ? 0 : WriteFailed();
  }

  int32_t Stop() override {
    std::scoped_lock hold(lock_);
    file_->CloseFile();
    return 0;
  }

  bool IsActive() const override {
    std::scoped_lock hold(lock_);
    return file_->Open();
  }

  int32_t DumpPacket(std::span<const uint8_t> packet) override {
    std::scoped_lock hold(lock_);
    if (!file_->Open()) return 0;
    if (packet.empty() || packet.size() > UINT16_MAX - kRecordHeaderSize) return -1;
    const auto length = static_cast<uint16_t>(packet.size());
    std::array<uint8_t, kRecordHeaderSize> record;
    RtpUtility::AssignUWord16ToBuffer(&record[0], kRecordHeaderSize + length);
    RtpUtility::AssignUWord16ToBuffer(&record[2], RTCP(packet) ? 0 : length);
    RtpUtility::AssignUWord32ToBuffer(&record[4],
                                      static_cast<uint32_t>(TickTime::Milliseconds() - start_time_ms_));
    return Write(record) && Write(packet) ? 0 : WriteFailed();
  }

 private:
  bool Write(std::span<const uint8_t> bytes) {
    return file_->Write(bytes.data(), static_cast<int32_t>(bytes.size()));
  }

  mutable std::mutex lock_;
  const std::unique_ptr<FileWrapper> file_ = FileWrapper::Create();
  int64_t start_time_ms_ = 0;
};

}  // namespace

std::unique_ptr<RtpDump> RtpDump::CreateRtpDump() { return std::make_unique<RtpDumpImpl>(); }

}  // namespace VoctaRTC
