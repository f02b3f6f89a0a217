# module(name
#   SOURCES      files of the library; without any, the module is headers alone
#   USES         modules and libraries that its headers or sources include
#   TESTS        test files; they become one program, `name`_test
#   TEST_USES    what only its tests and fuzzers need
#   SHARED       a shared library, for what a process may have only once
#   THREADED     the tests run several threads: they also run under the thread sanitizer
#   FUZZ         fuzzers, one program for each file, named as the file: see testing/fuzzing/fuzzer.h
#   FUZZ_INPUTS  how many inputs each gets in the tests, where 5000 are too slow or too few
#   FUZZED       another module's fuzzer follows this code too
# )
# Tests and fuzzers run on the simulated host (platform/simulated_host.h). They all may use testing/sounds, and find
# stored files through testing/source_tree.
include(GoogleTest)

# The thread sanitizer's build makes only what runs on several threads.
add_custom_target(threaded_tests)
# All fuzz programs, in the builds that have a fuzzer.
add_custom_target(fuzzers)

# Test files are compiled for speed of compiling: the time goes into them, and is spent in the libraries.
set(TEST_COMPILE_OPTIONS $<$<CONFIG:Debug>:-O0>)

# Installed headers, compiled once. Straight from the header itself: CMake's own way goes through a file of the
# build folder, whose path would keep other clones from the cache. Files that use it are compiled with the same options.
function(precompile name header)
  add_library(${name} OBJECT EXCLUDE_FROM_ALL ${header})
  set_source_files_properties(${header} PROPERTIES LANGUAGE CXX)
  target_compile_options(${name} PRIVATE ${ARGN} -xc++-header -fpch-instantiate-templates
                         "SHELL:-Xclang -fno-pch-timestamp")
  set_target_properties(${name} PROPERTIES RESULT ${CMAKE_BINARY_DIR}/CMakeFiles/${name}.dir${header}.o)
endfunction()

function(use_precompiled name target)
  get_target_property(result ${name} RESULT)
  target_compile_options(${target} PRIVATE "$<$<COMPILE_LANGUAGE:CXX>:SHELL:-include-pch \"${result}\">")
  set_source_files_properties(${ARGN} PROPERTIES OBJECT_DEPENDS ${result})
  add_dependencies(${target} ${name})
endfunction()

find_file(GMOCK_HEADER gmock/gmock.h REQUIRED)
precompile(test_framework_header ${GMOCK_HEADER} ${TEST_COMPILE_OPTIONS} -fPIE -pthread)
target_link_libraries(test_framework_header PRIVATE GTest::gmock)

# Only for the sanitizers' builds: the others still notice an #include that is missing.
find_file(STANDARD_HEADER bits/stdc++.h PATHS ${CMAKE_CXX_IMPLICIT_INCLUDE_DIRECTORIES})
if(RTC_SANITIZE AND STANDARD_HEADER)
  file(REAL_PATH ${STANDARD_HEADER} header)
  precompile(standard_header ${header} -w)
  precompile(standard_header_for_fuzzing ${header} -w -fsanitize=fuzzer-no-link)
endif()

# After which a test counts as hung. The longest need two minutes where eight of them share two processors.
set(TEST_SECONDS 600)

set(TEST_SUPPORT on_simulated_host sounds source_tree)

function(module name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "SHARED;THREADED;FUZZED" "FUZZ_INPUTS"
                        "SOURCES;USES;TESTS;TEST_USES;FUZZ")
  if(arg_UNPARSED_ARGUMENTS)
    message(FATAL_ERROR "module(${name}): unknown arguments ${arg_UNPARSED_ARGUMENTS}")
  endif()

  set(is_fuzzed FALSE)
  if((arg_FUZZ OR arg_FUZZED) AND RTC_SANITIZE MATCHES "address")
    set(is_fuzzed TRUE)
  endif()

  if(arg_SOURCES)
    set(kind STATIC)
    if(arg_SHARED)
      set(kind SHARED)
    endif()
    add_library(${name} ${kind} ${arg_SOURCES})
    target_link_libraries(${name} PUBLIC ${arg_USES})
    target_include_directories(${name} PUBLIC ${MODULE_INCLUDE_DIRS})
    if(TARGET standard_header AND is_fuzzed)
      use_precompiled(standard_header_for_fuzzing ${name} ${arg_SOURCES})
    elseif(TARGET standard_header)
      use_precompiled(standard_header ${name} ${arg_SOURCES})
    endif()
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${arg_USES})
    target_include_directories(${name} INTERFACE ${MODULE_INCLUDE_DIRS})
  endif()

  if(arg_TESTS)
    module_tests()
  endif()
  if(is_fuzzed)
    module_fuzzers()
  endif()
endfunction()

function(module_tests)
  add_executable(${name}_test ${arg_TESTS})
  target_link_libraries(${name}_test PRIVATE ${name} ${arg_TEST_USES} ${TEST_SUPPORT} GTest::gmock GTest::gtest_main)
  target_compile_options(${name}_test PRIVATE ${TEST_COMPILE_OPTIONS} $<$<COMPILE_LANGUAGE:CXX>:-pthread>)
  use_precompiled(test_framework_header ${name}_test ${arg_TESTS})
  set(labels "")
  if(arg_THREADED)
    set(labels LABELS threaded)
    add_dependencies(threaded_tests ${name}_test)
  endif()
  gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
                       DISCOVERY_TIMEOUT ${TEST_SECONDS} PROPERTIES TIMEOUT ${TEST_SECONDS} ${labels})
endfunction()

function(module_fuzzers)
  if(NOT arg_FUZZ_INPUTS)
    set(arg_FUZZ_INPUTS 5000)
  endif()
  # The search follows the code by its coverage.
  target_compile_options(${name} PRIVATE -fsanitize=fuzzer-no-link)
  foreach(file IN LISTS arg_FUZZ)
    cmake_path(GET file STEM fuzzer)
    add_executable(${fuzzer} ${file})
    target_compile_options(${fuzzer} PRIVATE -fsanitize=fuzzer-no-link)
    target_link_libraries(${fuzzer} PRIVATE ${name} ${arg_TEST_USES} ${TEST_SUPPORT} fuzzing)
    target_link_options(${fuzzer} PRIVATE -fsanitize=fuzzer)
    set_target_properties(${fuzzer} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzzers)
    add_dependencies(fuzzers ${fuzzer})
    add_test(NAME fuzz.${fuzzer} COMMAND ${fuzzer} --fixed=${arg_FUZZ_INPUTS})
    set_tests_properties(fuzz.${fuzzer} PROPERTIES LABELS fuzz TIMEOUT ${TEST_SECONDS})
  endforeach()
endfunction()
