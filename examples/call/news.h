#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string_view>
#include <utility>

#include "person.h"

// Tells the person how the call adapts to its network.
class News {
 public:
  // Changes of tactics and of path have no event: they stand in the log, the first among its debug lines.
  static constexpr uint32_t kLogFilter = 0x80f;

  explicit News(const Person& person) : m_person(person) {}

  // Each is called from one thread. Grades are told when they change.
  void onGrades(uint32_t uid, int up, int down);
  void onLogLine(std::string_view line);

  bool tookDirectPath() const { return m_tookDirectPath; }

 private:
  const Person& m_person;
  std::map<uint32_t, std::pair<int, int>> m_grades;
  bool m_isDirect = false;
  std::atomic<bool> m_tookDirectPath = false;
};
