#pragma once

#include <functional>
#include <list>
#include <set>
#include <utility>

// Through signals the modules of a call hear of each other's events without knowing each other. A signal and
// all its receivers live on one thread; no lock is taken.
namespace vocta::rtc {

class SlotOwner;

class SignalBase {
 public:
  virtual ~SignalBase() = default;
  // Called by an owner that forgets this signal itself.
  virtual void disconnectSlot(SlotOwner* owner) = 0;
  virtual void duplicateSlot(const SlotOwner* oldOwner, SlotOwner* newOwner) = 0;
};

// Base of every receiver. It disconnects itself when it ends; a copy receives what the original receives.
class SlotOwner {
 public:
  SlotOwner() = default;
  SlotOwner(const SlotOwner& other) { duplicateFrom(other); }
  SlotOwner& operator=(const SlotOwner& other) {
    if (this != &other) {
      disconnectAll();
      duplicateFrom(other);
    }
    return *this;
  }
  virtual ~SlotOwner() { disconnectAll(); }

  void addSignal(SignalBase* signal) { m_signals.insert(signal); }
  bool removeSignal(SignalBase* signal) { return m_signals.erase(signal) > 0; }
  void disconnectAll() {
    for (SignalBase* signal : std::exchange(m_signals, {})) signal->disconnectSlot(this);
  }

 private:
  void duplicateFrom(const SlotOwner& other) {
    for (SignalBase* signal : other.m_signals) {
      signal->duplicateSlot(&other, this);
      addSignal(signal);
    }
  }

  std::set<SignalBase*> m_signals;
};

// Receivers are called in the order in which they connected. During an emit they may connect, disconnect and
// end, themselves and others; what was disconnected is not called any more. The signal itself must outlive
// the emit.
template <class... Arguments>
class Signal : public SignalBase {
 public:
  using Target = std::function<void(Arguments...)>;

  Signal() = default;
  Signal(const Signal&) = delete;
  Signal& operator=(const Signal&) = delete;
  ~Signal() override { disconnectAll(); }

  void connect(SlotOwner* owner, Target target) {
    m_connections.push_back({owner, std::move(target)});
    owner->addSignal(this);
  }

  template <class Receiver>
  void connect(Receiver* receiver, void (Receiver::*method)(Arguments...)) {
    connect(receiver, [receiver, method](Arguments... arguments) { (receiver->*method)(arguments...); });
  }

  void emit(Arguments... arguments) {
    ++m_emitting;
    // Those who connect meanwhile wait for the next emit.
    size_t left = m_connections.size();
    for (auto connection = m_connections.begin(); left > 0; ++connection, --left) {
      if (connection->owner) connection->target(arguments...);
    }
    if (--m_emitting == 0) removeDisconnected();
  }
  void operator()(Arguments... arguments) { emit(arguments...); }

  size_t size() const { return m_connections.size(); }

  void disconnectSlot(SlotOwner* owner) override {
    for (Connection& connection : m_connections) {
      if (connection.owner == owner) connection.owner = nullptr;
    }
    if (!m_emitting) removeDisconnected();
  }

  void duplicateSlot(const SlotOwner* oldOwner, SlotOwner* newOwner) override {
    size_t left = m_connections.size();
    for (auto connection = m_connections.begin(); left > 0; ++connection, --left) {
      if (connection->owner == oldOwner) m_connections.push_back({newOwner, connection->target});
    }
  }

  void disconnectAll() {
    for (Connection& connection : m_connections) {
      if (SlotOwner* owner = std::exchange(connection.owner, nullptr)) owner->removeSignal(this);
    }
    if (!m_emitting) removeDisconnected();
  }

 private:
  struct Connection {
    SlotOwner* owner;  // null once disconnected
    Target target;
  };

  // A target may be running while it is disconnected, so it goes only after the last emit has returned.
  void removeDisconnected() {
    m_connections.remove_if([](const Connection& connection) { return !connection.owner; });
  }

  std::list<Connection> m_connections;
  int m_emitting = 0;
};

}  // namespace vocta::rtc
