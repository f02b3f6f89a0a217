// The outside libraries that stand in for macOS keep memory until the process ends, and the Objective-C
// runtime takes its locks in any order. OpenGL compiles its shaders with LLVM, whose locks the thread
// sanitizer doesn't see, so two views that begin at once seem to race. This hides leaked objects too: tests
// watch them with platform/living_objects.h.

const char* __lsan_default_suppressions(void) {
  return "leak:libOSMesa\nleak:libobjc\nleak:libgnustep-base\n";
}
const char* __lsan_default_options(void) { return "print_suppressions=0"; }
const char* __tsan_default_suppressions(void) { return "deadlock:libobjc.so\nrace:libLLVM\n"; }
