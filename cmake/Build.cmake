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

add_link_options(-fuse-ld=lld)

# Paths below the tree count as relative, so that a second clone finds the objects of the first.
find_program(CCACHE ccache)
if(CCACHE)
  set(launcher env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
               CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
  foreach(language IN ITEMS C CXX OBJC OBJCXX)
    set(CMAKE_${language}_COMPILER_LAUNCHER ${launcher})
  endforeach()
endif()
