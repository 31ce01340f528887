# What "cmake --install" puts in place: both libraries, the public headers, the notices of the data inside, and
# a package for hosts:
#
#     find_package(tovalin REQUIRED)
#     target_link_libraries(host PRIVATE tovalin::zorvane_image)
set_target_properties(tovcore PROPERTIES EXPORT_NAME core)
# The loader looks for libtovcore.so where it found this one.
set_target_properties(tovalin_zorvane_image PROPERTIES EXPORT_NAME zorvane_image INSTALL_RPATH $ORIGIN)
install(TARGETS tovcore tovalin_zorvane_image EXPORT tovalin LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY ${PROJECT_SOURCE_DIR}/include/tovalin DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY ${PROJECT_SOURCE_DIR}/licences DESTINATION ${CMAKE_INSTALL_DOCDIR})
foreach(data nn bodies face)
  install(FILES ${PROJECT_SOURCE_DIR}/src/${data}/models/NOTICE.txt DESTINATION ${CMAKE_INSTALL_DOCDIR}
          RENAME NOTICE-${data}.txt)
endforeach()

include(CMakePackageConfigHelpers)
set(package ${CMAKE_INSTALL_LIBDIR}/cmake/tovalin)
install(EXPORT tovalin NAMESPACE tovalin:: FILE tovalin-config.cmake DESTINATION ${package})
write_basic_package_version_file(${PROJECT_BINARY_DIR}/tovalin-config-version.cmake
                                 COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/tovalin-config-version.cmake DESTINATION ${package})
