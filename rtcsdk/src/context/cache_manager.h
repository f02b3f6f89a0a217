#pragma once

#include <memory>
#include <string>
#include <vector>

#include "cache_document_types.h"
#include "context/rtc_context.h"

namespace vocta::rtc {

// The small file in which the engine remembers, from one run to the next, host addresses for each network,
// the sessions that ended badly, and the last downloaded policy. Users change the document themselves and
// then save.
class CacheManager {
 public:
  explicit CacheManager(RtcContext& context) : m_context(context) {}
  CacheManager(const CacheManager&) = delete;
  CacheManager& operator=(const CacheManager&) = delete;
  ~CacheManager() { save(); }

  CacheDocument& document() { return m_document; }

  // Reads the file from the engine's storage directory. Returns false, with an empty document, when there is
  // no valid file.
  bool load();
  bool save() const;

  // Returns what stands for the network that the device is on; it is empty when its addresses aren't
  // remembered.
  std::string networkKey() const;
  // Returns the host's addresses on that network; empty when none is known, or they are too old.
  std::vector<std::string> lookup(const std::string& networkKey, const std::string& host) const;

  // Does what `RtcContext::resolveHost` does. The callback runs at once when the addresses are remembered.
  std::unique_ptr<DnsLookup> resolve(const void* owner, const std::string& host, DnsCallback callback);

 private:
  void store(const std::string& networkKey, const std::string& host,
             const std::vector<std::string>& addresses);

  RtcContext& m_context;
  CacheDocument m_document;
  std::string m_path;
};

}  // namespace vocta::rtc
