#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

#include "protocol/ice_messages.h"
#include "testing/local_servers/server_thread.h"

namespace vocta::rtc::testing {

// What stands between the clients.
enum class Nat {
  kNone,        // nothing: they are told each other's own addresses, and the conditions don't apply
  kOpen,        // lets everything in
  kRestricted,  // lets in only those to whom the client has sent
  kBlocked,
};

// Brings the clients of a channel together, on a thread of its own. Clients fix the ports, so each instance
// has an address of its own in 127.0.0.0/8. Every method may be called from any thread.
//
// With a NAT each member has one more socket here, which is its public address: what A sends to B's goes on
// to B from A's.
class LocalIceServer {
 public:
  // Throws std::system_error when no address can be had.
  explicit LocalIceServer(Nat nat = Nat::kNone);

  const std::string& address() const { return m_address; }
  // The parameters that let a client take the direct path with this server's help, as a JSON object.
  std::string clientParameters() const;

  // A change from or to kNone counts only for those who join afterwards.
  void setNat(Nat nat);
  // Sets the conditions of the way through the NAT.
  void setConditions(NetworkConditions conditions);
  // What the orders to probe say from now on.
  void setOrder(uint32_t rttMs, IceOptions options);
  // 0 lets clients in again.
  void refuseWith(uint32_t code);
  // A silent server hears nothing; the NAT goes on.
  void silence(bool silent);
  // Tells the user to begin anew.
  void announceAddressChange(uint32_t uid);

  size_t memberCount() const;
  // How many messages of this uri have arrived, for the server or for the NAT.
  int received(uint16_t uri) const;

  // See ServerThread.
  void settle() { m_thread.settle(); }

 private:
  struct Member {
    IceIdentity identity;
    Endpoint client;
    Endpoint natSocket;         // without a socket while there is no NAT
    std::set<uint32_t> sentTo;  // by uid
    bool isJoined = false;      // one who has left keeps the socket for the next time

    AddressEntry publicAddress() const;
  };

  void receive(std::span<const uint8_t> datagram, const Endpoint& from);
  void onJoin(const IceJoinRequest& request, const Endpoint& from);
  void onPing(const IcePing& ping, const Endpoint& from);
  void onStunRequest(const IceStunRequest& request, const Endpoint& from);
  void onQuit(const IceQuitRequest& request, const Endpoint& from);
  void orderProbes(const Member& to, const Member& remote, const std::string& stunId);
  void passNat(const Member& to, std::span<const uint8_t> datagram, const Endpoint& from);

  Member* findMember(const IceIdentity& identity);
  // Finds a member only at the address at which it joined.
  Member* findSender(const IceIdentity& identity, const Endpoint& from);
  IcePeerList peersOf(const std::string& resource) const;

  std::string m_address;
  Nat m_nat;
  ServerThread::Line m_line;
  uint32_t m_rttMs = 20;
  IceOptions m_options;
  uint32_t m_refusal = 0;
  bool m_isSilent = false;
  std::map<std::pair<std::string, uint32_t>, Member> m_members;  // by resource and uid
  std::map<uint16_t, int> m_received;
  int m_stunCount = 0;
  ServerThread m_thread;
};

}  // namespace vocta::rtc::testing
