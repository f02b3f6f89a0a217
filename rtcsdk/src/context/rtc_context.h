#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "common/data_stream_registry.h"
#include "common/video_profiles.h"
#include "context/call_services.h"
#include "context/media_context_provider.h"
#include "network/dns_resolver.h"
#include "rtc/json_value.h"

namespace vocta::rtc {

class CacheManager;
class CallContext;
class EventNotifier;
class IPacketObserver;
class IRtcEngineEx;
class NetworkEngine;
class NetworkMonitor;
class ParameterRegistry;
class PluginManager;
struct RtcEngineContextEx;

// A scope whose life the engine thread controls.
class TaskContext {
 public:
  virtual ~TaskContext() = default;
  virtual uint32_t getTaskContextId() const = 0;
};

constexpr uint32_t kCallContextId = 2;

// Where the components of one engine find each other. Made by the thread that initialises the engine and
// ended by the one that releases it; in between everything runs on the engine thread, except what says "any
// thread".
class RtcContext {
 public:
  RtcContext(IRtcEngineEx* engine, const RtcEngineContextEx& settings, CallServices services = {});
  RtcContext(const RtcContext&) = delete;
  RtcContext& operator=(const RtcContext&) = delete;
  // Ends the task contexts first and saves the cache. Unless the notification thread was stopped before,
  // waits for the event that it delivers: the handler may be deleted afterwards.
  ~RtcContext();

  // Returns false when the system gave no event loop: the context is then good for nothing.
  bool hasEventLoop() const;

  // The two halves of an engine's life: from the start command to the stop command, which also ends the loop.
  void start(const std::string& storageDirectory, const std::string& pluginDirectory);
  void stop();

  // Replaces the context that has the same id; the event notifier hears of both.
  void resetTaskContext(std::unique_ptr<TaskContext> taskContext);
  bool removeTaskContext(uint32_t id);
  // Returns the call context, or null before the engine was started.
  CallContext* getTaskContext() const;

  // Looks a host name up for its owner, which may have one lookup at a time. Ending the returned lookup
  // cancels it. Returns null when nothing is pending: the cache answered at once, or nobody ever will.
  std::unique_ptr<DnsLookup> resolveHost(const void* owner, const std::string& host, DnsCallback callback,
                                         bool useCache);

  // Any thread. Returns what a public profile number stands for, if anything.
  std::optional<VideoProfile> getVideoProfile(int32_t profile, bool swapWidthAndHeight) const;

  // Any thread. The media engine's profile is empty when it has none.
  JsonValue getChatEngineProfile() const;
  void setChatEngineProfile(JsonValue profile);

  // The provider is asked whenever a media engine is made. It is replaced before the engine starts.
  MediaContextProvider& mediaContextProvider() const { return *m_mediaContextProvider; }
  void setMediaContextProvider(std::unique_ptr<MediaContextProvider> provider) {
    m_mediaContextProvider = std::move(provider);
  }

  // Any thread.
  IPacketObserver* packetObserver() const { return m_packetObserver; }
  void setPacketObserver(IPacketObserver* observer) { m_packetObserver = observer; }
  DataStreamRegistry& dataStreams() { return m_dataStreams; }

  // Makes the service when it is first asked for. Returns null when there is no such service.
  IReportService* getReportService();

  const std::string& appId() const { return m_appId; }
  // Returns the computer's description, unless the application gave another; it selects the media engine's
  // profile.
  const std::string& deviceDescription() const { return m_deviceDescription; }
  const std::string& storageDirectory() const { return m_storageDirectory; }
  IRtcEngineEx* engine() const { return m_engine; }
  const CallServices& services() const { return m_services; }
  NetworkEngine& networkEngine() const { return *m_networkEngine; }
  NetworkMonitor& networkMonitor() const { return *m_networkMonitor; }
  CacheManager& cacheManager() const { return *m_cacheManager; }
  EventNotifier& eventNotifier() const { return *m_eventNotifier; }
  ParameterRegistry& parameterRegistry() const { return *m_parameterRegistry; }
  // Returns null unless the engine is started.
  PluginManager* pluginManager() const { return m_pluginManager.get(); }

 private:
  IRtcEngineEx* const m_engine;
  const CallServices m_services;
  const std::string m_appId;
  const std::string m_deviceDescription;
  std::string m_storageDirectory;
  std::atomic<IPacketObserver*> m_packetObserver = nullptr;

  // Each member may use those above it until it ends.
  const std::unique_ptr<NetworkEngine> m_networkEngine;
  std::unique_ptr<DnsResolver> m_dnsResolver;
  std::unique_ptr<CacheManager> m_cacheManager;
  std::unique_ptr<EventNotifier> m_eventNotifier;
  std::unique_ptr<ParameterRegistry> m_parameterRegistry;
  mutable std::mutex m_chatEngineProfileLock;
  JsonValue m_chatEngineProfile;
  std::unique_ptr<MediaContextProvider> m_mediaContextProvider = std::make_unique<MediaContextProvider>();
  std::unique_ptr<PluginManager> m_pluginManager;
  DataStreamRegistry m_dataStreams;
  std::unique_ptr<IReportService> m_reportService;
  std::unique_ptr<NetworkMonitor> m_networkMonitor;
  std::unordered_map<uint32_t, std::unique_ptr<TaskContext>> m_taskContexts;
};

}  // namespace vocta::rtc
