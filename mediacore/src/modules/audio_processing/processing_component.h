#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <new>
#include <span>
#include <vector>

#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// The module as its stages see it.
class ComponentHost : public AudioProcessing {
 public:
  // The module's lock. It is held while a frame is processed, and by whatever else touches a handle.
  virtual CriticalSection& crit() const = 0;
  // Returns the rate of the lowest band.
  virtual int split_sample_rate_hz() const = 0;
  // Whether the delay was set for the frame that is being processed.
  virtual bool was_stream_delay_set() const = 0;
};

// A stage as the module sees it: a switch, and handles that do the work, one for each channel or pair of
// channels. The caller holds the module's lock.
class ProcessingComponent {
 public:
  virtual ~ProcessingComponent() = default;

  // Makes the handles that the format asks for, and starts them anew. Does nothing while the stage is off.
  virtual int Initialize() = 0;
  virtual void SetExtraOptions(const Config& config) {}
  // Frees the handles.
  virtual int Destroy() = 0;
  // Hands the settings to the handles.
  virtual int Configure() = 0;

  // A stage that can't be initialised stays off. Switching off keeps the handles.
  int EnableComponent(bool enable) {
    const bool starts = enable && !requested_;
    requested_ = enable;
    const int error = starts ? Initialize() : 0;
    enabled_ = requested_ = enable && error == 0;
    return error;
  }
  // Needs no lock.
  bool is_component_enabled() const { return enabled_; }
  // Already true while the stage is being switched on.
  bool get_enabled() const { return requested_; }

 private:
  bool requested_ = false;
  std::atomic<bool> enabled_ = false;
};

template <typename Handle>
int NewHandle(Handle** handle) {
  *handle = new (std::nothrow) Handle();
  return *handle == nullptr ? -1 : 0;
}

template <typename Handle>
int DeleteHandle(Handle* handle) {
  delete handle;
  return 0;
}

// The base of every stage: joins its public `Interface` with the life of its handles.
template <typename Interface, typename Handle, int (*Create)(Handle**) = NewHandle<Handle>,
          int (*Free)(Handle*) = DeleteHandle<Handle>>
class Component : public Interface, public ProcessingComponent {
 public:
  explicit Component(ComponentHost& apm) : apm_(apm) {}

  int Enable(bool enable) override {
    const auto hold = Lock();
    return EnableComponent(enable);
  }
  bool is_enabled() const override { return is_component_enabled(); }

  int Initialize() override {
    if (!get_enabled()) return 0;
    const int required = num_handles_required();
    num_handles_ = 0;
    for (int i = 0; i < required; ++i) {
      if (i == std::ssize(handles_)) {
        Handle* const created = CreateHandle();
        if (created == nullptr) return kApmCreationFailed;
        handles_.emplace_back(created);
      }
      if (InitializeHandle(handle(i)) != 0) return GetHandleError(handle(i));
    }
    num_handles_ = required;
    return Configure();
  }

  int Configure() override {
    for (int i = 0; i < num_handles_; ++i) {
      if (ConfigureHandle(handle(i)) != 0) return GetHandleError(handle(i));
    }
    return 0;
  }

  int Destroy() override {
    handles_.clear();
    num_handles_ = 0;
    return 0;
  }

 protected:
  virtual Handle* CreateHandle() const {
    Handle* created = nullptr;
    return Create(&created) == 0 ? created : nullptr;
  }
  virtual int InitializeHandle(Handle* handle) const = 0;
  virtual int ConfigureHandle(Handle* handle) const { return 0; }
  virtual int num_handles_required() const = 0;
  virtual int GetHandleError(Handle* handle) const { return kApmFailed; }

  Handle* handle(int index) const { return handles_[index].get(); }
  // Counts the handles that are ready: none before the stage has been on, or after it failed to start.
  int num_handles() const { return num_handles_; }

  [[nodiscard]] std::unique_lock<CriticalSection> Lock() const { return std::unique_lock(apm_.crit()); }

  // Stores a setting and hands it to the handles.
  template <typename T>
  int Reconfigure(std::atomic<T>& setting, T value) {
    const auto hold = Lock();
    setting = value;
    return Configure();
  }
  // Does the same for a setting that needs a new start.
  template <typename T>
  int Reinitialize(std::atomic<T>& setting, T value) {
    const auto hold = Lock();
    setting = value;
    return Initialize();
  }

  // For stages with a handle for each pair of a captured and a played channel: calls
  // `work(handle, captured, played)` for each, up to the first error.
  int ForEachPair(auto work) {
    const int played_channels = apm_.num_reverse_channels();
    for (int i = 0; i < num_channel_pairs(); ++i) {
      if (i >= num_handles_) return kApmNoHandle;
      if (const int error = work(handle(i), i / played_channels, i % played_channels)) return error;
    }
    return 0;
  }
  int num_channel_pairs() const { return apm_.num_output_channels() * apm_.num_reverse_channels(); }
  // Turns a core's result into the module's.
  int Check(Handle* handle, int result) const { return result == 0 ? 0 : GetHandleError(handle); }

  ComponentHost& apm_;

 private:
  struct DestroyHandle {
    void operator()(Handle* handle) const { Free(handle); }
  };

  std::vector<std::unique_ptr<Handle, DestroyHandle>> handles_;
  int num_handles_ = 0;
};

}  // namespace VoctaRTC
