#include "modules/rtp_rtcp/formats/rtp_header_parser.h"

#include <mutex>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

class RtpHeaderParserImpl final : public RtpHeaderParser {
 public:
  bool Parse(std::span<const uint8_t> packet, RTPHeader* header) const override {
    *header = {};
    const RtpHeaderExtensionMap extensions = Extensions();
    if (RtpUtility::RTPHeaderParser(packet).Parse(*header, &extensions)) return true;
    Trace::Add(kTraceDebug, kTraceRtpRtcp, -1, "IncomingPacket invalid RTP header");
    return false;
  }

  bool RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) override {
    std::scoped_lock hold(lock_);
    return extensions_.Register(type, id) == 0;
  }

  bool DeregisterRtpHeaderExtension(RTPExtensionType type) override {
    std::scoped_lock hold(lock_);
    return extensions_.Deregister(type) == 0;
  }

 private:
  RtpHeaderExtensionMap Extensions() const {
    std::scoped_lock hold(lock_);
    return extensions_;
  }

  mutable std::mutex lock_;
  RtpHeaderExtensionMap extensions_;
};

}  // namespace

std::unique_ptr<RtpHeaderParser> RtpHeaderParser::Create() { return std::make_unique<RtpHeaderParserImpl>(); }

bool RtpHeaderParser::IsRtcp(std::span<const uint8_t> packet) {
  return RtpUtility::RTPHeaderParser(packet).RTCP();
}

}  // namespace VoctaRTC
