// For recorders and gateways, which take each user's sound, packets and coded pictures apart from the
// others'. Register an ICMFileObserver before the call, and before a preview: the engine asks it for a file
// for the sound of each user, and for another one for the pictures.
//
// All this is called on the threads of the call's media, which wait for it: it must return within a few
// milliseconds, not call the engine, and not take a lock that the application holds while it releases the
// engine. Nothing is added here without a new interface version.
#pragma once

#include <cstdint>

namespace VoctaRTC {

// Applications may compile with all warnings.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// Gets 10 ms of sound at a time: 16-bit PCM, channels interleaved. Mono at 16 kHz is 320 bytes. The rate
// changes during a call, and a live broadcast may be stereo: IAudioFrameObserver::onRemoteUserAudioFrame,
// which gets the same sound of a remote user right afterwards, is told both.
class ACMAudioFileCallback {
 public:
  // What a remote user says, with the pauses. `timestamp` counts the sender's samples.
  virtual void PlayoutAudio(uint32_t timestamp, int32_t reserved, const int16_t* samples, int32_t bytes) {}
  // What the local user says, as it's encoded.
  virtual void RecordedAudio(uint32_t timestamp, int32_t reserved, const int16_t* samples, int32_t bytes) {}

 protected:
  ~ACMAudioFileCallback() = default;
};

// Gets one coded picture at a time. Payload type 107 is H.264 with start codes. 100 is VP8, which only this
// engine can decode unless "rtc.video.codec" is "vp8". What comes before the first key frame can't be
// decoded. In H.264 that may be a plain I frame: ffmpeg then needs "-flags +output_corrupt".
class VCMVideoFileCallback {
 public:
  // What a remote user shows. `timestamp` is the time of arrival at 90 kHz. `frameNumber` counts the sender's
  // pictures, but is 0 for VP8. In a communication call a picture comes 0.1 to 0.5 s before its sound.
  virtual void OnReceivedVideoFrame(uint32_t timestamp, uint8_t payloadType, const uint8_t* data,
                                    uint32_t bytes, uint32_t frameNumber) {}
  // What the local user shows, without the small stream.
  virtual void OnSentVideoFrame(uint32_t timestamp, uint8_t payloadType, const uint8_t* data,
                                uint32_t bytes) {}

 protected:
  ~VCMVideoFileCallback() = default;
};

// Takes the sound or the pictures of one user. Override what is wanted.
class ICMFile : public ACMAudioFileCallback, public VCMVideoFileCallback {
 public:
  // Called before a remote user's first sound, and when a call of the local user begins: there a little sound
  // may come earlier.
  virtual void Start() {}
  // Called before a remote user's first picture, and when the local camera starts.
  virtual void StartVideo() {}
  // Called when a call of the local user ends. A little sound may follow.
  virtual void Stop() {}
  // Called last. Before that, the sound of a user who has left is silence for up to 15 s. After a call, a
  // preview may keep files of sound open until the next one.
  virtual void Release() = 0;
  // Nothing calls this yet.
  virtual void SetVideoRotation(int degrees) {}

 protected:
  ~ICMFile() = default;
};

class ICMFileObserver {
 public:
  // User 0 is the local one. May return null. A user who comes back, or was muted for some seconds, gets new
  // files, and so do all after the loudspeaker was away: don't write them over the old ones.
  virtual ICMFile* CreateFile(uint32_t uid) = 0;
  // Gets the packets of remote voices, decrypted, while "che.video.server_mode" is false, which counts with
  // video enabled. Neither they nor pictures are decoded then, but coded pictures still go to their files.
  // Returns 0.
  //
  // Payload types 120 to 122 are Opus, which the senders choose with "rtc.audio.codec". Byte 2 of a packet
  // holds the number of frames in its upper four bits, and in the lower three how many of them, the first
  // ones, repeat the packet before. The frames begin at byte 3: one alone takes the rest of the packet, of
  // several each follows a byte with its length. `timestamp` is the first one's, in samples.
  virtual int ReceivePacket(uint32_t uid, const void* packet, uint16_t bytes, int payloadType,
                            uint32_t timestamp, uint16_t sequenceNumber) {
    return 0;
  }

 protected:
  ~ICMFileObserver() = default;
};

#pragma GCC diagnostic pop

}  // namespace VoctaRTC

// Holds for the whole process. After null no more files are asked for and no packets come, but files that are
// open go on. The observer must outlive the engines that had it. Returns 0.
int RegisterICMFileObserver(VoctaRTC::ICMFileObserver* observer);
