# add_subsystem(NAME SOURCES a.cpp ... [USES other ...])
# One folder of src/ is one static target. Includes start at src/; USES names the folders whose
# headers this one needs, and they reach whoever uses this one.
function(add_subsystem name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_library(${name} STATIC ${ARG_SOURCES})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${ARG_USES})
endfunction()

# add_subsystem_test(NAME SOURCES aTest.cpp ... [USES subsystem ...])
# One test program per folder of tests/, registered with CTest as one test.
function(add_subsystem_test name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  target_compile_definitions(${name} PRIVATE TEST_DATA="${PROJECT_SOURCE_DIR}/tests/data")
  target_link_libraries(${name} PRIVATE ${ARG_USES} GTest::gtest_main)
  add_test(NAME ${name} COMMAND ${name})
endfunction()
