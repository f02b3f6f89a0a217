#pragma once

#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

namespace vocta::rtc {

// Lets the end of a kit wait for the reports of device changes that are under way. Reports don't wait for
// each other, and no lock is held while one runs.
class ReportGate {
 public:
  // Does nothing once the gate is closed.
  void pass(auto report) {
    std::unique_lock lock(m_lock);
    if (m_isClosed) return;
    const auto mine = m_reporters.insert(std::this_thread::get_id());
    lock.unlock();
    report();
    lock.lock();
    m_reporters.erase(mine);
    m_changed.notify_all();
  }

  // Waits for the reports of other threads: the application may end the kit inside one.
  void close() {
    std::unique_lock lock(m_lock);
    m_isClosed = true;
    m_changed.wait(lock,
                   [this] { return m_reporters.size() == m_reporters.count(std::this_thread::get_id()); });
  }

 private:
  std::mutex m_lock;
  std::condition_variable m_changed;
  std::multiset<std::thread::id> m_reporters;
  bool m_isClosed = false;
};

}  // namespace vocta::rtc
