# What `cmake --install` puts where: the shared library, its header, and the files that let
# pkg-config and find_package(quorveledi) find them wherever the prefix ends up.
include(CMakePackageConfigHelpers)

set(packageFolder ${CMAKE_INSTALL_LIBDIR}/cmake/quorveledi)
install(TARGETS quorveledi EXPORT quorveledi
  LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}
  INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES include/quorveledi.h DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(EXPORT quorveledi NAMESPACE quorveledi:: FILE quorveledi-config.cmake
  DESTINATION ${packageFolder})

write_basic_package_version_file(quorveledi-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/quorveledi-config-version.cmake DESTINATION ${packageFolder})

# From where the .pc file is, since any of these folders may have been given with its whole path.
set(pkgconfigFolder ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig)
cmake_path(RELATIVE_PATH CMAKE_INSTALL_PREFIX BASE_DIRECTORY ${pkgconfigFolder}
  OUTPUT_VARIABLE TO_PREFIX)
cmake_path(RELATIVE_PATH CMAKE_INSTALL_FULL_INCLUDEDIR BASE_DIRECTORY ${pkgconfigFolder}
  OUTPUT_VARIABLE TO_INCLUDEDIR)
configure_file(cmake/quorveledi.pc.in quorveledi.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/quorveledi.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
