#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "system_wrappers/threads/critical_section_wrapper.h"
#include "video_engine/participants/participant.h"

namespace vocta {

// A participant, or none, with the participants' lock held. Every media thread wants that lock: let go of it
// before calling another module or the listener.
class LockedParticipant {
 public:
  LockedParticipant(std::unique_lock<VoctaRTC::CriticalSection> hold, Participant* participant)
      : m_hold(std::move(hold)), m_participant(participant) {}

  explicit operator bool() const { return m_participant != nullptr; }
  Participant* operator->() const { return m_participant; }
  Participant& operator*() const { return *m_participant; }

  // Gives the participant up before the end of the scope.
  void UnlockParameters() {
    m_participant = nullptr;
    m_hold.unlock();
  }

 private:
  std::unique_lock<VoctaRTC::CriticalSection> m_hold;
  Participant* m_participant;
};

// The users of the process's video calls, with their views. A user stays until the video engine ends; the
// local one, and its view, also after that. Callable from any thread. Operations on an unknown user change
// nothing, and answer -1 where they answer.
class ParticipantManager {
 public:
  using Users = std::vector<uint32_t>;  // ascending

  // In layouts below these, the views' sizes choose the streams.
  enum tagVideoViewLayoutType : int { kLayoutMediumStreams = 2, kLayoutSmallStreams = 3 };

  // --- Views. The application's thread announces each view, which keeps it alive; the engine's thread binds
  // them in the same order.

  void PendingView(void* view, uint32_t uid);
  // Null unbinds. A view that another user has is taken from that user. Mode -1 counts as 0.
  void BindUserView(uint32_t uid, void* view, int renderMode);
  void UnBindUserView(uint32_t uid);
  // Answers the user that is unknown, if one is.
  std::optional<uint32_t> swapViews(uint32_t first, uint32_t second);
  // Whether a renderer would have to start again to show the bound view.
  bool isNewViewBound(uint32_t uid);

  // What follows is for the thread that binds an engine's views. Those of another one belong to another
  // engine, and stay.

  // To be called before an engine makes its parts, and when they have ended. Some use what belongs to the
  // process: a new engine waits for one that still ends, but not for long, since that one may go on. With the
  // engine, the remote users end. Views whose binding is still to come are for the next one.
  void SetEngine(bool exists);
  // Called when a call ends: in the next one, the ids are other people's. Forgets the remote users' views,
  // and who was hidden. Only `keptUid` stays as it is.
  void ForgetCall(uint32_t keptUid);
  // Forgets the local view too, and without an engine all users.
  void Clear();

  // --- One user

  LockedParticipant LockParameters(uint32_t uid);
  // Returns the participant without the lock: it is only good for as long as nothing else works on the user.
  Participant* GetParameters(uint32_t uid);
  // Returns false when the user exists already.
  bool CreateUser(uint32_t uid);
  void RemoveUser(uint32_t uid) { PopUser(uid); }
  std::unique_ptr<Participant> PopUser(uint32_t uid);

  int SetEnabled(uint32_t uid, bool enabled) { return set(uid, &Participant::enabled, enabled); }
  int SetRenderMode(uint32_t uid, int mode) { return set(uid, &Participant::renderMode, mode); }
  void SetRotate(uint32_t uid, int degrees);
  int GetRotate(uint32_t uid) { return get(uid, &Participant::rotation); }
  void SetWindowSize(uint32_t uid, VoctaRTC::PictureSize size) { set(uid, &Participant::windowSize, size); }
  int GetWindowSize(uint32_t uid, VoctaRTC::PictureSize& size);
  // Takes the picture, and leaves the caller the one before.
  void SetLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame);
  void GetLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame);
  // The second puts the picture back, unless another has come meanwhile.
  void TakeLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame);
  void KeepLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame);
  // Called when a call, an echo test or a played stream ends.
  void ForgetLastFrames();

  int GetCurrentStreamType(uint32_t uid) { return get(uid, &Participant::currentStream); }
  int GetLastRequestedStreamType(uint32_t uid, int& timesInARow);
  void SetRequestedStreamType(uint32_t uid, media::VideoStreamType type);

  // --- All users

  void SetLayoutType(int layout) { m_layout = layout; }
  int GetLayoutType() const { return m_layout; }
  int getRemoteParticipants() { return static_cast<int>(GetRemoteParticipantList().size()); }
  Users GetRemoteParticipantList();
  // Returns the users whose video came and hasn't been ended.
  Users GetOnlineRemoteParticipantList();
  // Returns the users without a view, the local one too.
  Users GetInvisibleParticipantList();
  bool hasPipelines();

 private:
  class PendingViewManager {
   public:
    struct Entry {
      uint32_t uid;
      ViewReference view;
    };

    void push(Entry entry);
    std::optional<Entry> pop();

   private:
    std::mutex m_lock;
    std::deque<Entry> m_entries;
  };

  Users usersThat(bool (*matches)(const Participant&));
  int get(uint32_t uid, int Participant::*field);
  template <class T>
  int set(uint32_t uid, T Participant::*field, T value) {
    const LockedParticipant participant = LockParameters(uid);
    if (!participant) return -1;
    (*participant).*field = value;
    return 0;
  }

  PendingViewManager m_pendingViews;
  VoctaRTC::CriticalSection m_lock;
  std::map<uint32_t, std::unique_ptr<Participant>> m_participants;
  std::atomic<int> m_layout = 0;
  std::atomic<bool> m_hasEngine = false;
  std::condition_variable_any m_engineEnded;
};

namespace media {
// Never destroyed: at the process's exit its views may be gone.
inline ParticipantManager& gParticipantsManager = *new ParticipantManager;
}  // namespace media

}  // namespace vocta
