// The record in the cache file, and the one in which downloaded policies come.

namespace cpp vocta.rtc

// An earlier form, which is only kept and written back.
struct DnsItem {
  1: i64 expired
  2: list<i32> ipList
}

struct DnsItem2 {
  1: i64 expired  // Unix time in seconds; 0 is never
  2: list<string> ipList
}

struct Policy {
  1: i64 expired  // Unix time in seconds
  2: optional string params
}

struct CacheDocument {
  1: optional map<string, map<string, DnsItem>> dnsList
  2: optional string lastSid    // of the call in progress
  3: optional string failedSid  // of the last call, when it never joined
  4: optional Policy policy
  5: optional map<string, map<string, DnsItem2>> dnsList2  // network, host name
}

struct PolicyDocument {
  1: i32 version
  2: optional string params
}
