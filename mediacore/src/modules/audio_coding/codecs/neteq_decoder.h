/*
 * Gives each kind of payload a fixed number, by which a decoder is created and its sample rate
 * looked up. The numbers have gaps, so not every integer in their range is a kind.
 */
#pragma once

#include <cstdint>

namespace VoctaRTC {

// The kinds of payload that the jitter buffer understands.
enum NetEqDecoder : int32_t {
  kNetEqPcmu = 0,
  kNetEqPcma = 1,
  kNetEqPcmu2ch = 2,
  kNetEqPcma2ch = 3,
  kNetEqPcm16b = 8,
  kNetEqPcm16bWb = 9,
  kNetEqPcm16bSwb32 = 10,
  kNetEqPcm16bSwb48 = 11,
  kNetEqPcm16b2ch = 12,
  kNetEqPcm16bWb2ch = 13,
  kNetEqPcm16bSwb32_2ch = 14,
  kNetEqPcm16bSwb48_2ch = 15,
  kNetEqPcm16b5ch = 16,
  kNetEqG722 = 17,
  kNetEqG722_2ch = 18,
  kNetEqRed = 19,
  kNetEqAvt = 20,  // telephone events
  kNetEqCngNb = 25,
  kNetEqCngWb = 26,
  kNetEqCngSwb32 = 27,
  kNetEqCngSwb48 = 28,
  kNetEqExternal = 29,
  kNetEqOpus = 30,
  kNetEqOpus2ch = 31,
  kNetEqOpusSwb = 32,
  kNetEqOpusFb = 33,
  kNetEqSilk = 36,
  kNetEqSilkWb = 37,
  kNetEqOqta = 38,
  kNetEqRyxa = 39,
  kNetEqHvxc2k = 40,
  kNetEqHvxc4k = 41,
  kNetEqHeaac = 42,
  kNetEqHeaac2ch = 43,
  kNetEqHwaac = 44,
  kNetEqAaclc = 45,
  // Makes AudioDecoderHwaac decode two channels, with the library from the start, as its platform
  // decoder is mono.
  kNetEqAaclc2ch = 46,
};

}  // namespace VoctaRTC
