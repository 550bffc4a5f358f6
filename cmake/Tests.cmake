# add_test_library(NAME SOURCES a.cpp ... [USES subsystem ...])
# What several programs of tests/ share: they name it under USES.
function(add_test_library name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_library(${name} STATIC ${ARG_SOURCES})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/tests)
  target_compile_definitions(${name} PRIVATE TEST_DATA="${PROJECT_SOURCE_DIR}/tests/data")
  link_subsystems(${name} PUBLIC ${ARG_USES})
endfunction()

# A program of tests/: tests, fuzz targets and benchmarks.
function(_add_test_program name sources uses)
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  target_compile_definitions(${name} PRIVATE TEST_DATA="${PROJECT_SOURCE_DIR}/tests/data")
  link_subsystems(${name} PRIVATE ${uses})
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

# add_fuzz_target(NAME SOURCES aFuzz.cpp ... [USES subsystem ...] [SEEDS folder ...])
# A program around LLVMFuzzerTestOneInput. As a test it replays its seeds and the inputs kept in
# tests/data/fuzz/NAME. With QUORVELEDI_FUZZ it is a libFuzzer program, for scripts/fuzz to run.
function(add_fuzz_target name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES;SEEDS" ${ARGN})
  _add_test_program(${name} "${ARG_SOURCES}" "${ARG_USES}")

  set(inputs "")
  foreach(folder ${ARG_SEEDS})
    get_filename_component(folder ${folder} ABSOLUTE)
    list(APPEND inputs ${folder})
  endforeach()
  set(kept ${PROJECT_SOURCE_DIR}/tests/data/fuzz/${name})

  if(QUORVELEDI_FUZZ)
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
    list(JOIN inputs "\n" lines)
    file(WRITE ${PROJECT_BINARY_DIR}/seeds/${name} "${lines}")
  else()
    target_link_libraries(${name} PRIVATE fuzz_replay)
    add_test(NAME ${name} COMMAND ${name} ${inputs} ${kept})
    set_tests_properties(${name} PROPERTIES LABELS fuzz)
  endif()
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
