/*
 * Holds one counted object for each assertion until its release, in a map by ID. One lock guards
 * the map and the last ID, so calls may come from any thread.
 */
#include <IOKit/pwr_mgt/IOPMLib.h>

#include <map>
#include <mutex>

#include "platform/living_objects.h"

namespace {

std::mutex lock;
// Never deleted, so it's still there for calls made while the process exits.
auto& assertions = *new std::map<IOPMAssertionID, platform::Living<platform::Kind::kPowerAssertion>>;
IOPMAssertionID lastId = kIOPMNullAssertionID;

}  // namespace

IOReturn IOPMAssertionCreateWithName(CFStringRef, IOPMAssertionLevel, CFStringRef,
                                     IOPMAssertionID* assertion) {
  std::scoped_lock hold(lock);
  *assertion = ++lastId;
  assertions.try_emplace(*assertion);
  return kIOReturnSuccess;
}

IOReturn IOPMAssertionRelease(IOPMAssertionID assertion) {
  std::scoped_lock hold(lock);
  return assertions.erase(assertion) != 0 ? kIOReturnSuccess : kIOReturnBadArgument;
}
