# What "cmake --install" puts in place: both libraries, the public headers, the notices of the data inside, and
# what hosts find them by: a CMake package and tovalin.pc.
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
install(EXPORT tovalin NAMESPACE tovalin:: FILE tovalin-targets.cmake DESTINATION ${package})
# Apart from the targets, whose file includes every tovalin-targets-*.cmake beside it.
file(WRITE ${PROJECT_BINARY_DIR}/tovalin-config.cmake
     "include(\${CMAKE_CURRENT_LIST_DIR}/tovalin-targets.cmake)\n")
write_basic_package_version_file(${PROJECT_BINARY_DIR}/tovalin-config-version.cmake
                                 COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/tovalin-config.cmake ${PROJECT_BINARY_DIR}/tovalin-config-version.cmake
        DESTINATION ${package})

# Relative to the file itself, so that an installed folder can be moved.
file(RELATIVE_PATH up /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
string(REGEX REPLACE "/$" "" up "${up}")
file(CONFIGURE OUTPUT tovalin.pc @ONLY CONTENT [[
prefix=${pcfiledir}/@up@
Name: tovalin
Description: Depth, refocused portraits and HDR pictures from phone cameras
Version: @PROJECT_VERSION@
Libs: -L${prefix}/@CMAKE_INSTALL_LIBDIR@ -ltovalin_zorvane_image -ltovcore
Cflags: -I${prefix}/@CMAKE_INSTALL_INCLUDEDIR@
]])
install(FILES ${PROJECT_BINARY_DIR}/tovalin.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
