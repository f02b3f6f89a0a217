/*
 * Checks both device managers against a ScriptedEngine, which answers parameter reads from
 * `answers` and records writes in `written`. The managers are real, so each call runs through
 * DeviceParameters and the accessor down to the script. The name and id buffers start as "old",
 * which lets a test see whether a call left them alone.
 */
#include "objc/devices/audio_device_manager.h"
#include "objc/devices/video_device_manager.h"
#include "objc/testing/scripted_engine.h"

namespace vocta::rtc {
namespace {

using namespace ::testing;

class DeviceManagersTest : public Test {
 protected:
  // "id=name " for each entry.
  std::string describe(DeviceCollection* collection) {
    const AutoPtr<DeviceCollection> devices(collection);
    if (!devices) return "null";
    std::string text;
    // The list's end shows as the first nonzero result, so no count is needed. The loop overwrites
    // the fixture's buffers.
    for (int i = 0; devices->getDevice(i, m_name, m_id) == 0; ++i)
      text += std::string(m_id) + "=" + m_name + " ";
    return text;
  }

  // Declared ahead of the managers because both keep a reference to it, and members are destroyed
  // in reverse order.
  ScriptedEngine m_engine;
  AudioDeviceManagerImpl m_audio{m_engine, nullptr};
  VideoDeviceManagerImpl m_video{m_engine, nullptr};
  char m_name[kDeviceTextSize] = "old";
  char m_id[kDeviceTextSize] = "old";
};

TEST_F(DeviceManagersTest, ListWhatHasAnId) {
  // With "bcd" appended the name has 129 characters. The expected 126 letters and "b" are 127,
  // which leaves one place in the buffer for the closing zero.
  const std::string letters(126, 'a');
  const struct {
    std::string answer, audio, cameras;
  } cases[] = {
      {R"([[0,"4","Left"],[1,"5"]])", "4=Left 5= ", "4=Left 5= "},
      {R"([[0,"","Nameless"],7,[2],[3,"9","Last"]])", "=Nameless 9=Last ", "9=Last "},
      {"[[0]]", "", ""},
      {"[]", "null", "null"},
      {"5", "null", "null"},
      {R"([[0,"4",")" + letters + R"(bcd"]])", "4=" + letters + "b ", "4=" + letters + "b "},
      {R"([[0,"4","Köln €"]])", "4=Köln € ", "4=Köln € "},
  };
  // The same answer goes to both managers, so the second case shows where they differ: audio keeps
  // a device whose id is an empty text, cameras drop it. The 7 and the [2] have no id at all and
  // vanish from both.
  for (const auto& [answer, audio, cameras] : cases) {
    m_engine.answers = {{"che.audio.enum_playback", answer}, {"che.video.local.enum_camera", answer}};
    EXPECT_EQ(describe(m_audio.enumeratePlaybackDevices()), audio);
    EXPECT_EQ(describe(m_video.enumerateVideoDevices()), cameras);
  }
  // No answer is scripted for the recording key, so this is the failed read.
  EXPECT_EQ(describe(m_audio.enumerateRecordingDevices()), "null");
}

TEST_F(DeviceManagersTest, AListChoosesAmongItsOwnKind) {
  for (const char* key :
       {"che.audio.enum_playback", "che.audio.enum_recording", "che.video.local.enum_camera"})
    m_engine.answers[key] = R"([[0,"4","One"]])";
  for (DeviceCollection* devices : {m_audio.enumeratePlaybackDevices(), m_audio.enumerateRecordingDevices(),
                                    m_video.enumerateVideoDevices()}) {
    EXPECT_EQ(devices->getDevice(-1, m_name, m_id), -2);
    // The refused null must not reach the engine as a write: `written` below holds just the three
    // writes of "4".
    EXPECT_EQ(devices->setDevice(nullptr), -2);
    EXPECT_EQ(devices->setDevice("4"), 0);
    devices->release();
  }
  EXPECT_STREQ(m_id, "old");
  EXPECT_THAT(m_engine.written, ElementsAre(R"({"che.audio.set_playback_device":"4"})",
                                            R"({"che.audio.set_recording_device":"4"})",
                                            R"({"che.video.local.camera_id":"4"})"));
}

TEST_F(DeviceManagersTest, AFailedReadKeepsIdsAndClearsVolumes) {
  int volume = 9;
  EXPECT_EQ(m_audio.getRecordingDeviceVolume(&volume), -10);
  EXPECT_EQ(volume, 0);
  EXPECT_EQ(m_audio.getPlaybackDevice(m_id), -10);
  // The camera read fails as well, but the video manager answers 0 regardless.
  EXPECT_EQ(m_video.getDevice(m_id), 0);
  // The answer is a JSON empty text, so the read succeeds and still leaves the buffer alone.
  m_engine.answers["che.audio.get_recording_device"] = R"("")";
  EXPECT_EQ(m_audio.getRecordingDevice(m_id), 0);
  EXPECT_STREQ(m_id, "old");
}

TEST_F(DeviceManagersTest, DescribeOneDevice) {
  // The script's key for a read with arguments is the parameter, a colon and the arguments. The
  // answers are, in turn, no array, an array without an id, one without a name, and a full
  // description.
  m_engine.answers = {{"che.audio.get_playback_device_name:[0]", "3"},
                      {"che.audio.get_playback_device_name:[1]", "[1]"},
                      {"che.audio.get_recording_device_name:[2]", R"([2,"6"])"},
                      {"che.video.local.get_camera_name:[3]", R"([3,"7","Camera"])"}};
  EXPECT_EQ(m_audio.getDeviceName(0, m_name, m_id, true), -2);
  EXPECT_EQ(m_audio.getDeviceName(1, m_name, m_id, true), -1);
  EXPECT_STREQ(m_id, "old");
  EXPECT_EQ(m_audio.getDeviceName(2, m_name, m_id, false), -1);
  // The id was copied before the name was found missing, so one buffer is new and the other still
  // "old".
  EXPECT_EQ(std::string(m_id) + m_name, "6old");
  EXPECT_EQ(m_video.getDeviceName(3, m_name, m_id), 0);
  EXPECT_EQ(std::string(m_id) + m_name, "7Camera");
}

TEST_F(DeviceManagersTest, TheCameraTestAnswersForThePreview) {
  InSequence inOrder;
  // The failure here must neither stop the later calls nor become the result, which is the
  // preview's -3.
  EXPECT_CALL(m_engine, enableVideo).WillOnce(Return(-1));
  EXPECT_CALL(m_engine, setupLocalVideo(FieldsAre(this, 1, 0, nullptr)));
  EXPECT_CALL(m_engine, startPreview).WillOnce(Return(-3));
  EXPECT_EQ(m_video.startDeviceTest(this), -3);
}

}  // namespace
}  // namespace vocta::rtc
