#pragma once

#include "modules/audio_coding/neteq/buffers/packet.h"

namespace VoctaRTC {

class DecoderDatabase;

// Turns what came in one RTP packet into the packets that the buffer stores. Each operation rewrites the list
// in place; after a failure it's partly rewritten.
class PayloadSplitter {
 public:
  enum Result : int {
    kOk = 0,
    kNoSplit = 1,
    kFrameSplitError = -2,
    kUnknownPayloadType = -3,
    kRedLengthMismatch = -4,
    kFecSplitError = -5,
  };

  // Unpacks redundancy (RFC 2198): the primary payload comes first, then the copies from the newest. With a
  // length that doesn't fit, the blocks before the faulty one stay.
  static Result SplitRed(PacketList& packets);
  // Drops redundancy of other codecs than the first packet's, but for telephone events and comfort noise.
  // Returns the number of packets dropped.
  static int CheckRedPayloads(PacketList& packets, const DecoderDatabase& decoders);
  // Puts a redundant copy before each packet that carries the frame before its own.
  static Result SplitFec(PacketList& packets, DecoderDatabase& decoders);
  // Cuts long payloads of sample codecs into pieces of 20 to 40 ms.
  static Result SplitAudio(PacketList& packets, const DecoderDatabase& decoders);

  static PacketList SplitBySamples(const Packet& packet, int bytes_per_ms, int timestamps_per_ms);
  // Makes one packet for each frame of a payload. Returns kNoSplit for a single frame.
  static Result SplitByFrames(const Packet& packet, int bytes_per_frame, int timestamps_per_frame,
                              PacketList& frames);
};

}  // namespace VoctaRTC
