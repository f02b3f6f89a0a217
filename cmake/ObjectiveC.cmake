# Objective-C and Objective-C++ over GNUstep's Foundation, with references counted by hand. A module with such files
# uses the target `foundation`. platform/README.md tells what differs from macOS.

set(CMAKE_OBJC_COMPILER ${CMAKE_C_COMPILER})
set(CMAKE_OBJCXX_COMPILER ${CMAKE_CXX_COMPILER})
enable_language(OBJC OBJCXX)
set(CMAKE_OBJCXX_STANDARD ${CMAKE_CXX_STANDARD})
set(CMAKE_OBJCXX_EXTENSIONS OFF)
# As for C++. CMake doesn't know how these languages link anywhere but on macOS.
foreach(setting IN ITEMS CMAKE_@_FLAGS_DEBUG CMAKE_SHARED_LIBRARY_SONAME_@_FLAG CMAKE_SHARED_LIBRARY_RUNTIME_@_FLAG
                         CMAKE_SHARED_LIBRARY_RUNTIME_@_FLAG_SEP CMAKE_EXECUTABLE_RUNTIME_@_FLAG
                         CMAKE_EXECUTABLE_RUNTIME_@_FLAG_SEP)
  string(REPLACE @ CXX model ${setting})
  foreach(language IN ITEMS OBJC OBJCXX)
    string(REPLACE @ ${language} copy ${setting})
    set(${copy} "${${model}}")
  endforeach()
endforeach()

# The runtime is gcc's, and lies among that compiler's own files.
file(GLOB gcc_folders /usr/lib/gcc/${CMAKE_LIBRARY_ARCHITECTURE}/*)
find_path(OBJC_RUNTIME_HEADERS objc/objc.h HINTS ${gcc_folders} PATH_SUFFIXES include REQUIRED)
find_library(OBJC_RUNTIME objc HINTS ${gcc_folders} REQUIRED)
find_library(BLOCKS_RUNTIME BlocksRuntime REQUIRED)
find_path(GNUSTEP_HEADERS Foundation/Foundation.h PATH_SUFFIXES GNUstep REQUIRED)
find_library(GNUSTEP_BASE gnustep-base REQUIRED)

set(objc_options -fobjc-runtime=gcc -fblocks -fobjc-exceptions -fconstant-string-class=NSConstantString
                 -D_NATIVE_OBJC_EXCEPTIONS -idirafter${OBJC_RUNTIME_HEADERS})

add_library(foundation INTERFACE)
target_compile_options(foundation INTERFACE "$<$<COMPILE_LANGUAGE:OBJC,OBJCXX>:${objc_options}>")
target_include_directories(foundation SYSTEM INTERFACE
  "$<$<COMPILE_LANGUAGE:OBJC,OBJCXX>:${GNUSTEP_HEADERS};${CMAKE_SOURCE_DIR}/platform/foundation/include>")
# In this order: Foundation exports a _Block_copy of its own, which ruins clang's blocks.
target_link_libraries(foundation INTERFACE ${BLOCKS_RUNTIME} ${GNUSTEP_BASE} ${OBJC_RUNTIME})

# A sanitizer looks for its suppressions in the program itself, so every program gets them.
set(is_program $<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>)
if(RTC_SANITIZE)
  add_library(sanitizer_suppressions INTERFACE)
  target_sources(sanitizer_suppressions INTERFACE
    $<${is_program}:${CMAKE_SOURCE_DIR}/platform/sanitizers/suppressions.c>)
  link_libraries(sanitizer_suppressions)
endif()
if(RTC_SANITIZE STREQUAL "thread")
  target_sources(foundation INTERFACE $<${is_program}:${CMAKE_SOURCE_DIR}/platform/sanitizers/references.mm>)
endif()
