/*
 * Runs the file wrapper against real files: appending, reading, looping, the size limit, failed
 * opens, shared logs and reopening. Each test gets a fresh wrapper and a path that is removed
 * afterwards. Content reads through a stream of its own, so it sees only what has left the
 * wrapper's buffer.
 */
#include "system_wrappers/file_wrapper.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace VoctaRTC {
namespace {

class FileWrapperTest : public testing::Test {
 protected:
  ~FileWrapperTest() override { std::filesystem::remove(path_); }

  std::string Content() const {
    std::ifstream file(path_);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // The process id keeps test processes that run at once from using the same file.
  const std::string path_ =
      std::filesystem::temp_directory_path() / ("file_wrapper_test." + std::to_string(getpid()));
  const std::unique_ptr<FileWrapper> file_ = FileWrapper::Create();
};

TEST_F(FileWrapperTest, AppendsAndReadsBack) {
  std::ofstream(path_) << "old,";
  ASSERT_EQ(file_->OpenFile(path_.c_str(), false), 0);
  EXPECT_TRUE(file_->Write("new,", 4));
  EXPECT_EQ(file_->WriteText("%d", 42), 2);
  // The 4 bytes already there count too: 4 + 4 + 2 = 10.
  EXPECT_EQ(file_->FileSize(), 10);
  // Opening again closes the writing stream, so its buffered bytes are in the file before reading
  // starts.
  ASSERT_EQ(file_->OpenFile(path_.c_str(), true), 0);
  EXPECT_FALSE(file_->Write("x", 1));

  char buffer[10];
  EXPECT_EQ(file_->Read(buffer, 6), 6);
  // Of "old,new,42" the first read took "old,ne". This one finds only 4 of 10 bytes, and that
  // short read closes the file.
  EXPECT_EQ(file_->Read(buffer, 10), 4);
  EXPECT_EQ(std::string(buffer, 4), "w,42");
  EXPECT_FALSE(file_->Open());
  EXPECT_EQ(file_->Read(buffer, 1), -1);
}

TEST_F(FileWrapperTest, LoopingFileStaysOpenAndRewinds) {
  std::ofstream(path_) << "abc";
  ASSERT_EQ(file_->OpenFile(path_.c_str(), true, true), 0);
  char buffer[8];
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(file_->Read(buffer, 8), 3);
    // The seek also clears the end-of-file state, so the second round reads all 3 bytes again.
    EXPECT_EQ(file_->Rewind(), 0);
  }
}

TEST_F(FileWrapperTest, WriteBeyondTheLimitIsRefusedWhole) {
  file_->SetMaxFileSize(100);
  ASSERT_EQ(file_->OpenFile(path_.c_str(), false), 0);
  EXPECT_TRUE(file_->Write(std::string(60, 'a').data(), 60));
  EXPECT_FALSE(file_->Write(std::string(50, 'b').data(), 50));
  // The file is still open; the refused write flushed the first 60 bytes.
  EXPECT_EQ(Content(), std::string(60, 'a'));
}

TEST_F(FileWrapperTest, FailedOpenKeepsThePreviousFile) {
  ASSERT_EQ(file_->OpenFile(path_.c_str(), false), 0);
  // One character too long, since the limit of 1024 includes the terminator. The next open fails
  // in fopen instead.
  EXPECT_EQ(file_->OpenFile(std::string(1024, 'x').c_str(), false), -1);
  EXPECT_EQ(file_->OpenFile("/missing/file", false), -1);
  EXPECT_TRUE(file_->Write("a", 1));
  char name[8];
  EXPECT_EQ(file_->FileName(name, sizeof(name)), 0);
  EXPECT_EQ(name, path_.substr(0, 7));
}

TEST_F(FileWrapperTest, LinesOfTwoWritersStayWhole) {
  const auto other = FileWrapper::Create();
  ASSERT_EQ(file_->OpenFile(path_.c_str(), false, false, true), 0);
  ASSERT_EQ(other->OpenFile(path_.c_str(), false, false, true), 0);
  std::string expected;
  for (int i = 0; i < 200; ++i) {
    // Each line ends in a newline, which makes the line-buffered stream pass it on at once. Append
    // mode then puts it behind the other writer's last line.
    const std::string line = std::string(99, i % 2 == 0 ? 'a' : 'b') + '\n';
    (i % 2 == 0 ? file_ : other)->Write(line.data(), static_cast<int32_t>(line.size()));
    expected += line;
  }
  EXPECT_EQ(Content(), expected);
}

// /dev/full takes nothing.
TEST_F(FileWrapperTest, AutoReopenSurvivesFailedWritesOnly) {
  file_->AutoReopen();
  ASSERT_EQ(file_->OpenFile("/dev/full", false), 0);
  // Far more than the stream buffers, so the device is reached and the failure shows within this
  // call.
  EXPECT_FALSE(file_->Write(std::string(100'000, 'x').data(), 100'000));
  EXPECT_TRUE(file_->Open());
  EXPECT_TRUE(file_->Write("a", 1));  // opened again, and buffered
  file_->CloseFile();
  EXPECT_FALSE(file_->Open());
  // CloseFile cleared the name, so there is nothing to reopen.
  EXPECT_FALSE(file_->Write("a", 1));
}

}  // namespace
}  // namespace VoctaRTC
