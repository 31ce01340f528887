# GoogleTest is built from the distribution's sources, so that it has the flags of this build
# (sanitizers, cross compiler).
find_path(GOOGLETEST_SOURCE CMakeLists.txt PATHS /usr/src/googletest NO_DEFAULT_PATH NO_CMAKE_FIND_ROOT_PATH REQUIRED)
set(INSTALL_GTEST OFF)
set(BUILD_GMOCK OFF)
set(TOV_VISIBILITY ${CMAKE_CXX_VISIBILITY_PRESET})
set(CMAKE_CXX_VISIBILITY_PRESET default)
add_subdirectory(${GOOGLETEST_SOURCE} ${PROJECT_BINARY_DIR}/googletest EXCLUDE_FROM_ALL)
set(CMAKE_CXX_VISIBILITY_PRESET ${TOV_VISIBILITY})
target_compile_options(gtest PRIVATE -w)
enable_testing()
