/*
 * Keeps the current profile in an atomic pointer that is never null, so Current can dereference it
 * without a check.
 */
#include "modules/audio_coding/codecs/audio_profile.h"

#include <atomic>

namespace VoctaRTC {
namespace {

AudioProfile no_settings;
std::atomic<AudioProfile*> current = &no_settings;

}  // namespace

void AudioProfile::Install(AudioProfile* profile) { current = profile == nullptr ? &no_settings : profile; }
AudioProfile& AudioProfile::Current() { return *current; }

}  // namespace VoctaRTC
