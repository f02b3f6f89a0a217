#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <numbers>
#include <vector>

#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "common_audio/audio_file/audio_file_reader_g7221c.h"
#include "common_audio/audio_file/audio_file_reader_mac.h"
#include "common_audio/audio_file/audio_file_utility.h"
#include "common_audio/audio_file/audio_file_writer_g7221c.h"
#include "common_audio/audio_file/audio_file_writer_mac.h"
#include "common_audio/audio_file/audio_file_writer_wave.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

class AudioFile : public testing::Test {
 protected:
  AudioFile() : folder_(testing::TempDir() + "audio_file_" + std::to_string(getpid())) {
    std::filesystem::create_directories(folder_);
  }
  ~AudioFile() override { std::filesystem::remove_all(folder_); }

  std::string Path(const char* name) const { return folder_ + "/" + name; }

  static std::vector<char> Bytes(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  static uint32_t Word(const std::vector<char>& bytes, size_t at) {
    uint32_t word;
    memcpy(&word, bytes.data() + at, sizeof(word));
    return word;
  }

 private:
  const std::string folder_;
};

// Sample i of a sine of 440 Hz, on every channel with another loudness.
int16_t Tone(int64_t i, int channel, int rate) {
  return static_cast<int16_t>((channel + 1) * 5000 * std::sin(2 * std::numbers::pi * 440 * i / rate));
}

void WriteTone(AudioFileWriter& writer, int rate, int channels, int blocks) {
  std::vector<int16_t> samples(channels * (rate / 100));
  for (int block = 0; block < blocks; ++block) {
    for (size_t i = 0; i < samples.size(); ++i) {
      samples[i] = Tone(block * (rate / 100) + i / channels, i % channels, rate);
    }
    writer.AudioFileWrite(samples.data());
  }
}

void WriteWave(const std::string& path, int channels, int blocks) {
  AudioFileWriterWave writer;
  ASSERT_TRUE(writer.AudioFileOpen(path.c_str(), 32000, channels));
  WriteTone(writer, 32000, channels, blocks);
  writer.AudioFileClose();
}

TEST_F(AudioFile, WavIsReadBackAsWritten) {
  const std::string path = Path("a.wav");
  WriteWave(path, 2, 101);

  AudioFileReaderMac reader;
  ASSERT_TRUE(reader.AudioFileOpen(path.c_str()));
  EXPECT_EQ(reader.AudioFileChannels(), 2);
  EXPECT_EQ(reader.AudioFileSampleRate(), 32000);
  EXPECT_EQ(reader.AudioFile10msSize(), 640);
  EXPECT_EQ(reader.AudioFileLengthMs(), 1010);
  std::vector<int16_t> samples(640);
  reader.SetAudioFileCurrentPosition(32000 - 160);  // one and a half blocks before the end
  ASSERT_TRUE(reader.AudioFileRead(samples.data()));
  EXPECT_EQ(samples[1], Tone(32000 - 160, 1, 32000));
  EXPECT_EQ(reader.GetAudioFileCurrentPosition(), 32000 + 160);
  EXPECT_FALSE(reader.AudioFileRead(samples.data()));
  EXPECT_EQ(samples[318], Tone(32000 + 319, 0, 32000));
  EXPECT_TRUE(reader.AudioFileRewind());
  EXPECT_TRUE(reader.AudioFileRead(samples.data()));
  EXPECT_EQ(samples[2], Tone(1, 0, 32000));
}

TEST_F(AudioFile, ALoopHasNoHoles) {
  const std::string path = Path("a.wav");
  WriteWave(path, 2, 2);

  std::vector<int16_t> samples(640);
  for (const int length : {400, 100}) {  // a block is 320
    std::filesystem::resize_file(path, 44 + 4 * length);
    AudioFileReaderMac reader;
    ASSERT_TRUE(reader.AudioFileOpen(path.c_str()));
    for (int i = 0; i < 5 * 640; ++i) {
      if (i % 640 == 0) reader.AudioFileReadLooped(samples.data());
      ASSERT_EQ(samples[i % 640], Tone(i / 2 % length, i % 2, 32000)) << length << " " << i;
    }
  }
}

TEST_F(AudioFile, WavHeader) {
  const std::string path = Path("a.wav");
  WriteWave(path, 1, 100);

  const auto bytes = Bytes(path);
  ASSERT_EQ(bytes.size(), 64044u);
  EXPECT_EQ(Word(bytes, 4), 64036u);
  EXPECT_EQ(Word(bytes, 20), 0x00010001u);  // PCM, one channel
  EXPECT_EQ(Word(bytes, 24), 32000u);
  EXPECT_EQ(Word(bytes, 28), 64000u);
  EXPECT_EQ(Word(bytes, 40), 64000u);
}

TEST_F(AudioFile, WavOfAKilledRecordingCanBeRead) {
  const std::string path = Path("killed.wav");
  const pid_t child = fork();
  if (child == 0) {
    TickTime::UseFakeClock(100000);
    AudioFileWriterWave writer;
    writer.AudioFileOpen(path.c_str(), 32000, 1);
    std::vector<int16_t> samples(320, 1);
    for (int i = 0; i < 1000; ++i) {
      writer.AudioFileWrite(samples.data());
      TickTime::AdvanceFakeClock(10);
    }
    _exit(0);
  }
  int status;
  waitpid(child, &status, 0);

  AudioFileReaderMac reader;
  ASSERT_TRUE(reader.AudioFileOpen(path.c_str()));
  EXPECT_GT(reader.AudioFileLengthMs(), 8000);
}

TEST_F(AudioFile, AacIsReadBackAsItSounded) {
  const std::string path = Path("a.aac");
  AudioFileWriterMac writer;
  ASSERT_FALSE(writer.AudioFileOpen(path.c_str(), 12345, 1));
  ASSERT_TRUE(writer.AudioFileOpen(path.c_str(), 32000, 1));
  WriteTone(writer, 32000, 1, 300);
  writer.AudioFileClose();

  AudioFileReaderMac reader;
  ASSERT_TRUE(reader.AudioFileOpen(path.c_str()));
  EXPECT_EQ(reader.AudioFileSampleRate(), 32000);
  EXPECT_EQ(reader.AudioFileChannels(), 1);
  EXPECT_NEAR(reader.AudioFileLengthMs(), 3000, 150);  // with the encoder's delay

  const auto read_second = [&](int64_t position) {
    std::vector<int16_t> samples(32000);
    reader.SetAudioFileCurrentPosition(position);
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(reader.AudioFileRead(&samples[i * 320]));
    return samples;
  };
  const auto from_start = read_second(0);
  const auto from_middle = read_second(16000);
  double energy = 0, difference = 0;
  for (int i = 0; i < 16000; ++i) {
    energy += std::pow(from_middle[i], 2);
    difference += std::pow(from_middle[i] - from_start[i + 16000], 2);
  }
  EXPECT_NEAR(std::sqrt(energy / 16000), 5000 / std::numbers::sqrt2, 100);
  EXPECT_LT(difference, energy / 1000);  // a seek lands on the exact sample
}

TEST_F(AudioFile, BadFilesDontOpen) {
  AudioFileReaderMac reader;
  EXPECT_FALSE(reader.AudioFileOpen(Path("none.wav").c_str()));
  std::ofstream(Path("text.wav")) << "RIFF is what this text begins with, and no more";
  EXPECT_FALSE(reader.AudioFileOpen(Path("text.wav").c_str()));
  std::vector<int16_t> samples(960, 1);
  EXPECT_FALSE(reader.AudioFileRead(samples.data()));
  EXPECT_FALSE(AudioFileWriterWave().AudioFileOpen(Path("none/a.wav").c_str(), 32000, 1));
}

// Frames of 20 ms whose first word is the frame's first sample.
const G7221cCodec kFakeCodec = {
    .create_encoder =
        [](void** instance) {
          *instance = new std::vector<int16_t>;
          return 0;
        },
    .encoder_init = [](void*, int) { return 0; },
    .encode =
        [](void* instance, const int16_t* samples, int count, void* out) {
          auto& held = *static_cast<std::vector<int16_t>*>(instance);
          held.insert(held.end(), samples, samples + count);
          if (held.size() < 640) return 0;
          memcpy(out, held.data(), 120);
          held.clear();
          return 120;
        },
    .free_encoder =
        [](void* instance) {
          delete static_cast<std::vector<int16_t>*>(instance);
          return 0;
        },
    .create_decoder =
        [](void** instance) {
          *instance = new int;
          return 0;
        },
    .decoder_init = [](void* instance,
                       int bit_rate) { return *static_cast<int*>(instance) = bit_rate / 800; },
    .decode =
        [](void*, const void* frame, int, int16_t* out) {
          memcpy(out, frame, 2);
          return 640;
        },
    .free_decoder =
        [](void* instance) {
          delete static_cast<int*>(instance);
          return 0;
        },
};

TEST_F(AudioFile, G7221cKeepsPlainFrames) {
  const std::string path = Path("intro");
  AudioFileWriterG7221c writer(&kFakeCodec);
  ASSERT_TRUE(writer.AudioFileOpen(path.c_str(), 32000, 1));
  std::vector<int16_t> samples(640);
  for (int block = 0; block < 4; ++block) {
    samples[0] = static_cast<int16_t>(100 + block);
    writer.AudioFileWrite(samples.data());
    EXPECT_EQ(writer.GetEncodedSize(), block % 2 == 0 ? 0 : 120);
  }
  writer.AudioFileClose();
  std::filesystem::resize_file(path, 239);

  AudioFileReaderG7221c reader(&kFakeCodec);
  int count = 0;
  ASSERT_TRUE(reader.AudioFileOpen(path.c_str()));
  EXPECT_TRUE(reader.AudioFileRead(samples.data(), count));
  EXPECT_EQ(count, 640);
  EXPECT_EQ(samples[0], 100);
  EXPECT_FALSE(reader.AudioFileRead(samples.data(), count));  // the last frame isn't whole

  reader.SetFileDecodeRate(24000);  // frames of 60 bytes
  ASSERT_TRUE(reader.AudioFileOpen(path.c_str()));
  for (int frame = 0; frame < 3; ++frame) EXPECT_TRUE(reader.AudioFileRead(samples.data(), count));
  EXPECT_FALSE(reader.AudioFileRead(samples.data(), count));
}

TEST_F(AudioFile, G7221cNeedsItsCodec) {
  AudioFileWriterG7221c writer(nullptr);
  EXPECT_FALSE(writer.AudioFileOpen(Path("intro").c_str(), 32000, 1));
  EXPECT_FALSE(std::filesystem::exists(Path("intro")));
  EXPECT_FALSE(AudioFileReaderG7221c(nullptr).AudioFileOpen(Path("intro").c_str()));
}

TEST(AudioFilePCMBuffer, GrowsOnlyWhenItMust) {
  const int16_t samples[] = {1, 2, 3};
  int16_t out[6] = {};
  AudioFilePCMBuffer buffer(4);
  buffer.Push(samples, 3);
  buffer.Pop(out, 2);
  buffer.Push(samples, 3);
  EXPECT_EQ(buffer.capacity(), 4);
  buffer.Push(samples, 2);
  EXPECT_EQ(buffer.capacity(), 6 + 960);
  EXPECT_TRUE(buffer.dataAvailable(6));
  EXPECT_FALSE(buffer.dataAvailable(7));
  buffer.Discard(1);
  buffer.Pop(out, 5);
  EXPECT_EQ(std::vector<int16_t>(out, out + 5), (std::vector<int16_t>{1, 2, 3, 1, 2}));
}

TEST(AudioFileUtility, ExtensionsAreTheLastThreeCharacters) {
  EXPECT_TRUE(AudioFileUtility::CheckFileExtension("/x/Rec.AAC", "aac"));
  EXPECT_FALSE(AudioFileUtility::CheckFileExtension("/x/Rec.wav", "aac"));
  EXPECT_EQ(AudioFileUtility::GetFileExtension("/x/a.MP3"), "mp3");
  EXPECT_EQ(AudioFileUtility::ToLowerFileExtension("/X/Rec.WAV"), "/X/Rec.wav");
  EXPECT_EQ(AudioFileUtility::GetFileExtension("A"), "a");
}

}  // namespace
}  // namespace VoctaRTC
