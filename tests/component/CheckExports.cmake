# The library exports the functions that the header declares, and nothing else.
#   cmake -DCOMPILER=... -DNM=... -DHEADER=... -DLIBRARY=... [-DINCLUDED=...] -P CheckExports.cmake
# The functions of an included header may be in another library.
cmake_policy(VERSION 3.22)

function(quorveledi_functions result text)
  string(REGEX MATCHALL "QuorvelEDI_[A-Za-z0-9_]+[ \n]*\\(" names "${text}")
  list(TRANSFORM names REPLACE "[ \n]*\\($" "")
  list(SORT names)
  list(REMOVE_DUPLICATES names)
  set(${result} ${names} PARENT_SCOPE)
endfunction()

function(quorveledi_declarations result header)
  execute_process(COMMAND ${COMPILER} -E -P -x c ${header}
                  OUTPUT_VARIABLE declarations COMMAND_ERROR_IS_FATAL ANY)
  quorveledi_functions(names "${declarations}")
  set(${result} ${names} PARENT_SCOPE)
endfunction()

quorveledi_declarations(declared ${HEADER})

execute_process(COMMAND ${NM} -D --defined-only --format=posix ${LIBRARY}
                OUTPUT_VARIABLE symbols COMMAND_ERROR_IS_FATAL ANY)
# Each stands there as NAME@@NODE, and the version node itself as an absolute symbol.
string(REGEX REPLACE "[^\n]* A [^\n]*\n" "" symbols "${symbols}")
string(REGEX REPLACE "[@ ][^\n]*\n" ";" exported "${symbols}")
list(REMOVE_ITEM exported "")
list(SORT exported)

set(missing ${declared})
list(REMOVE_ITEM missing ${exported})
if(INCLUDED)
  quorveledi_declarations(elsewhere ${INCLUDED})
  list(REMOVE_ITEM missing ${elsewhere})
endif()
set(unknown ${exported})
list(REMOVE_ITEM unknown ${declared})
if(missing OR unknown OR NOT declared)
  message(FATAL_ERROR "declared, but not exported: ${missing}\n"
                      "exported, but not declared: ${unknown}")
endif()
list(LENGTH declared count)
message(STATUS "${count} exports")
