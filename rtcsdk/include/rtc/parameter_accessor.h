#pragma once

#include <cstdint>

#include "rtc/i_string.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc {

class IRtcEngineEx;
class JsonValue;

// Sets and reads the engine's parameters, each by its key, as "rtc.video.enabled". An engine hands one out:
//
//   AutoPtr<ParameterAccessor> parameters = getParameterAccessor(*engine);
//   parameters->setBool("rtc.video.enabled", true);
//
// All operations answer 0 or a negated error code: -2 for a wrong argument, -7 while the engine isn't
// initialised. Setters only hand the value over: what comes of it is told by
// IRtcEngineEventHandler::onApiCallExecuted. Getters wait for the engine, at most 10 s (-10), and answer -11
// when it is released meanwhile; -1 means that there is no such parameter, -2 that it has another type, and
// `value` then stays as it is.
//
// Callable from any thread, as long as the engine lives. Without a new interface version only operations are
// added, after the last virtual one.
//
// What applications use most:
//
//   "rtc.audio.mute_me"                bool    the others don't hear the user
//   "rtc.audio.mute_peers"             bool    the user doesn't hear the others
//   "rtc.audio.mute_peer"              object  {"uid": 7, "mute": true}
//   "rtc.audio.dtx"                    int     2 saves what sounds like a pause; 0 is better for music
//   "che.audio.volume_indication"      object  {"interval": ms, "smooth": 1 to 10}
//   "che.audio.output.volume"          int     of the loudspeaker, 0 to 255
//   "che.audio.playout.signal.volume"  int     percent; values from 1 to 199 change nothing
//   "che.audio.start_recording"        string  the WAV file that gets the call's sound
//   "che.audio.stop_recording"         bool    true
//   "che.audio.start_file_as_playout"  object  {"filePath": "song.wav", "cycle": 1}, which all will hear
//   "che.audio.stop_file_as_playout"   bool    true
//   "che.audio.external_device"        bool    an IAudioFrameObserver brings and takes the sound
//
// Those of "rtc." stay as they are set, but muting ends with the call. Those of "che." belong to the media
// engine, which each call and each echo test makes anew: set them again before the next. Of those
// above, only "che.audio.volume_indication" stays.
class ParameterAccessor {
 public:
  explicit ParameterAccessor(IRtcEngineEx& engine) : m_engine(engine) {}

  virtual void release() { delete this; }

  virtual int setBool(const char* key, bool value);
  virtual int setInt(const char* key, int32_t value);
  virtual int setUInt(const char* key, uint32_t value);
  virtual int setNumber(const char* key, double value);
  virtual int setString(const char* key, const char* value);
  // `value` is any JSON value, as text.
  virtual int setObject(const char* key, const char* value);

  // Some parameters take arguments, as the key of a device.
  virtual int getBool(const char* key, bool& value, const char* arguments = nullptr);
  virtual int getInt(const char* key, int32_t& value, const char* arguments = nullptr);
  virtual int getUInt(const char* key, uint32_t& value, const char* arguments = nullptr);
  virtual int getNumber(const char* key, double& value, const char* arguments = nullptr);
  virtual int getString(const char* key, AutoPtr<IString>& value, const char* arguments = nullptr);
  // Objects and arrays come as JSON text.
  virtual int getObject(const char* key, AutoPtr<IString>& value, const char* arguments = nullptr);
  virtual int getArray(const char* key, AutoPtr<IString>& value, const char* arguments = nullptr);

  // Sets several at once: `parameters` is a JSON object.
  virtual int setParameters(const char* parameters);
  // See IRtcEngineEx::setProfile.
  virtual int setProfile(const char* profile, bool merge);
  // Converts a path to one with forward slashes, as parameters want it.
  virtual int convertPath(const char* path, AutoPtr<IString>& converted);

  // These are for the SDK's own layers.
  int setArray(const char* key, const JsonValue& array);
  int getParameter(const char* key, const char* arguments, JsonValue& value);

 protected:
  virtual ~ParameterAccessor() = default;

 private:
  // `put` adds the key's member to an empty object.
  template <class Put>
  int set(const char* key, Put put);
  // `read` takes a value that has the type.
  template <class Read>
  int get(const char* key, const char* arguments, bool (JsonValue::*hasType)() const, Read read);

  IRtcEngineEx& m_engine;
};

// Returns null while the engine isn't initialised.
inline AutoPtr<ParameterAccessor> getParameterAccessor(IRtcEngine& engine) {
  void* accessor = nullptr;
  engine.queryInterface(kParameterAccessor, &accessor);
  return AutoPtr<ParameterAccessor>(static_cast<ParameterAccessor*>(accessor));
}

}  // namespace vocta::rtc
