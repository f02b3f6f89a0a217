// For recorders and gateways, which take each user's sound, packets and coded pictures apart from the
// others'. Register an ICMFileObserver before the call: the engine asks it for a file for the sound of each
// user, and for another one for the pictures.
//
// All this is called on the threads of the call's media, which wait for it: it must return within a few
// milliseconds and not call the engine. Nothing is added here without a new interface version.
#pragma once

#include <cstdint>

namespace VoctaRTC {

// Gets 10 ms of sound at a time: 16-bit PCM, channels interleaved. Mono at 16 kHz is 320 bytes. The rate
// changes during a call, and a live broadcast may be stereo: IAudioFrameObserver tells the format too.
class ACMAudioFileCallback {
 public:
  // What a remote user says, with the pauses. `timestamp` counts the sender's samples.
  virtual void PlayoutAudio(uint32_t timestamp, int32_t reserved, const int16_t* samples, int32_t bytes) {}
  // What the local user says, as it's encoded.
  virtual void RecordedAudio(uint32_t timestamp, int32_t reserved, const int16_t* samples, int32_t bytes) {}

 protected:
  ~ACMAudioFileCallback() = default;
};

// Gets one coded picture at a time. Payload type 100 is VP8, and 107 is H.264 with start codes. What comes
// before the first key frame can't be decoded. That may be a plain I frame: ffmpeg then needs
// "-flags +output_corrupt".
class VCMVideoFileCallback {
 public:
  // What a remote user shows. `timestamp` is the time of arrival at 90 kHz. `frameNumber` is 0 for VP8.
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
  // Called before a remote user's first sound, and when a call of the local user begins.
  virtual void Start() {}
  // Called before a remote user's first picture, and when the local camera starts.
  virtual void StartVideo() {}
  // Called when a call of the local user ends.
  virtual void Stop() {}
  // Called last. Before that, the sound of a user who has left is silence for 15 s.
  virtual void Release() = 0;
  // Nothing calls this yet.
  virtual void SetVideoRotation(int degrees) {}

 protected:
  ~ICMFile() = default;
};

class ICMFileObserver {
 public:
  // User 0 is the local one. May return null. A user who comes back gets new files.
  virtual ICMFile* CreateFile(uint32_t uid) = 0;
  // Gets the packets of remote voices, decrypted, while "che.video.server_mode" is false. Neither they nor
  // pictures are decoded then, but coded pictures still go to their files. Returns 0.
  virtual int ReceivePacket(uint32_t uid, const void* packet, uint16_t bytes, int payloadType,
                            uint32_t timestamp, uint16_t sequenceNumber) {
    return 0;
  }

 protected:
  ~ICMFileObserver() = default;
};

}  // namespace VoctaRTC

// Holds for the whole process. Null ends it for later calls; the observer must outlive the engines that had
// it. Returns 0.
int RegisterICMFileObserver(VoctaRTC::ICMFileObserver* observer);
