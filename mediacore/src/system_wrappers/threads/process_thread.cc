#include "system_wrappers/threads/process_thread.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "system_wrappers/containers/list_wrapper.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kMaxSleepMs = 100;

class ProcessThreadImpl final : public ProcessThread {
 public:
  explicit ProcessThreadImpl(const char* name);
  ~ProcessThreadImpl() override;

  int32_t Start() override;
  int32_t Stop() override;
  int32_t RegisterModule(Module* module) override;
  int32_t DeRegisterModule(Module* module) override;

 private:
  // Runs one cycle. Returns false to end the thread.
  bool Process();
  bool SleepUntilDue();

  ListItem* Find(Module* module) const;
  template <typename Function>
  void ForEachModule(Function function) const;

  const std::unique_ptr<EventWrapper> wake_event_ = EventWrapper::Create();
  const std::unique_ptr<CriticalSectionWrapper> list_lock_ = CriticalSectionWrapper::CreateCriticalSection();
  ListWrapper module_list_;  // newest first
  std::unique_ptr<ThreadWrapper> worker_thread_;
  const char* const name_;
};

ProcessThreadImpl::ProcessThreadImpl(const char* name) : name_(name) {
  Trace::Add(kTraceMemory, kTraceUtility, -1, "%s created", "ProcessThreadImpl");
}

ProcessThreadImpl::~ProcessThreadImpl() {
  Trace::Add(kTraceMemory, kTraceUtility, -1, "%s deleted", "~ProcessThreadImpl");
}

int32_t ProcessThreadImpl::Start() {
  std::scoped_lock hold(*list_lock_);
  if (worker_thread_) return -1;
  worker_thread_ = ThreadWrapper::CreateThread([this] { return Process(); }, kNormalPriority,
                                               name_ ? name_ : "ProcessThread");
  if (worker_thread_->Start()) return 0;
  worker_thread_.reset();
  return -1;
}

int32_t ProcessThreadImpl::Stop() {
  std::unique_ptr<ThreadWrapper> thread;
  {
    std::scoped_lock hold(*list_lock_);
    if (!worker_thread_) return 0;
    worker_thread_->SetNotAlive();
    thread = std::move(worker_thread_);
    wake_event_->Set();
  }
  return thread->Stop() ? 0 : -1;
}

int32_t ProcessThreadImpl::RegisterModule(Module* module) {
  std::scoped_lock hold(*list_lock_);
  if (Find(module)) return -1;
  module_list_.PushFront(module);
  wake_event_->Set();
  return 0;
}

int32_t ProcessThreadImpl::DeRegisterModule(Module* module) {
  std::scoped_lock hold(*list_lock_);
  return module_list_.Erase(Find(module));
}

bool ProcessThreadImpl::Process() {
  if (!SleepUntilDue()) return false;
  std::scoped_lock hold(*list_lock_);
  ForEachModule([](Module& module) {
    if (module.TimeUntilNextProcess() <= 0) module.Process();
  });
  return true;
}

bool ProcessThreadImpl::SleepUntilDue() {
  int32_t wait = kMaxSleepMs;
  {
    std::scoped_lock hold(*list_lock_);
    ForEachModule([&](Module& module) { wait = std::min(wait, module.TimeUntilNextProcess()); });
  }
  if (wait <= 0) return true;
  wake_event_->Wait(wait);
  std::scoped_lock hold(*list_lock_);
  return worker_thread_ != nullptr;
}

ListItem* ProcessThreadImpl::Find(Module* module) const {
  ListItem* item = module_list_.First();
  while (item && item->GetItem() != module) item = module_list_.Next(item);
  return item;
}

template <typename Function>
void ProcessThreadImpl::ForEachModule(Function function) const {
  for (ListItem* item = module_list_.First(); item; item = module_list_.Next(item)) {
    function(*static_cast<Module*>(item->GetItem()));
  }
}

}  // namespace

std::unique_ptr<ProcessThread> ProcessThread::CreateProcessThread(const char* name) {
  return std::make_unique<ProcessThreadImpl>(name);
}

}  // namespace VoctaRTC
