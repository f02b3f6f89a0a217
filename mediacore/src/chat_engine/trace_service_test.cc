#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <string>
#include <vector>

#include "chat_engine/che_string.h"
#include "mediacore/entries.h"

namespace vocta::media {
namespace {

using testing::Contains;
using testing::EndsWith;
using testing::Not;

constexpr int kSdkModule = 256;

class Lines final : public ITraceCallback {
 public:
  void print(int level, const char* text, int length) override {
    std::scoped_lock hold(m_lock);
    m_lines.emplace_back(text, length - 1);
  }
  std::vector<std::string> get() {
    std::scoped_lock hold(m_lock);
    return m_lines;
  }

 private:
  std::mutex m_lock;
  std::vector<std::string> m_lines;
};

TEST(TraceServiceTest, LinesReachTheCallbackLiterally) {
  Lines lines;
  util::AutoPtr<ITraceService> service(createTraceService());
  EXPECT_EQ(service->setTraceCallback(&lines), -1);  // no trace yet
  ASSERT_TRUE(service->startTrace(&lines, 0x1));
  service->addTrace(0x1, kSdkModule, -1, "100%s");
  service->addTrace(0x2, kSdkModule, -1, "filtered");
  service->setTraceFilter(0x2);
  service->addTrace(0x2, kSdkModule, -1, "kept");
  service->flushTrace();
  EXPECT_THAT(lines.get(), Contains(EndsWith("; 100%s")));
  EXPECT_THAT(lines.get(), Not(Contains(EndsWith("; filtered"))));
  EXPECT_THAT(lines.get(), Contains(EndsWith("; kept")));

  service->stopTrace();
  const size_t count = lines.get().size();
  service->addTrace(0x2, kSdkModule, -1, "late");
  EXPECT_EQ(lines.get().size(), count);
  service->setTraceFilter(0xFF);  // it holds for the process, and so for the next test
}

TEST(TraceServiceTest, WritesAFileThatItsEndCompletes) {
  const std::string path =
      std::filesystem::temp_directory_path() / ("trace_service_test." + std::to_string(getpid()) + ".log");
  util::AutoPtr<ITraceService> service(createTraceService());
  ASSERT_TRUE(service->startTrace(path.c_str(), 0x40000, 0xFF));
  service->addTrace(0x4, kSdkModule, -1, "last words");
  service.reset();

  std::ifstream file(path);
  const std::string text(std::istreambuf_iterator<char>(file), {});
  EXPECT_THAT(text, EndsWith("; last words\n"));
  std::filesystem::remove(path);
}

TEST(CheStringTest, KeepsAllBytes) {
  const util::AutoPtr<util::IString> text(new util::CheString(std::string("a\0b", 3)));
  EXPECT_FALSE(text->empty());
  EXPECT_EQ(text->length(), 3u);
  EXPECT_EQ(std::string(text->c_str(), 4), std::string("a\0b\0", 4));
}

}  // namespace
}  // namespace vocta::media
