# How every target is compiled: the language, the warnings, the sanitizers, ccache where it is there.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

if(NOT CMAKE_CXX_COMPILER_ID MATCHES "Clang")
  message(FATAL_ERROR "Build with clang: the presets choose it.")
endif()

set(RTC_SANITIZE "" CACHE STRING "Sanitizers for all code: address,undefined or thread")

# A newer compiler finds more. That stops the build where changes are checked, and nobody else's.
set(WARNINGS -Wall -Wextra)
if(DEFINED ENV{CI})
  list(APPEND WARNINGS -Werror)
endif()
add_compile_options(${WARNINGS} -Wno-unused-parameter)

# As on macOS. A root may then be taken of several values at once.
add_compile_options(-fno-math-errno)

if(RTC_SANITIZE)
  add_compile_options(-fsanitize=${RTC_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${RTC_SANITIZE})
endif()
# Where the kernel spreads addresses far, a program could otherwise lie where the address sanitizer keeps its memory.
if(RTC_SANITIZE MATCHES "address")
  string(APPEND CMAKE_EXE_LINKER_FLAGS " -no-pie")
endif()

add_link_options(-fuse-ld=lld)

# After an update of the machine's packages all is found and compiled anew. The build tool doesn't see changed headers,
# since a package dates them back: it sees that the commands have changed, which begin with the versions' checksum.
execute_process(COMMAND dpkg-query -W *-dev OUTPUT_VARIABLE packages ERROR_QUIET)
string(MD5 packages "${packages}")
if(NOT packages STREQUAL RTC_PACKAGES AND EXISTS ${CMAKE_BINARY_DIR}/build.ninja)
  get_cmake_property(found CACHE_VARIABLES)
  list(FILTER found EXCLUDE REGEX "^(CMAKE|RTC|rtc)_")
  foreach(variable IN LISTS found)
    unset(${variable} CACHE)
  endforeach()
endif()
set(RTC_PACKAGES ${packages} CACHE INTERNAL "The packages that this folder was built with")

# Paths below the tree count as relative, so that a second clone finds the objects of the first.
find_program(CCACHE ccache)
if(CCACHE)
  set(launcher env RTC_PACKAGES=${RTC_PACKAGES} CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
               CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
  foreach(language IN ITEMS C CXX OBJC OBJCXX)
    set(CMAKE_${language}_COMPILER_LAUNCHER ${launcher})
  endforeach()
endif()
