# Puts header and library in place so that another project finds them:
#
#   find_package(glenvor REQUIRED)
#   target_link_libraries(host PRIVATE glenvor::glenvor)

include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/glenvor)

target_compile_features(glenvor INTERFACE cxx_std_17)

install(TARGETS glenvor EXPORT glenvor)
install(DIRECTORY include/glenvor DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(
  EXPORT glenvor
  FILE glenvorTargets.cmake
  NAMESPACE glenvor::
  DESTINATION ${package_folder})

write_basic_package_version_file(glenvorConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES cmake/glenvorConfig.cmake ${CMAKE_CURRENT_BINARY_DIR}/glenvorConfigVersion.cmake
        DESTINATION ${package_folder})
