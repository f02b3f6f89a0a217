#include "context/cache_manager.h"

#include <fcntl.h>
#include <thrift/protocol/TCompactProtocol.h>
#include <thrift/transport/TBufferTransports.h>
#include <thrift/transport/TFDTransport.h>

#include <cerrno>
#include <ctime>

#include "common/clock.h"
#include "common/log.h"
#include "common/socket_address.h"
#include "context/file_path.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

using apache::thrift::TException;
using apache::thrift::protocol::TCompactProtocol;
using apache::thrift::transport::TBufferedTransport;
using apache::thrift::transport::TFDTransport;
using apache::thrift::transport::TTransportException;

constexpr const char* kFileName = "voctasdk.dat";
constexpr int64_t kDnsLifeSeconds = 86400;
// A damaged file must not cost more memory than a sound one may.
constexpr int32_t kMaxTextSize = 1 << 20;
constexpr int32_t kMaxEntries = 10000;

std::shared_ptr<TBufferedTransport> openFile(const std::string& path, int flags) {
  const int file = ::open(path.c_str(), flags | O_CLOEXEC, 0644);
  if (file < 0) throw TTransportException(TTransportException::NOT_OPEN, path);
  return std::make_shared<TBufferedTransport>(
      std::make_shared<TFDTransport>(file, TFDTransport::CLOSE_ON_DESTROY));
}

std::string firstOrEmpty(const std::vector<std::string>& texts) { return texts.empty() ? "" : texts.front(); }

bool isAddress(const std::string& text) { return SocketAddress::fromText(text, 0).family() != AF_UNSPEC; }

}  // namespace

bool CacheManager::load() {
  m_path = joinPath(m_context.storageDirectory(), kFileName);
  const uint64_t begin = steadyMs();
  try {
    TCompactProtocol protocol(openFile(m_path, O_RDONLY), kMaxTextSize, kMaxEntries);
    m_document = {};
    m_document.read(&protocol);
    log(kLogInfo, "CacheManager: load cache from storage elapsed %d", static_cast<int>(steadyMs() - begin));
    return true;
  } catch (const TException&) {
    log(kLogError, "CacheManager: load cache from storage error, err=%d elapsed %d", errno,
        static_cast<int>(steadyMs() - begin));
    m_document = {};
    return false;
  }
}

// Writes over the old contents from byte 0 on: readers stop where the document ends.
bool CacheManager::save() const {
  const uint64_t begin = steadyMs();
  bool saved = true;
  try {
    const auto transport = openFile(m_path, O_WRONLY | O_CREAT);
    TCompactProtocol protocol(transport);
    m_document.write(&protocol);
    transport->flush();
  } catch (const TException&) {
    saved = false;
  }
  log(kLogInfo, "CacheManager: save cache to storage elapsed %d", static_cast<int>(steadyMs() - begin));
  return saved;
}

std::string CacheManager::networkKey() const {
  const NetworkInfo& network = m_context.networkMonitor().info();
  switch (network.type) {
    case kNetworkWifi:
      return network.bssid;
    case kNetwork2G:
    case kNetwork3G:
    case kNetwork4G:
      return firstOrEmpty(NetworkInfoProvider::localAddresses(network.type));
    default:
      return {};
  }
}

std::vector<std::string> CacheManager::lookup(const std::string& networkKey, const std::string& host) const {
  const auto network = m_document.dnsList2.find(networkKey);
  if (networkKey.empty() || network == m_document.dnsList2.end()) return {};
  const auto entry = network->second.find(host);
  if (entry == network->second.end()) return {};
  // An entry that has more time left than entries get was stored while the clock was ahead.
  const int64_t expired = entry->second.expired;
  const int64_t now = std::time(nullptr);
  if (expired != 0 && (expired < now || expired > now + kDnsLifeSeconds)) return {};

  std::vector<std::string> addresses;
  for (const std::string& address : entry->second.ipList) {
    if (!isAddress(address)) continue;
    log(kLogDebug, "[cm] load key '%s' dns '%s' ip '%s'", networkKey.c_str(), host.c_str(), address.c_str());
    addresses.push_back(address);
  }
  return addresses;
}

std::unique_ptr<DnsLookup> CacheManager::resolve(const void* owner, const std::string& host,
                                                 DnsCallback callback) {
  const std::string key = networkKey();
  if (key.empty()) return m_context.resolveHost(owner, host, std::move(callback), false);

  const std::vector<std::string> known = lookup(key, host);
  if (!known.empty()) {
    callback(0, known);
    return nullptr;
  }
  const auto remember = [this, key, host, callback = std::move(callback)](
                            int error, const std::vector<std::string>& addresses) {
    callback(error, addresses);
    store(key, host, addresses);
  };
  return m_context.resolveHost(owner, host, remember, false);
}

void CacheManager::store(const std::string& networkKey, const std::string& host,
                         const std::vector<std::string>& addresses) {
  if (addresses.empty()) {
    const auto network = m_document.dnsList2.find(networkKey);
    if (network != m_document.dnsList2.end()) network->second.erase(host);
    return;
  }
  m_document.__isset.dnsList2 = true;
  DnsItem2& entry = m_document.dnsList2[networkKey][host];
  entry.expired = std::time(nullptr) + kDnsLifeSeconds;
  entry.ipList.clear();
  for (const std::string& address : addresses) {
    if (!isAddress(address)) continue;
    log(kLogDebug, "[cm] save key '%s' dns '%s' ip '%s'", networkKey.c_str(), host.c_str(), address.c_str());
    entry.ipList.push_back(address);
  }
}

}  // namespace vocta::rtc
