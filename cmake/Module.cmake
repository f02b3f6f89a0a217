# module(name
#   SOURCES      files of the library; without any, the module is headers alone
#   USES         modules and libraries that its headers or sources include
#   TESTS        test files; they become one program, `name`_test
#   TEST_USES    what only the tests need; they find the module's folder through the macro TEST_DATA_DIR
#   SHARED       a shared library, for what a process may have only once
#   THREADED     the tests run several threads: they also run under the thread sanitizer
#   FUZZ         fuzz targets, one program for each file, `file's name`
# )
include(GoogleTest)

# The thread sanitizer's build makes only what runs on several threads.
add_custom_target(threaded_tests)
# All fuzz programs, in the builds that have a fuzzer.
add_custom_target(fuzz_targets)

function(module name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "SHARED;THREADED" "" "SOURCES;USES;TESTS;TEST_USES;FUZZ")
  if(arg_UNPARSED_ARGUMENTS)
    message(FATAL_ERROR "module(${name}): unknown arguments ${arg_UNPARSED_ARGUMENTS}")
  endif()

  if(arg_SOURCES)
    set(kind STATIC)
    if(arg_SHARED)
      set(kind SHARED)
    endif()
    add_library(${name} ${kind} ${arg_SOURCES})
    target_link_libraries(${name} PUBLIC ${arg_USES})
    target_include_directories(${name} PUBLIC ${MODULE_INCLUDE_DIRS})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${arg_USES})
    target_include_directories(${name} INTERFACE ${MODULE_INCLUDE_DIRS})
  endif()

  if(arg_TESTS)
    add_executable(${name}_test ${arg_TESTS})
    target_link_libraries(${name}_test PRIVATE ${name} ${arg_TEST_USES} GTest::gmock GTest::gtest_main)
    target_compile_definitions(${name}_test PRIVATE TEST_DATA_DIR="${CMAKE_CURRENT_SOURCE_DIR}")
    set(labels "")
    if(arg_THREADED)
      set(labels PROPERTIES LABELS threaded)
      add_dependencies(threaded_tests ${name}_test)
    endif()
    gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 ${labels})
  endif()

  if(arg_FUZZ AND RTC_SANITIZE MATCHES "address")
    # The fuzzer follows the code by its coverage.
    target_compile_options(${name} PRIVATE -fsanitize=fuzzer-no-link)
    foreach(file IN LISTS arg_FUZZ)
      cmake_path(GET file STEM fuzzer)
      add_executable(${fuzzer} ${file})
      target_compile_options(${fuzzer} PRIVATE -fsanitize=fuzzer-no-link)
      target_link_libraries(${fuzzer} PRIVATE ${name})
      target_link_options(${fuzzer} PRIVATE -fsanitize=fuzzer)
      add_dependencies(fuzz_targets ${fuzzer})
      # Without its progress lines, what a failing fuzzer prints begins with the fault.
      add_test(NAME fuzz.${fuzzer} COMMAND ${fuzzer} -max_total_time=5 -timeout=5 -rss_limit_mb=2048 -verbosity=0
                                           -print_funcs=0)
      set_tests_properties(fuzz.${fuzzer} PROPERTIES LABELS fuzz)
    endforeach()
  endif()
endfunction()
