#include "context/rtc_context.h"

#include <cassert>

#include "common/queues/loop_waker.h"
#include "common/system_info.h"
#include "context/cache_manager.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "context/parameter_registry.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"
#include "plugin_manager/plugin_manager.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {
namespace {

// This name is reserved for the question: it has IPv4 addresses alone, so what an IPv6-only network answers
// holds its prefix.
constexpr const char* kNat64Host = "ipv4only.arpa";

}  // namespace

RtcContext::RtcContext(IRtcEngineEx* engine, const RtcEngineContextEx& settings, CallServices services)
    : m_engine(engine),
      m_services(std::move(services)),
      m_appId(settings.appId ? settings.appId : ""),
      m_deviceDescription(settings.modelKey.empty() ? getDeviceInfo() : settings.modelKey),
      m_networkEngine(std::make_unique<NetworkEngine>()),
      m_cacheManager(std::make_unique<CacheManager>(*this)),
      m_eventNotifier(std::make_unique<EventNotifier>(*this, settings.eventHandler, settings.isExHandler)),
      m_parameterRegistry(std::make_unique<ParameterRegistry>(*m_eventNotifier)) {
  if (!hasEventLoop()) return;
  m_networkEngine->initPriorities(static_cast<int>(EventPriority::kCount));
  m_dnsResolver = std::make_unique<DnsResolver>();

  NetworkMonitor::Environment environment;
  environment.resolveHost = [this](const void* owner, const std::string& host, DnsCallback callback) {
    return resolveHost(owner, host, std::move(callback), false);
  };
  environment.onSystemChange = [this](const NetworkInfo& info) {
    if (m_engine) m_engine->updateNetworkInfo(info);
  };
  environment.nat64Host = kNat64Host;
  m_networkMonitor = std::make_unique<NetworkMonitor>(*m_networkEngine, std::move(environment));
  m_networkMonitor->refresh();
}

RtcContext::~RtcContext() {
  while (!m_taskContexts.empty()) removeTaskContext(m_taskContexts.begin()->first);
  m_eventNotifier->stopNotificationThread(true);
}

bool RtcContext::hasEventLoop() const { return m_networkEngine->eventBase(); }

void RtcContext::start(const std::string& storageDirectory, const std::string& pluginDirectory) {
  m_storageDirectory = storageDirectory;
  m_cacheManager->load();
  m_pluginManager.reset();
  m_pluginManager = std::make_unique<PluginManager>(m_engine, pluginDirectory, m_services.encryption);
}

void RtcContext::stop() {
  m_pluginManager.reset();
  m_networkEngine->stop();
}

void RtcContext::resetTaskContext(std::unique_ptr<TaskContext> taskContext) {
  assert(taskContext);
  TaskContext& added = *taskContext;
  removeTaskContext(added.getTaskContextId());
  m_taskContexts.emplace(added.getTaskContextId(), std::move(taskContext));
  m_eventNotifier->onTaskContextReset(added);
}

bool RtcContext::removeTaskContext(uint32_t id) {
  const auto removed = m_taskContexts.extract(id);
  if (removed.empty()) return false;
  m_eventNotifier->onTaskContextRemoved(*removed.mapped());
  return true;
}

CallContext* RtcContext::getTaskContext() const {
  const auto found = m_taskContexts.find(kCallContextId);
  if (found == m_taskContexts.end()) return nullptr;
  assert(found->second->getTaskContextId() == kCallContextId);
  return static_cast<CallContext*>(found->second.get());
}

std::unique_ptr<DnsLookup> RtcContext::resolveHost(const void* owner, const std::string& host,
                                                   DnsCallback callback, bool useCache) {
  if (useCache) return m_cacheManager->resolve(owner, host, std::move(callback));
  if (!m_dnsResolver) return nullptr;

  const NetworkInfo& network = m_networkMonitor->info();
  DnsQuery query;
  query.host = host;
  query.nameServers = network.nameServers;
  query.family = network.isIpv6Only() ? AF_INET6 : AF_INET;
  return m_dnsResolver->resolve(owner, std::move(callback), m_networkEngine->eventBase(), query);
}

std::optional<VideoProfile> RtcContext::getVideoProfile(int32_t profile, bool swapWidthAndHeight) const {
  std::lock_guard lock(m_chatEngineProfileLock);
  return lookupVideoProfile(m_chatEngineProfile, profile, swapWidthAndHeight);
}

JsonValue RtcContext::getChatEngineProfile() const {
  std::lock_guard lock(m_chatEngineProfileLock);
  return m_chatEngineProfile;
}

void RtcContext::setChatEngineProfile(JsonValue profile) {
  std::lock_guard lock(m_chatEngineProfileLock);
  m_chatEngineProfile = std::move(profile);
}

IReportService* RtcContext::getReportService() {
  if (!m_reportService && m_services.reportService) m_reportService = m_services.reportService(*this);
  return m_reportService.get();
}

}  // namespace vocta::rtc
