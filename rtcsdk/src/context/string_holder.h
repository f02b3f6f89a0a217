#pragma once

#include <string>
#include <utility>

#include "rtc/i_string.h"

namespace vocta::rtc {

class StringHolder final : public IString {
 public:
  static AutoPtr<IString> make(std::string text) {
    return AutoPtr<IString>(new StringHolder(std::move(text)));
  }

  bool empty() const override { return m_text.empty(); }
  const char* c_str() const override { return m_text.c_str(); }
  const char* data() const override { return m_text.data(); }
  size_t length() const override { return m_text.size(); }
  void release() override { delete this; }

 private:
  explicit StringHolder(std::string text) : m_text(std::move(text)) {}
  ~StringHolder() = default;

  const std::string m_text;
};

}  // namespace vocta::rtc
