# Targets are global to a build, and a project that takes this one in may have a `json` of its own: the
# target of subsystem NAME is quorveledi_NAME. USES takes the short names, and other targets as they
# are (ZLIB::ZLIB).

# add_subsystem(NAME [OBJECT] SOURCES a.cpp ... [USES other ...])
# One folder of src/ is one static target, or one of objects. Includes start at src/; USES names the
# folders whose headers this one needs, and they reach whoever uses this one.
function(add_subsystem name)
  cmake_parse_arguments(ARG "OBJECT" "" "" ${ARGN})
  set(kind STATIC)
  if(ARG_OBJECT)
    set(kind OBJECT)
  endif()
  add_library(quorveledi_${name} ${kind})
  target_include_directories(quorveledi_${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  extend_subsystem(${name} ${ARG_UNPARSED_ARGUMENTS})
endfunction()

# extend_subsystem(NAME [SOURCES a.cpp ...] [USES other ...])
# For folders that share a target: adds the files of one more.
function(extend_subsystem name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  target_sources(quorveledi_${name} PRIVATE ${ARG_SOURCES})
  link_subsystems(quorveledi_${name} PUBLIC ${ARG_USES})
endfunction()

# link_subsystems(TARGET PUBLIC|PRIVATE name ...)
# target_link_libraries() with the short names of subsystems.
function(link_subsystems target scope)
  foreach(name ${ARGN})
    if(TARGET quorveledi_${name})
      set(name quorveledi_${name})
    endif()
    target_link_libraries(${target} ${scope} ${name})
  endforeach()
endfunction()
