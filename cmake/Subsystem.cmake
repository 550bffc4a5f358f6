# add_subsystem(NAME SOURCES a.cpp ... [USES other ...])
# One folder of src/ is one static target. Includes start at src/; USES names the folders whose
# headers this one needs, and they reach whoever uses this one.
function(add_subsystem name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_library(${name} STATIC ${ARG_SOURCES})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${ARG_USES})
endfunction()

# A program of tests/: tests, fuzz targets and benchmarks.
function(_add_test_program name sources uses)
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  target_compile_definitions(${name} PRIVATE TEST_DATA="${PROJECT_SOURCE_DIR}/tests/data")
  target_link_libraries(${name} PRIVATE ${uses})
  if(QUORVELEDI_SANITIZE)
    target_sources(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests/SanitizerOptions.cpp)
  endif()
endfunction()

# add_subsystem_test(NAME SOURCES aTest.cpp ... [USES subsystem ...] [LABELS threads])
# One test program per folder of tests/, registered with CTest as one test. Tests labelled `threads`
# also run under the thread sanitizer, in a build of the target `thread_tests` alone: name a library
# that the test opens at run time with add_dependencies().
function(add_subsystem_test name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES;LABELS" ${ARGN})
  _add_test_program(${name} "${ARG_SOURCES}" "${ARG_USES};GTest::gtest_main")
  add_test(NAME ${name} COMMAND ${name})
  set_tests_properties(${name} PROPERTIES LABELS "${ARG_LABELS}")
  if("threads" IN_LIST ARG_LABELS)
    add_dependencies(thread_tests ${name})
  endif()
endfunction()

# add_fuzz_target(NAME SOURCES aFuzz.cpp ... [USES subsystem ...] [SEEDS folder])
# A libFuzzer program, built only with QUORVELEDI_FUZZ. As a test it runs for QUORVELEDI_FUZZ_SECONDS
# and goes on from the inputs that earlier runs in this build tree found.
function(add_fuzz_target name)
  if(NOT QUORVELEDI_FUZZ)
    return()
  endif()
  cmake_parse_arguments(ARG "" "SEEDS" "SOURCES;USES" ${ARGN})
  _add_test_program(${name} "${ARG_SOURCES}" "${ARG_USES}")
  target_link_options(${name} PRIVATE -fsanitize=fuzzer)
  add_dependencies(fuzz_targets ${name})

  set(found ${PROJECT_BINARY_DIR}/corpus/${name})
  file(MAKE_DIRECTORY ${found})
  if(ARG_SEEDS)
    get_filename_component(seeds ${ARG_SEEDS} ABSOLUTE)
  endif()
  # The same inputs every time: whether the tests pass must not be a matter of luck. Start the
  # program by hand to try others.
  add_test(NAME ${name} COMMAND ${name} -seed=1 -max_total_time=${QUORVELEDI_FUZZ_SECONDS}
           -rss_limit_mb=512 -timeout=20 -print_final_stats=1 ${found} ${seeds})
  set_tests_properties(${name} PROPERTIES LABELS fuzz)
endfunction()

# add_benchmark(NAME SOURCES aBench.cpp ... [USES subsystem ...])
# A plain program of tests/bench/, built where its figures mean something and run by hand.
function(add_benchmark name)
  if(QUORVELEDI_SANITIZE)
    return()
  endif()
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  _add_test_program(${name} "${ARG_SOURCES}" "${ARG_USES}")
endfunction()
