/*
 * Keeps the process's set of SSRCs in one counted instance. StaticInstance creates it for the
 * first reference and deletes it with the last, under a static lock, while the instance's own lock
 * guards the set.
 */
#include "modules/rtp_rtcp/sender/ssrc_database.h"

#include <utility>

#include "common_rtp/random.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

SSRCDatabase* SSRCDatabase::StaticInstance(CountOperation operation) {
  static std::mutex count_lock;
  static int references = 0;
  static SSRCDatabase* instance = nullptr;

  std::unique_lock hold(count_lock);
  if (!instance && operation != kAddRef) return nullptr;
  if (!instance) instance = new SSRCDatabase;
  // Two kAddRef and two kRelease take the count through 1, 2, 1 and 0.
  references += operation == kRelease ? -1 : 1;
  if (references > 0) return instance;
  const SSRCDatabase* const unused = std::exchange(instance, nullptr);
  // The pointer is already cleared, so the deletion and its trace needn't hold up other callers.
  hold.unlock();
  delete unused;
  return nullptr;
}

SSRCDatabase::SSRCDatabase() { Trace::Add(kTraceMemory, kTraceRtpRtcp, -1, "%s created", __func__); }

SSRCDatabase::~SSRCDatabase() { Trace::Add(kTraceMemory, kTraceRtpRtcp, -1, "%s deleted", __func__); }

uint32_t SSRCDatabase::CreateSSRC() {
  std::scoped_lock hold(lock_);
  while (true) {
    const uint32_t ssrc = random_32();
    if (ssrc != 0 && ssrc != 0xFFFFFFFF && ssrcs_.insert(ssrc).second) return ssrc;
  }
}

void SSRCDatabase::RegisterSSRC(uint32_t ssrc) {
  std::scoped_lock hold(lock_);
  ssrcs_.insert(ssrc);
}

void SSRCDatabase::ReturnSSRC(uint32_t ssrc) {
  std::scoped_lock hold(lock_);
  ssrcs_.erase(ssrc);
}

}  // namespace VoctaRTC
