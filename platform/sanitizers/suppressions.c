// The outside libraries that stand in for macOS keep memory until the process ends, and the Objective-C
// runtime takes its locks in any order. The thread sanitizer doesn't see the locks and counters inside Mesa,
// LLVM, which compiles its shaders, libgcc, which is told of their code, and OpenSSL: two views or two
// engines that begin at once seem to race there. This hides leaked objects too: tests watch them with
// platform/living_objects.h.

const char* __lsan_default_suppressions(void) {
  return "leak:libEGL_mesa\nleak:libgallium\nleak:libobjc\nleak:libgnustep-base\n";
}
const char* __lsan_default_options(void) { return "print_suppressions=0"; }
const char* __tsan_default_suppressions(void) {
  return "deadlock:libobjc.so\nrace:libgallium\nrace:swrast_dri.so\nrace:libLLVM\nrace:libgcc_s.so\n"
         "race:libcrypto.so\n";
}
