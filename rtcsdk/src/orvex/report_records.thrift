// The quality reports. Only ids and types travel, and every reader depends on them. The report servers also hear
// from other programs, so not every record is filled by this one.

namespace cpp vocta.rtc

// --- The call

// Who tells, where and when. Ids are widened without sign; times are milliseconds, `lts` since 1970 and
// `elapse` since the join.
struct PelkoHeader {
  1: optional string sid
  2: optional string cname
  3: optional i64 cid
  4: optional i64 lts
  5: optional string ip
  6: optional i64 uid
  7: optional bool success
  8: optional i64 elapse
  9: optional i64 peer
}

struct PelkoCounterItem {
  1: optional string name
  2: optional i64 lts
  3: optional i32 value
  4: optional i32 id
  5: optional i32 tagErrorCode
}

// Counters of the call, or of the user whom the header names as `peer`.
struct PelkoCounter {
  1: optional PelkoHeader header
  2: optional list<PelkoCounterItem> items
}

// A call starts. `vk` is the application id, `did` the device; `pnq` and `lost` are of the last-mile test; `lsid`
// is the session that was cut off, `fsid` the one that never joined.
struct PelkoSession {
  1: optional PelkoHeader header
  5: optional string vk
  6: optional string ver
  7: optional i32 net1
  8: optional i32 net2
  9: optional string localIp
  10: optional string ssid
  11: optional string bssid
  12: optional i32 siglevel
  13: optional i32 rssi
  14: optional i32 os1
  15: optional string did
  16: optional i32 pnq
  17: optional i32 lost
  18: optional string info
  19: optional string lsid
  20: optional i32 channelMode
  21: optional string cheVer
  22: optional i32 sdkBuildNumber
  23: optional i32 cheBuildNumber
  24: optional string fsid
  25: optional i32 channelProfile
  26: optional i32 netSubType
  27: optional i32 clientType
  28: optional i32 appCategory
  29: optional i32 clientRole
}

// What came of asking the directory. `ec` is our error code, `sc` the server's own.
struct PelkoVocs {
  1: optional PelkoHeader header
  5: optional i32 ec
  6: optional i32 sc
  7: optional string serverIp
  8: optional bool firstSuccess
  9: optional i32 responseTime
  10: optional list<string> serverIpList
  11: optional string ssid
  12: optional string bssid
}

// What came of a login at a media server, or that its link was lost.
struct PelkoVos {
  1: optional PelkoHeader header
  5: optional i32 ec
  6: optional i32 sc
  7: optional string serverIp
  8: optional list<string> vosList
  9: optional bool firstSuccess
  10: optional i32 channelCount
  11: optional i32 responseTime
}

struct PelkoChan {
  1: optional PelkoHeader header
  5: optional i32 chm
}

struct PelkoQuit {
  1: optional PelkoHeader header
}

// The first other user of the call.
struct PelkoPeer {
  1: optional PelkoHeader header
  2: optional i64 peerUid
}

// The first picture shown of the own camera.
struct PelkoViLocalFrame {
  1: optional PelkoHeader header
  2: optional i32 height
  3: optional i32 width
}

// The first picture shown of another user.
struct PelkoViRemoteFrame {
  1: optional PelkoHeader header
  2: optional i64 peerUid
  3: optional i32 height
  4: optional i32 width
  5: optional string codec
}

struct PelkoRating {
  1: optional PelkoHeader header
  2: optional string vk
  3: optional i32 rating
  4: optional string description
}

struct PelkoACodec {
  1: optional PelkoHeader header
  2: optional string codec
  3: optional i32 frames
  4: optional i32 interleaves
}

struct PelkoNetOb {
  1: optional PelkoHeader header
  2: optional binary payload
}

struct EncryptedItem {
  1: optional i32 encType
  2: optional binary key1
  3: optional binary key2
  4: optional binary key3
  5: optional binary key4
  10: optional binary payload
}

// --- Told by gateways and web clients

struct Vosb2s {
  1: optional i32 vid
  2: optional i64 cid
  3: optional i64 uid
  4: optional i32 vos_id
  5: optional i32 source_ip
  6: optional i16 source_port
  7: optional i32 dest_ip
  8: optional i16 dest_port
  9: optional i16 delay
  10: optional i16 jitter100
  11: optional i16 jitter95
  12: optional i16 jitter90
  13: optional i16 lost_ratio
  14: optional i16 lost_ratio2
  15: optional i16 lost_ratio3
  16: optional i64 lts
}

struct WebBrowser2Gateway {
  1: optional i32 vid
  2: optional i64 cid
  3: optional i64 uid
  4: optional i32 vos_id
  5: optional i32 source_ip
  6: optional i16 source_port
  7: optional i32 dest_ip
  8: optional i16 dest_port
  9: optional i16 delay
  10: optional i16 jitter100
  11: optional i16 jitter95
  12: optional i16 jitter90
  13: optional i16 lost_ratio
  14: optional i16 lost_ratio2
  15: optional i16 lost_ratio3
  16: optional i64 lts
}

struct WebProfile {
  1: optional PelkoHeader header
  2: optional i16 framerate
  3: optional i32 bitrate
  4: optional i32 width
  5: optional i32 height
}

struct WebPubStream {
  1: optional PelkoHeader header
  2: optional bool audio
  3: optional bool video
}

struct WebUnpubStream {
  1: optional PelkoHeader header
}

struct WebSubStream {
  1: optional PelkoHeader header
  2: optional i64 peerUid
}

struct WebUnsubStream {
  1: optional PelkoHeader header
  2: optional i64 peerUid
}

// --- The direct path (times are milliseconds since 1970), the network, tactics and video streams

struct PelkoP2PStartStun {
  1: optional PelkoHeader header
  2: optional i64 peerUid
  3: optional i64 openTs
  4: optional i64 joinIceTs
}

struct PelkoP2PSendDataBeginning {
  1: optional PelkoHeader header
  2: optional i64 peerUid
  3: optional i64 openTs
  4: optional i64 joinIceTs
  5: optional i64 startStunTs
  6: optional i64 succStunTs
}

struct PelkoP2PJoinIce {
  1: optional PelkoHeader header
  2: optional i64 peerUid
  3: optional i64 openTs
  4: optional map<string, string> externalAddresses
  5: optional list<string> localAddress
}

struct PelkoP2PSuccStun {
  1: optional PelkoHeader header
  2: optional i64 peerUid
  3: optional i64 openTs
  4: optional i64 joinIceTs
  5: optional i64 startStunTs
  6: optional i32 peerIP
  7: optional i16 peerPort
  8: optional string peerAddr
}

struct PelkoP2POpen {
  1: optional PelkoHeader header
}

struct PelkoErrorCodeItem {
  1: i64 lts
  2: i32 error
}

struct PelkoErrorCode {
  1: optional PelkoHeader header
  2: optional list<PelkoErrorCodeItem> errorList
}

// Media take the direct path (status 1) or the servers (0).
struct PelkoP2PSwitch {
  1: optional PelkoHeader header
  2: optional i16 status
  3: optional i64 reportTs
}

// Whether the peer was reached (code 20) or given up (21).
struct PelkoP2PStunStat {
  1: optional PelkoHeader header
  2: optional i16 code
  3: optional string stunId
  4: optional string resource
  5: optional string fromId
  6: optional string toId
  7: optional string sourceIp
  8: optional string destIp
}

struct PelkoNetworkInformation {
  1: optional PelkoHeader header
  2: optional i32 networkType
  3: optional i32 networkSubType
  4: optional string localIp
  5: optional string ssid
  6: optional string bssid
  7: optional i32 siglevel
  8: optional i32 rssi
}

// A text of the tactics engine.
struct PelkoNetOb2 {
  1: optional PelkoHeader header
  2: optional binary payload
}

// A packed TacticsAudioReport.
struct PelkoNetOb3 {
  1: optional PelkoHeader header
  2: optional list<byte> payload
}

// A packed TacticsVideoReport.
struct PelkoNetOb4 {
  1: optional PelkoHeader header
  2: optional list<byte> payload
}

struct PelkoViRemoteFrameDecoded {
  1: optional PelkoHeader header
  2: optional i64 peerUid
  3: optional i32 height
  4: optional i32 width
}

// A step of asking for a user's other video stream. Its times are of the steady clock.
struct PelkoSwitchVideoStream {
  1: optional PelkoHeader header
  2: optional i16 eventType
  3: optional i16 expectedStream
  4: optional i32 requestId
  5: optional i64 beginTs
  6: optional i64 endTs
}

// --- Told by white boards and servers

struct WhiteBoardJoinCenter {
  1: optional PelkoHeader header
  2: optional string cname
  3: optional string uid
  4: optional i32 vid
  5: optional i32 code
  6: optional string server
  7: optional string uip
}

struct WhiteBoardJoinEdge {
  1: optional PelkoHeader header
  2: optional string cname
  3: optional string uid
  4: optional i32 vid
  5: optional i32 code
  6: optional string mode
  7: optional string role
  8: optional string uip
}

struct WhiteBoardJoinWebSocket {
  1: optional PelkoHeader header
  2: optional string cname
  3: optional string uid
  4: optional i32 vid
  5: optional string uip
}

struct WhiteBoardUploadFile {
  1: optional PelkoHeader header
  2: optional string cname
  3: optional string uid
  4: optional string filename
  5: optional i32 code
  6: optional i32 elapse
  7: optional string uip
}

struct WhiteBoardQuitWebSocket {
  1: optional PelkoHeader header
  2: optional string cname
  3: optional string uid
  4: optional i32 vid
  5: optional string uip
}

struct BCPushEvent {
  1: optional i64 ts
  2: optional i32 vid
  3: optional i32 cdnId
  4: optional string channelName
  5: optional string dispatcherIp
  6: optional string streamId
  7: optional i32 status
  8: optional i32 errorCode
}

struct BCPeriodicUsage {
  1: optional i64 ts
  2: optional i32 vid
  3: optional i32 cdnId
  4: optional string channelName
  5: optional i32 trafficVoctaKb
  6: optional i32 trafficCDNKb
}

struct VOSClientPeriodicState {
  1: optional i64 ts
  2: optional i64 cid
  3: optional i64 uid
  4: optional string sid
  5: optional i32 vosId
  6: optional i32 state
}

// --- The envelope

// Every report is one of these, with the one member set whose id is `uri`.
struct ReportItem {
  1: i32 uri
  900: optional EncryptedItem encryptedItem
  1000: optional PelkoCounter pelkoCounter
  1001: optional PelkoSession pelkoSession
  1002: optional PelkoVocs pelkoVocs
  1003: optional PelkoVos pelkoVos
  1004: optional PelkoChan pelkoChan
  1005: optional PelkoQuit pelkoQuit
  1006: optional PelkoPeer pelkoPeer
  1007: optional PelkoViLocalFrame pelkoViLocalFrame
  1008: optional PelkoViRemoteFrame pelkoViRemoteFrame
  1009: optional PelkoRating pelkoRating
  1010: optional PelkoACodec pelkoACodec
  1011: optional PelkoNetOb pelkoNetOb
  1012: optional PelkoP2PStartStun pelkoStartStun
  1013: optional PelkoP2PSendDataBeginning pelkoSendDataBeginning
  1014: optional PelkoP2PJoinIce pelkoJoinIce
  1015: optional PelkoP2PSuccStun pelkoSuccStun
  1016: optional PelkoP2POpen pelkoP2POpen
  1017: optional PelkoErrorCode pelkoErrorCode
  1018: optional PelkoP2PSwitch pelkoP2PSwitch
  1019: optional PelkoP2PStunStat pelkoP2PStunStat
  1020: optional PelkoNetworkInformation pelkoNetworkInformation
  1021: optional PelkoNetOb2 pelkoNetOb2
  1022: optional PelkoNetOb3 pelkoNetOb3
  1023: optional PelkoNetOb4 pelkoNetOb4
  1024: optional PelkoViRemoteFrameDecoded pelkoViRemoteFrameDecoded
  1025: optional PelkoSwitchVideoStream pelkoSwitchVideoStream
  2000: optional Vosb2s vosB2s
  2001: optional WebBrowser2Gateway webBrowser2Gateway
  2002: optional WebProfile webProfile
  2003: optional WebPubStream webPubStream
  2004: optional WebUnpubStream webUnpubStream
  2005: optional WebSubStream webSubStream
  2006: optional WebUnsubStream webUnsubStream
  2101: optional WhiteBoardJoinCenter whiteBoardJoinCenter
  2102: optional WhiteBoardJoinEdge whiteBoardJoinEdge
  2103: optional WhiteBoardJoinWebSocket whiteBoardJoinWebSocket
  2104: optional WhiteBoardUploadFile whiteBoardUploadFile
  2105: optional WhiteBoardQuitWebSocket whiteBoardQuitWebSocket
  3000: optional BCPushEvent bcPushEvent
  3001: optional BCPeriodicUsage bcPeriodicUsage
  4000: optional VOSClientPeriodicState vosClientPeriodicState
}
