#pragma once

#include <string>
#include <utility>

#include "mediacore/i_string.h"

namespace vocta::media::util {

class CheString final : public IString {
 public:
  explicit CheString(std::string text) : m_text(std::move(text)) {}

  bool empty() const override { return m_text.empty(); }
  const char* c_str() const override { return m_text.c_str(); }
  const char* data() const override { return m_text.data(); }
  size_t length() const override { return m_text.size(); }
  void release() override { delete this; }

 private:
  const std::string m_text;
};

}  // namespace vocta::media::util
